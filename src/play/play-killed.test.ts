/*
 * Kills a launcher at many moments of each work in PLAY_WORK and checks that what it leaves on
 * disk is whole. home() sets up a fresh installation whose game is told to save and exit. The
 * second callback first waits for that game to end, then reads the settings, the card, the backups
 * and both programs.
 */
import { readdirSync, readFileSync, readlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeAll, expect, test } from "vitest";
import { killable } from "../../world/killed/killed.ts";
import { PLAY_WORK, type PlayWork } from "../../world/killed/play-work.ts";
import { installedGames } from "../../world/port/installed-game.ts";
import { colosseumSave } from "../../world/saves/saves.ts";
import { saveConfig } from "../main/preferences.ts";
import { binaryReady } from "../port/checkout.ts";
import { listBackups } from "../saves/backups/backup-list.ts";
import { backupRoot } from "../saves/backups/backups.ts";
import { restoreBackup } from "../saves/backups/restore.ts";
import { binaryPath } from "../settings/game-paths.ts";

const module = new URL("../../world/killed/play-work.ts", import.meta.url).pathname;
let atEveryChange: Awaited<ReturnType<typeof killable>>;
beforeAll(async () => {
  atEveryChange = await killable(module, "doPlayWork");
});

const before = colosseumSave();
const later = colosseumSave({ trainer: "LATER" });

const homes: ReturnType<typeof installedGames>[] = [];
afterEach(() => {
  // splice(0) empties the list while handing over its entries, so no home is removed twice.
  for (const { remove } of homes.splice(0)) remove();
});

function home() {
  const place = installedGames();
  homes.push(place);
  place.open("colosseum", { settings: { volumeMusic: 80 } });
  saveConfig();
  const save = join(place.home, "later.dat");
  writeFileSync(save, later);
  place.tell(`save ${save}`, "exit 0");
  return place;
}

/** The game outlives its launcher, and still saves. It may not even have got as far as to have a note. */
async function gameEnded(checkout: string): Promise<void> {
  const isThere = (pid: string) => {
    try {
      return readlinkSync(`/proc/${pid}/cwd`) === checkout;
    } catch {
      // Not every entry of /proc is a process, and one may end between the listing and this read;
      // both count as not there.
      return false;
    }
  };
  while (readdirSync("/proc").some(isThere)) await sleep(10);
}

test.each(Object.keys(PLAY_WORK) as PlayWork[])(
  "a launcher killed at any moment of a %s leaves the settings, the saves and the games whole",
  async (work) => {
    const killed = await atEveryChange(
      () => {
        const place = home();
        return { place, args: [work, place.home] };
      },
      async ({ home, data, cards, checkouts, computer }) => {
        const backups = backupRoot(computer);
        // Must come first: a game still running could change the card between the checks below.
        await gameEnded(checkouts.colosseum);
        const saved = JSON.parse(readFileSync(join(data, "preferences.json"), "utf8"));
        // home() sets 80, so the file holds either that or 60. A half-written file would already
        // fail in JSON.parse.
        expect([60, 80]).toContain(saved.settings.volumeMusic);
        expect(saved.repo).toBe(checkouts.colosseum);

        const card = readFileSync(join(cards.colosseum, "card-a", "pokemon_colosseum.dat"));
        // Either save is fine, but only complete: a mix of the two equals neither.
        expect(card.equals(before) || card.equals(later)).toBe(true);
        const backedUp = listBackups(backups).map(({ id }) => {
          const scratch = join(home, "scratch", id);
          restoreBackup(id, scratch, backups);
          return readFileSync(join(scratch, "pokemon_colosseum.dat"));
        });
        // What the game saved over is in a backup.
        if (card.equals(later)) expect(backedUp.some((save) => save.equals(before))).toBe(true);

        for (const game of ["colosseum", "xd"] as const) {
          expect(binaryReady(checkouts[game], game)).toBe(true);
          // A Linux program begins with one byte and then the letters ELF.
          expect(
            readFileSync(binaryPath(checkouts[game], "linux", game))
              .subarray(1, 4)
              .toString(),
          ).toBe("ELF");
        }
      },
    );
    // Guards against a run that passes because hardly any kill took place.
    expect(killed).toBeGreaterThan(work === "play" ? 20 : 5);
  },
);
