import type { Page } from "playwright-core";
import type { Launcher } from "../launcher.ts";

/** What a player does on every page of the launcher's window. */

export function atPage(page: Page) {
  const button = (name: string | RegExp, within = "main, dialog, #console") =>
    page.locator(within).getByRole("button", { name, exact: true }).first();
  return {
    page,
    button,
    press: (name: string | RegExp, within?: string) => button(name, within).click(),
    go: (name: string) =>
      page.getByRole("navigation", { name: "Pages" }).getByRole("button", { name }).click(),
    async openSettings(tab: string): Promise<void> {
      await page.locator("#settings-cog").click();
      await page.locator(`[data-tab="${tab}"]`).first().click();
    },
    /** Waits until the player can read these words, with no others around them. */
    read: (words: string | RegExp) =>
      page.getByText(words, { exact: true }).filter({ visible: true }).first().waitFor(),
    /** All that these parts of the page show, as one line. */
    words: async (selector: string) =>
      (await page.locator(`${selector}:visible`).allInnerTexts()).join(" ").replace(/\s+/g, " "),
    /** The activity log, with all that the game printed. */
    log: () =>
      page.evaluate<string>("teko.state().then(({ logs }) => logs.map(({ text }) => text).join('\\n'))"),
  };
}

export function playerAt(launcher: Launcher) {
  return {
    ...atPage(launcher.page),
    /** Answers the system's own dialog, with a file if it asks for one. */
    async answer(button: string, ...files: string[]): Promise<void> {
      await (await launcher.dialog()).press(button, ...files);
    },
  };
}

export type Player = ReturnType<typeof playerAt>;
