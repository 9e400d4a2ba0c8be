/*
 * Tests the way from a save or a built party to what goes to a room, and the sentences a player
 * reads when it can't. Each test gets its own folders and memory card, and `setUp` writes a
 * stand-alone text as the game's binary, from which the features are read. Saves are written with
 * `place.save` and read back through the real code. The order within a test matters, as the
 * configuration, the party facts and the story cache live in modules: `setUp` comes before
 * `readPartyFacts`, and that before any check that needs genders, abilities or disc names.
 */
import { mkdirSync, readFileSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { writeFiles } from "../../../world/files.ts";
import { fullDisc } from "../../../world/index.ts";
import { cardsHome } from "../../../world/saves/cards.ts";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { useFolders } from "../../main/folders.ts";
import { activityLog, startNewLog } from "../../main/logs/log.ts";
import { readPreferences, useConfig } from "../../main/preferences.ts";
import { running } from "../../port/running/running.ts";
import { normalize } from "../../rules/formats.ts";
import { defaultSet, genderOf } from "../../rules/team-sets.ts";
import { cardFileName } from "../../saves/files/card-files.ts";
import { binaryPath } from "../../settings/game-paths.ts";
import { createRoom } from "../battle/enter-room.ts";
import { partyFor } from "./battle-party.ts";
import { partyNames, readPartyFacts } from "./party-facts.ts";
import { onlineReadiness } from "./readiness.ts";
import { readStoryParty, wireMember } from "./story-party.ts";
import { crossStory, readStory } from "./story-state.ts";

/**
 * A game that can go online but lacks the newer features: below, it is refused a Hoenn Stadium
 * room. GAME adds some features to the same text and is still refused battle rules 6.
 */
const OLD_GAME = "TEKO_ONLINE";
const GAME = `${OLD_GAME}, online: story member, battle, rules: `;
const MOONBLAST = 588;
const SIX = [1, 4, 7, 25, 66, 74];

let place: ReturnType<typeof cardsHome>;
let card: string;
beforeEach(() => {
  place = cardsHome();
  card = join(place.cards.colosseum, "card-a");
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  useFolders({ data: place.home, resources: place.home, downloads: place.home });
  // Vitest runs a function returned from `beforeEach` after the test, so the folders go away each
  // time.
  return place.remove;
});

/** A built game that holds these texts, and the player's setup. */
function setUp(program: string, online: object, rom?: string): void {
  // The length keeps two programs of one test in separate folders: OLD_GAME lands in `game-11` and
  // GAME in `game-50`.
  const repo = join(place.home, `game-${program.length}`);
  writeFiles(repo, {
    "build.sh": "",
    "run.sh": "",
    "tools/befix.py": "",
    "deps/colosseum-decomp/configure.py": "",
  });
  const binary = binaryPath(repo, process.platform, "colosseum");
  mkdirSync(dirname(binary), { recursive: true });
  writeFileSync(binary, program);
  // Without `rom` there is no disc to read, so the party facts stay without battle data.
  useConfig(readPreferences({ repo, online, rom }));
}

const built = (party: object = {}) => ({ parties: [{ name: "Mine", members: SIX, ...party }] });

test("eggs, Shadow and pack Pokémon stay home; a purified one and a form come along", () => {
  const party = [
    { species: 296, shadow: { id: 1 } },
    { species: 25, egg: true },
    { species: 260 },
    {
      species: 153,
      shadow: { id: 2, state: "purified" as const },
      evs: [252, 255, 3, 0, 0, 0],
      nickname: "Ab",
    },
    { species: 410, variant: 1 },
    { species: 25, variant: 128, shiny: true },
  ];
  const story = readStoryParty(place.save(card, "colosseum", { party }))!;
  // The Shadow 296 is the one left out and 260 the one from a pack. The egg is dropped before
  // either count. 410 becomes 748, whose form is in the species itself, so its variant is null.
  expect(story).toMatchObject({
    leftOut: 1,
    packsLeftOut: 1,
    members: [{ species: 153 }, { species: 748, variant: null }, { species: 25, variant: 128, shiny: true }],
  });
  // The effort value of 255 is cut to 252, and "Ab" is written as four hex digits for each letter,
  // 0041 and 0062.
  expect(wireMember(story.members[0]!).slice(21)).toEqual([252, 252, 3, 0, 0, 0, "00410062"]);
});

test("the party is the save's own also on a stick, whose times tell two changes in a row apart only after seconds", () => {
  setUp(GAME, {});
  const saved = [25, 334].map((species) => {
    const file = join(place.save(card, "colosseum", { party: [{ species }] }), cardFileName("colosseum"));
    writeWhole(file, readFileSync(file));
    // With both saves given the same time, a cache that went by the time alone would answer 25
    // again for the second.
    utimesSync(file, 1e9, 1e9);
    return readStory().party?.members.map((member) => member.species);
  });
  expect(saved).toEqual([[25], [334]]);
});

test("a Flygon whose Levitate is its second ability goes to a room for both games under any rules", async () => {
  setUp(GAME, {}, await fullDisc("colosseum"));
  await readPartyFacts();
  place.save(card, "colosseum", { party: [{ species: 334, ability: 1 }, { species: 25 }] });
  const { members } = readStoryParty(card)!;
  // Rules 3 make `crossLater` give no options at all, and the others let it check ability slots.
  // `memberOf` has already turned the saved ability 1 into 0, so neither way finds a fault.
  for (const battleRules of [3, 4, 6, 7])
    expect(crossStory(members, normalize({ battleRules })).reasons).toEqual([]);
}, 120_000);

test("what couldn't be read of an ability isn't held against a Pokémon, and is logged once", async () => {
  // No disc is given, so `hasSlot` has no species to look at and accepts each ability.
  setUp(GAME, {});
  startNewLog();
  await readPartyFacts();
  place.save(card, "colosseum", { party: [{ species: 229, ability: 1 }] });
  const { members } = readStoryParty(card)!;
  for (const _ of [1, 2]) expect(crossStory(members, normalize({ battleRules: 4 })).reasons).toEqual([]);
  const lines = activityLog
    .snapshot()
    .filter(({ text }) => text.includes("couldn't read genders and abilities"));
  // The line comes from the one reading, and the two checks after it add none.
  expect(lines).toHaveLength(1);
});

test("XD's numbers become Colosseum's", () => {
  const party = [
    { species: 413, moves: [380, 360], item: 0x260 },
    { species: 420, item: 0x230 },
  ];
  const { members } = readStoryParty(place.save(card, "xd", { party }), "xd")!;
  // Move 380 becomes 363. Move 360 lies among XD's Shadow moves, up to 374, so its slot is emptied
  // along with its PP Ups. Item 0x230 has no counterpart and becomes 0.
  expect(members).toMatchObject([
    { species: 464, item: 0x232, moves: { 0: { 0: 363 }, 1: [0, 0] } },
    { species: 418, item: 0 },
  ]);
});

test("a card never written is no save, and a damaged one says so", () => {
  const file = join(place.save(card, "xd"), "PokemonXD.dat");
  const data = readFileSync(file);
  // Everything from 0x6000 on is zeroed, which reads as a card without a save rather than a
  // damaged one. The Colosseum reading is null for a simpler reason: the folder has no file of
  // that name.
  writeFileSync(file, data.fill(0, 0x6000));
  expect([readStoryParty(card, "xd"), readStoryParty(card, "colosseum")]).toEqual([null, null]);
  // Also where the damage has taken the counts by which the game finds its newest copy.
  writeFileSync(file, data.fill(1, 0x7000, 0x7100));
  expect(() => readStoryParty(card, "xd")).toThrow("neither of its two copies can be read. Restore a backup");
});

test("readiness follows the game, the choice and the save", () => {
  // Nothing is selected and the old game can't take a Story party, so only building one is
  // offered.
  setUp(OLD_GAME, {});
  expect(onlineReadiness()).toBe("Build a party of six to battle with.");
  setUp(GAME, { selected: "story" });
  expect(onlineReadiness()).toMatch("Play and save the game first.");
  place.save(card, "colosseum", {
    party: [{ species: 1 }, { species: 4 }, { species: 296, shadow: { id: 1 } }],
  });
  // The Shadow Pokémon doesn't count, which leaves 2 of the 3 that the smallest room needs.
  expect(onlineReadiness()).toBe(
    "Your Story party needs at least 3 Pokémon that can battle. Shadow Pokémon stay home until they're purified.",
  );
  place.save(card, "colosseum", { party: [{ species: 1 }, { species: 4 }, { species: 7 }] });
  // Still nothing selected, but the save now has three that can battle, so both ways are offered.
  setUp(GAME, {});
  expect(onlineReadiness()).toBe("Choose your Story party, or build a party of six.");
});

test.each([
  [
    OLD_GAME,
    { format: "hoenn", level: 50 },
    false,
    "This room plays Hoenn Stadium, which needs the newest game.",
  ],
  [OLD_GAME, {}, true, "A room for both games needs a newer game."],
  [GAME, { battleRules: 6 }, false, "X and Y battle rules need a newer game."],
  [
    GAME,
    { battleRules: 4 },
    true,
    "A room for both games with Diamond and Pearl battle rules need a newer game.",
  ],
  [GAME, {}, false, "Mine is a Generation 4 party, which battles only under"],
])("%#: a room that the game or party can't play is refused", (program, rules, cross, words) => {
  // The party is of Generation 4 in each row, but the game's lacks are checked first, so only the
  // last row gets as far as the party's own refusal.
  setUp(program, built({ generation: 4 }));
  expect(() => partyFor(normalize(rules), { cross })).toThrow(words);
});

test("a built party goes with its genders, by species alone to an old game, and its problems have names", async () => {
  setUp(GAME, built({ sets: [{ ...defaultSet(1), gender: "F" }] }), await fullDisc("colosseum"));
  await readPartyFacts();
  // The first member's second value carries the gender. It comes out as F only if the ratio was
  // read from the disc, as an unread one counts as no gender.
  expect(genderOf(Number(partyFor(normalize({}), { cross: true }).members![0]![1]), 31)).toBe("F");
  // Slot 1 becomes a second Bulbasaur, and the refusal has to name it.
  setUp(GAME, built({ members: SIX.with(1, 1) }));
  expect(() => partyFor(normalize({ format: "hoenn" }), { cross: false })).toThrow(
    /^Your party can't play Hoenn Stadium: .*Bulbasaur/,
  );
  setUp(OLD_GAME, built());
  // `toEqual` also shows that no members go to the old game.
  expect(partyFor(normalize({}), { cross: false })).toEqual({ party: SIX });
}, 120_000);

test("what later generations brought has its name without Colosseum's disc too", async () => {
  setUp(GAME, {});
  await readPartyFacts();
  const { species, move, item } = partyNames();
  // With no disc read, these three names can only come from `laterNames`.
  expect([species?.(474), move?.(399), item?.(593)]).toEqual(["Lucario", "Aura Sphere", "Life Orb"]);
});

test("a room for both games takes the Story party without those it can't", () => {
  setUp(GAME, { selected: "story" });
  const saveParty = (species: number[], move: number) =>
    place.save(card, "colosseum", { party: species.map((one) => ({ species: one, moves: [move] })) });
  saveParty([1, 4, 7], MOONBLAST);
  // The battle rules are still those of the third generation here. `fairy` alone makes
  // `crossLater` give options, and these let the move through.
  expect(partyFor(normalize({ size: 3, fairy: true }), { cross: true }).party).toEqual([1, 4, 7]);
  saveParty([1, 420, 4, 7, 25, 66], 33);
  // 420 stays home and five are left, which is enough for a room of 3. The same five are too few
  // for the default room of 6 below.
  expect(partyFor(normalize({ size: 3 }), { cross: true }).party).toEqual([1, 4, 7, 25, 66]);
  expect(() => partyFor(normalize({}), { cross: true })).toThrow(
    "Your Story party has 5 Pokémon a room for both games can take, and this room plays 6 each. ",
  );
});

test("no room opens beside a game that an earlier launcher left running", async () => {
  setUp(GAME, built());
  Object.assign(running, { adopted: true, storyGame: "xd" });
  // `running` is shared by the whole module, so it is put back even when the test fails.
  onTestFinished(() => void Object.assign(running, { adopted: false, storyGame: null }));
  await expect(createRoom()).rejects.toThrow("XD is still running from before");
});
