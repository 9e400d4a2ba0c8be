/*
 * Checks how edits to one trainer's team reach the teams tied to it, and how a few sentences are
 * worded. The team tests run on a Colosseum test story, each with a fresh `noEdits()`, and read
 * the changes back through the same functions the page uses. The story data is shared by the
 * tests, so changes go into the edits alone.
 */
import { expect, test } from "vitest";
import { worldStory } from "../../../world/story/test-story.ts";
import { levelUpMoves, noEdits } from "../edit-rules.ts";
import { addedShadows, memberOf, mirror, putMember, resetTeam, teamsMatch } from "./teams.ts";
import { ordinal, sharedText } from "./words.ts";

const data = (await worldStory("colosseum"))();
const [before, after] = [data.trainers[1]!, data.trainers[2]!];

test("each side of a pair keeps its own Shadow mark, and a removal never empties the other side", () => {
  const edits = noEdits();
  const to = { trainer: after, k: 0 };
  const member = { ...before.team[0]!, level: 70 };
  putMember(data, edits, to, { ...after.team[0]!, addShadow: true });
  expect(teamsMatch(data, edits, before, after)).toBe(true);
  mirror(data, edits, to, member);
  expect(memberOf(data, edits, to)).toMatchObject({ level: 70, addShadow: true });
  // The places go from last to first, so place 0 is asked for when nobody else is left. `mirror`
  // then refuses, and the level 70 member stays.
  for (const k of [2, 1, 0]) mirror(data, edits, { trainer: after, k }, null);
  expect(edits.trainers[after.key]!.filter(Boolean)).toMatchObject([{ level: 70 }]);
});

test("trainers who share a team have every change, and the disc's team back, together", () => {
  const edits = noEdits();
  const [a, b] = data.trainers.slice(-2).map((trainer) => ({ trainer, k: 0 }));
  putMember(data, edits, a!, { ...a!.trainer.team[0]!, level: 77, addShadow: true });
  expect(memberOf(data, edits, b!)?.level).toBe(77);
  expect(addedShadows(data, edits)).toHaveLength(1);
  // The reset goes through the second trainer though the change was made through the first, and
  // still nothing may be left behind.
  resetTeam(data, edits, b!.trainer, null);
  expect(edits).toEqual(noEdits());
});

test("a move learned twice counts at its last learning", () => {
  expect(
    levelUpMoves(
      {
        ...data.species[0]!,
        learnset: [
          [1, 33],
          [5, 45],
          [20, 33],
          [26, 1],
        ],
      },
      25,
    ),
  ).toEqual([45, 33, 0, 0]);
});

test("battles are counted, and trainers who share a team are named", () => {
  expect([1, 2, 3, 11, 21, 112].map(ordinal)).toEqual(["1st", "2nd", "3rd", "11th", "21st", "112th"]);
  // Each string is spread into one-letter names, and the text is cut before " this" to compare
  // only who is named.
  expect(["AA", "AB", "ABC", "ABCDE"].map((names) => sharedText([...names]).split(" this")[0])).toEqual([
    "A has",
    "A and B have",
    "A, B and C have",
    "A, B, C and 2 more trainers have",
  ]);
});
