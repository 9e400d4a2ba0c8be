/** What the feature pages are built of, side by side: tiles, pills, bars, the stage in each of its states. */
import { creatureFiles } from "../../world/creatures/creature-files.ts";
import { speciesOf, TYPES } from "../../world/creatures/facts/facts.ts";
import type { Kit } from "../../world/page/turntable-kit.ts";
import { turntableWindows } from "../../world/page/turntable-window.ts";
import { take } from "../taking.ts";

/**
 * This declares a type and creates no value. The page that runs sheets has to supply kit itself.
 */
declare const kit: Kit;

/**
 * Gathers one creature's facts, model and picture before the page is involved. The picture becomes
 * a data URL, so the page needs no further request to show it.
 */
function creature(national: number) {
  const { name, types, stats } = speciesOf(national);
  const { model, body } = creatureFiles(national, { bodySize: 96 });
  return { national, name, types, stats, model, src: `data:image/png;base64,${body.toString("base64")}` };
}
type Creature = ReturnType<typeof creature>;

/** Runs in the page. */
function sheets([creatures, types]: readonly [Creature[], string[]]) {
  // Playwright sends the function to the page as source text. Imports and helpers of this module
  // don't exist there, so everything below may use just the arguments and the page's own kit.
  const { html } = kit;
  const root = kit.emptyPage();
  // Views are made once and reused by the sheets. They keep the order of creatures, so one index
  // finds both the view and its model.
  const views = creatures.map(({ name }) => kit.createStageView({ id: name, label: name }));

  function draw(page: unknown, shown: number[] = []): void {
    // Views are released before the new markup replaces the old, then only the listed ones get a
    // model. A sheet that passes no list leaves them all released.
    for (const view of views) view.release();
    kit.render(html`<div class="full-page">${page}</div>`, root);
    for (const i of shown) {
      const { model } = creatures[i]!;
      // Pausing comes before showing, so the model isn't left running while the shot is taken.
      views[i]!.setPaused(true);
      views[i]!.show(kit.parseModel(model), kit.parseClip(model, 0));
    }
  }

  // The position decides what a tile demonstrates, not the creature. Tile 1 is picked, 3 is
  // shadow, 4 is edited, 6 is grey and 7 has no picture. Tile 5 carries all three marks, since 5 %
  // 3 is 2. Fewer than eight tiles would drop some cases. Captions are padded, so 3 becomes #003.
  const tiles = (layout: "row" | "card" | "slot", count: number) =>
    creatures.slice(0, count).map(({ src, name, national }, i) =>
      kit.spriteTile({
        layout,
        name,
        src: i === 7 ? null : src,
        caption: `#${String(national).padStart(3, "0")}`,
        picked: i === 1,
        marks: { shiny: i % 3 === 2, shadow: i === 3 || i === 5, edited: i === 4 || i === 5 },
        dimmed: i === 6 ? "grey" : null,
      }),
    );
  // more is spread last and so overrides the defaults, which is how stage 8 ends up with no types.
  const staged = (i: number, more: Partial<Parameters<Kit["stage"]>[0]> = {}) =>
    kit.stage({ view: views[i]!.element, types: creatures[i]!.types, ...more });
  // Index 1 is also the picked tile and the staged view, so the list, the stage and the sheet
  // agree on one creature.
  const picked = creatures[1]!;
  const retry = () => {};

  // Nothing is drawn yet. Each function replaces the whole page when called, so the shots can be
  // taken one by one.
  return {
    page: () =>
      draw(
        html`<header class="page-head">
            <div><h1 class="page-title">A full page</h1><p class="page-lead">A list, a stage and a sheet.</p></div>
            <div class="actions"><button type="button">Refresh</button></div>
          </header>
          <div class="panes">
            <div class="pane narrow">
              <label class="search-field"><i class="icon icon-search"></i><input type="search" placeholder="Search"></label>
              <div class="filter-chips"><button aria-pressed="true">All 386</button><button>Obtainable 52</button></div>
              <div class="scrolls">${tiles("row", 12)}</div>
            </div>
            <div class="pane">
              ${staged(1, {
                controls: html`<button aria-pressed="true">Shiny</button><select><option>Idle</option></select>`,
                footer: html`<button>Pause</button><input type="range"><span class="figures">31 / 60</span>`,
              })}
              <div class="sheet panes" .style=${"flex: none; gap: 2rem"}>
                <div class="pane"><h2>${picked.name}</h2>${kit.typePills(picked.types)}</div>
                <div class="pane">${kit.statBars(picked.stats)}</div>
              </div>
            </div>
          </div>`,
        [1],
      ),
    tiles: () =>
      draw(html`${kit.typePills(types)} ${kit.typePills(types, { small: true })}
        <div class="sprite-grid">${tiles("card", 8)}</div>
        <div class="sprite-grid">${tiles("slot", 10)}</div>
        <div class="sheet">${kit.statBars([20, 55, 80, 105, 130, 255])}</div>`),
    // The first row has plain stages, the second adds a status to each. Views 6, 7 and 8 are
    // absent from the list at the end, because waiting, empty and failed stages have no model to
    // show; 5 has one beside its note.
    stages: () =>
      draw(
        [
          [staged(0), staged(2), staged(3), staged(4)],
          [
            staged(5, { status: { kind: "note", text: "It looks the same." } }),
            staged(6, { status: { kind: "waiting", text: "Reading your disc…" } }),
            staged(7, { status: { kind: "empty", text: "It has no model on this disc." } }),
            staged(8, { types: [], status: { kind: "failed", text: "The model is damaged.", retry } }),
          ],
        ].map(
          (row) =>
            html`<div class="panes">${row.map((stage) => html`<div class="pane">${stage}</div>`)}</div>`,
        ),
        [0, 2, 3, 4, 5],
      ),
    states: () =>
      draw(html`<div class="panes">
        ${kit.needsDisc({ text: "The Pokédex reads every Pokémon from your own disc." })}
        ${kit.pageWaiting("Reading your disc…")} ${kit.pageFailed("The game disc has no Pokémon data.", retry)}
      </div>`),
  };
}

export async function scene(): Promise<void> {
  const windows = await turntableWindows();
  const { page } = await windows.open();
  // Twelve creatures fill the longest list, and their order fixes which one gets which mark.
  // Moving an entry changes the shots.
  const creatures = [3, 6, 130, 151, 146, 197, 196, 249, 376, 282, 248, 350].map(creature);
  const types = [...TYPES, "Fairy", "Shadow"];
  // The handle keeps the returned functions alive in the page. A plain evaluate would have to copy
  // the result out, and functions can't be copied.
  const drawn = await page.evaluateHandle(sheets, [creatures, types] as const);
  for (const name of ["page", "tiles", "stages", "states"] as const) {
    // This callback also runs in the page, where all is the object behind the handle and one is
    // the sheet's name.
    await drawn.evaluate((all, one) => all[one](), name);
    await take(page, `parts-${name}`);
  }
  await windows.close();
}
