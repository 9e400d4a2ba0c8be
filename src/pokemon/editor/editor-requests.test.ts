import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { worldBuilderData } from "../../../world/creatures/builder-data.ts";
import { writeFiles } from "../../../world/files.ts";
import { packPokemon } from "../../../world/packs/packs.ts";
import { cardsHome } from "../../../world/saves/cards.ts";
import { pokemonPacksDirectory } from "../../packs/pack-pokemon.ts";
import { isInTrade, tellArrivals, tradeInProgress } from "../../trades/trades.ts";
import { editorRequests } from "./editor-requests.ts";

vi.mock("../../trades/trades.ts", () => ({
  isInTrade: vi.fn(),
  tellArrivals: vi.fn(),
  tradeInProgress: vi.fn(),
}));

const SENDER = { window: null };
const PLACE = { area: "party", box: 0, slot: 0 };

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

  for (const reason of [vi.mocked(tradeInProgress), vi.mocked(isInTrade)]) {
    reason.mockReturnValue(true);
    await expect(open()).rejects.toThrow("Wait for the trade in progress");
    await expect(save(26)).rejects.toThrow("Wait for the trade in progress");
    reason.mockReturnValue(false);
  }
  await expect(save(413)).rejects.toThrow("The game doesn't have that Pokémon with your settings");
  const { result } = await save(26);
  expect(result.identity.species).toBe(26);
  expect(vi.mocked(tellArrivals).mock.calls).toMatchObject([["colosseum", opened.identity, PLACE]]);

  // One that can't learn it would put the unedited one in beside it.
  vi.mocked(tellArrivals).mockRejectedValueOnce(new Error("The disk is full."));
  const again = await open();
  const edit = { ...again, values: { ...again.values, level: 77 } };
  await expect(editorRequests["pokemon-edit-save"]!(SENDER, edit)).rejects.toThrow("The disk is full.");
  expect((await open()).values.level).toBe(again.values.level);
}, 120_000);

test("a pack's Pokémon keeps its number once it was offered, also when a pack comes before its own", async () => {
  const open = await withSave();
  const packed = (key: string, name: string) =>
    writeFiles(pokemonPacksDirectory(), packPokemon(key, { base: "Ditto", name }));
  packed("middle/one", "First");
  await open();
  packed("before/one", "Second");
  const { catalog } = await open();
  const named = catalog.species.map(({ id, name }) => [id, name]);
  expect(named.slice(-2)).toEqual([
    [253, "Second"],
    [252, "First"],
  ]);
}, 120_000);
