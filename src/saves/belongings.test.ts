/*
 * Takes a played save of each game through export, import, backup, restore and deletion, and
 * checks that it comes back with the same model, Shadowtrade entry and packs' numbers. sitDown
 * gives a test a home of its own through the environment, from which the folders of cards and
 * backups are worked out. A test takes whole() first, changes the card by requests or by trades,
 * and compares whole() at the end. homes keeps the computers of the running test in order, and
 * afterEach empties it.
 */
import { cpSync, existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { askerOf } from "../../world/asking.ts";
import { dialog } from "../../world/electron.ts";
import { GAMES } from "../../world/saves/card-tests.ts";
import { cardsHome } from "../../world/saves/cards.ts";
import { fullyPlayedSave, PACK_ROWS } from "../../world/saves/played.ts";
import { savedPokemon, xdShadowRecord } from "../../world/saves/pokemon.ts";
import { useFolders } from "../main/folders.ts";
import { readPreferences, useConfig } from "../main/preferences.ts";
import { rowsFor } from "../packs/folder/kept-rows.ts";
import type { GameId } from "../settings/games.ts";
import { cardAccess } from "./access/card-access.ts";
import { backupRoot, backupSaves } from "./backups/backups.ts";
import { slotDirectory } from "./card-folders.ts";
import { RETAIL } from "./files/card-files.ts";
import { newestCopy, readCard } from "./model/card.ts";
import { everyPokemon } from "./model/save-model.ts";
import { entryOf } from "./model/shadows.ts";
import { shadowAccepts } from "./model/trade-rules.ts";
import { savesRequests } from "./saves-requests.ts";
import { savesState } from "./saves-state.ts";

const ask = askerOf(savesRequests);
const homes: ReturnType<typeof cardsHome>[] = [];

/** The player sits down at a computer with nothing of theirs on it. */
function sitDown(game: GameId) {
  const place = cardsHome();
  homes.push(place);
  // HERE holds process.env itself, so the stubbed variables move the cards and backups at once,
  // without loading any module again.
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  useFolders({ data: place.home, resources: place.home, downloads: place.home });
  useConfig(readPreferences({ game }));
  for (const name of ["game", "game-xd"]) {
    mkdirSync(join(place.home, name, "host"), { recursive: true });
    // playsSaveSlots only asks whether this file exists, so an empty one is enough. Without it an
    // installed game counts as playing slot 1 alone.
    writeFileSync(join(place.home, name, "host", "saveslots.c"), "");
  }
  return place;
}
const questions: { message: string; detail: string }[] = [];
beforeEach(() => {
  questions.length = 0;
  vi.spyOn(dialog, "showMessageBox").mockImplementation(async (...args: unknown[]) => {
    // The options come last, whether or not a window is given before them.
    questions.push(args.at(-1) as (typeof questions)[number]);
    return { response: 1, checkboxChecked: false };
  });
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  // splice empties the list as it hands the homes over, so homes[0] is the first computer of the
  // next test again.
  for (const { remove } of homes.splice(0)) remove();
});

describe.each(GAMES)("a %s save", (game) => {
  const computer = () => sitDown(game);
  function played(slot = 1) {
    const card = computer().save(slotDirectory(game, slot), game, fullyPlayedSave(game));
    writeFileSync(join(card, "pokemon-packs.json"), JSON.stringify({ version: 1, rows: PACK_ROWS }));
    return card;
  }
  /** The save with the entry of the Shadow Pokémon that came by Shadowtrade, and what the packs' Pokémon are. */
  function whole(card = savesState().saveDirectory) {
    const { ctx } = newestCopy(card, game)!;
    const entry = Buffer.from(entryOf(ctx, 0x100) ?? []).toString("hex");
    const rows = rowsFor(game, ["alpha/bar", ...Object.keys(PACK_ROWS)]);
    return { model: readCard(card, game), entry, packs: Object.keys(PACK_ROWS).map((key) => rows.get(key)) };
  }
  async function exported(name = "save.gci"): Promise<string> {
    // The file lies in the first computer's home, which stays until the test ends, so a later
    // computer can still import it.
    const filePath = join(homes[0]!.home, name);
    vi.spyOn(dialog, "showSaveDialog").mockResolvedValue({ canceled: false, filePath });
    // What the player is told of.
    const beyond = { extraBoxPokemon: 12, receivedPokemon: 1, laterPokemon: 2, packPokemon: 2 };
    expect(await ask("export-gci-save")).toMatchObject(beyond);
    return filePath;
  }
  // Counts the side files of either kind. Their names carry an id that must match their content,
  // so changed data lies under a new name and old files could pile up.
  const sides = (card: string) => readdirSync(card).filter((name) => /boxes|shadows/.test(name)).length;
  const reached = (saveDir: string) =>
    cardAccess({ game, saveDir, backup: (reason) => backupSaves(saveDir, backupRoot(), reason) });
  async function receive(card: string): Promise<void> {
    const shadow = { species: 200, level: 20, nickname: "CAME", shadow: { id: 9 } };
    const record = game === "xd" ? xdShadowRecord(shadow) : null;
    expect(await reached(card).give(savedPokemon(game, shadow), record)).toMatchObject({ ok: true });
  }
  /** A Shadow Pokémon comes, and one of an extra box leaves: both files beside the save are others then. */
  async function playOn(card: string): Promise<void> {
    await receive(card);
    const leaving = readCard(card, game)!.boxes[RETAIL[game]]!.pokemon[0]!;
    expect(await reached(card).tradeTake(leaving)).toMatchObject({ ok: true });
  }

  test("comes back whole from its exported file, whatever was played since and in whichever slot", async () => {
    const card = played();
    const before = whole();
    // Pins the packs' numbers to real values. If the list were not read at all, two lots of
    // undefined would compare as equal later.
    expect(before).toMatchObject({ packs: [252, 1100] });
    const file = await exported();
    // The exported file only names its side files, and this changes those on the card, so the
    // import has to find the earlier ones elsewhere.
    await playOn(card);
    await ask("import-dolphin-save", [file]);
    expect(whole()).toEqual(before);

    await ask("save-slot", "new");
    await ask("import-dolphin-save", [file]);
    expect(savesState()).toMatchObject({ saveSlots: [{ slot: 1 }, { slot: 2, active: true }] });
    expect(whole()).toEqual(before);
    // With both cards gone, the side files are left only in backups. removeSave moves the packs'
    // list up to the folder of the cards if none is there, so the numbers outlive the saves.
    for (const slot of [1, 2]) await ask("save-slot", "delete", slot);
    await ask("import-dolphin-save", [file]);
    expect(whole()).toEqual(before);
  });

  test("is the same after any number of restores, and its card no fuller", async () => {
    const card = played();
    const before = whole();
    for (let turn = 0; turn < 3; turn++) {
      await ask("backup-saves");
      // The id is taken before playing on, because a restore first backs up the card and so adds
      // to the list.
      const [{ id } = { id: "" }] = savesState().backups;
      await playOn(card);
      await ask("restore-saves", id);
      // Two side files remain after each of the three turns: those that playOn left are named by
      // no copy of the restored save, and removeForgotten takes them away.
      expect([whole(), sides(card)]).toEqual([before, 2]);
    }
  });

  test("that was deleted comes back beside the one begun since", async () => {
    const card = played(2);
    const before = whole(card);
    await ask("save-slot", "use", 2);
    await ask("save-slot", "delete", 2);
    expect(existsSync(card)).toBe(false);
    homes[0]!.save(slotDirectory(game, 1), game, { trainer: "OTHER" });
    const { slot } = (await ask("save-slot", "new")) as { slot: number };
    homes[0]!.save(slotDirectory(game, slot), game, { trainer: "NEW" });
    await ask("restore-saves", savesState().backups.find((one) => one.reason === "before-delete")?.id);
    expect(whole()).toEqual(before);
    // Three trainers show that the restored save replaced neither of the others. Both lists are
    // sorted, as the slot each one has doesn't matter here.
    expect(
      savesState()
        .saveSlots.map(({ trainer }) => trainer)
        .sort(),
    ).toEqual(["NEW", "OTHER", before.model!.trainer].sort());
  });

  test("comes from its backups on another computer, where its exported file alone says what it lacks", async () => {
    played();
    const before = whole();
    await ask("backup-saves");
    const file = await exported();
    // Worked out before the next computer is set up, since afterwards backupRoot gives the new
    // home's folder.
    const backups = backupRoot();

    computer();
    cpSync(backups, backupRoot(), { recursive: true });
    // While the recorded folder still exists, cardHere takes it for another player's and keeps the
    // backup's old path. XD's cards lie in a folder below Colosseum's, so this serves both games.
    rmSync(homes[0]!.cards.colosseum, { recursive: true });
    await ask("restore-saves", savesState().backups[0]?.id);
    expect(whole()).toEqual(before);

    // A third computer, with neither cards nor backups, leaves the import nowhere to find the side
    // files.
    computer();
    await ask("import-dolphin-save", [file]);
    expect(questions.at(-1)?.detail).toContain(
      "The Pokémon from Shadowtrade comes without its Shadow data, so it can't go to Shadowtrade again.",
    );
    const card = savesState().saveDirectory;
    const { model, ctx } = reached(card).read()!;
    expect(shadowAccepts(model, ctx)).not.toEqual([]);
    await receive(card);
    const shadows = everyPokemon(readCard(card, game)!).filter(({ shadowId }) => shadowId >= 0x100);
    // CAME was given Shadow id 9 but is found here among the ids from 0x100 on. Its arrival must
    // not make the earlier one, whose data is lost, count as traded too.
    expect(shadows.map(({ nickname, traded }) => [nickname, traded])).toEqual(
      expect.arrayContaining([
        ["CAME", true],
        [expect.any(String), false],
      ]),
    );
  });
});
