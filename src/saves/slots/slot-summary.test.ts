import { renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { cardsHome } from "../../../world/saves/cards.ts";
import { cardFileName } from "../files/card-files.ts";
import { slotSummary } from "./slot-summary.ts";

test("a save that was out of reach for a moment is read again, a damaged one only once it has changed", () => {
  const place = cardsHome();
  onTestFinished(place.remove);
  const directory = place.save(place.cards.xd, "xd");
  const file = join(directory, cardFileName("xd"));
  const summary = (savedAt: number) =>
    slotSummary({ slot: 1, directory, active: true, save: { savedAt, size: 1 } }, "xd");

  renameSync(file, `${file}.held`);
  expect(summary(1)).toBeNull();
  renameSync(`${file}.held`, file);
  const { trainer } = summary(1)!;
  writeFileSync(file, "damaged");
  expect([summary(1)?.trainer, summary(2)]).toEqual([trainer, null]);
});
