/*
 * Runs `pokemonPage` and `changeForm` on card files that are missing, damaged or whole, and with a
 * game that seems to run. The tests share one installed place, so each first puts the card into
 * the state that it needs. The view is checked for where its model came from and what it allows,
 * and the form change for its refusals and for what it leaves in the card and in the waiting
 * arrivals.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { speciesOf } from "../../../world/creatures/facts/facts.ts";
import { installedGames } from "../../../world/port/installed-game.ts";
import { putSave } from "../../../world/saves/cards.ts";
import { firstCard, runningStory } from "../../../world/saves/running.ts";
import { running } from "../../port/running/running.ts";
import { storySave } from "../../saves/access/live-game.ts";
import { cardFileName } from "../../saves/files/card-files.ts";
import { FIRST_PLACE } from "../../saves/pokemon/identity.ts";
import { desk } from "../../trades/trades.ts";
import { changeForm } from "./forms.ts";
import { pokemonPage } from "./page-model.ts";

const DEOXYS = speciesOf(386).id;
const ATTACK_FORM = 10748;
/**
 * The second is the one that can change: Pikachu has no forms to offer, and eggs and Shadow
 * Pokémon are turned down. Different `rnd` values keep the Deoxys apart, since an identity is made
 * of species, `rnd` and trainer.
 */
const party = [
  { species: 25 },
  { species: DEOXYS },
  { species: DEOXYS, egg: true, rnd: 7 },
  { species: DEOXYS, shadow: { id: 2 }, rnd: 8 },
];
let place: ReturnType<typeof installedGames>;
/**
 * A function, because `place` has no value until `beforeAll` has run.
 */
const cardFile = () => join(firstCard(place, "colosseum"), cardFileName("colosseum"));
const save = () => putSave(firstCard(place, "colosseum"), "colosseum", { party });

beforeAll(() => {
  place = installedGames();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  // Without generation 6 in this setting, `formChoices` gives null for every Pokémon.
  place.open("colosseum", { settings: { generationPokemon: ["6"] } });
}, 60_000);
afterAll(() => place.remove());

test("without a save, and with a damaged one, the page has no model and can do nothing", () => {
  // `rmSync` throws when the file is missing, so this also relies on the place having a card.
  rmSync(cardFile());
  const nothing = { model: null, source: null, canTrade: false, canEdit: false, gameRunning: false };
  expect(pokemonPage()).toMatchObject({ ...nothing, notice: null });
  writeFileSync(cardFile(), "short");
  expect(pokemonPage()).toMatchObject({
    ...nothing,
    notice: expect.stringContaining("This save is damaged"),
  });
});

test("an older game says why it can't trade while it runs, and its save isn't changed", async () => {
  save();
  // Registered before the state is touched, so a failed expectation can't leave a running game
  // behind for the next test. It also clears the `live` that is set further down.
  onTestFinished(() => {
    running.storyGame = null;
    storySave.live = null;
  });
  // Marked as running but without a live picture, so the model has to come from the card.
  running.storyGame = "colosseum";
  const { model, ...view } = pokemonPage();
  expect(view).toMatchObject({ source: "card", canTrade: false, canEdit: false, gameRunning: true });
  expect(view.notice).toContain("This is your last save. This version of the game can't trade");
  await expect(changeForm(FIRST_PLACE, model!.party[1]!, ATTACK_FORM)).rejects.toThrow(
    "Close Colosseum first",
  );

  const story = await runningStory(place, "colosseum");
  onTestFinished(story.stop);
  storySave.live = story.live;
  expect(pokemonPage()).toMatchObject({ source: "live", canTrade: true, notice: null });
  place.tell("entries 1");
  // What the game is told reaches the page a little later, so the view is asked for until it
  // changes.
  await expect
    .poll(pokemonPage)
    .toMatchObject({ canTrade: false, notice: expect.stringContaining("Update the game") });
});

test("a form changes wherever the Pokémon has moved, its arrival follows, and a refusal leaves the card alone", async () => {
  save();
  const file = cardFile();
  const before = readFileSync(file);
  const [pikachu, deoxys, egg, shadow] = pokemonPage().model!.party;
  expect([pikachu?.forms, deoxys?.forms?.by, egg?.forms, shadow?.forms]).toEqual([
    null,
    "Meteorite",
    null,
    null,
  ]);
  // Its record would keep the old one.
  await expect(changeForm(FIRST_PLACE, shadow!, ATTACK_FORM)).rejects.toThrow("until it's purified");
  // 386 is the number that it already has, which isn't accepted as a change.
  await expect(changeForm(FIRST_PLACE, deoxys!, 386)).rejects.toThrow("can't change into that form");
  // With another `rnd` the identity matches nothing in the save.
  await expect(changeForm(FIRST_PLACE, { ...deoxys!, rnd: 1 }, ATTACK_FORM)).rejects.toThrow("any more");
  // Claimed for a single call, so the real change further down isn't refused as well.
  vi.spyOn(desk(), "isClaimed").mockReturnValueOnce(true);
  await expect(changeForm(FIRST_PLACE, deoxys!, ATTACK_FORM)).rejects.toThrow("Wait for the trade");
  // The four refusals above must leave the card the same byte for byte.
  expect(readFileSync(file).equals(before)).toBe(true);

  const { arrivals } = desk();
  // This arrival carries the identity from before the change. It must take on the new species, or
  // it would no longer find its Pokémon.
  arrivals.add({
    game: "colosseum",
    kind: "local",
    from: "XD",
    data: "AAAA",
    identity: deoxys!,
    place: null,
  });
  await changeForm(FIRST_PLACE, deoxys!, ATTACK_FORM);
  const changed = pokemonPage().model!.party[1]!;
  expect(changed.forms?.current).toBe(ATTACK_FORM);
  expect(arrivals.pending("colosseum")).toMatchObject([{ identity: { species: changed.species } }]);
});
