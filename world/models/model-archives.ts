import type { DiscPart } from "../discs/disc-part.ts";
import { archive } from "../discs/fsys.ts";

/** Battle models by name, each in an archive of its own. Their entry ids and archive numbers count on from `first`. */
export function modelArchives(first: { id: number; number: number }, models: Record<string, Uint8Array>) {
  const files: Record<string, Uint8Array> = {};
  const listed: NonNullable<DiscPart["listed"]> = [];
  for (const [i, [name, data]] of Object.entries(models).entries()) {
    const [file, number] = [`pkx_${name}.fsys`, first.number + i];
    files[file] = archive([{ id: first.id + (i << 16), name, data, packed: true }], { number });
    listed.push([file, number]);
  }
  return { files, listed };
}
