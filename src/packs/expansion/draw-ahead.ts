/** The first play with a whole generation's models has hundreds of sprites to draw: workers share them. */
import { availableParallelism } from "node:os";
import { log } from "../../main/logs/log.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { jobWorker } from "../../main/workers/workers.ts";
import { neverDrawn, type SpriteSet } from "./sprite-store.ts";
import type { SpriteOperations } from "./sprites.worker.ts";

/** Fewer are drawn before a worker has started. */
const SMALLEST_SHARE = 40;
/** Each has to warm up by itself: more of them only keep the processor busier. */
const MOST_WORKERS = 3;

const drawer = jobWorker<SpriteOperations>({ name: "sprites", ended: "the worker ended" });

/** Fills the sprite store's folder. Never fails: the store itself draws what it doesn't find there. */
export async function drawAhead(folder: string, all: readonly SpriteSet["sprites"][]): Promise<void> {
  const missing = neverDrawn(folder, all);
  const length = Math.min(MOST_WORKERS, availableParallelism(), Math.floor(missing.length / SMALLEST_SHARE));
  const shares = Array.from({ length }, (_, share) => missing.filter((_, at) => at % length === share));
  const results = await Promise.allSettled(shares.map((share) => drawer.ask("keep", folder, share)));
  const failed = results.find((result) => result.status === "rejected");
  if (failed) log(`Your Pokémon's sprites are drawn one by one (${asError(failed.reason).message}).`);
}
