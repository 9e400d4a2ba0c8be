/*
 * Card work is killed at one change after another, and after each kill every save that the player
 * had must still be found whole, on a card or in a backup. Each round starts from a fresh home
 * with known saves, which are recognised afterwards by their exact bytes. The same work is then
 * run again in the home that the kill left behind, and must get through.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeAll, expect, test } from "vitest";
import { CARD_WORK, type CardWork, doCardWork } from "../../world/killed/card-work.ts";
import { killable } from "../../world/killed/killed.ts";
import { cardsHome } from "../../world/saves/cards.ts";
import { colosseumSave, gciFile, xdSave } from "../../world/saves/saves.ts";
import { listBackups } from "./backups/backup-list.ts";
import { backupSaves } from "./backups/backups.ts";
import { restoreBackup } from "./backups/restore.ts";

/**
 * The work is named by path and export here; the direct import of `doCardWork` serves the second
 * run.
 */
const module = new URL("../../world/killed/card-work.ts", import.meta.url).pathname;
let atEveryChange: Awaited<ReturnType<typeof killable>>;
beforeAll(async () => {
  atEveryChange = await killable(module, "doCardWork");
});

/**
 * The trainer names make the saves differ, so that a byte comparison can tell which one a file is.
 * They are built once and shared, as a rebuilt save might not be compared with the same bytes.
 */
const saves = {
  earlier: colosseumSave({ trainer: "EARLIER" }),
  present: colosseumSave({ trainer: "PRESENT" }),
  dolphin: colosseumSave({ trainer: "DOLPHIN" }),
  xd: xdSave({ trainer: "MICHAEL" }),
};

const homes: ReturnType<typeof cardsHome>[] = [];
afterEach(() => {
  // `splice(0)` empties the list as it hands the homes over, so none is removed twice.
  for (const { remove } of homes.splice(0)) remove();
});

/** A player with a save, a backup of an earlier one, and another in Dolphin. */
function home(work: CardWork) {
  const place = cardsHome();
  homes.push(place);
  const card = join(place.cards.colosseum, "card-a");
  const put = (name: string, data: Uint8Array) => writeFileSync(join(card, name), data);
  mkdirSync(card, { recursive: true });
  put("pokemon_colosseum.stat", new Uint8Array(108));
  put("pokemon_colosseum.dat", saves.earlier);
  // The backup must come before the present save is written over the earlier one: from then on the
  // earlier save exists only in the backup.
  backupSaves(card, place.backups);
  put("pokemon_colosseum.dat", saves.present);
  // The XD save starts out in the Colosseum folder, and only for the work that moves it.
  if (work === "move of the shared XD save") put("PokemonXD.dat", saves.xd);
  writeFileSync(join(place.cards.colosseum, "card-slot"), "1\n");
  writeFileSync(join(place.home, "save.gci"), gciFile(saves.dolphin));
  return place;
}

/** Which saves are on a card; a file that is none of them byte for byte is a damaged one. */
function savesOn(card: string): string[] {
  // The XD card's folder may not be there yet, or at all for other work.
  if (!existsSync(card)) return [];
  return readdirSync(card).flatMap((name) => {
    const data = readFileSync(join(card, name));
    if (name.endsWith(".stat")) expect(data).toHaveLength(108);
    if (!name.endsWith(".dat")) return [];
    const found = Object.entries(saves).find(([, save]) => data.equals(save));
    return [found?.[0] ?? `damaged ${name}`];
  });
}

test.each(Object.keys(CARD_WORK) as CardWork[])(
  "a launcher killed at any moment of a %s leaves every save whole",
  async (work) => {
    const killed = await atEveryChange(
      () => {
        const place = home(work);
        return { place, args: [work, place.home] };
      },
      (place) => {
        const { cards, backups } = place;
        // The slot note must read as the old slot or the new one, never as empty or cut short.
        expect(readFileSync(join(cards.colosseum, "card-slot"), "utf8")).toMatch(/^(1|12)\n$/);
        // Both cards are searched, since a kill may fall before or after a save has moved.
        const onCards = [join(cards.colosseum, "card-a"), join(cards.xd, "card-a")].flatMap(savesOn);
        // Every backup in the list can be restored, which proves its files.
        const backedUp = listBackups(backups).flatMap(({ id }) => {
          const scratch = join(place.home, "scratch", id);
          restoreBackup(id, scratch, join(place.home, "backups"));
          return savesOn(scratch);
        });
        const kept = [...onCards, ...backedUp];
        expect(kept.filter((save) => save.startsWith("damaged"))).toEqual([]);
        // Others, such as Dolphin's, may be there too, or a save may be found twice; only a
        // missing one fails.
        expect(kept).toEqual(expect.arrayContaining(["earlier", "present"]));
        if (work === "move of the shared XD save") expect(onCards).toContain("xd");
        // The next launcher does it all.
        doCardWork(work, place.home);
      },
    );
    // Without this, a run in which hardly any kill took place would pass while proving little.
    expect(killed).toBeGreaterThan(1);
  },
);
