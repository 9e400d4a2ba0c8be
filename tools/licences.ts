import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** The notices that the bundled libraries, fonts and icons ask to be handed on with them. */

const PACKAGE = /^.*node_modules\/(?:@[^/]+\/)?[^/]+/;
const NOTICE = /^(licen[cs]e|notice|copying)/i;

function noticeOf(folder: string): string {
  const read = (file: string): string => readFileSync(join(folder, file), "utf8").trim();
  const { name, version, license, author } = JSON.parse(read("package.json"));
  const texts = readdirSync(folder)
    .filter((file) => NOTICE.test(file))
    .map(read);
  // A few packages only name their licence.
  const named = `By ${author?.name ?? author ?? "its authors"}, under the ${license} licence.`;
  return [`${name} ${version}`, ...(texts.length ? texts : [named])].join("\n\n");
}

/** `sources` are the files that went into the bundles. */
export function licenceNotices(sources: readonly string[]): string {
  const folders = new Set(sources.flatMap((file) => PACKAGE.exec(file)?.[0] ?? []));
  const notices = new Set([...folders].map(noticeOf).sort());
  const opening = "The launcher holds the following works. For its Pokémon data, see data/NOTICE.txt.";
  return `${[opening, ...notices].join(`\n\n${"-".repeat(80)}\n\n`)}\n`;
}
