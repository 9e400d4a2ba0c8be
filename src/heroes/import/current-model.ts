import { readFileSync } from "node:fs";
import { parseModel } from "../../formats/models/hsd-model.ts";
import { attempt } from "../../main/files/files.ts";
import { BUILDER } from "../builder.ts";
import { restOf } from "../pose/rest.ts";
import { convert } from "./convert/convert.ts";
import { characterStore } from "./store.ts";

const entryOf = (data: string, id: string) =>
  characterStore(data)
    .list()
    .find((entry) => entry.id === id);

/** What a character's models are made from. */
export const sourceOf = (data: string, id: string): { glb: Uint8Array; turned: boolean } => ({
  glb: readFileSync(characterStore(data).paths(id).glb),
  turned: entryOf(data, id)?.turned ?? false,
});

const converted = (data: string, id: string, turned: boolean) =>
  convert(readFileSync(characterStore(data).paths(id).glb), { turned });

/**
 * Whether two conversions of one character face different ways. What is on the left of one is then on the right of the
 * other, or before and behind the body.
 */
function faceApart(...models: [Uint8Array, Uint8Array]): boolean {
  const [one, other] = models.map((pkx) => restOf(parseModel(pkx)).place.map(([x]) => x)) as [
    number[],
    number[],
  ];
  const alike = (a: number[], b: number[]) => a.reduce((sum, x, joint) => sum + x * (b[joint] ?? 0), 0);
  return alike(one, other) < Math.sqrt(alike(one, one) * alike(other, other)) / 2;
}

/** A character's model. One that another launcher converted is made again, which takes a worker's time. */
export function currentModel(data: string, id: string): Uint8Array {
  const store = characterStore(data);
  const kept = entryOf(data, id);
  if (!kept || kept.version === BUILDER) return store.readModel(id);
  let { turned = false } = kept;
  let conversion = converted(data, id, turned);
  // Who was turned round because they were found to face away may be found to face forward now.
  if (turned && attempt(() => faceApart(store.readModel(id), conversion.pkx))) {
    turned = false;
    conversion = converted(data, id, turned);
  }
  // Another thread has made it meanwhile, and may have turned it round.
  if (entryOf(data, id)?.version === BUILDER) return store.readModel(id);
  // On a full drive it is made anew each time.
  attempt(() => store.renew(id, conversion, turned));
  return conversion.pkx;
}

/** Has a character face the other way from now on. */
export function turnRound(data: string, id: string): void {
  const turned = !entryOf(data, id)?.turned;
  characterStore(data).renew(id, converted(data, id, turned), turned);
}
