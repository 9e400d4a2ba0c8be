/*
 * Checks how a Pokémon's ability, Hidden Power and shown name follow from its raw numbers. The
 * bridge is mocked, so the battle data is whatever a test resolves. The functions under test read
 * shared module state (team data, the current record, the later names), so each test fills the
 * part it relies on before it asserts.
 */
import { expect, test, vi } from "vitest";
import type { StateRecord } from "../../../main/state-record.ts";
import { knowLater, shownName } from "../../../page/dex.ts";
import { setCurrent } from "../../../page/record.ts";
import { loadTeamData } from "../../../teams/page/team-data.ts";
import type { TradeSummary } from "../../../trades/summary.ts";
import { abilityOf, hiddenPowerOf } from "./facts.ts";

/**
 * Vitest lifts vi.mock above the imports, so the object its factory returns must be made in
 * vi.hoisted to exist by then.
 */
const teko = vi.hoisted(() => ({ battleData: vi.fn(), pokedex: async () => ({ species: [], packs: [] }) }));
vi.mock("../../../page/bridge.ts", () => ({ teko }));

test("an ability that only later generations gave a Pokémon of the disc is named, and never its first in its place", async () => {
  const MACHAMP = 68;
  const offer = (...names: string[]) => ({
    dex: [],
    moves: [],
    items: [],
    species: { [MACHAMP]: { abilities: names.map((name, slot) => ({ slot, name })) } },
  });
  const data = [
    { ...offer("Guts"), otherItems: [] },
    { ...offer("Guts", "No Guard"), generation: 4 },
    { ...offer("Guts", "No Guard", "Steadfast"), generation: 6 },
  ];
  teko.battleData.mockResolvedValue(data.map((part) => JSON.stringify(part)));
  await loadTeamData();
  const named = (abilitySlot: number) =>
    abilityOf({ dataSpecies: MACHAMP, abilitySlot } as TradeSummary)?.name;
  // Slot 1 is missing on the disc and found in generation 4, slot 2 only in generation 6. No offer
  // has slot 3, so it falls back to the first ability.
  expect([0, 1, 2, 3].map(named)).toEqual(["Guts", "No Guard", "Steadfast", "Guts"]);
});

test.each([
  [3, true, 70],
  [6, true, 60],
  [6, false, 70],
])("under rules %i, with Colosseum's disc %s, Hidden Power has %i", (battleRules, teamDiscReady, power) => {
  setCurrent({ teamDiscReady, config: { settings: { battleRules } } } as StateRecord);
  // Six IVs of 31 give 70, or 60 under rules 6. The last row has those rules without the disc, so
  // they are passed over and 70 stands.
  expect(hiddenPowerOf({ ivs: Array(6).fill(31) } as unknown as TradeSummary).power).toBe(power);
});

test("a Pokémon without a nickname goes by its species and form, however the game shortens its name", () => {
  const names = ["Rotom (Wash)", "Alolan Raticate", "Crabominable", "Fletchinder"];
  knowLater(names.map((name) => ({ name, types: [], stats: [] })));
  const saved = ["ROTOM", "RATICATE", "CRABOMINAB", "FLETCHINDR"];
  // The position in the list serves as the species number, so both lists must keep the same order.
  expect(saved.map((nickname, species) => shownName({ species, nickname }))).toEqual(names);
  expect(shownName({ species: 0, nickname: "WASHY" })).toBe("WASHY");
});
