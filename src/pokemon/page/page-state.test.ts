/*
 * Drives the page's shared state with the bridge replaced by two mocks, so each test decides what
 * the save and the name list answer, and when. The tests share one `held` and one name store,
 * since both live at module level. A name that isn't known shows as "Pokémon #500", which is how a
 * test tells a missing list from a read one.
 */
import { expect, test, vi } from "vitest";
import { forgetDex, speciesName } from "../../page/dex.ts";
import { drawWith, held, refresh } from "./page-state.ts";

const teko = vi.hoisted(() => ({ pokemonPage: vi.fn(), pokedex: vi.fn() }));
vi.mock("../../page/bridge.ts", () => ({ teko }));

test("the save is drawn before a slow Pokédex has answered, and never with the other game's names", async () => {
  const answers: ((name: string) => void)[] = [];
  teko.pokedex.mockImplementation(
    () =>
      new Promise((answer) => answers.push((name) => answer({ packs: [], species: [{ id: 500, name }] }))),
  );
  const drawn: string[] = [];
  drawWith(() => drawn.push(`${held.view?.game}: ${speciesName(500)}`));
  held.shown = true;
  for (const game of ["colosseum", "xd"]) {
    teko.pokemonPage.mockResolvedValue({ game, model: null });
    await refresh();
  }
  expect(drawn).toEqual(["colosseum: Pokémon #500", "xd: Pokémon #500"]);

  // Answered in reverse: the late answer for the first game must not replace the names of the game
  // now shown.
  answers[1]!("XD's");
  answers[0]!("Colosseum's");
  await expect.poll(() => drawn.at(-1)).toBe("xd: XD's");
  await refresh();
  expect(drawn.join()).not.toContain("Colosseum's");
  expect(answers).toHaveLength(2);
});

test("a list that couldn't be read is asked for again, and the names known meanwhile stay", async () => {
  teko.pokemonPage.mockResolvedValue({ game: "colosseum", model: null });
  teko.pokedex.mockRejectedValueOnce(new Error("The drive isn't there."));
  held.shown = true;
  await refresh();
  expect(speciesName(500)).toBe("Pokémon #500");
  teko.pokedex.mockResolvedValueOnce({ packs: [], species: [{ id: 500, name: "Back" }] });
  await refresh();
  expect(speciesName(500)).toBe("Back");
  // Forgetting makes the next refresh ask again; when that fails too, the old name must survive.
  forgetDex();
  teko.pokedex.mockRejectedValueOnce(new Error("The drive isn't there."));
  await refresh();
  expect(speciesName(500)).toBe("Back");
});
