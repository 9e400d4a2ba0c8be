/*
 * Checks the pure arithmetic of layout without a page: exact places for one measured window, then
 * rules that must hold across window sizes, with too little room and during setup. Each test
 * starts from the same ready measure and overrides only what it is about.
 */
import { describe, expect, it } from "vitest";
import { edge, layout, type StageMeasure } from "./play-stage.ts";

const ready: StageMeasure = {
  W: 1280,
  H: 800,
  pageTop: 60,
  active: "colosseum",
  panel: false,
  aspect: { colosseum: 0, xd: 0 },
  play: { left: 330, right: 950, top: 600 },
  visibleBottom: 690,
  banner: null,
  band: 0,
  headlineHeight: 24,
};

describe("the stage's layout", () => {
  // An aspect of 0 makes layout use a name's shape. Colosseum's middle is 1280 × 37.1 / 100 =
  // 474.88 across; down, it is (586 - 64) / 2 = 261, where 586 is Play's top less 14 and 64 is
  // kept for mark, gap and headline.
  it("places names, for want of logos, on both sides of the line", () => {
    const { colosseum, xd, headline } = layout(ready);
    expect(colosseum.cx).toBeCloseTo(474.88, 2);
    expect(colosseum.cy).toBeCloseTo(261, 2);
    expect(colosseum.w).toBeCloseTo(535.46, 2);
    expect(xd.cx).toBeCloseTo(1101.35, 2);
    expect(xd.cy).toBeCloseTo(278, 2);
    expect(xd.w).toBeCloseTo(317.3, 2);
    expect(headline?.top).toBeCloseTo(412.55, 2);
  });

  it("keeps Colosseum left of the line and XD right of it, clear of it and of Play, whatever the window", () => {
    for (const active of ["colosseum", "xd"] as const) {
      for (const [W, H] of [
        [900, 600],
        [1080, 760],
        [1920, 1080],
        [3440, 1440],
      ] as const) {
        const play = { left: W / 2 - 310, right: W / 2 + 310, top: H - 250 };
        const measure = { ...ready, W, H, active, play, visibleBottom: H - 130 };
        const { colosseum, xd } = layout(measure);
        // The line runs further left the lower it gets, so Colosseum's lower right corner and XD's
        // upper left one come nearest to it.
        expect(colosseum.cx + colosseum.w / 2).toBeLessThan(edge(measure, colosseum.cy + colosseum.h / 2));
        expect(xd.cx - xd.w / 2).toBeGreaterThan(edge(measure, xd.cy - xd.h / 2));
        const chosen = active === "xd" ? xd : colosseum;
        expect(chosen.cy + chosen.h / 2).toBeLessThan(play.top);
      }
    }
  });

  it("gives a logo without room no width, never less", () => {
    const { colosseum, xd } = layout({ ...ready, W: 60, play: { left: 0, right: 60, top: 4 } });
    expect([colosseum.w, xd.w]).toEqual([0, 0]);
  });

  it("puts the logo in the band while setting up, and the headline beside a banner on its side", () => {
    const setup = { ...ready, panel: true, band: 114 };
    const { colosseum, headline } = layout(setup);
    // The band of 114 less 6, 30 and 4 leaves a height of 74.
    expect(colosseum.cy - colosseum.h / 2).toBeCloseTo(6);
    expect(colosseum.h).toBeCloseTo(74);
    expect(colosseum.cx).toBeCloseTo(474.88);
    expect(headline).toBeUndefined();

    const banner = { left: 28, right: 268, top: 120, bottom: 170 };
    const beside = layout({ ...setup, banner }).headline;
    expect(beside?.top).toBe(120);
    // The headline starts 14 past the banner's right side: 268 + 14 = 282.
    expect((beside?.cx ?? 0) - (beside?.maxWidth ?? 0) / 2).toBeCloseTo(282);
    expect(layout({ ...setup, active: "xd", banner }).headline).toBeUndefined();
  });
});
