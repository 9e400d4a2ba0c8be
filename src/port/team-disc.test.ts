/*
 * Checks how Colosseum's disc decides what XD's save may receive. One helper opens a game and then
 * gathers conversion remedies, the run's generations and the number of form choices, so each case
 * is compared as a single object.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { installedGames } from "../../world/port/installed-game.ts";
import { savedPokemon } from "../../world/saves/pokemon.ts";
import { settingsRun } from "../pokedex/list/settings-ways.ts";
import { formChoices } from "../pokemon/model/forms.ts";
import type { ModelPokemon } from "../saves/model/save-model.ts";
import { convert } from "../saves/pokemon/problems.ts";
import type { GameId } from "../settings/games.ts";
import { tradeReceiver } from "../trades/trade-access.ts";

const settings = {
  generation4Pokemon: true,
  generation6Pokemon: true,
  battleRules: 4,
  randomizer: true,
  randomizerSeed: "00A3F29C",
};

test("without Colosseum's disc XD's save is given nothing of a later generation, whatever is turned on", () => {
  const place = installedGames();
  onTestFinished(() => place.remove());
  const garchomp = savedPokemon("colosseum", { species: 471, moves: [33, 400] });
  const deoxys = { species: 410 } as ModelPokemon;
  // Opening comes first, since the calls after it read the game that is open. Fields in "saved"
  // are spread last and so replace the defaults. Problems that share a remedy count once.
  function given(game: GameId, saved = {}) {
    place.open(game, { settings, ...saved });
    const { problems } = convert("colosseum", garchomp, tradeReceiver(game));
    const reasons = [...new Set(problems.map(({ remedy }) => remedy))];
    return { reasons, run: settingsRun()?.generations, forms: formChoices(game, deoxys)?.choices.length };
  }
  const all = { reasons: [], run: 63, forms: 4 };
  expect([given("colosseum"), given("xd")]).toEqual([all, all]);
  // No "forms" is listed because toEqual treats an undefined field as a missing one: XD offers no
  // form choices here.
  expect(given("xd", { rom: "" })).toEqual({
    reasons: [
      "XD doesn't have later generations without your Pokémon Colosseum disc: choose Colosseum on the Play page and set up its disc.",
    ],
    run: 7,
  });
  // A drive that is unplugged for now changes nothing that a save is given.
  rmSync(join(place.home, "colosseum.iso"));
  // Only the file is gone; the game is opened with its default fields again, so the full result
  // returns.
  expect(given("xd")).toEqual(all);
});
