import type { StateRecord } from "../main/state-record.ts";
import type { Feature } from "../settings/games.ts";

let last: StateRecord | null = null;

/** The state record drawn last, or null before the first one. */
export const current = (): StateRecord | null => last;

export function setCurrent(record: StateRecord): void {
  last = record;
}

type GameSummary = StateRecord["currentGame"];
type ChosenGame = Pick<GameSummary, "id" | "name" | "shortName" | "discId"> & Partial<GameSummary>;

const COLOSSEUM: ChosenGame = {
  id: "colosseum",
  name: "Pokémon Colosseum",
  shortName: "Colosseum",
  discId: "GC6E01",
};

export const chosenGame = (record: Partial<StateRecord> | null): ChosenGame =>
  record?.currentGame ?? COLOSSEUM;

/** Whether the chosen game has a feature: only an explicit "no" in its feature map takes one away. */
export const gameHas = (record: Partial<StateRecord> | null, feature: Feature): boolean =>
  chosenGame(record).features?.[feature] !== false;

/** Whether the chosen game lacks the disc that its later generations are made from, which is Colosseum's. */
export const lacksTeamDisc = (record: StateRecord): boolean =>
  chosenGame(record).id !== "colosseum" && !record.teamDiscReady;

/** What the page shows as running: the task, else the game that an earlier launcher left running. */
export const underWay = (record = last) => record?.active ?? record?.gameFromBefore ?? null;
