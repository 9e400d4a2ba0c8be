/*
 * Starts a Colosseum story, turns a generation on while it runs, and gives it Pokémon through
 * `reachSave` to see which are refused.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { installedGames } from "../../world/port/installed-game.ts";
import { savedPokemon } from "../../world/saves/pokemon.ts";
import { runningStory } from "../../world/saves/running.ts";
import { packAdditions } from "../packs/play-additions.ts";
import { newRun } from "../play/run.ts";
import { running } from "../port/running/running.ts";
import { storySave } from "../saves/access/live-game.ts";
import { reachSave } from "./trade-access.ts";

test("a running game is given nothing of a generation that was turned on since its start", async () => {
  const place = installedGames();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  place.open();
  await packAdditions.expansion(newRun({}));
  const story = await runningStory(place, "colosseum");
  // Set up right after the start, so a failed check still stops the game. The shared references
  // are cleared first, so that nothing reaches for a stopped story.
  onTestFinished(async () => {
    running.storyGame = storySave.live = null;
    await story.stop();
    place.remove();
  });
  running.storyGame = "colosseum";
  storySave.live = story.live;
  // Has to come after the start, or the story would have the generation too.
  place.open("colosseum", { settings: { generation4Pokemon: true } });

  const lucario = savedPokemon("colosseum", { species: 474 });
  // Species 150 would be taken by itself; the move alone gets it refused.
  const knowsFairyMove = savedPokemon("colosseum", { species: 150, moves: [577] });
  const { tradeGive } = reachSave("colosseum");
  for (const later of [lucario, knowsFairyMove])
    expect(await tradeGive(later)).toMatchObject({
      ok: false,
      message: expect.stringMatching(/^Colosseum was started without .* close the game/),
    });
  // Needs nothing later, which shows that the refusals aren't for every Pokémon.
  expect(await tradeGive(savedPokemon("colosseum", { species: 151 }))).toMatchObject({ ok: true });
  // The save's own comes back, whatever it is.
  expect(await tradeGive(lucario, { area: "party", box: 0, slot: 1 })).toMatchObject({ ok: true });
}, 60_000);
