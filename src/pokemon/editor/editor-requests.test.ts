/*
 * Runs the editor's open and save requests against real save files in a temporary home, with only
 * the trade functions mocked. The tests cover how a trade holds back an edit, how pack Pokémon
 * keep their numbers from one opening to the next, and how XD works without Colosseum's disc. What
 * a save changed is checked by its result or by opening the same place again.
 */
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { worldBuilderData } from "../../../world/creatures/builder-data.ts";
import { writeFiles } from "../../../world/files.ts";
import { fullDisc } from "../../../world/index.ts";
import { packPokemon } from "../../../world/packs/packs.ts";
import { cardsHome } from "../../../world/saves/cards.ts";
import { readPreferences, useConfig } from "../../main/preferences.ts";
import { pokemonPacksDirectory } from "../../packs/pack-pokemon.ts";
import { isInTrade, tellArrivals, tradeInProgress } from "../../trades/trades.ts";
import { editorRequests } from "./editor-requests.ts";

// The mocks return undefined until told otherwise, which counts as no trade in progress.
vi.mock("../../trades/trades.ts", () => ({
  isInTrade: vi.fn(),
  tellArrivals: vi.fn(),
  tradeInProgress: vi.fn(),
}));

const SENDER = { window: null };
const PLACE = { area: "party", box: 0, slot: 0 };

/**
 * Sets up a Colosseum save with one Pokémon, species 25, in the first party slot, and returns a
 * function that opens it. The environment has to point at the new home before anything is read or
 * saved there.
 */
async function withSave() {
  const home = cardsHome();
  onTestFinished(home.remove);
  for (const [name, value] of Object.entries(home.env)) vi.stubEnv(name, value);
  onTestFinished((await worldBuilderData()).remove);
  home.save(join(home.cards.colosseum, "card-a"), "colosseum", { party: [{ species: 25 }] });
  return async () => editorRequests["pokemon-edit-open"]!(SENDER, PLACE);
}

test("an edit waits for a trade, and arrivals learn who the Pokémon has become", async () => {
  const open = await withSave();
  const opened = await open();
  const save = async (species: number) =>
    editorRequests["pokemon-edit-save"]!(SENDER, { ...opened, values: { species } });

  // Either reason alone must refuse both opening and saving. It is set back to false so that the
  // next one is tried by itself.
  for (const reason of [vi.mocked(tradeInProgress), vi.mocked(isInTrade)]) {
    reason.mockReturnValue(true);
    await expect(open()).rejects.toThrow("Wait for the trade in progress");
    await expect(save(26)).rejects.toThrow("Wait for the trade in progress");
    reason.mockReturnValue(false);
  }
  await expect(save(413)).rejects.toThrow("The game doesn't have that Pokémon with your settings");
  const { result } = await save(26);
  expect(result.identity.species).toBe(26);
  // The one recorded call also shows that the refused saves above told the arrivals nothing.
  expect(vi.mocked(tellArrivals).mock.calls).toMatchObject([["colosseum", opened.identity, PLACE]]);

  // One that can't learn it would put the unedited one in beside it.
  vi.mocked(tellArrivals).mockRejectedValueOnce(new Error("The disk is full."));
  // The saved Pokémon is now species 26, so the edit has to start from a fresh opening.
  const again = await open();
  const edit = { ...again, values: { ...again.values, level: 77 } };
  await expect(editorRequests["pokemon-edit-save"]!(SENDER, edit)).rejects.toThrow("The disk is full.");
  // The failure came before the write, so the save still has the old level.
  expect((await open()).values.level).toBe(again.values.level);
}, 120_000);

test("a pack's Pokémon keeps its number once it was offered, also when a pack comes before its own", async () => {
  const open = await withSave();
  const packed = (key: string, name: string) =>
    writeFiles(pokemonPacksDirectory(), packPokemon(key, { base: "Ditto", name }));
  packed("middle/one", "First");
  await open();
  // This pack's key sorts before the first one's. Had the numbers followed the order of the packs,
  // it would have taken 252 from "First".
  packed("before/one", "Second");
  const { catalog } = await open();
  const named = catalog.species.map(({ id, name }) => [id, name]);
  expect(named.slice(-2)).toEqual([
    [253, "Second"],
    [252, "First"],
  ]);
}, 120_000);

test("XD without Colosseum's disc edits what its own disc has, and names what is turned off", async () => {
  const home = cardsHome();
  onTestFinished(home.remove);
  for (const [name, value] of Object.entries(home.env)) vi.stubEnv(name, value);
  onTestFinished((await worldBuilderData()).remove);
  const rom = await fullDisc("xd");
  // Only XD has a disc here, which leads the catalogue to the fallback on XD's own data.
  useConfig(readPreferences({ game: "xd", rom: "", games: { xd: { rom } } }));
  // These are XD's own numbers. Opening translates them to Colosseum's: species 414 to 472, move
  // 375 to 358 and item 0x252 to 0x224.
  const party = [{ species: 414, moves: [33, 375], item: 0x252 }];
  home.save(join(home.cards.xd, "card-a"), "xd", { party });

  const opened = await editorRequests["pokemon-edit-open"]!(SENDER, PLACE);
  const { catalog, values } = opened;
  expect(values).toMatchObject({ species: 472, moves: [33, 358], item: 0x224 });
  expect(catalog.species.find(({ id }) => id === 472)).toMatchObject({ name: "Munchlax" });
  const named = (list: { id: number; name: string }[], id: number) => list.find((one) => one.id === id)?.name;
  // Move 358 isn't offered by this disc, so it is named among those turned off. Move 33 is offered
  // and must not be there too.
  expect([named(catalog.turnedOff.moves, 358), named(catalog.turnedOff.moves, 33)]).toEqual([
    "Roost",
    undefined,
  ]);
  expect(named(catalog.turnedOff.items, 0x224)).toEqual(expect.any(String));
  const edit = (changes: object) =>
    editorRequests["pokemon-edit-save"]!(SENDER, { ...opened, values: changes });
  // Neither 359 nor 358 is offered, but the Pokémon already knows 358. So the first is refused,
  // while the second may stay, even with another species.
  await expect(edit({ moves: [33, 359] })).rejects.toThrow("The game doesn't have one of those moves.");
  await edit({ species: 25, moves: [358, 85] });
  const { values: saved } = await editorRequests["pokemon-edit-open"]!(SENDER, PLACE);
  expect(saved).toMatchObject({ species: 25, moves: [358, 85], item: 0x224 });
}, 120_000);
