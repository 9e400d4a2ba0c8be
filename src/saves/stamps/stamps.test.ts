/*
 * Covers the two records kept inside a save: the randomizer run and the hero. Cards built by
 * `cardWith` go through the whole path from file to loaded copy to stamp, while bare byte arrays
 * test the layout and the check word. A stamp that isn't sound reads as the normal game or the
 * default hero.
 */
import { expect, test, vi } from "vitest";
import { cardWith, GAMES } from "../../../world/saves/card-tests.ts";
import { readPreferences, useConfig } from "../../main/preferences.ts";
import { editCard, newestCopy } from "../model/card.ts";
import { saveHero, stampedHero } from "./hero-stamp.ts";
import { createSaveReader, readSave, runOf, runStampAt, writeStamp } from "./run-stamp.ts";

const run = { seed: "00001A2B", options: 0x213, generations: 64 };

test.each(GAMES)(
  "the run of %s is that of the copy the game loads, read again once the file changed",
  async (game) => {
    const { folder, home, save } = cardWith(game, { run, older: { run: undefined } });
    const reader = createSaveReader();
    const first = reader(folder, game);
    expect(first).toEqual({ exists: true, run });
    // `toBe` compares identity: the same object means that the file wasn't read again.
    expect(reader(folder, game)).toBe(first);
    reader.invalidate();
    expect(reader(folder, game)).not.toBe(first);
    await editCard(folder, game, ({ plain }) => [writeStamp(plain, runStampAt(game, plain), null)]);
    expect(reader(folder, game)).toEqual({ exists: true, run: null });
    // The newest copy has no run but is damaged, so the older copy is loaded and its run counts.
    save(folder, game, { older: { run }, damaged: [game === "xd" ? 1 : 2] });
    expect([readSave(folder, game).run, readSave(home, game)]).toEqual([run, { exists: false, run: null }]);
  },
);

test("a run's stamp is written in its first half alone, and only a sound one is read", () => {
  const stamped = (given: typeof run | null) => {
    // A stamp of 0x20 bytes at 4 just fits into 0x24, and at 5 it no longer does. The 7s show
    // which bytes a write touches.
    const plain = new Uint8Array(0x24).fill(7);
    writeStamp(plain, 4, given);
    return plain;
  };
  const plain = stamped({ ...run, seed: "1a2b" });
  // Options 0x213 are split around the generations: 0x13 in the low byte, 2 in the high one.
  expect([runOf(plain, 4), ...plain.subarray(8, 12)]).toEqual([run, 1, 0x13, 64, 2]);
  // One flipped bit is enough, be it in the magic, the version, the options, the generations, the
  // seed or the check word.
  for (const at of [4, 8, 9, 10, 11, 15, 19]) expect(runOf(plain.with(at, plain[at]! ^ 2), 4)).toBe(null);
  const cleared = new Uint8Array(0x24).fill(7).fill(0, 4, 20);
  for (const none of [null, { ...run, options: 16 }, { ...run, generations: 128 }, { ...run, seed: "xyz" }]) {
    expect(stamped(none)).toEqual(cleared);
  }
  expect(() => writeStamp(plain, 5, null)).toThrow("Save buffer is too small for the randomizer stamp.");
  expect([runOf(plain, -1), runOf(plain)]).toEqual([null, null]);
});

// The number is an index into the heroes: 4 is the last, and 5 finds none and gives the default.
test.each([
  ["colosseum", 4, "leaf"],
  ["colosseum", 5, "wes"],
  ["xd", 1, "brendan"],
  ["xd", undefined, "michael"],
] as const)("a save of %s stamped %s plays as %s", (game, hero, name) => {
  const { env } = cardWith(game, { hero });
  for (const [key, value] of Object.entries(env)) vi.stubEnv(key, value);
  useConfig(readPreferences({ game }));
  expect(saveHero()).toBe(name);
  vi.unstubAllEnvs();
});

test("a hero's stamp that is cut short or off by a bit is none", () => {
  const { plain } = newestCopy(cardWith("colosseum", { hero: 2 }).folder, "colosseum")!.ctx;
  const broken = [plain.subarray(0, 0x1dfd7), plain.with(0x1dfd0, plain[0x1dfd0]! ^ 1), null];
  expect([plain, ...broken].map((bytes) => stampedHero(bytes))).toEqual(["may", "wes", "wes", "wes"]);
});
