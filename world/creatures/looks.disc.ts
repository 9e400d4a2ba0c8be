/** Every species' models and pictures. They are most of the world's making, so all cores share the work. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { availableParallelism, tmpdir } from "node:os";
import { join } from "node:path";
import { deserialize, serialize } from "node:v8";
import { runApart } from "../cache/cache.ts";
import type { OnDisc } from "../discs/disc-part.ts";
import { archive, type Entry } from "../discs/fsys.ts";
import { kinOf } from "./art/kin.ts";
import { stemsOf } from "./disc-names.ts";
import type { Share } from "./draw-share.ts";
import { speciesIn } from "./facts/facts.ts";

const CASTFORM = 351;
/**
 * In the order of Castform's stems, since a form's number picks from both lists.
 */
const WEATHER = ["Normal", "Fire", "Water", "Ice"];

async function drawAll() {
  // XD's list covers all of Colosseum's species and forms, so one drawing serves both games. The
  // form is the stem's place in the list, by which the other process finds the stem again.
  const kins = speciesIn("xd").flatMap((species) =>
    stemsOf(species, "xd").map((_, form) =>
      kinOf(species.national, form, species.national === CASTFORM ? [WEATHER[form]!] : undefined),
    ),
  );
  const count = Math.min(availableParallelism(), 8);
  const folder = mkdtempSync(join(tmpdir(), "creatures-"));
  const draw = async (turn: number): Promise<Share> => {
    const file = join(folder, String(turn));
    // Work is dealt out in turn: with four processes, turn 1 takes items 1, 5, 9 and so on. The
    // doll goes last in the list and so falls to just one of them.
    writeFileSync(file, serialize([...kins, "doll"].filter((_, i) => i % count === turn)));
    await runApart(new URL("./draw-share.ts", import.meta.url), file);
    return deserialize(readFileSync(file));
  };
  // The folder goes whether the drawing succeeds or fails.
  return Promise.all(Array.from({ length: count }, (_, turn) => draw(turn))).finally(() =>
    rmSync(folder, { recursive: true }),
  );
}

/**
 * Shares arrive split by process, so sorting by id makes the archive the same for any number of
 * cores.
 */
const inOrder = (entries: Entry[]) => archive(entries.sort((a, b) => a.id! - b.id!));

/**
 * Keeps the promise rather than its result, so a second game that asks while the drawing still
 * runs waits for the same one.
 */
let drawn: ReturnType<typeof drawAll> | undefined;

export const onDisc: OnDisc = async (game) => {
  drawn ??= drawAll();
  const shares = (await drawn).map((share) => share[game]);
  const models = shares.flatMap((share) => Object.entries(share.models)).sort(([a], [b]) => (a < b ? -1 : 1));
  return {
    files: {
      ...Object.fromEntries(models),
      "poke_body.fsys": inOrder(shares.flatMap(({ bodies }) => bodies)),
      "poke_face.fsys": inOrder(shares.flatMap(({ faces }) => faces)),
    },
  };
};
