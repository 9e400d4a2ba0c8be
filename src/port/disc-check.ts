import { readFileSync, statSync } from "node:fs";
import { join, resolve } from "node:path";
import { type DiscDescription, describe, withDisc } from "../formats/disc/disc.ts";
import { writeWhole } from "../main/files/atomic-file.ts";
import { attempt } from "../main/files/files.ts";
import { isAsleep } from "../main/files/sleeping-drives.ts";
import { activeGame } from "../main/preferences.ts";
import { refused, type TaskError } from "../main/tasks/task-error.ts";
import { type Game, type GameId, get, identifyDisc } from "../settings/games.ts";

/** A disc the player fixes by choosing another file, so that no log report can help. */
export type Refusal = TaskError & {
  /** The file is this other game's own disc. */
  otherGame?: GameId;
};

const refusal = (message: string, otherGame?: GameId): Refusal =>
  Object.assign(refused(message), otherGame && { otherGame });

const CONVERT =
  "In Dolphin, right-click the game, choose Convert File, set the format to ISO, and choose the .iso it makes.";
const CISO = `This is a CISO file, a compressed format the game can't read. ${CONVERT}`;
const WII = "This is a Wii disc file, not a GameCube one.";
const INCOMPLETE = "It may not have finished copying. Copy it from your disc again, and choose the new file.";

/** What each kind of file but a plain image is called; the ones in `THEN_OWN_DISC` ask for the player's disc after it. */
const FORMATS: Record<Exclude<DiscDescription["format"], "iso">, string> = {
  ciso: CISO,
  "damaged-ciso": CISO,
  rvz: `This is an RVZ file, a compressed format the game can't read. ${CONVERT}`,
  wia: `This is a WIA file, a compressed format the game can't read. ${CONVERT}`,
  gcz: `This is a GCZ file, a compressed format the game can't read. ${CONVERT}`,
  zip: "This is a ZIP archive. Extract the disc file inside it first, and choose that.",
  "7z": "This is a 7-Zip archive. Extract the disc file inside it first, and choose that.",
  rar: "This is a RAR archive. Extract the disc file inside it first, and choose that.",
  wbfs: WII,
  wii: WII,
  unknown: "This isn't a GameCube disc file.",
};
const THEN_OWN_DISC: readonly string[] = ["wbfs", "wii", "unknown"];

const megabytes = (size: number) => Math.round(size / 1048576).toLocaleString("en-US");

/** Why a disc with this id isn't the game's own release; null when it is. */
function otherDisc(gameId: string, title: string, game: Game, ownDisc: string): Refusal | null {
  if (gameId === game.discId) return null;
  const known = identifyDisc(gameId);
  if (known?.game === game)
    return refusal(`This is the ${known.region} release of ${game.name} (${gameId}). ${ownDisc}`);
  if (known?.region)
    return refusal(
      `This is the ${known.region} release of ${known.game.name} (${gameId}), not ${game.name}. ${ownDisc}`,
    );
  if (known)
    return refusal(
      `This is ${known.game.name} (${gameId}), not ${game.name}. Choose ${known.game.shortName} on the Play page to play it. ${ownDisc}`,
      known.game.id,
    );
  return refusal(
    `This is ${title ? `"${title}"` : "another game"} (${gameId}), not ${game.name}. ${ownDisc}`,
  );
}

/** Where a game's disc is chosen: the settings have the chosen game's alone. */
const placeFor = ({ id, shortName }: Game): string =>
  id === activeGame().id
    ? "under Settings → Manage game → Your disc file"
    : `on the Play page, with ${shortName} chosen`;

/** Fails unless there is a file at the path. */
function requireFile(path: string, game: Game): void {
  let isFile: boolean;
  try {
    isFile = statSync(path).isFile();
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code !== "ENOENT" && code !== "ENOTDIR") throw error;
    // The whole path tells a moved disc from a drive that isn't plugged in.
    throw refusal(
      `Your ${game.name} disc file isn't at ${path} any more. If you moved or renamed it, choose it again ${placeFor(game)}.`,
    );
  }
  if (!isFile) throw refusal(`Choose a game disc file, not a folder, ${placeFor(game)}.`);
}

/**
 * The one gate in front of the player's disc: the file's absolute path when it is the whole, plain,
 * North American image of the game, else a failure that says what it is and what to do.
 */
export function validateRom(file: unknown, gameId?: unknown): string {
  const game = get(gameId);
  if (typeof file !== "string" || !file)
    throw refusal(`Choose your ${game.name} disc file first, ${placeFor(game)}.`);
  const path = resolve(file);
  if (isAsleep(path))
    throw refusal(
      `Waiting for the drive with your ${game.name} disc file, ${path}. If it stays away, check that the drive is on and connected.`,
    );
  requireFile(path, game);

  const ownDisc = `Choose a copy of your own North American ${game.name} disc (${game.discId}) as an ISO or GCM file.`;
  const disc = describe(path);
  if (disc.format !== "iso") {
    const sentence = FORMATS[disc.format];
    throw refusal(THEN_OWN_DISC.includes(disc.format) ? `${sentence} ${ownDisc}` : sentence);
  }
  const other = otherDisc(disc.gameId ?? "", disc.title ?? "", game, ownDisc);
  if (other) throw other;
  if (disc.revision !== game.revision)
    throw refusal(
      `This is revision ${disc.revision} of ${game.name}; the game needs the original release (${game.discId}, revision ${game.revision}). ${ownDisc}`,
    );
  // These two offer a log report all the same: it may be the launcher that misreads the file.
  if (disc.needed === null) throw new Error(`This game disc file is incomplete or damaged. ${INCOMPLETE}`);
  if (disc.size < disc.needed)
    throw new Error(
      `This game disc file is incomplete: it's ${megabytes(disc.size)} MB, but the game needs ${megabytes(disc.needed)} MB. ${INCOMPLETE}`,
    );
  return path;
}

/** Copies the disc's main program to where the decompilation looks for it, and answers its path. */
export function placeMainDol(root: string, disc: string, gameId?: unknown): string {
  const { decompFolder, discId } = get(gameId);
  const target = join(root, "deps", decompFolder, "orig", discId, "sys", "main.dol");
  const program = withDisc(disc, (open) => open.dol());
  if (!attempt(() => readFileSync(target).equals(program))) writeWhole(target, program);
  return target;
}
