import { join } from "node:path";
import { namesIn } from "../../main/files/files.ts";
import { isMade } from "./made-looks.ts";
import { type ModelSource, sourceModels } from "./sources.ts";

/** Those of `numbers` that have their models from a source; no more than `most` are looked for. */
export function madeNumbers(source: ModelSource, numbers: readonly number[], most = Infinity): number[] {
  const models = sourceModels(source);
  if (!models || !numbers.length) return [];
  const folders = new Set(namesIn(models));
  const made: number[] = [];
  for (const number of numbers) {
    if (made.length >= most) break;
    if (folders.has(String(number)) && isMade(join(models, String(number)))) made.push(number);
  }
  return made;
}
