import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { zipContent, zipDirectory } from "../../formats/zip.ts";
import { renameRetrying } from "../../main/files/busy-files.ts";
import { isThere, removeFolder } from "../../main/files/files.ts";
import { fetchOutside, silenceLimit } from "../../main/outside.ts";
import { type CatalogPack, MARKER } from "./language-packs.ts";

/** Downloads a language pack, checks it, and puts it in place whole. */

const LONGEST_ZIP_COMMENT = 65535;
const SILENCE_MS = 30_000;

type PackFile = { name: string; data: Uint8Array };
type Progress = (have: number, size: number) => void;

/** Downloads and installs a pack; gives its folder, and where a folder of the player's own went. */
export async function install(
  languages: string,
  pack: CatalogPack,
  onProgress: Progress = () => {},
  silenceMs = SILENCE_MS,
): Promise<{ folder: string; aside: string | null }> {
  const zip = await download(pack, onProgress, silenceMs);
  const digest = createHash("sha256").update(zip).digest("hex");
  if (zip.length !== pack.size || digest !== pack.sha256) {
    throw new Error(`The ${pack.name} language pack download was incomplete or changed. Try again.`);
  }
  const files = packFiles(await unzip(zip), pack.code);

  const fresh = join(languages, `.${pack.code}-new`);
  await removeFolder(fresh);
  for (const { name, data } of files) {
    await mkdir(dirname(join(fresh, name)), { recursive: true });
    await writeFile(join(fresh, name), data);
  }
  const { version, sha256 } = pack;
  await writeFile(join(fresh, MARKER), `${JSON.stringify({ version, sha256 })}\n`);
  return replace(join(languages, pack.code), fresh);
}

/** Puts the new folder in place. One that the launcher didn't download is the player's, and is kept. */
async function replace(place: string, fresh: string): Promise<{ folder: string; aside: string | null }> {
  const own = isThere(place) && !existsSync(join(place, MARKER));
  const aside = own ? freeName(`${place} (yours)`) : join(dirname(place), `.${basename(place)}-old`);
  if (!own) await removeFolder(aside);
  const replaced = isThere(place);
  if (replaced) await renameRetrying(place, aside);
  try {
    await renameRetrying(fresh, place);
  } catch (error) {
    if (replaced) await renameRetrying(aside, place);
    throw error;
  }
  // What another program still has open goes with the next pack.
  if (!own) await removeFolder(aside).catch(() => {});
  return { folder: place, aside: own ? aside : null };
}

/** With its blank it is no language code, so the folder isn't taken for a pack. */
function freeName(path: string): string {
  for (let count = 1; ; count++) {
    const name = count > 1 ? `${path} ${count}` : path;
    if (!isThere(name)) return name;
  }
}

async function download(pack: CatalogPack, onProgress: Progress, silenceMs: number): Promise<Uint8Array> {
  const silence = silenceLimit(silenceMs, "the download stopped answering");
  try {
    const headers = { "User-Agent": "teko-launcher" };
    const answer = await fetchOutside(pack.url, { headers, signal: silence.signal });
    if (!answer.ok) throw new Error(`The language pack download returned HTTP ${answer.status}.`);
    const chunks: Uint8Array[] = [];
    let have = 0;
    for await (const chunk of answer.body ?? []) {
      silence.broken();
      chunks.push(chunk);
      have += chunk.length;
      onProgress(have, pack.size);
      if (have > pack.size) break; // It can't be the pack any more.
    }
    return Buffer.concat(chunks);
  } catch (error) {
    // The client only says "fetch failed"; why stands in the cause.
    throw (error as Error).cause instanceof Error ? (error as Error).cause : error;
  } finally {
    silence.end();
  }
}

export async function unzip(bytes: Uint8Array): Promise<PackFile[]> {
  const damaged = () => new Error("The language pack zip is damaged.");
  const directory = zipDirectory(bytes, LONGEST_ZIP_COMMENT);
  if (!directory) throw new Error("The language pack download is not a zip file.");
  if (!directory.whole) throw damaged();
  const files: PackFile[] = [];
  for (const entry of directory.entries) {
    if (entry.name.endsWith("/")) continue;
    const data = await zipContent(bytes, entry);
    if (data === "damaged") throw damaged();
    if (data === "unreadable") {
      throw new Error(`The language pack zip has an entry the launcher can't read (${entry.name}).`);
    }
    files.push({ name: entry.name, data });
  }
  return files;
}

/** The pack's files without the zip's top folder, which must be the pack's own. */
export function packFiles(files: readonly PackFile[], code: string): PackFile[] {
  const inside = files.map(({ name, data }) => {
    const [top, ...parts] = name.split("/");
    const unsafe = parts.some((part) => !part || part === ".." || /[\\:]/.test(part));
    if (top !== code || !parts.length || unsafe) {
      throw new Error(`The language pack has a file outside its folder (${name}).`);
    }
    return { name: parts.join("/"), data };
  });
  if (!inside.some(({ name }) => name === "text.txt")) throw new Error("The language pack has no text.");
  return inside;
}
