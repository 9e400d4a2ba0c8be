/*
 * Plays three long stories through the app's page, from choosing files or editing a pack to a
 * started game. `start` gives each test its own player and folder, and `play` presses Play and
 * hands back the log that the assertions read. Steps build on the state left by earlier ones, so
 * their order within a test matters.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { modelsPlayer } from "../../world/packs/player.ts";
import { barriers } from "../../world/page/page-checks.ts";
import type { GameId } from "../settings/games.ts";

/**
 * The folder's name holds spaces and an ampersand, so a path that goes unquoted anywhere along the
 * way fails here.
 */
async function start(game: GameId, settings = {}) {
  const folder = mkdtempSync(join(tmpdir(), "Packs & models "));
  const player = await modelsPlayer(folder, { game, settings });
  // Runs for a failed test too. The player closes first, as it works inside the folder that is
  // then removed.
  onTestFinished(async () => {
    await player.close();
    rmSync(folder, { recursive: true, force: true });
  });
  const { log } = player;
  async function play(): Promise<string> {
    player.world.tell("exit 0");
    await player.go("Play");
    await player.press("Play");
    // Play may have assets to make first, hence the full minute. The log is returned after the
    // page is ready again, so it covers the whole run.
    await expect.poll(log, { timeout: 60_000 }).toMatch(/✓ Play Pokémon/);
    await player.read(/^Ready to play$/);
    return log();
  }
  return { ...player, play };
}

test("Generation 4, from its switch through a wrong file and the right disc into the game", async () => {
  const { page, world, read, choose, play, openGenerations } = await start("colosseum");
  await openGenerations();
  await page.locator("#generation4Pokemon").check();
  await read("107 Pokémon have no Battle Revolution model yet.");
  await choose("Choose disc", "Ultra Sun.3ds");
  await page.locator("#model-offer").getByText("It is a Nintendo 3DS ROM, not a Wii disc.").waitFor();
  expect(await barriers(page, "#model-offer")).toEqual([]);

  const hold = join(world.data, "battle-revolution", "hold");
  mkdirSync(join(hold, ".."), { recursive: true });
  // A named pipe blocks whoever opens it until the other end is opened as well, which keeps the
  // making at its first Pokémon while the next lines look at it.
  execFileSync("mkfifo", [hold]);
  await choose("Choose disc", "Battle Revolution.iso");
  await read("Making Battle Revolution assets · 1 of 107 Pokémon (0%)");
  // The page's buttons are disabled during a task, so the call is made directly to show that the
  // refusal doesn't depend on them.
  await expect(page.evaluate("teko.choosePbrDisc()")).rejects.toThrow(
    "Wait for the Battle Revolution assets to be made",
  );
  // Opening the pipe for writing and closing it at once gives the reader its end of file, and the
  // making goes on.
  writeFileSync(hold, "");
  await read("All 107 Pokémon have their models from it.");
  expect(await barriers(page, "#page-settings")).toEqual([]);

  await expect
    .poll(() => page.locator("#textures-note").textContent())
    .toMatch(/Revolution models get theirs when you play/);
  const keep = page.getByRole("button", { name: "Keep the game's own" });
  // Both ways out of the question must restore the old choice, and the note that all 107 have
  // their models must come back each time.
  for (const decline of [() => keep.click(), () => keep.press("Escape")]) {
    await page.locator("#ownModels").selectOption("pbr");
    await read("Replace the game's own models?");
    await decline();
    await read("All 107 Pokémon have their models from it.");
  }

  const log = await play();
  expect(log).toContain("expansion: 107 Pokemon added, 0 of them dolls; 214 models");
  expect(log).toMatch(/ZRN_TEXTURE_PACKS=.*pbr-upscale-4x;.*hd-sprites-colosseum/);
});

test("in XD, the banner leads to the ROM, and Play makes what is missing", async () => {
  const { page, press, read, choose, play, go, openGenerations } = await start("xd", {
    generation7Pokemon: true,
    autoUpdate: true,
  });
  await read("Your 3DS Pokémon ROM isn't chosen.");
  await press("Open Settings");
  await choose("Choose ROM", "Ultra Sun.3ds");
  await read("Pokémon Ultra Sun, decrypted");
  await go("Play");
  await read("They are made from your 3DS Pokémon ROM.");
  const log = await play();
  expect(log).toContain("3DS Pokémon assets are ready for 86 of 86 Pokémon.");
  expect(log).toMatch(/expansion: 96 Pokemon added, 2 of them dolls/);
  expect(log).toMatch(/TEKO_ITEM_SPRITES=.*item-icons/);
  expect(log).toMatch(/TEKO_MEGA_EFFECT=.*mega-evolution\.bin/);

  await openGenerations();
  await page.locator("#ownModels").selectOption("pbr");
  // Agreeing leads on to the offer, since no Battle Revolution disc was chosen in this test.
  // Escape then closes just that offer, and "pbr" stays selected, which the last lines rely on.
  await press("Replace them");
  await read("Make models from your Battle Revolution disc?");
  await page.keyboard.press("Escape");
  await page.locator("#ownModels").selectOption("3ds");
  await press("Keep those it has");
  await expect.poll(() => page.locator("#ownModels").inputValue()).toBe("pbr");
});

test("Make a pack, changed by hand, Refresh, and it plays", async () => {
  const { world, go, press, read, play } = await start("colosseum");
  await go("Pokédex");
  await press("Make a pack");
  await read("is now a pack of your own");
  const file = join(world.data, "mods/pokemon/bulbasaur-copy/bulbasaur/pokemon.json");
  // A string pattern replaces its first match alone. The new name shows on the page after Refresh,
  // and HP 99 in the game's log.
  writeFileSync(
    file,
    readFileSync(file, "utf8").replace("BULBASAUR", "Sprout").replace('"hp": 45', '"hp": 99'),
  );
  await press("Refresh");
  await read(/^Sprout$/);
  expect(await play()).toContain("expansion: row 252 is SPROUT on 1, #1, types 12/3, HP 99, evolves into 2,");
});
