import { mkdirSync } from "node:fs";
import { hdVisualsReady } from "../build/hd-visuals.ts";
import { firstBytes } from "../main/files/files.ts";
import { log } from "../main/logs/log.ts";
import { binaryOf, supports } from "../main/preferences.ts";
import { asError, refused } from "../main/tasks/task-error.ts";
import { binaryReady } from "../port/checkout.ts";
import { validateRom } from "../port/disc-check.ts";
import { ensureLanguage } from "../port/languages/ensure-language.ts";
import { dropLeftOutTextures } from "../port/textures/texture-packs.ts";
import { makeSaveBackup } from "../saves/cards.ts";
import { refuseBesideGameFromBefore } from "../saves/presence.ts";
import { writeSlotInfos } from "../saves/slots/slot-summary.ts";
import { additions, type RunPlace, type RunStep } from "./play-additions.ts";
import { playFolder, type Run } from "./run.ts";

/** What happens between Play and the start of the game. */

/** The place of a feature's step. */
const place =
  (name: RunPlace): RunStep =>
  (run) =>
    additions[name](run);

/** A step that a battle skips: it plays on no save. */
const story =
  (step: RunStep): RunStep =>
  (run) =>
    run.battle ? undefined : step(run);

function checkDisc(run: Run): void {
  run.disc = validateRom(run.disc, run.game.id);
}

function checkGame({ root, game, settings }: Run): void {
  if (!binaryReady(root, game.id)) throw refused("Set up this version of the game before playing.");
  // The steps read from the program what it can do, and would leave the randomizer's choices and the story's edits
  // out while a virus scanner still has a fresh one open: this waits for it.
  firstBytes(binaryOf(root, game.id), 1);
  if (!hdVisualsReady(root, settings)) {
    throw refused(
      "HD visuals need to be set up. Return to the main screen to finish setup, or turn them off in Settings.",
    );
  }
}

function dropWrongTextures({ root, game, settings }: Run): void {
  if (!settings.textures) return;
  for (const name of dropLeftOutTextures(root, game.id)) {
    log(`Removed ${name} from the HD texture pack: the game draws its own.`);
  }
}

async function downloadLanguage({ settings, battle }: Run): Promise<void> {
  if (!supports("languagePacks")) return;
  await ensureLanguage(settings).catch((error) => {
    // An opponent waits, who would win by it.
    if (!battle) throw error;
    log(asError(error).message);
  });
}

async function backUpCard({ restarted, game }: Run): Promise<void> {
  if (!restarted) await makeSaveBackup("before-play", game.id);
}

const PREPARATION: readonly RunStep[] = [
  story(place("hostPokemon")),
  checkDisc,
  checkGame,
  // From here on files change that a running game has open.
  refuseBesideGameFromBefore,
  dropWrongTextures,
  place("modelTextures"),
  downloadLanguage,
  story(backUpCard),
  story(({ game }) => writeSlotInfos(game.id)),
  () => void mkdirSync(playFolder(), { recursive: true }),
  place("expansion"),
  place("hdSprites"),
  story(place("heroModels")),
  story(place("storyHero")),
  story(place("storyColors")),
  story(place("storyEdits")),
  story(place("tradesIdle")),
  place("gbaLink"),
  story(place("coop")),
  place("pictures"),
  place("soundtrack"),
  // One may have linked meanwhile.
  refuseBesideGameFromBefore,
];

/** Prepares every file the game is given; fails with the sentence the player reads. */
export async function prepare(run: Run): Promise<void> {
  for (const step of PREPARATION) await step(run);
}
