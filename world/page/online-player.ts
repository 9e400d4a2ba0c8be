import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect } from "vitest";
import type { Teko } from "../../src/page/bridge.ts";
import { defaultSet } from "../../src/rules/team-sets.ts";
import type { GameId } from "../../src/settings/games.ts";
import { livedInWorld } from "../index.ts";
import { openLauncher } from "../launcher.ts";
import { type Player, playerAt } from "./player.ts";

type Asked<Name extends keyof Teko> = Teko[Name] extends (...args: infer Args) => infer Answer
  ? { args: Args; answer: Awaited<Answer> }
  : never;

type Choices = {
  name: string;
  game?: GameId;
  env?: Record<string, string>;
  args?: string[];
  settings?: Record<string, unknown>;
};

/** Six species, each with a move that it learns by level. */
const TEAM = [
  [1, 33],
  [4, 10],
  [7, 33],
  [25, 84],
  [66, 67],
  [74, 33],
] as const;

/** The presses of the Online page. */
export const onlinePresses = ({ page, button, press }: Player) => ({
  button: (label: string | RegExp, within = "#page-online") => button(label, within),
  press: (label: string | RegExp, within = "#page-online") => press(label, within),
  /** Goes to the Online page, in one of its modes. */
  async open(mode: "coop" | "battles" | "replays"): Promise<void> {
    await page.locator("#nav-online").click();
    await page.locator(`#online-tab-${mode}`).click();
  },
  /** Chooses in the room's options, each by its label. */
  async choose(options: Record<string, string>): Promise<void> {
    for (const [label, option] of Object.entries(options))
      await page
        .locator("#online-options")
        .getByLabel(label, { exact: true })
        .selectOption({ label: option });
  },
});

export type OnlinePlayer = Awaited<ReturnType<typeof onlinePlayer>>;

/** A launcher in a lived-in world of its own, with a party of six and no replays. `env` names a room server shared with others. */
export async function onlinePlayer({ name, game = "colosseum", env, args, settings = {} }: Choices) {
  const folder = mkdtempSync(join(tmpdir(), "online-"));
  const sets = TEAM.map(([species, move]) => ({ ...defaultSet(species), moves: [move] }));
  const parties = [{ id: "six", name: "Six", members: sets.map(({ species }) => species), sets }];
  const online = { trainer: name, parties, selected: "six", size: 6 };
  const world = await livedInWorld(folder, { game, settings, preferences: { online } });
  rmSync(join(world.data, "replays"), { recursive: true });
  const launcher = await openLauncher({
    ...world,
    args,
    env: { ...world.env, WORLD_BATTLE_PACE: "10", ...env },
  });
  const hold = `${world.env.WORLD_GAME_COMMANDS}.hold`;

  /** Asks over the bridge, as the page does. */
  const ask = <Name extends keyof Teko>(method: Name, ...args: Asked<Name>["args"]) =>
    launcher.page.evaluate(`teko.${method}(...${JSON.stringify(args)})`) as Promise<Asked<Name>["answer"]>;
  const state = async () => (await ask("state")).online!;
  const player = playerAt(launcher);
  const { words, log } = player;

  return {
    ...player,
    ...onlinePresses(player),
    /** Waits until this part of the page shows these words. */
    shows: (selector: string, text: string | RegExp) =>
      expect.poll(() => words(selector), { timeout: 30_000 }).toMatch(text),
    world,
    launcher,
    ask,
    state,
    /** Waits until the online state holds all this. */
    sees: (part: object) => expect.poll(state, { timeout: 20_000 }).toMatchObject(part),
    /** Waits until the activity log has these words. */
    reads: (text: string | RegExp) => expect.poll(log, { timeout: 20_000 }).toMatch(text),
    /** Has this player's game wait before a turn of its battles; without one, play on. */
    holdAt: (turn?: number) => writeFileSync(hold, String(turn ?? "")),
    async close(): Promise<void> {
      await launcher.close();
      await world.close();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
