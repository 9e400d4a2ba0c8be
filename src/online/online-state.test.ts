/*
 * Checks that a burst of broadcastOnline calls becomes one push, with the state read when the
 * timer fires.
 */
import { expect, test, vi } from "vitest";
import { cardsHome } from "../../world/saves/cards.ts";
import { sendEventsTo } from "../main/events.ts";
import { useFolders } from "../main/folders.ts";
import { readPreferences, useConfig } from "../main/preferences.ts";
import { beginBattle } from "./battle/battle-record.ts";
import { broadcastOnline, type OnlineState } from "./online-state.ts";

test("a room's thousand notices are one push, which has the last of them", async () => {
  const { home, env, remove } = cardsHome();
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  useFolders({ data: home, resources: home });
  useConfig(readPreferences({}));
  const watchers: unknown[] = [];
  sendEventsTo((_, state) => watchers.push((state as OnlineState).battle?.watchers));
  const battle = beginBattle({ role: "host" });
  // The loop never yields, so the timer set at count 1 can't fire before count 1000; the 999 later
  // calls find a push due and return.
  for (let count = 1; count <= 1000; count++) {
    battle.watchers = count;
    broadcastOnline();
  }
  await expect.poll(() => watchers).toEqual([1000]);
  battle.watchers = 0;
  // A second push proves that the first one cleared the due mark.
  broadcastOnline();
  await expect.poll(() => watchers).toEqual([1000, 0]);
  remove();
});
