import { join } from "node:path";
import { readWhenFree } from "../../main/files/busy-files.ts";
import { attempt } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame } from "../../main/preferences.ts";
import type { GameId } from "../../settings/games.ts";
import { localTime } from "../backups/backup-words.ts";
import { playsSaveSlots } from "../cards.ts";
import { cardFileName } from "../files/card-files.ts";
import { loadedSave } from "../files/loaded-save.ts";
import type { Member } from "../files/team.ts";
import { runOf, runStampAt } from "../stamps/run-stamp.ts";
import { listSlots, type Slot, writeSlotInfo } from "./slots.ts";

/** What the page and the game's own list show of a save. */
type SlotSummary = { trainer: string; randomized: boolean; party: Member[] };

export type SaveSlot = {
  slot: number;
  active: boolean;
  hasSave: boolean;
  savedAt: string | number | null;
  trainer?: string;
  randomized?: boolean;
  party?: Member[];
};

/** The last summary of each save's folder, with the state that the save was in. Null: it is damaged. */
const known = new Map<string, { state: string; summary: SlotSummary | null }>();

/** A save that can't be read here has none; the game may well load it all the same. */
export function slotSummary({ directory, save }: Slot, game: GameId): SlotSummary | null {
  if (!save) return null;
  const last = known.get(directory);
  // The game writes its saves itself, so each is read again once it changed.
  if (last?.state === save.state) return last.summary;
  const data = attempt(() => readWhenFree(join(directory, cardFileName(game))));
  if (!data) return null;
  const summary = summaryOf(data, game);
  known.set(directory, { state: save.state, summary });
  return summary;
}

function summaryOf(data: Uint8Array, game: GameId): SlotSummary | null {
  try {
    const { trainer, party, plain } = loadedSave(game, data);
    return {
      trainer,
      randomized: runOf(plain, runStampAt(game, plain)) !== null,
      party: party.filter((member) => member !== null),
    };
  } catch {
    return null;
  }
}

/** The save that another is to take the place of, as the player reads it before; null for an empty slot. */
export function replacedWords(game: GameId, slot: number): string | null {
  const present = listSlots(game).find((entry) => entry.slot === slot);
  if (!present?.save) return null;
  const trainer = slotSummary(present, game)?.trainer;
  const save = playsSaveSlots(game) ? `save ${slot}` : "your save";
  return `Replaces: ${save}${trainer ? ` (${trainer})` : ""}, saved ${localTime(present.save.savedAt)}`;
}

/** The saves for the page. */
export function saveSlots(game: GameId = activeGame().id): SaveSlot[] {
  if (!playsSaveSlots(game)) return [];
  return listSlots(game).map((entry) => ({
    slot: entry.slot,
    active: entry.active,
    hasSave: Boolean(entry.save),
    savedAt: entry.save?.savedAt ?? null,
    ...slotSummary(entry, game),
  }));
}

/** Writes each save's line in the game's own list of saves, before the game starts. */
export function writeSlotInfos(game: GameId): void {
  if (!playsSaveSlots(game)) return;
  for (const entry of listSlots(game)) {
    const summary = slotSummary(entry, game);
    if (!summary) continue;
    const { trainer, randomized, party } = summary;
    const members = party.map(({ nickname, level }) => `${nickname} Lv. ${level}`);
    const detail = [...(randomized ? ["Randomizer"] : []), ...members].join(" · ");
    try {
      writeSlotInfo(entry.directory, { trainer, detail });
    } catch (error) {
      log(`Could not write the list of saves: ${(error as Error).message}`);
    }
  }
}
