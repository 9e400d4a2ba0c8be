/*
 * Gives Jirachi to a save in two ways that share the choice of gift: from a Bonus Disc, or from
 * the built-in numbers. For a GBA socket, give works on the save's bytes, which are backed up and
 * then replaced as a whole file. For Colosseum, Jirachi is made from a seed of the trainer's ID,
 * converted and judged like an import, and handed to the save's access. Only after that succeeds
 * does the config remember the trainer and the save, which later requests are checked against.
 */
import { existsSync, mkdirSync, statSync } from "node:fs";
import { join, parse } from "node:path";
import { refuseWhileBusy } from "../../build/choose-files.ts";
import type { Sender } from "../../main/bridge.ts";
import { choosePaths, pressed } from "../../main/dialogs.ts";
import { broadcast } from "../../main/events.ts";
import { writeNew, writeWhole } from "../../main/files/atomic-file.ts";
import { attempt, realPath } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame, changeConfig, config } from "../../main/preferences.ts";
import type { SaveAccess } from "../../saves/access/save-access.ts";
import { colosseumSave, hadJirachi } from "../../saves/given-jirachi.ts";
import { identityOf } from "../../saves/pokemon/identity.ts";
import { gameFromBefore } from "../../saves/presence.ts";
import { socketOf } from "../../settings/gba.ts";
import { type Purpose, reachSave, saveDirectoryOf, tradeReceiver } from "../../trades/trade-access.ts";
import { checked, readGamePak } from "../gba/dumps.ts";
import { gbaBackupFolder } from "../gba/gba-link.ts";
import { readGen3Bytes } from "../handheld/gen3-save.ts";
import { fromGba } from "../import/from-gba.ts";
import { IMPORT, whereIn } from "../import/importing.ts";
import { judge } from "../import/judge.ts";
import { readBonusDisc } from "./bonus-disc.ts";
import { builtIn, type JirachiGift } from "./gift.ts";
import { colosseumSeed, give, type Jirachi, make, problem } from "./wishmaker.ts";

/**
 * WISHMAKER Jirachi into a GBA save or into Colosseum's. Each answers its sentence, empty when the player cancelled.
 * The dialogs may stand open for minutes, so all that is checked before them is checked again after.
 */

const GIVEN_BEFORE = "This save has already been given WISHMAKER Jirachi. You can only receive one per save.";
const [CHOOSE, WITHOUT, CANCEL] = [0, 1, 2];

async function chosenGift(sender: Sender): Promise<JirachiGift | null> {
  const [file] = await choosePaths(sender, {
    title: "Choose a copy of your Pokémon Colosseum Bonus Disc",
    properties: ["openFile"],
    filters: [
      { name: "GameCube discs", extensions: ["iso", "gcm", "ciso"] },
      { name: "All files", extensions: ["*"] },
    ],
  });
  if (!file) return null;
  const gift = readBonusDisc(file);
  // A disc that can't be read throws above, so only one that gave its gift is remembered and used
  // next time without asking.
  changeConfig({ bonusDisc: file });
  return gift;
}

async function bonusGift(sender: Sender): Promise<JirachiGift | null> {
  if (existsSync(config.bonusDisc)) {
    // A remembered disc that has since been spoiled is logged, and the player is asked as if there
    // were none.
    const known = checked(() => readBonusDisc(config.bonusDisc));
    if (!("error" in known)) return known;
    log(`The Bonus Disc couldn't be read: ${known.error}`);
  }
  const answer = await pressed(sender, {
    type: "question",
    message: "Use your Pokémon Colosseum Bonus Disc?",
    detail:
      "Jirachi is made from your own copy of the Bonus Disc (an .iso, .gcm or .ciso of PC6E01). Without one, the launcher makes the same Jirachi from what it knows of the disc's gift.",
    buttons: ["Choose Bonus Disc…", "Continue without it", "Cancel"],
    defaultId: CHOOSE,
    cancelId: CANCEL,
  });
  if (answer === CHOOSE) return chosenGift(sender);
  // Every answer but the first two counts as cancelling.
  if (answer !== WITHOUT) return null;
  log("WISHMAKER Jirachi: made without the Bonus Disc.");
  return builtIn();
}

/**
 * The seed decides which of the gift's two items Jirachi holds: with the built-in gift, 169 is the
 * first and 170 the second.
 */
const berryOf = ({ item }: Jirachi, { items }: JirachiGift): string =>
  item === items[0] ? "a Ganlon Berry" : "a Salac Berry";

/** A socket's save as it is now, once it can take Jirachi and no game can have it open. */
function saveOn(socket: unknown): { file: string; bytes: Uint8Array; pakCode: string } {
  refuseWhileBusy();
  const left = gameFromBefore("Close it, then receive Jirachi.");
  if (left) throw new Error(left.message);
  const name = socketOf(socket);
  // A socket that doesn't exist and one without a save both end in the sentence below.
  const files = name && config.gba.sockets[name];
  if (!files) throw new Error("Choose your save first.");
  // A ROM that is unset or unreadable doesn't stop the gift; its code only adds a check against
  // the save.
  const pakCode = attempt(() => readGamePak(files.rom).code) ?? "";
  const bytes = readGen3Bytes(files.save);
  const refusal = problem(bytes, pakCode);
  if (refusal) throw new Error(refusal);
  // The bytes are returned with the file so that the gift goes into exactly what was checked.
  return { file: files.save, bytes, pakCode };
}

function backUp(file: string, bytes: Uint8Array): string {
  const { name, ext } = parse(file);
  // Colons can't stand in Windows file names, so 03:04:05.678Z becomes 03-04-05-678Z.
  const stamp = new Date().toISOString().replace(/[:.]/g, "-");
  const backup = join(gbaBackupFolder(), `${name} before WISHMAKER Jirachi ${stamp}${ext}`);
  mkdirSync(gbaBackupFolder(), { recursive: true });
  writeNew(backup, bytes);
  return backup;
}

export async function receiveOnSocket(sender: Sender, socket: unknown): Promise<string> {
  // Only for its refusals, so that nobody has to find a disc for a save that can't take Jirachi.
  saveOn(socket);
  const gift = await bonusGift(sender);
  if (!gift) return "";
  // The save is read anew, since an emulator may have written it during the dialogs and the
  // earlier bytes would undo that progress.
  const { file, bytes, pakCode } = saveOn(socket);
  const given = give(bytes, gift, pakCode);
  // The backup comes before the write, so a failure here leaves the save as it was. It holds the
  // same bytes that the gift was added to.
  const backup = backUp(file, bytes);
  // Emulators' folders are often links to one another; the file that they all mean is replaced, not the link.
  const real = realPath(file);
  // The temporary file stands beside the real one, on the same file system, and the save's own
  // mode is passed on so that its permissions stay.
  writeWhole(real, given.buffer, { temporary: `${real}.jirachi`, mode: statSync(real).mode });
  log(`WISHMAKER Jirachi given to ${file} (${given.game}), backed up to ${backup}.`);
  return `JIRACHI joined your party, holding ${berryOf(given, gift)}. Your save was backed up first.`;
}

/**
 * The import's sentences, of which those that follow the spread are replaced by ones that fit a
 * gift.
 */
const GIFT = {
  ...IMPORT,
  outdated: (name) =>
    `This version of ${name} can't take a Pokémon while it runs: update it, or close it and try again.`,
  missing: () => "There's no Colosseum save yet: play and save once, then receive Jirachi.",
} satisfies Purpose;

/** The Colosseum save and the id of its trainer, once it can be given Jirachi. */
function waitingSave(): { access: SaveAccess; trainerId: number } {
  if (activeGame().id !== "colosseum") {
    throw new Error("Choose Pokémon Colosseum first: WISHMAKER Jirachi goes into its save.");
  }
  const access = reachSave("colosseum", GIFT);
  // Also of a running game: a new one that was never saved has to be saved first.
  const save = colosseumSave(saveDirectoryOf("colosseum"));
  if (!save) throw new Error(GIFT.missing());
  // Goes by the config's memory of earlier gifts, so it also refuses a save whose Jirachi has been
  // traded away.
  if (hadJirachi(save)) throw new Error(GIVEN_BEFORE);
  return { access, trainerId: save.trainerId };
}

export async function receiveInColosseum(sender: Sender): Promise<string> {
  waitingSave();
  const gift = await bonusGift(sender);
  if (!gift) return "";
  // A game may have been started, closed or saved during the dialogs, so both the access and the
  // trainer are taken from this second check.
  const { access, trainerId } = waitingSave();
  // The seed comes from the trainer's ID alone, so one trainer gets the same Jirachi from the same
  // gift, which is how the save can be searched for it below.
  const jirachi = make(gift, colosseumSeed(trainerId));
  const { bytes, problems } = judge(fromGba(jirachi.data), tradeReceiver("colosseum"));
  if (!bytes) throw new Error(problems[0] ?? "Colosseum couldn't take Jirachi.");
  // Finds a Jirachi that is in the save although the config has no record of it.
  if (access.has(identityOf("colosseum", bytes))) throw new Error(GIVEN_BEFORE);
  const given = await access.tradeGive(bytes);
  if (!given.ok) {
    throw new Error(
      given.code === "full"
        ? "Your party and PC boxes are full: make room for Jirachi, then try again."
        : `Colosseum couldn't take Jirachi (${given.code}).`,
    );
  }
  // The access can also find at the moment of giving that this Pokémon is already there; that is
  // no new gift and mustn't be recorded as one.
  if (given.already) throw new Error(GIVEN_BEFORE);
  const { jirachiTrainers, jirachiSaves } = config;
  // Read again after the gift, so that the count and time are those of the save with Jirachi in
  // it. Both are 0 if no save is found.
  const { saveCount: count = 0, time = 0 } = colosseumSave(saveDirectoryOf("colosseum")) ?? {};
  // A trainer who receives Jirachi again in a restored save stays on the list once, while the
  // count and time are replaced by the new ones.
  changeConfig({
    jirachiTrainers: [...new Set([...jirachiTrainers, trainerId])],
    jirachiSaves: { ...jirachiSaves, [trainerId]: { count, time } },
  });
  log(`WISHMAKER Jirachi is in the Colosseum save (trainer ${trainerId}, ${whereIn(given)}).`);
  broadcast("pokemon-changed", "colosseum");
  const where = given.area === "box" ? `PC, ${whereIn(given)}` : "party";
  return `JIRACHI is in your ${where}, holding ${berryOf(jirachi, gift)}.`;
}
