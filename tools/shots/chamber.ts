/*
 * Takes pictures of the jukebox's chamber for both games, each in a lived-in world of its own. A
 * rehearsal is brought to a moment once in the highest tier and then redrawn in the lower ones, so
 * the pictures of a moment differ only in quality. Last comes the chamber behind the list.
 */
import { join } from "node:path";
import { TIERS } from "../../src/jukebox/dance/quality.ts";
import { livedInWorld } from "../../world/index.ts";
import { atRest, openLauncher } from "../../world/launcher.ts";
import { rehearsal } from "../../world/page/chamber-window.ts";
import { SHOTS } from "../taking.ts";

/** The world's songs drop on beat 80, where the ring leaves the floor. */
const MOMENTS = { rest: null, beat: 36.25, hop: 80.5 };
/**
 * The last index; the loop below counts down from it to 0.
 */
const HIGH = TIERS.length - 1;

/** Both halls at rest, on a beat and in a hop, in every tier. */
export async function scene(folder: string): Promise<void> {
  for (const game of ["colosseum", "xd"] as const) {
    const world = await livedInWorld(join(folder, game), { game });
    const { page, close } = await openLauncher({ ...world, size: { width: 1280, height: 760 } });
    try {
      const chamber = await rehearsal(page, "mirrorbo");
      await atRest(page);
      for (const [moment, beat] of Object.entries(MOMENTS)) {
        await chamber.evaluate((own, [to, tier]) => own.upTo(to, tier), [beat, HIGH] as const);
        for (let tier = HIGH; tier >= 0; tier--) {
          // `upTo` has already drawn the highest tier, so only the lower ones need a redraw.
          if (tier < HIGH) await chamber.evaluate((own, lower) => own.redraw(lower), tier);
          await page.screenshot({ path: join(SHOTS, `chamber-${game}-${moment}-${TIERS[tier]!.name}.png`) });
        }
      }
      await page.keyboard.press("Escape");
      await page.getByRole("button", { name: "List", exact: true }).click();
      await atRest(page);
      await page.screenshot({ path: join(SHOTS, `chamber-${game}-veiled.png`) });
    } finally {
      // The launcher still uses the world's files, so it closes first, also after a failure.
      await close();
      await world.close();
    }
  }
}
