import { readFileSync } from "node:fs";
import { BUILDER } from "../builder.ts";
import { convert } from "./convert/convert.ts";
import { characterStore } from "./store.ts";

/** A character's model. One that another launcher converted is made again, which takes a worker's time. */
export function currentModel(data: string, id: string): Uint8Array {
  const store = characterStore(data);
  const kept = store.list().find((entry) => entry.id === id);
  if (!kept || kept.version === BUILDER) return store.readModel(id);
  const conversion = convert(readFileSync(store.paths(id).glb));
  store.renew(id, conversion);
  return conversion.pkx;
}
