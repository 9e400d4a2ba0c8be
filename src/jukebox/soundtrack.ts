/** The custom soundtrack, as the page and a play meet it. */
import type { Sender } from "../main/bridge.ts";
import { openFolder, toTrash } from "../main/desktop.ts";
import { choosePaths } from "../main/dialogs.ts";
import { dataFolder } from "../main/folders.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, requireFeature } from "../main/preferences.ts";
import { refused } from "../main/tasks/task-error.ts";
import { slots } from "../main/tasks/task-slots.ts";
import type { Run } from "../play/run.ts";
import { isRunning } from "../saves/presence.ts";
import { type GameId, supports } from "../settings/games.ts";
import { jukeboxTracks } from "./lanes.ts";
import { CANNOT_BE_REPLACED, directory, EXTENSIONS, install, list, remove } from "./soundtrack-folder.ts";

export type SoundtrackState = {
  folder: string;
  /** The player's file by the song that it plays for. */
  files: Record<string, string>;
  /** The game runs, and has read the folder already. */
  playing: boolean;
};

const soundtrackDirectory = (game: GameId = activeGame().id): string => directory(dataFolder(), game);

function chosenFolder(): string {
  requireFeature("soundtrack", "The custom soundtrack");
  return soundtrackDirectory();
}

export function soundtrackState(): SoundtrackState {
  const folder = chosenFolder();
  const playing = slots.active?.kind === "play" || isRunning(activeGame().id);
  return { folder, files: list(folder), playing };
}

export const openSoundtrack = (): Promise<string> => openFolder(chosenFolder());

function soundtrackSong(id: string): { name: string; file: string } {
  const track = jukeboxTracks().find((one) => one.id === id);
  if (!track?.file || track.kind === "sfx") throw refused(CANNOT_BE_REPLACED);
  return { name: track.name, file: track.file };
}

export async function replaceSong(owner: Sender, id: string): Promise<SoundtrackState> {
  // Before the dialog: while it stands over the Jukebox's window, the launcher's can choose the other game.
  const { name, file } = soundtrackSong(id);
  const folder = chosenFolder();
  const [source] = await choosePaths(owner, {
    title: `Your music for ${name}`,
    properties: ["openFile"],
    filters: [
      { name: "Music (Ogg Vorbis, MP3, FLAC, WAV)", extensions: EXTENSIONS.map((one) => one.slice(1)) },
    ],
  });
  if (source) log(`Custom soundtrack: ${await install(folder, file, source, toTrash)} plays for ${name}.`);
  return soundtrackState();
}

export async function restoreSong(id: string): Promise<SoundtrackState> {
  const { name, file } = soundtrackSong(id);
  if (await remove(chosenFolder(), file, toTrash))
    log(`Custom soundtrack: the game's own ${name} plays again.`);
  return soundtrackState();
}

/** A play's step: the game is told the folder whether or not it is there. */
export function giveSoundtrack({ game, variables }: Run): void {
  if (supports(game.id, "soundtrack")) variables.TEKO_SOUNDTRACK = soundtrackDirectory(game.id);
}
