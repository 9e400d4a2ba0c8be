/*
 * Plays through the life of an imported character in a real launcher window, once for each game.
 * The steps depend on each other: the import makes the store's folder, the later steps change or
 * read what is in it, and the removal at the end must empty the store. What the window says is
 * checked against the files on disk and against the state that the running game reports.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { livedInWorld } from "../../../world/index.ts";
import { openLauncher } from "../../../world/launcher.ts";

test.each([
  ["colosseum", "hero: field model with 31 joints and 6 clips", "hero: 5 rides"],
  ["xd", "hero: field model with 31 joints and 155 clips", "hero: 9 rides"],
] as const)(
  "in %s a character is imported, shown, given roles, saved, played as and removed",
  async (game, field, rides) => {
    const folder = mkdtempSync(join(tmpdir(), "own character "));
    // Vitest runs these in reverse order, so the launcher closes first, then the world, and the
    // folder goes last, when neither uses it any more.
    onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
    const world = await livedInWorld(folder, { game });
    onTestFinished(world.close);
    const launcher = await openLauncher(world);
    onTestFinished(launcher.close);
    const { page } = launcher;
    const store = join(world.data, "imported-models");
    // The exact name matters: "Remove" would otherwise match "Remove…" too, and "Play" would match
    // "Play the story as Juniper".
    const press = (name: string) =>
      page.locator("main, dialog").getByRole("button", { name, exact: true }).click();
    const told = (text: string) =>
      page.getByText(text).filter({ visible: true }).first().waitFor({ timeout: 60_000 });
    async function choose(button: string, file: string, answer: string): Promise<void> {
      await press(button);
      await (await launcher.dialog()).press(answer, file);
    }
    async function remove(): Promise<void> {
      await page.locator("#nav-customize").click();
      await press("Remove…");
      await press("Remove");
    }

    await page.locator("#nav-customize").click();
    // Without a graphics card a playing motion takes the time of everything else.
    await page.getByRole("button", { name: "Pause" }).dispatchEvent("click");
    // A game disc stands in for a wrong choice of file; the import after it shows that the refusal
    // does no lasting harm.
    await choose("Import model…", world.discs[game], "Open");
    await told("That isn't a .glb file");
    await choose("Import model…", join(world.downloads, "Juniper.glb"), "Open");
    await told("Imported Juniper.");
    await page.getByLabel("Motion", { exact: true }).selectOption("walk");
    await page.locator("#customize-stage.ready").waitFor();

    const [name = ""] = readdirSync(store);
    await page.getByLabel("Standing", { exact: true }).selectOption({ label: "Wave" });
    // Only the standing animation was picked by hand; walk and run have their clips from the
    // import. The file is polled because the choice reaches the disk some time after the click.
    await expect
      .poll(() => JSON.parse(readFileSync(join(store, name, "info.json"), "utf8")).roles)
      .toEqual({ idle: 3, walk: 1, run: 2 });
    await press("Turn round");
    await told("Juniper faces the other way now.");
    const saved = join(world.downloads, "Saved.pkx");
    await choose("Save model…", saved, "Save");
    await told("Saved.pkx");
    expect(readFileSync(saved).equals(readFileSync(join(store, name, "model.pkx")))).toBe(true);

    await press("Play the story as Juniper");
    await page.locator("#nav-play").click();
    await press("Play");
    // The state is searched as JSON text, so each match ends at a quote or a backslash. It is null
    // until a line appears, which the poll takes as not yet equal.
    const said = async () =>
      JSON.stringify(await page.evaluate("teko.state()")).match(
        /(hero: |The story plays|The imported)[^"\\]*/g,
      );
    await expect
      .poll(said, { timeout: 90_000 })
      .toEqual([
        "The story plays as Juniper (Customize).",
        "hero: plays as the player's character",
        field,
        expect.stringContaining("hero: battle model with snag motions"),
        rides,
      ]);

    // The first removal must be refused while the game runs, and the character's folder for this
    // game must still hold its one entry. Once the game has exited, the same clicks succeed.
    await remove();
    await told("The story is being played as this character.");
    expect(readdirSync(join(store, name, "game", game))).toHaveLength(1);
    await page.locator("#nav-play").click();
    world.tell("exit 0");
    await told("Ready to play");
    await remove();
    await told("Removed Juniper.");
    expect(await page.locator(":focus").textContent()).toContain("Wes");
    expect(readdirSync(store)).toEqual([]);
  },
);
