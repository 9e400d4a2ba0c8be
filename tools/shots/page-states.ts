/*
 * Opens pages with scripted answers in place of a working back end: a promise that never settles
 * holds a page in its waiting state, and a rejected one makes it fail. Most shots get a fresh page
 * through shown, while the online tabs share one.
 */
import { ONLINE, stateRecord } from "../../world/page/page-state.ts";
import { pageWindows } from "../../world/page/page-window.ts";
import { take } from "../taking.ts";

/** The Pokémon page, the Story editor and Online while they wait, fail or have nothing to show. */

const never = () => new Promise(() => {});
/**
 * The error is created when the page asks, not when the scene is set up, so no rejection goes
 * unhandled before then.
 */
const failing = (text: string) => () => Promise.reject(new Error(text));

export async function scene(): Promise<void> {
  const windows = await pageWindows();
  async function opened(name: string, options: Parameters<typeof windows.open>[0]) {
    const { page } = await windows.open(options);
    await page.locator(`#nav-${name}`).click();
    return page;
  }
  // Waiting for the words proves the state was reached before the shot. The name joins both parts,
  // so "story" and "failed" give story-failed.
  async function shown(name: string, state: string, words: string, options: Parameters<typeof opened>[1]) {
    const page = await opened(name, options);
    await page.locator(`#page-${name}`).getByText(words).first().waitFor();
    await take(page, `${name}-${state}`);
    await page.close();
  }

  await shown("pokemon", "waiting", "Reading your save", { answers: { "pokemon-page": never } });
  await shown("pokemon", "failed", "memory card", {
    answers: { "pokemon-page": failing("The memory card couldn't be read."), "shadowtrade-sync": never },
  });
  await shown("story", "no-disc", "needs your disc", {
    record: stateRecord({ config: { rom: "" } }),
    answers: { "story-editor": failing("No disc.") },
  });
  await shown("story", "waiting", "Reading your disc", { answers: { "story-editor": never } });
  await shown("story", "failed", "Try again", {
    answers: { "story-editor": failing("The disc file couldn't be read.") },
  });

  // One call fails and the other two succeed with empty lists, so the three tabs show both ways of
  // having nothing to list.
  const page = await opened("online", {
    record: { ...stateRecord(), online: ONLINE },
    answers: {
      "online-rooms": failing("No answer."),
      "together-rooms": () => [],
      "replays-list": () => ({ folder: "/replays", keep: 50, replays: [], game: "colosseum" }),
    },
  });
  for (const mode of ["coop", "battles", "replays"]) {
    await page.locator(`#online-tab-${mode}`).click();
    await take(page, `online-${mode}-empty`);
  }
  await windows.close();
}
