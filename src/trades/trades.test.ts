/*
 * Checks on real save folders that an arrival for a deleted save counts as pending for its game
 * only once no backup of that save is left.
 */
import { rmSync } from "node:fs";
import { expect, onTestFinished, test, vi } from "vitest";
import { installedGames } from "../../world/port/installed-game.ts";
import { backupRoot } from "../saves/backups/backups.ts";
import { slotDirectory } from "../saves/card-folders.ts";
import { deleteSlot } from "../saves/slots/slots.ts";
import { desk } from "./trades.ts";

test("what waits for a deleted save goes on with another only when no backup can bring that one back", async () => {
  const place = installedGames();
  onTestFinished(place.remove);
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  place.open("colosseum");
  for (const slot of [1, 2]) place.save(slotDirectory("colosseum", slot), "colosseum");
  const { arrivals } = desk();
  const waiting = () => arrivals.pending("colosseum").length;
  const identity = { species: 1, rnd: 1, trainer: 1 };
  await arrivals.add({
    game: "colosseum",
    slot: 2,
    kind: "trade",
    from: "",
    data: "",
    identity,
    place: null,
  });
  // Slot 2 still has its save, so its arrival isn't pending yet.
  expect(waiting()).toBe(0);
  deleteSlot(2, "colosseum");
  expect(waiting()).toBe(0);
  // Deleting the slot left a backup, which canBeRestored found. With the folder gone it finds
  // none, and the same desk counts the arrival at the next call.
  rmSync(backupRoot(), { recursive: true });
  expect(waiting()).toBe(1);
});
