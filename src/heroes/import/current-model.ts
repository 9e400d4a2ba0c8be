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

function convertAgain(data: string, id: string, turned: boolean): Uint8Array {
  const store = characterStore(data);
  const conversion = convert(readFileSync(store.paths(id).glb), { turned });
  store.renew(id, conversion, turned);
  return conversion.pkx;
}

/** A character's model. One that another launcher converted is made again, which takes a worker's time. */
export function currentModel(data: string, id: string): Uint8Array {
  const kept = entryOf(data, id);
  return !kept || kept.version === BUILDER
    ? characterStore(data).readModel(id)
    : convertAgain(data, id, kept.turned ?? false);
}

/** Has a character face the other way from now on. */
export function turnRound(data: string, id: string): void {
  convertAgain(data, id, !entryOf(data, id)?.turned);
}
