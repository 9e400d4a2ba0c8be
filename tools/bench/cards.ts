/** What the save model costs on top of the games' ciphers, on cards with every slot taken. */
import { mkdtempSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { writeWhole } from "../../src/main/files/atomic-file.ts";
import { useFolders } from "../../src/main/folders.ts";
import { readSide } from "../../src/saves/belongings.ts";
import { editPokemon } from "../../src/saves/editor/edit-pokemon.ts";
import { cardFileName } from "../../src/saves/files/card-files.ts";
import { loadableCopies, newestPlain, storeCopy } from "../../src/saves/files/colosseum-save.ts";
import { loadablePacks, newestPack, storePack } from "../../src/saves/files/xd-save.ts";
import { editCard, readCard } from "../../src/saves/model/card.ts";
import { findPokemon } from "../../src/saves/model/places.ts";
import { namedId, SIDE_KINDS } from "../../src/saves/model/side-data.ts";
import type { GameId } from "../../src/settings/games.ts";
import { putSave } from "../../world/saves/cards.ts";
import { editTables } from "../../world/saves/edit-tables.ts";
import { fullSave } from "../../world/saves/played.ts";
import { median, type Row } from "../measuring.ts";

/**
 * Also sets the levels that the edits ask for: 1 + run goes from 1 to 80.
 */
const RUNS = 80;
const NAMES = { colosseum: "Colosseum", xd: "XD" };

/** In turns, so that a busy moment slows both alike. */
async function ratio(work: (run: number) => unknown, against: () => unknown): Promise<number> {
  // The first list belongs to `work`, the second to `against`.
  const times: [number[], number[]] = [[], []];
  for (let run = 0; run < RUNS; run++) {
    for (const [side, one] of [work, against].entries()) {
      const start = performance.now();
      await one(run);
      times[side]!.push(performance.now() - start);
    }
  }
  // Medians keep a few slow runs from swaying the result. A ratio of 2 means that `work` takes
  // twice as long.
  return median(times[0]) / median(times[1]);
}

/**
 * Gives two rows for one card, reading and editing. Each is timed against the least file work that
 * the same job needs, so the goals are ratios and depend less on the machine's speed.
 */
async function measure(folder: string, game: GameId, extraBoxes: boolean): Promise<Row[]> {
  putSave(folder, game, fullSave(game, extraBoxes));
  const file = join(folder, cardFileName(game));
  const [newest, every, store] =
    game === "xd" ? [newestPack, loadablePacks, storePack] : [newestPlain, loadableCopies, storeCopy];
  /** A copy's extra boxes lie in a file of their own. */
  function sides(plain: Uint8Array): void {
    // The baselines read these files too, so that their cost isn't counted as the model's. A kind
    // without an id is passed over.
    for (const kind of SIDE_KINDS) {
      const id = namedId(game, plain, kind);
      if (id) readSide(folder, game, kind, id);
    }
  }
  const reading = await ratio(
    () => readCard(folder, game),
    () => sides(newest(readFileSync(file))!.plain),
  );

  // The last of 30 slots in the third box. It is looked up once, outside the timing, as are the
  // tables.
  const pokemon = readCard(folder, game)!.boxes[2]!.pokemon[29]!;
  const tables = editTables();
  const editing = await ratio(
    (run) =>
      editCard(folder, game, (ctx) => {
        // A Pokémon that can't be found throws here, so the bench can't time an edit that did
        // nothing.
        const { bytes } = findPokemon(ctx, pokemon, pokemon)!;
        bytes.set(editPokemon(game, bytes, { level: 1 + run }, tables));
        return true;
      }),
    () => {
      const data = readFileSync(file);
      // Spread into a list, so that every copy is deciphered before the first is stored back into
      // the same buffer.
      const copies = [...every(data)];
      sides(copies[0]!.plain);
      for (const { slot, plain } of copies) store(data, slot, plain);
      writeWhole(file, data);
    },
  );
  const card = `${NAMES[game]} card${extraBoxes ? " of 32 boxes" : ""}`;
  return [
    { name: `A full ${card} into its model, against deciphering its newest copy`, value: reading, goal: 2 },
    {
      name: `An edit on a full ${card}, against ciphering and writing every copy`,
      value: editing,
      goal: 1.5,
    },
  ];
}

/**
 * `measure` in bench.ts calls the export that has the file's name, so the two must be renamed
 * together.
 */
export async function cards(): Promise<Row[]> {
  const root = mkdtempSync(join(tmpdir(), "bench-cards-"));
  useFolders({ data: root });
  const rows: Row[] = [];
  for (const game of ["colosseum", "xd"] as const) {
    // Each pair of game and box count has a folder to itself, such as `xd-true`, and is awaited
    // before the next, so that no two measurements overlap.
    for (const extra of [false, true])
      rows.push(...(await measure(join(root, `${game}-${extra}`), game, extra)));
  }
  return rows;
}
