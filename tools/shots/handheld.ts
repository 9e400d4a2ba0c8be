/*
 * Walks one player through linking a GBA game, receiving Jirachi twice, scanning e-cards and
 * importing from two saves, with a shot taken at each stage. All steps share one page and run in
 * order, so later ones build on what earlier ones left, such as the linked game and the smaller
 * window.
 */
import { handheldPlayer } from "../../world/handheld/player.ts";
import { take } from "../taking.ts";

export async function scene(folder: string): Promise<void> {
  const player = await handheldPlayer(folder, {
    settings: { generation4Pokemon: true, generation6Pokemon: true },
  });
  const { page, press, pick } = player;
  await player.showGbaTab();
  await page.getByText("Found on this computer:").waitFor();
  await take(page, "gba-found");
  await page.locator("#gba-found .row", { hasText: "Emerald" }).getByRole("button").click();
  await page.locator("#gba-advanced summary").click();
  // Each press names the button first, and the pick after it gives the file for that choice.
  await press("Choose Game Pak");
  await pick("GBA/Emerald.gba");
  await press("Choose file");
  await pick("GBA/gba_bios.bin");
  // The shot waits for this text, so it shows the page's reaction to a BIOS file it doesn't
  // recognise.
  await page.getByText("This isn't the BIOS dump we know.").waitFor();
  await take(page, "gba-advanced");
  await page.locator("#gba-intro").scrollIntoViewIfNeeded();
  await take(page, "gba-linked");

  await press("Receive Jirachi");
  await player.answer("Continue without it");
  await player.read(/^JIRACHI joined your party/);
  await take(page, "jirachi-gba");
  await page.locator("#message-close").click();

  await page.locator("#nav-pokemon").click();
  // nth counts from zero, so this is the second "Scan next" button. The wait below proves that the
  // click was handled.
  await page.getByRole("button", { name: "Scan next" }).nth(1).click();
  await page.getByText("Next scan: 002").waitFor();
  await page.setViewportSize({ width: 900, height: 600 });
  await page.locator("#ecards [data-next]").scrollIntoViewIfNeeded();
  await take(page, "ecards");
  await press("Import");
  await take(page, "import-menu");
  await page.getByRole("menuitem", { name: "WISHMAKER Jirachi" }).click();
  await player.answer("Continue without it");
  await player.read(/^JIRACHI is in your/);
  await take(page, "jirachi-colosseum");

  await player.openImport("From a GBA save", "GBA/Emerald.sav");
  await page.locator('[data-key="party:0:2"]').click();
  await page.locator('[data-key="party:0:0"]').click();
  await take(page, "import-party");
  await page.locator("#import-close").click();

  await player.openImport("From a Black or White save", "DS/Black.sav");
  await page.locator("#import-window").getByRole("button", { name: "Boxes" }).click();
  for (const slot of [0, 1]) await page.locator(`[data-key="box:0:${slot}"]`).click();
  await page.locator("#import-bring").click();
  await page.locator("#import-status p").waitFor();
  // These three are clicked after the first two were brought over and are never brought
  // themselves, so the shot holds a status message and further clicked slots together.
  for (const slot of [7, 8, 20]) await page.locator(`[data-key="box:0:${slot}"]`).click();
  await take(page, "import-boxes");
  await player.close();
}
