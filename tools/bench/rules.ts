/** What the party checks and the later generations cost, against the data they stand on. */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { generationDataFolder } from "../../src/generations/data-files.ts";
import { colosseumMove, gameSpecies } from "../../src/generations/numbering.ts";
import { build } from "../../src/rules/later/build.ts";
import { dice } from "../../world/bytes.ts";
import { ruleTables } from "../../world/creatures/rule-tables.ts";
import { median, type Row, took } from "../measuring.ts";

const QUESTIONS = 100_000;
/**
 * Nine names: each of the four with its `-colosseum` partner, and `move-ai`. They are the measure
 * for `build`, so a file that it newly reads belongs here too.
 */
const BUILD_READS = ["gen4", "gen6", "gen7", "fairy"]
  .flatMap((name) => [name, `${name}-colosseum`])
  .concat("move-ai");

/**
 * Waits for the promise before it stops the clock; `took` is for work that ends when the call
 * returns.
 */
async function tookAsync(run: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await run();
  return performance.now() - start;
}

/** Both from the loading of their code on; this process has loaded neither before. */
async function learnsets(): Promise<number> {
  const roll = dice(1);
  const questions = Array.from({ length: QUESTIONS }, () => [1 + roll(807), 1 + roll(621)] as const);
  // The import stands inside the clock, so that loading the module counts. It would cost next to
  // nothing a second time, as modules are kept once loaded, so this is measured once and has no
  // median.
  const ours = await tookAsync(async () => {
    const table = (await import("../../src/learnsets/learnsets.ts")).learnsetsOf(7);
    return questions.filter(([species, move]) => table.learns(gameSpecies(species), colosseumMove(move)));
  });
  const theirs = await tookAsync(async () => {
    const dex = (await import("@pkmn/dex")).Dex.forGen(7);
    // Forms share the number of their species, and a Map keeps the last entry for a key. Without
    // the filter a form could take the place of the plain species.
    const species = new Map(dex.species.all().flatMap(({ num, id, forme }) => (forme ? [] : [[num, id]])));
    const moves = new Map(dex.moves.all().map(({ num, id }) => [num, id]));
    let learnt = 0;
    for (const [number, move] of questions) {
      const { learnset } = await dex.learnsets.get(species.get(number)!);
      // A source begins with the digit of its generation, and strings compare from the first
      // character: "7L12" comes before "8" and counts, "8M" does not.
      if (learnset?.[moves.get(move)!]?.some((source) => source < "8")) learnt++;
    }
    return learnt;
  });
  return ours / theirs;
}

/** The first build of a run, with the reading of its files. */
function firstBuild(): number {
  const tables = ruleTables();
  // The texts are read before any clock starts, so the divisor is parsing alone, while the build's
  // time includes whatever it reads itself. 300 ms against 100 ms would give 3.
  const texts = BUILD_READS.map((name) => readFileSync(join(generationDataFolder(), `${name}.json`), "utf8"));
  const building = took(() => build(tables, { battleRules: 7, generationPokemon: [4, 6, 7] }));
  return (
    building / median(Array.from({ length: 5 }, () => took(() => texts.map((text) => JSON.parse(text)))))
  );
}

export async function rules(): Promise<Row[]> {
  return [
    { name: "The first build of every generation, against parsing its files", value: firstBuild(), goal: 5 },
    {
      name: "100,000 learnset questions from a cold start, against @pkmn/dex",
      value: await learnsets(),
      goal: 0.1,
    },
  ];
}
