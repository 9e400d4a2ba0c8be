import { readFileSync } from "node:fs";
import { BUILDER } from "../builder.ts";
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

/** A character's model. One that another launcher converted is made again, which takes a worker's time. */
export function currentModel(data: string, id: string): Uint8Array {
  const store = characterStore(data);
  const kept = entryOf(data, id);
  if (!kept || kept.version === BUILDER) return store.readModel(id);
  const { turned = false } = kept;
  const conversion = converted(data, id, turned);
  // Another thread has made it meanwhile, and may have turned it round.
  if (entryOf(data, id)?.version === BUILDER) return store.readModel(id);
  store.renew(id, conversion, turned);
  return conversion.pkx;
}

/** Has a character face the other way from now on. */
export function turnRound(data: string, id: string): void {
  const turned = !entryOf(data, id)?.turned;
  characterStore(data).renew(id, converted(data, id, turned), turned);
}
