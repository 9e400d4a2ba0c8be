/** What a story's play is given: the active version's edits, and where to write the trainers' teams back. */
import { rmSync } from "node:fs";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { whenFree } from "../../main/files/busy-files.ts";
import { readText } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { playingTogether } from "../../online/coop/story-coop.ts";
import { type Run, storyEditsFile } from "../../play/run.ts";
import { onlineFeatures } from "../../port/capabilities.ts";
import { movedText, summarize } from "../edit-rules.ts";
import { storyTeamsFile, storyTeamsKey } from "../runs/run-view.ts";
import type { Later } from "../story-data.ts";
import { storyDiscData } from "../story-disc.ts";
import { currentEntry } from "../versions/editor-state.ts";
import { normalizeVersion } from "../versions/normalize.ts";
import { compileEdits, type Skipped } from "./compile.ts";
import { keepPlayed, keptLists, playedAs } from "./played-shadows.ts";

/**
 * The counts in `Skipped` that mean something is missing from the play, in the order the log names
 * them. Hidden abilities aren't among them, because those Pokémon still play, with their first
 * ability.
 */
const LEFT_OUT = [
  ["pokemon", "Pokémon (their places keep the disc's)"],
  ["moves", "moves"],
  ["items", "held items"],
  ["shadows", "added Shadow Pokémon"],
] as const;

function tellSkipped(skipped: Skipped, later: Later): void {
  if (skipped.hidden) {
    const help = later.hidden.ok
      ? "turn on Hidden abilities under Settings → Later generations → Customize rules"
      : "update the game";
    log(
      `Story editor: ${skipped.hidden} trainers' Pokémon have their first ability, not their hidden one: ${help} to play with it.`,
    );
  }
  const list = LEFT_OUT.filter(([kind]) => skipped[kind]).map(([kind, words]) => `${skipped[kind]} ${words}`);
  if (!list.length) return;
  // The missing disc comes first, since without it turning the generations on wouldn't bring
  // anything.
  const on = later.needsDisc
    ? "set up your Pokémon Colosseum disc"
    : "turn their generations on under Settings → Later generations, or put their packs back into your packs folder,";
  const help = `${later.shadows.ok ? on : "update the game"} to play with them`;
  log(`Story editor: left out ${list.join(", ")}: ${help}.`);
}

/**
 * Gives the path of the file it wrote, or null when the play keeps the disc's story. The previous
 * play's file is removed before anything can return or fail further down, so a refused or failed
 * play leaves no old edits behind.
 */
async function writeEdits({ disc, root, game, settings }: Run, coop: boolean): Promise<string | null> {
  const file = storyEditsFile(game.id);
  // Must be read before the removal: when no numbers were kept yet, `keptLists` recovers those of
  // the last play from this text.
  const last = readText(file) ?? "";
  whenFree(() => rmSync(file, { force: true }));
  const { active, versions } = currentEntry(game.id);
  const stored = versions.find(({ id }) => id === active);
  if (!stored) return null;
  const { name } = stored;
  if (coop) {
    log(
      `Story editor: online co-op plays the disc's trainers and shops, without your edits ("${name}"), so both games have the same ones.`,
    );
    return null;
  }
  if (!onlineFeatures(root, game.id).storyEdits) {
    log(
      `Story editor: this version of the game can't play your edits ("${name}"). Update the game to play with them.`,
    );
    return null;
  }
  // The run's disc and settings, not the current ones, which may have changed since the run was
  // made.
  const data = await storyDiscData(disc, root, settings);
  const version = normalizeVersion(stored, data);
  // Takes all versions, not just the active one, so that the first play also fixes the numbers of
  // the others.
  const lists = keptLists(data, versions, last);
  const { text, changes, skipped, given, moved } = compileEdits(data, version, playedAs(lists, version.id));
  // Replaces only this version's list, and before the game's file is written, so the game gets no
  // numbers that weren't kept. With A and B played before, then A removed and C added, `given` is
  // A, B, C as long as an unmet trainer can hold A's number.
  keepPlayed(game.id, { ...lists, [version.id]: given });
  writeWhole(file, text);
  const { trainers, shadows, shops } = summarize(data, version);
  log(
    `Story editor: playing with "${name}" (${trainers} trainers, ${shadows} Shadow Pokémon and ${shops} shops changed; ${changes} lines for the game).`,
  );
  if (moved) log(`Story editor: ${movedText(moved)}`);
  tellSkipped(skipped, data.later);
  return file;
}

/** Never fails: the play goes on with the disc's story. */
export async function giveStoryEdits(run: Run): Promise<void> {
  if (!run.game.features.has("storyEditor")) return;
  // Asked once, before the wait below, so that the edits and the team variables follow the same
  // answer even if co-op starts or ends meanwhile.
  const coop = Boolean(playingTogether());
  try {
    const file = await writeEdits(run, coop);
    if (file) run.variables.TEKO_STORY_EDITS = file;
  } catch (error) {
    log(
      `Story editor: couldn't use your edits (${asError(error).message}). The game plays as the disc has it.`,
    );
  }
  // After a failure the teams are still written back, but in co-op neither variable is set.
  if (coop) return;
  run.variables.TEKO_STORY_TEAMS = storyTeamsFile(run.game.id);
  run.variables.TEKO_STORY_TEAMS_KEY = storyTeamsKey(run.settings, run.root);
}
