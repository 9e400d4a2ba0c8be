import { EventEmitter } from "node:events";
import { expect, test, vi } from "vitest";
import { cardsHome } from "../../../world/saves/cards.ts";
import type { Run } from "../../play/run.ts";
import type { GameLink } from "../../port/running/game-link.ts";

test("a story with edits that outlives its launcher isn't hosted from the next one either", async () => {
  const { home, env, remove } = cardsHome();
  for (const [name, value] of Object.entries(env)) vi.stubEnv(name, value);
  async function newLauncher() {
    vi.resetModules();
    const { openLauncher } = await import("../../../world/port/installed-game.ts");
    openLauncher(home);
    return import("./story-coop.ts");
  }
  const link = Object.assign(new EventEmitter(), { linked: true, has: () => true, send() {} });

  const first = await newLauncher();
  await first.coopAdditions.coop({ variables: { TEKO_STORY_EDITS: "edits.txt" } } as unknown as Run);
  const next = await newLauncher();
  next.coopAdditions.hostLive(link as unknown as GameLink, "colosseum");
  await expect(next.playTogether({ mode: "host" })).rejects.toThrow("plays with your Story editor edits");
  remove();
}, 60_000);
