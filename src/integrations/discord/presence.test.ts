/*
 * Follows a printed line through parseLine and activity to the fields that Discord would get. The
 * cases are written as objects, turned into a line by one helper and cut down to details, state,
 * picture and caption by another. Later tests cover the online states, the buttons, and lines that
 * must be turned down.
 */
import { expect, test } from "vitest";
import { activity, parseLine, titleCase } from "./presence.ts";

/**
 * Goes through the real parser, so a case may leave fields out and gets the defaults: no area
 * becomes 0, no story becomes false.
 */
const line = (told: object) => parseLine(`[presence] ${JSON.stringify(told)}`);
const GAME = "Pokémon Colosseum";
const LEAD = { story: true, lead: "HO-OH", level: 70 };

/**
 * The trip through JSON leaves what could be sent as text; a field that activity left out reads as
 * undefined here.
 */
function shown(...given: Parameters<typeof activity>): unknown[] {
  const { details, state, assets } = JSON.parse(JSON.stringify(activity(...given)));
  return [details, state, assets.large_image, assets.large_text];
}

// "HOLE" has no picture of its own, so area 10 gives snagem_hideout, while area 9 isn't in the
// table and ends at the logo with the game's name. The 200 letters are cut to 128, one capital and
// 127 small ones; the single "A" is under two characters and its field disappears.
test.each([
  [{ mode: "boot" }, ["Starting up", undefined, "logo", GAME]],
  [{ mode: "field" }, ["Starting up", undefined, "logo", GAME]],
  [{ mode: "menu", place: "PYRITE BLDG" }, ["In the menus", undefined, "logo", GAME]],
  [{ mode: "movie" }, ["Watching a cutscene", undefined, "logo", GAME]],
  [
    { mode: "field", place: "PYRITE BLDG", ...LEAD },
    ["Pyrite Building", "Lead: Ho-Oh, Lv. 70", "pyrite_town", "Pyrite Building"],
  ],
  [{ mode: "scene", place: "HOLE", area: 10 }, ["Hole", "Watching a cutscene", "snagem_hideout", "Hole"]],
  [{ mode: "field", place: "constructor", area: 9 }, ["Constructor", undefined, "logo", GAME]],
  [
    { mode: "battle", place: "THE UNDER", opponent: "LADY VENUS", ...LEAD },
    ["The Under", "Battling Lady Venus", "the_under", "Lead: Ho-Oh, Lv. 70"],
  ],
  [{ mode: "battle", story: true }, ["In a battle", "In a battle", "logo", GAME]],
  [{ mode: "battle", ...LEAD, story: false, opponent: "X" }, ["Battle Mode", "Battling X", "logo", GAME]],
  [{ mode: "field", place: "A".repeat(200) }, [`A${"a".repeat(127)}`, undefined, "logo", GAME]],
  [{ mode: "field", place: "A" }, [undefined, undefined, "logo", GAME]],
])("%j", (told, expected) => {
  expect(shown(line(told))).toEqual(expected);
});

test("XD's own application knows only XD's places", () => {
  const xd = { xdArt: true, areaImages: false, gameName: "XD" };
  expect(shown(line({ mode: "field", place: "OASIS" }), xd)).toContain("poke_spot");
  // Area 5 would be the_under by Colosseum's numbers, so the logo shows that the number was
  // ignored.
  expect(shown(line({ mode: "field", place: "THE UNDER", area: 5 }), xd).slice(2)).toEqual(["logo", "XD"]);
});

// The online battle wins over the menu line given with it. One watched name isn't enough for "vs",
// and players' names keep their own capitals.
test.each([
  [{ watching: ["rei", "Wes"] }, "Watching rei vs Wes"],
  [{ watching: ["rei"] }, "Watching a battle"],
  [{ opponent: "xX_rei" }, "Battling xX_rei"],
  [{ opponent: null }, "Waiting for a challenger"],
])("online, %j", (online, state) => {
  expect(shown(line({ mode: "menu" }), { online })).toEqual([
    "Online battle",
    state,
    "quarn_colosseum",
    GAME,
  ]);
});

test("only buttons that lead somewhere are sent, since Discord refuses the rest", () => {
  expect(activity(null)).not.toHaveProperty("buttons");
  expect(activity(null, { startedAt: 5, launcherUrl: "https://a", discordUrl: "https://b" })).toMatchObject({
    timestamps: { start: 5 },
    buttons: [
      { label: "Play it on PC", url: "https://a" },
      { label: "Join the Discord", url: "https://b" },
    ],
  });
});

test("what is no presence line is none, and names read as names", () => {
  const others = ['[presence]{"mode":"menu"}', "[presence] {", "[presence] null", '[presence] {"mode":"x"}'];
  expect(others.map(parseLine)).toEqual([null, null, null, null]);
  expect(["S.S. LIBRA", "KAMINKO'S HOUSE ", "ÉLITE"].map(titleCase)).toEqual([
    "S.S. Libra",
    "Kaminko's House",
    "Élite",
  ]);
});
