/*
 * Opens the launcher and its jukebox window, sends each a different zoom, and checks that neither
 * takes the other's.
 */
import { expect, onTestFinished, test } from "vitest";
import { openLauncher } from "../../../world/launcher.ts";

test("each window has a zoom of its own, though both show the same address", async () => {
  const launcher = await openLauncher();
  onTestFinished(launcher.close);
  const { page, main } = launcher;
  // The wait begins before the window is asked for, so its opening can't be missed.
  const [jukebox] = await Promise.all([
    page.context().waitForEvent("page"),
    page.evaluate("teko.jukeboxWindowOpen()"),
  ]);
  await jukebox.waitForFunction(() => "teko" in window);
  await main.evaluate(({ BrowserWindow }) => {
    for (const { webContents } of BrowserWindow.getAllWindows())
      webContents.send("zoom", webContents.getURL().includes("?window=") ? 0.75 : 0.5);
  });
  const zooms = () => Promise.all([page, jukebox].map((one) => one.evaluate("teko.zoomFactor()")));
  // Sending doesn't wait for the page, so the zooms are polled.
  await expect.poll(zooms).toEqual([0.5, 0.75]);
});
