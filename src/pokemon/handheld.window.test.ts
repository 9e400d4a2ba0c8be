/*
 * Drives the launcher's window through the handheld features, once for Colosseum and once for XD.
 * The tests of one game share a player, a home folder and a memory card, and they run in order:
 * the save and BIOS chosen in the first are what the running game reports in the last, and Pokémon
 * brought over stay on the card. Checks go through the page's text where they can, and through the
 * files on disk where the result must have been written.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { gbaSave } from "../../world/handheld/gba.ts";
import { handheldPlayer } from "../../world/handheld/player.ts";
import { atRest } from "../../world/launcher.ts";
import { plugInController, unreachedControls } from "../../world/page/controller.ts";
import { barriers } from "../../world/page/page-checks.ts";
import { readCard } from "../saves/model/card.ts";
import { everyPokemon } from "../saves/model/save-model.ts";
import { readGen3 } from "./handheld/gen3-save.ts";

describe.each([
  ["colosseum", "Colosseum"],
  ["xd", "XD"],
] as const)("with %s", (game, name) => {
  // Made while the tests are being collected, with a random ending, so the two games never share a
  // folder.
  const folder = mkdtempSync(join(tmpdir(), "handheld-"));
  let player: Awaited<ReturnType<typeof handheldPlayer>>;

  beforeAll(async () => {
    player = await handheldPlayer(folder, { game });
  });
  afterAll(async () => {
    // The player goes first, so that nothing still uses the folder when it is deleted.
    await player.close();
    rmSync(folder, { recursive: true, force: true });
  });

  const at = (selector: string) => player.page.locator(selector);
  // Polls, as the page draws its answers later. A plain string only has to occur somewhere in the
  // text; a pattern can be tied to the start with `^`.
  const reads = (selector: string, words: string | RegExp) =>
    expect.poll(() => at(selector).innerText(), { timeout: 20_000 }).toMatch(words);
  // The expression is a string because `teko` exists in the page and not in this process. All log
  // lines are joined, so the words may stand in any of them.
  const logs = (words: string) =>
    expect
      .poll(
        () => player.page.evaluate("teko.state().then(({ logs }) => logs.map(({ text }) => text).join())"),
        { timeout: 30_000 },
      )
      .toContain(words);
  // Keys count from zero: `box:0:20` is the 21st slot of the first box.
  const tile = (key: string) => at(`#import-grid [data-key="${key}"]`);
  // Reads the card from disk at each call, so it shows what was really written and not what the
  // page claims.
  const saved = () => everyPokemon(readCard(player.world.cards[game], game)!).map(({ nickname }) => nickname);

  test("a save found on the computer is linked, and given Jirachi from the Bonus Disc", async () => {
    const { page, press, pick, answer, world } = player;
    await player.showGbaTab();
    await reads("#gba-status", /^Choose your save to link a GBA/);
    // A dot doesn't match a line break, so the pattern spells out the row's three lines. The third
    // holds either what stops the save from linking or its button.
    await reads(
      "#gba-found",
      /JUNO's FireRed\/LeafGreen: 6 Pokémon, 37:30 played\n.*\nSave inside a Pokémon Center/,
    );
    // A minute more of play time, 37:31 after 37:30, tells this save's row from the earlier one.
    const played = gbaSave("frlg", { trainer: { name: "JUNO", id: 7 }, playTime: [37, 31] });
    writeFileSync(join(world.home, ".config/retroarch/saves/FireRed.srm"), played);
    // The tab searches again when its window gets the focus, so this stands in for the player
    // coming back from a game.
    await page.evaluate(() => dispatchEvent(new Event("focus")));
    await reads("#gba-found", /JUNO's FireRed\/LeafGreen: 1 Pokémon, 37:31 played\n.*\nUse this save/);
    await page.locator("#gba-found .row", { hasText: "ASTER" }).getByRole("button").click();
    await reads("#gba-status", "Ready: when the game asks for a Game Boy Advance, it links with your save.");
    // The list of found saves is hidden once socket 2 has a save.
    expect(await at("#gba-found").isHidden()).toBe(true);

    await press("Change save");
    await pick("DS/Black.sav");
    // The refused file must leave the link as it was: Jirachi goes to ASTER's save below.
    await reads("#message", "Black.sav isn't a GBA save: it's too big.");
    await press("Receive Jirachi");
    await answer("Choose Bonus Disc…");
    await pick("Bonus Disc.iso");
    await reads("#message", /JIRACHI joined your party, holding a \w+ Berry/);
    await reads("#gba-saves", "Your save: ASTER's Ruby/Sapphire: 4 Pokémon");
    // Four Pokémon with the gift, so it has the last place, index 3. Reading the file proves that
    // the save itself was changed.
    expect(readGen3(join(world.home, "Games/GBA/Sapphire.sav")).party[3]!.nickname).toBe("JIRACHI");

    await at("#gba-advanced summary").click();
    await press("Choose file");
    await pick("GBA/gba_bios.bin");
    await reads("#gba-dumps", "This isn't the BIOS dump we know.");
    expect(await barriers(page, '[data-pane="gba"]')).toEqual([]);
  });

  test("Pokémon of a GBA save come onto the card", async () => {
    const { page, press } = player;
    await at("#nav-pokemon").click();
    await press("Import");
    await reads("#import-menu", "Turn on Generation 4 Pokémon first");
    expect(await page.getByRole("menuitem", { name: "From a DS save" }).isDisabled()).toBe(true);
    // The comparison becomes the expected count: 1 with Colosseum, 0 with XD.
    expect(await page.getByRole("menuitem", { name: "WISHMAKER" }).count()).toBe(
      Number(game === "colosseum"),
    );
    // The focus starts on an item that can be chosen.
    expect(await at(":focus").innerText()).toMatch(/^From a GBA save/);
    expect(await barriers(page, "#import-menu")).toEqual([]);
    await page.keyboard.press("Escape");
    expect(await at("#page-pokemon").isVisible()).toBe(true);

    await player.openImport("From a GBA save", "GBA/Emerald.sav");
    await reads("#import-window header", /ROWAN's Emerald save\s+Emerald.sav · ID 06699/);
    // Chooses a party Pokémon by keyboard alone: left from the second tile to the first, then
    // Space.
    await tile("party:0:1").focus();
    await page.keyboard.press("ArrowLeft");
    await page.keyboard.press("Space");
    await reads("#import-detail", /In ROWAN's Emerald save/i);
    await at("#import-window").getByRole("button", { name: "Boxes" }).click();
    await press("Select all here");
    await reads("#import-bring", `Bring 26 Pokémon to your ${name} save`);
    // Clears the box on show only; the choice made in the party stays.
    await press("Clear these");
    await tile("box:0:0").click();
    await tile("box:0:20").click();
    await reads("#import-detail", "Eggs can't come over: hatch it first.");
    await atRest(page);
    expect(await barriers(page, "#import-window")).toEqual([]);
    // Two, though two box tiles were clicked after clearing: the party's Pokémon and `box:0:0`.
    // The egg in `box:0:20` isn't counted.
    await press(`Bring 2 Pokémon to your ${name} save`);
    await reads(
      "#import-status",
      new RegExp(`^2 Pokémon are in your ${name} save: PUDDLE in box \\d+, Treecko in box \\d+\\.$`),
    );
    await reads('#import-grid [data-key="box:0:0"]', "In your save");
    // The card may hold others too, so only these two names are asked for.
    expect(saved()).toEqual(expect.arrayContaining(["PUDDLE", "TREECKO"]));

    // The first box was on show, so going back leads round to another one, which is empty.
    await at("#import-window").getByRole("button", { name: "Previous box" }).click();
    await reads("#import-window", "This box is empty.");
    await page.keyboard.press("Escape");
    // Closing the window must also let go of the opened save, which can take a moment.
    await expect.poll(() => page.evaluate('teko.saveImport("view")')).toMatchObject({ file: null });
  });

  test("a save of a later generation names its Pokémon, and leads to the setting that lets them come", async () => {
    await player.openImport("From a Black or White save", "DS/White 2.sav");
    await tile("party:0:0").click();
    await reads("#import-detail", /Samurott · Lv. 58 · Water[\s\S]*It's a Generation 5 or 6 Pokémon/);
    // The button in the detail leads to Settings, and the import window must not stay open over
    // it.
    await player.press("Later generations");
    await at('[data-pane="generations"]').waitFor();
    expect(await at("#import-window").isVisible()).toBe(false);
  });

  test("a controller reaches all of the tab, the page, the menu and the window, and brings a Pokémon", async () => {
    const { page, pick } = player;
    // A small window, where more has to be scrolled to. The size stays for the test after this
    // one, as the page is shared.
    await page.setViewportSize({ width: 900, height: 600 });
    const pad = await plugInController(page);
    await player.showGbaTab();
    expect(await unreachedControls(page, '[data-pane="gba"]')).toEqual([]);

    await at("#nav-pokemon").click();
    await at("#import-button").focus();
    expect(await unreachedControls(page, "#page-pokemon")).toEqual([]);
    await pad("confirm");
    expect(await unreachedControls(page, "#import-menu")).toEqual([]);
    await pad("back");
    // Back closes the menu and returns the focus to the button that opened it, or a controller
    // would lose its place.
    expect([await at("#import-menu").isVisible(), await at("#import-button:focus").count()]).toEqual([
      false,
      1,
    ]);
    await pad("confirm", "next", "previous");
    expect(await at("#import-menu").isVisible()).toBe(false);
    await at("#import-button").focus();
    // The first press opens the menu, the second takes its focused item, the GBA save.
    await pad("confirm", "confirm");
    await pick("GBA/Emerald.sav");
    await at("#import-window[open]").waitFor();
    await pad("right", "confirm");
    await reads("#import-grid :focus", "✓");
    await at("#import-window").getByRole("button", { name: "Boxes" }).focus();
    await pad("confirm");
    expect(await unreachedControls(page, "#import-window")).toEqual([]);
    await at("#import-bring").focus();
    await pad("confirm");
    await reads("#import-status", `is in your ${name} save`);
    await pad("back");
    await at("#import-window").waitFor({ state: "hidden" });
    expect(await at("#page-pokemon").isVisible()).toBe(true);
  });

  test("the running game sees the GBA, takes a Pokémon itself, and scans the chosen card", async () => {
    const { page, world } = player;
    expect(await at("#ecards").isVisible()).toBe(game === "colosseum");
    // Not awaited, so that the test goes on beside the game; a rejection is swallowed, and
    // `teko.stop()` ends the game below.
    void page.evaluate("teko.play()").catch(() => {});
    // 131072 bytes is 0x20000, the size of a GBA save without an emulator's additions.
    await logs("gba: socket 2, a save of 131072 bytes, no Game Pak");
    // The BIOS picked in the first test is used, although the tab said that it isn't the known
    // dump.
    await logs("gba: power auto, volume 100, the player's BIOS");
    expect(readdirSync(join(world.home, "Teko Launcher Backups/GBA saves"))).toHaveLength(2);
    // The imports below need the running game as their source, so they wait for it.
    await expect
      .poll(() => page.evaluate("teko.pokemonPage()"), { timeout: 20_000 })
      .toMatchObject({ source: "live" });

    await player.openImport("From a 3DS save", "3DS/Omega Ruby/main");
    await reads("#import-window footer", `${name} is running, so it takes each one itself and saves.`);
    await tile("party:0:0").click();
    await reads("#import-detail", /It knows a Generation 4 move/);
    await at("#import-window").getByRole("button", { name: "Boxes" }).click();
    await tile("box:0:0").click();
    await at("#import-bring").click();
    await reads("#import-status", `Treecko is in your ${name} save`);
    // One came from the Emerald save in an earlier test and one just now: the card is kept between
    // tests.
    expect(saved().filter((nickname) => nickname === "TREECKO")).toHaveLength(2);

    // Closed on the way: the page says what became of it, and the save isn't kept open.
    world.tell("menu");
    // With the game in a menu the Pokémon has to wait, which leaves time to close the window
    // before it arrives.
    await tile("box:0:1").click();
    await at("#import-bring").click();
    await reads("#import-status", "Waiting for the game: walk around in the field");
    await at("#import-close").click();
    world.tell("field");
    await reads("#message-text", new RegExp(`^Grovyle is in your ${name} save: Grovyle in box \\d+\\.$`));
    await player.chooseImport("From a 3DS save");
    await player.answer("Cancel");
    await expect.poll(() => page.evaluate('teko.saveImport("view")')).toMatchObject({ file: null });
    expect(await at("#import-window").isVisible()).toBe(false);

    // XD has neither the WISHMAKER gift nor the e-card section, as checked above.
    if (game === "colosseum") {
      await player.chooseImport("WISHMAKER Jirachi");
      await reads("#message-text", /JIRACHI is in your PC, box \d+, holding a \w+ Berry\./);
      expect(saved()).toContain("JIRACHI");

      // The second button, counted from zero, which belongs to card 002.
      await page.getByRole("button", { name: "Scan next" }).nth(1).click();
      await reads("#ecards", "Next scan: 002 Tovan");
      await atRest(page);
      expect(await barriers(page, "#ecards")).toEqual([]);
      world.tell("scan");
      await logs(`ecard: scanned ${join(world.home, "Games/e-Reader/card-2.raw")}`);
      // Choosing a card is good for one scan: the file is empty again afterwards.
      await expect.poll(() => readFileSync(join(world.data, "ecard-next.txt"), "utf8")).toBe("");
    }
    await page.evaluate("teko.stop()");
  });
});
