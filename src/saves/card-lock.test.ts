/*
 * Checks the order in which changes and Play get a game's card, and that a running game locks its
 * own card only.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeAll, expect, test } from "vitest";
import { useFolders } from "../main/folders.ts";
import { sleep } from "../main/retry.ts";
import { holdCard, playOnCard } from "./card-lock.ts";

beforeAll(() => {
  const data = mkdtempSync(join(tmpdir(), "card-lock-"));
  useFolders({ data });
  // Vitest runs the function that beforeAll returns once the tests are over.
  return () => rmSync(data, { recursive: true, force: true });
});

test("changes take turns, also after one has failed, and Play waits for them", async () => {
  const done: string[] = [];
  const slow = holdCard("xd", async () => {
    await sleep(20);
    done.push("slow");
    throw new Error("No room.");
  });
  const quick = holdCard("xd", () => done.push("quick"));
  // Asked for last, because playOnCard marks the card as in use at once and holdCard would then
  // refuse quick.
  const play = playOnCard("xd", async () => done.push("play"));
  await expect(slow).rejects.toThrow("No room.");
  await Promise.all([quick, play]);
  expect(done).toEqual(["slow", "quick", "play"]);
});

test("nobody gets a card while its game runs, but the other game's is free", async () => {
  await playOnCard("colosseum", async () => {
    await expect(holdCard("colosseum", () => 1)).rejects.toThrow("Close Colosseum first");
    expect(await holdCard("xd", () => 1)).toBe(1);
  });
  // The card is free again as soon as the run has ended.
  expect(await holdCard("colosseum", () => 1)).toBe(1);
});
