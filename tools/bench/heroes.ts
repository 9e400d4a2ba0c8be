/** What the heroes cost a play. */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { heroModels } from "../../src/heroes/play/hero-models.ts";
import { useFolders } from "../../src/main/folders.ts";
import { GAMES, type GameId } from "../../src/settings/games.ts";
import { fullDisc } from "../../world/index.ts";
import { useWorkers } from "../../world/workers.ts";
import { median, type Row } from "../measuring.ts";

async function filesAlreadyMade(game: GameId): Promise<Row> {
  const disc = await fullDisc(game);
  const prepare = async () => {
    const start = performance.now();
    const variables = {};
    await heroModels({ game: GAMES[game], disc, variables });
    if (Object.keys(variables).length !== 2) throw new Error("The heroes' files were not made.");
    return performance.now() - start;
  };
  const first: number[] = [];
  const again: number[] = [];
  for (let round = 0; round < 3; round++) {
    const data = mkdtempSync(join(tmpdir(), "bench-heroes-"));
    useFolders({ data });
    first.push(await prepare());
    again.push(await prepare(), await prepare());
    rmSync(data, { recursive: true });
  }
  const [made, found] = [median(first), median(again)];
  return {
    name: `${game}: the heroes' files already made (${found.toFixed(1)} ms), against making them (${made.toFixed(0)} ms)`,
    value: found / made,
    goal: 0.05,
  };
}

export async function heroes(): Promise<Row[]> {
  const end = await useWorkers(join(import.meta.dirname, "../../src/heroes/play/hero-files.worker.ts"));
  const rows = [await filesAlreadyMade("colosseum"), await filesAlreadyMade("xd")];
  end();
  return rows;
}
