import { existsSync } from "node:fs";
import { join } from "node:path";
import { copyText } from "../../main/desktop.ts";
import { broadcast } from "../../main/events.ts";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { readRecord } from "../../main/files/files.ts";
import { launcherVersion } from "../../main/launcher.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame, config, trySaveConfig } from "../../main/preferences.ts";
import type { LaunchResult } from "../../main/programs/child-runner.ts";
import { asError, refused, refusedForNow } from "../../main/tasks/task-error.ts";
import { playLabel } from "../../main/tasks/tasks.ts";
import { storyRules } from "../../packs/play-additions.ts";
import { withFairyType } from "../../packs/playable-settings.ts";
import { asStory, playInstalled } from "../../play/play.ts";
import { playFolder, type Run, storyEditsFile } from "../../play/run.ts";
import { validateRom } from "../../port/disc-check.ts";
import type { GameLink } from "../../port/running/game-link.ts";
import { installed } from "../../port/versions/versions.ts";
import { formatRoomCode } from "../../rules/room-code.ts";
import { recordOf } from "../../rules/values.ts";
import { presenceOf, refuseBesideGameFromBefore } from "../../saves/presence.ts";
import { allFields } from "../../settings/game-fields.ts";
import type { GameId } from "../../settings/games.ts";
import {
  type CoopPlay,
  type CoopRequest,
  coopBuild,
  name as coopName,
  environment,
  type PokemonRules,
  pokemonRules,
  pokemonText,
  remembered,
  request,
  withHostPokemon,
} from "../../settings/together.ts";
import { gameIsSetUp } from "../party/game-build.ts";
import { SET_UP_FIRST } from "../party/readiness.ts";
import { HOSTS_LIVE, type Hosted, type LiveHost, wireLiveHost } from "./live-host.ts";
import { type CoopHello, CoopRelay } from "./relay.ts";
import { ALONE, type Company, followPeer, joinsWith, onRoomGone, type RoomState } from "./room-state.ts";

/** Playing the story together: a game started as host or joiner, or a running story opened to co-op. */

export type TogetherSnapshot = {
  /** The last code joined, bare, and whether hosted rooms are public. */
  code: string;
  listed: boolean;
  active: RoomState | null;
  /** The game plays on, but its room went by itself: what happened, and the way on. */
  gone: { hosting: boolean; text: string } | null;
  /** The running story's game, when it can host without starting again. */
  liveGame: GameId | null;
  game: GameId;
  build: string;
};

/** A co-op play's room, from the request on. */
type Room = { mode: CoopRequest["mode"]; relay: CoopRelay; state: RoomState | null };

/** The game that was started for co-op, and its room; the game plays on when the room is gone. */
let playing: CoopPlay | null = null;
let room: Room | null = null;
let gone: TogetherSnapshot["gone"] = null;
/** The story that is linked to the launcher. */
let story: { link: GameLink; game: GameId; live: LiveHost } | null = null;

const wired = new WeakSet<GameLink>();
const CODE_LENGTH = 7;

/** Which game a story was started with, and whether as a guest. In a file: a game can outlive its launcher. */
type Started = { guest: boolean; built: ReturnType<typeof builtIn> };
const startedFile = (game: GameId): string => join(playFolder(), `story-coop-${game}.json`);
const startedWith = (game: GameId) => readRecord(startedFile(game)) as Started | null;

/** A co-op game plays: the Story editor gives it neither its edits nor its teams. */
export const playingTogether = (): CoopPlay | null => playing;

/** A guest's game plays the host's story, also once the room has gone. */
const liveHostGame = (): GameId | null =>
  story?.link.has(HOSTS_LIVE) && presenceOf(story.game) !== "guest" ? story.game : null;

export const togetherSnapshot = (): TogetherSnapshot => ({
  ...config.together,
  active: story?.live.state() ?? room?.state ?? null,
  gone,
  liveGame: liveHostGame(),
  game: activeGame().id,
  build: coopBuild(activeGame().id, installed(config.repo)),
});

const broadcastTogether = (): void => broadcast("together-state", togetherSnapshot());

function remember(choice: { code: string } | { listed: boolean }): void {
  config.together = remembered({ ...config.together, ...choice });
  trySaveConfig();
}

export const copyCode = (code: string): Promise<void> => copyText(code.slice(0, CODE_LENGTH));

function builtIn(root: string, game: GameId): Pick<CoopHello, "build" | "version"> {
  const built = installed(root);
  return { build: coopBuild(game, built), version: built?.gameVersion ?? "" };
}

function helloFor(name: string, game: GameId): CoopHello {
  const built = builtIn(allFields(config)[game]?.repo ?? config.repo, game);
  return { name, game, ...built, launcher: launcherVersion() };
}

/** As far as the chosen game plays them. */
const playablePokemon = (): PokemonRules => pokemonRules(withFairyType(config.settings));

function closeRoom(): void {
  if (!room) return;
  room.relay.close();
  room = null;
  broadcastTogether();
}

function noteGone(hosting: boolean, why: string, mayOpenAgain: boolean): void {
  const guests = "Close the game, then join with the host's new code.";
  const hosts = `${liveHostGame() ? "Open it again" : "Close the game, then host again"}, and send your friend the new code.`;
  gone = { hosting, text: mayOpenAgain ? `${why} ${hosting ? hosts : guests}` : why };
  broadcastTogether();
}

/** Opens the room for a game about to start. */
async function enterRoom(asked: CoopRequest, own: Room): Promise<CoopPlay> {
  const { relay } = own;
  const show = (company: Company): void => {
    const hosting = asked.mode === "host";
    own.state = { code: formatRoomCode(relay.code), hosting, listed: relay.listed, ...company };
    broadcastTogether();
  };
  followPeer(relay, show);
  const hello = helloFor(asked.name, activeGame().id);
  const { name, build } = hello;

  if (asked.mode === "join") {
    const { relayPort, host, pokemon } = await relay.join(asked.code, hello);
    remember({ code: asked.code });
    show({ playing: true, peer: host });
    log(`Joining ${host}'s co-op game.`);
    return { mode: "join", port: relayPort, name, build, pokemon };
  }
  remember({ listed: asked.listed });
  const pokemon = playablePokemon();
  const hosted = await relay.host({ ...hello, listed: asked.listed, pokemon });
  const code = formatRoomCode(hosted.code);
  show(ALONE);
  log(`Hosting co-op: ${joinsWith(code, relay.listed)}`);
  return { mode: "host", port: hosted.gamePort, code, name, build, pokemon, listed: relay.listed };
}

/** Nobody is called to a game that can't start. */
function requireGame(): void {
  if (!gameIsSetUp()) throw refused(SET_UP_FIRST);
  validateRom(config.rom, activeGame().id);
  refuseBesideGameFromBefore();
}

async function playInRoom(asked: CoopRequest, own: Room): Promise<LaunchResult> {
  requireGame();
  try {
    playing = await enterRoom(asked, own).catch((error) => {
      // A wrong code or a full room is nothing to send logs about.
      if (room === own) throw refused(asError(error).message);
      return null;
    });
    // The player stopped it while the room opened.
    if (room !== own) return { ok: true };
    onRoomGone(own.relay, (...why) => {
      closeRoom();
      noteGone(asked.mode === "host", ...why);
    });
    return await playInstalled();
  } finally {
    playing = gone = null;
  }
}

/** Settles when the game has closed; for a running story, once its room is open. */
export async function playTogether(value: unknown): Promise<LaunchResult | Hosted> {
  const asked = request(value);
  // A button that is pressed twice.
  if (room?.mode === asked.mode) return { ok: true };
  if (asked.mode === "host" && story && liveHostGame()) {
    const { name, listed } = recordOf(value);
    const hosted = await story.live.host(
      name ? asked.name : undefined,
      listed === undefined ? undefined : asked.listed,
    );
    return hosted ?? { ok: true };
  }
  // The gate would speak of a task.
  if (playing) {
    const then = asked.mode === "join" ? "join with the host's new code" : "host";
    throw refusedForNow(`Close the game first, then ${then}.`);
  }
  const own: Room = { mode: asked.mode, relay: new CoopRelay(), state: null };
  room ??= own;
  try {
    return await asStory("play", playLabel(), () => playInRoom(asked, own));
  } finally {
    if (room === own) closeRoom();
    else broadcastTogether();
  }
}

/** Remembers the choice, and has the room of a game that was started as host follow it. */
function noteListed(listed: boolean): void {
  remember({ listed });
  if (room?.relay.role === "host") {
    room.relay.setListed(listed);
    if (room.state) room.state.listed = listed;
  }
  broadcastTogether();
}

export function setTogetherListed(listed: boolean): void {
  if (story?.live.inUse()) story.live.setListed(listed);
  else {
    story?.link.send("coop-listed", { listed: Number(listed) });
    noteListed(listed);
  }
}

export const stopTogether = (): void => (story?.live.inUse() ? story.live.stop() : closeRoom());

function liveHostOf(link: GameLink, game: GameId): LiveHost {
  return wireLiveHost(link, {
    game,
    getHello(name, listed = config.together.listed) {
      // The story may have been started by an earlier launcher.
      if (existsSync(storyEditsFile(game))) {
        throw new Error(
          "This story plays with your Story editor edits, which co-op can't share. Turn off Play with this version, then play again.",
        );
      }
      const started = storyRules();
      const pokemon = started ? pokemonRules(started) : playablePokemon();
      const own = helloFor(coopName(name || config.online.trainer), game);
      return { ...own, ...startedWith(game)?.built, listed, pokemon };
    },
    copy: (code) => void copyCode(code).catch(() => {}),
    onState() {
      gone = null;
      broadcastTogether();
    },
    onGone: (...why) => noteGone(true, ...why),
    onListed: noteListed,
    onExternalStop: closeRoom,
  });
}

/** A game left running by an earlier launcher is wired once it has linked, and again after every break. */
function hostLive(link: GameLink, game: GameId): void {
  if (wired.has(link)) return;
  const live = liveHostOf(link, game);
  wired.add(link);
  const follow = (): void => {
    if (link.linked) story = { link, game, live };
    else if (story?.link === link) story = gone = null;
    broadcastTogether();
  };
  link.on("hello", follow).on("close", follow);
  if (link.linked) follow();
}

/** What co-op adds to a story's play. */
export const coopAdditions = {
  hostPokemon(run: Run): void {
    // After a soft reset nobody is there to play with: it leads back to the player's own story.
    if (run.restarted && !room) playing = null;
    if (!playing) return;
    run.shared = true;
    run.guest = playing.mode === "join";
    const own = run.settings;
    // A host's too: the player may have changed them before a soft reset, and the guest has the earlier ones.
    run.settings = withHostPokemon(own, playing.pokemon);
    if (!run.guest || run.settings === own || run.restarted) return;
    const played = pokemonText(withFairyType(run.settings, run.root));
    log(
      `Co-op: this game has the host's Pokémon (${played}); your own settings stay as they are for your own games.`,
    );
  },
  coop(run: Run): void {
    const started: Started = { guest: run.guest, built: builtIn(run.root, run.game.id) };
    writeWhole(startedFile(run.game.id), JSON.stringify(started));
    if (playing?.mode === "join" && !room)
      throw refused("The host has closed the room. Ask them to host again, and join with the new code.");
    if (!playing || !room) return;
    // After a soft reset the room may be listed otherwise than it began.
    if (playing.mode === "host") playing.listed = room.relay.listed;
    Object.assign(run.variables, environment(playing));
    run.again = null;
  },
  isGuest: (game: GameId): boolean => startedWith(game)?.guest ?? false,
  hostLive,
};
