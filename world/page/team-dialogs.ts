/*
 * Bundles the dialogs from the sources and evaluates them in a page as the global `dialogs`.
 * `lendDialogs` must run before `openBuilder`, whose callbacks add each kept party, or "removed",
 * to `dialogs.kept` for the test to read. `importTeam` then works on the builder that is open.
 */
import { join } from "node:path";
import { build } from "esbuild";
import type { Page } from "playwright-core";
import type { openPokemonEditor, setGameRunning } from "../../src/pokemon/editor/page/pokemon-editor.ts";
import type { Party } from "../../src/settings/online-setup.ts";
import type { openTeamBuilder } from "../../src/teams/page/team-builder.ts";

/** Opens the team builder and the save editor in a real launcher, as the pages do that lead to them. */

declare global {
  var dialogs: {
    openTeamBuilder: typeof openTeamBuilder;
    openPokemonEditor: typeof openPokemonEditor;
    setGameRunning: typeof setGameRunning;
    /** What they have handed back, the latest last. */
    kept: (Party | "removed")[];
  };
}

/**
 * The paths are resolved against `src`, the `resolveDir` given to the build.
 */
const KIT = `
  export { openTeamBuilder } from "./teams/page/team-builder.ts";
  export { openPokemonEditor, setGameRunning } from "./pokemon/editor/page/pokemon-editor.ts";
  export const kept = [];`;

export async function lendDialogs(page: Page): Promise<void> {
  const { outputFiles } = await build({
    stdin: { contents: KIT, resolveDir: join(import.meta.dirname, "../../src") },
    bundle: true,
    write: false,
    globalName: "globalThis.dialogs",
  });
  // The closing `null` becomes the result, so the bundle's exports aren't sent back.
  await page.evaluate(`${outputFiles[0]?.text}; null`);
}

/**
 * Options travel as JSON, which drops functions; `keep` and `remove` are therefore written into
 * the script, after the spread.
 */
export const openBuilder = (
  page: Page,
  party: Party | null,
  options: Partial<Parameters<typeof openTeamBuilder>[1]> = {},
): Promise<void> =>
  page.evaluate(`dialogs.openTeamBuilder(${JSON.stringify(party)}, {
    ...${JSON.stringify(options)},
    keep: (party) => dialogs.kept.push(party),
    remove: () => dialogs.kept.push("removed"),
  })`);

/**
 * Both buttons are called Import, so each is sought within its own part.
 */
export async function importTeam(page: Page, text: string): Promise<void> {
  await page.locator("#team-builder").getByRole("button", { name: "Import" }).click();
  await page.getByLabel("Team text").fill(text);
  await page.locator("#team-text").getByRole("button", { name: "Import" }).click();
}

/**
 * Six members parted by blank lines, from a full entry (EVs 4 + 252 + 252 = 508) to a bare name.
 */
export const TEAM_TEXT = `Ember (Typhlosion) (M) @ Charcoal
Ability: Blaze
EVs: 4 HP / 252 SpA / 252 Spe
Timid Nature
- Flamethrower
- Thunder Punch
- Hidden Power [Grass]
- Surf

Espeon @ Lum Berry
Shiny: Yes
Modest Nature
- Psychic
- Calm Mind

Umbreon @ Leftovers
Calm Nature
- Feint Attack
- Toxic

Flygon
- Earthquake

Metagross @ Choice Band
- Meteor Mash

Milotic`;
