/*
 * Checks that `slotSummary` reuses a summary only while the save's state is the same, and doesn't
 * remember a read that failed.
 */
import { renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { cardsHome } from "../../../world/saves/cards.ts";
import { fileState } from "../../main/files/files.ts";
import { cardFileName } from "../files/card-files.ts";
import { slotSummary } from "./slot-summary.ts";

test("a save is read again once it has changed, and after it was out of reach for a moment", () => {
  const place = cardsHome();
  onTestFinished(place.remove);
  const directory = place.save(place.cards.xd, "xd");
  const file = join(directory, cardFileName("xd"));
  const summary = (state = fileState(file)) =>
    slotSummary({ slot: 1, directory, active: true, save: { savedAt: 1, state } }, "xd");

  const state = fileState(file);
  renameSync(file, `${file}.held`);
  // This null isn't stored: kept under the same state, it could go on hiding the save after the
  // file is back.
  expect(summary(state)).toBeNull();
  renameSync(`${file}.held`, file);
  expect(summary()).not.toBeNull();
  writeFileSync(file, "damaged");
  expect(summary()).toBeNull();
});
