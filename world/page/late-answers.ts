import { appendFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { Channel } from "../../src/app/channels.ts";
import type { World } from "../world.ts";

/** Keeps the main process's true answers from the page for a while, as a slow disc would. */

// The page's bridge is frozen, so this joins the preload script; all that the two share is the document.
const BETWEEN = `;{
  const { ipcRenderer } = require("electron");
  const invoke = ipcRenderer.invoke.bind(ipcRenderer);
  const counts = { asked: 0, kept: 0 };
  const count = (what, more) => (document.documentElement.dataset[what] = counts[what] += more);
  ipcRenderer.invoke = (channel, ...args) => {
    count("asked", 1);
    return invoke(channel, ...args).finally(async () => {
      count("asked", -1);
      if (document.documentElement.dataset.late !== channel) return;
      count("kept", 1);
      await new Promise((go) => addEventListener("answer-now", go, { once: true }));
      count("kept", -1);
    });
  };
}`;

/** Before the launcher is opened in this world. */
export const allowLateAnswers = ({ app }: World): void =>
  appendFileSync(join(app, "preload.cjs"), `\n${BETWEEN}`);

/** Waits until the page has every answer that isn't kept from it, and asks nothing more. */
export const allAnswered = (page: Page): Promise<void> =>
  page.evaluate(async () => {
    for (let quiet = 0; quiet < 2; quiet = document.documentElement.dataset.asked === "0" ? quiet + 1 : 0) {
      await new Promise(requestAnimationFrame);
    }
  });

/** Keeps back the answer to what `ask` has the page ask on a channel, until all of `meanwhile` is answered. */
export async function answerLate(
  page: Page,
  channel: Channel,
  ask: () => Promise<unknown>,
  meanwhile: () => Promise<unknown>,
): Promise<void> {
  const root = page.locator("html");
  await root.evaluate((html, late) => html.setAttribute("data-late", late), channel);
  try {
    await ask();
    await page.waitForFunction(() => Number(document.documentElement.dataset.kept) > 0);
    await root.evaluate((html) => html.removeAttribute("data-late"));
    await meanwhile();
    await allAnswered(page);
  } finally {
    await root.evaluate((html) => {
      html.removeAttribute("data-late");
      dispatchEvent(new Event("answer-now"));
    });
  }
  await allAnswered(page);
}
