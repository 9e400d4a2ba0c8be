/*
 * Makes download archives in memory, puts them on a WorldServer and returns the pins that describe
 * them. makeZip writes the zip format by hand, and serveArchive takes checksum and size from the
 * very bytes it serves. The language and texture makers wrap both steps and fold the result into
 * the shapes the catalogs use.
 */
import { createHash } from "node:crypto";
import { crc32, deflateRawSync } from "node:zlib";
import { PNG } from "pngjs";
import type { CatalogPack } from "../../src/port/languages/language-packs.ts";
import type { TexturePack } from "../../src/port/textures/texture-packs.ts";
import type { Files } from "../files.ts";
import type { WorldServer } from "../servers/server.ts";

/**
 * `method` replaces only the number in the headers; the bytes are still packed as `stored` says.
 */
type ZipOptions = { stored?: boolean; comment?: string; method?: number };

export const sha256 = (data: string | Uint8Array): string => createHash("sha256").update(data).digest("hex");

/** A zip archive of these files; names that end in "/" are folders. */
export function makeZip(files: Files, { stored = false, comment = "", method }: ZipOptions = {}): Buffer {
  const parts: Buffer[] = [];
  const directory: Buffer[] = [];
  let offset = 0;
  for (const [name, text] of Object.entries(files)) {
    const content = Buffer.from(text);
    const packed = stored ? content : deflateRawSync(content);
    // These 26 bytes are the same in an entry's local header and its directory record, so one
    // buffer serves both. Time, date and extra length stay zero.
    const fields = Buffer.alloc(26);
    fields.writeUInt16LE(20, 0); // the version needed
    fields.writeUInt16LE(0x0800, 2); // names in UTF-8
    fields.writeUInt16LE(method ?? (stored ? 0 : 8), 4);
    fields.writeUInt32LE(crc32(content), 10);
    fields.writeUInt32LE(packed.length, 14);
    fields.writeUInt32LE(content.length, 18);
    fields.writeUInt16LE(Buffer.byteLength(name), 22);
    // Fields that only the directory has; the last four bytes say where the entry's local header
    // starts, so they are written before `offset` moves on.
    const place = Buffer.alloc(14);
    place.writeUInt32LE(offset, 10);
    directory.push(Buffer.from("PK\x01\x02\x14\0", "latin1"), fields, place, Buffer.from(name));
    const local = [Buffer.from("PK\x03\x04"), fields, Buffer.from(name), packed];
    parts.push(...local);
    // A stored entry "a" with 5 bytes of content takes 4 + 26 + 1 + 5 = 36 bytes, so the next one
    // starts at 36. After the loop this is where the directory begins.
    offset += local.reduce((sum, part) => sum + part.length, 0);
  }
  const list = Buffer.concat(directory);
  const end = Buffer.alloc(22);
  end.write("PK\x05\x06", "latin1");
  end.writeUInt16LE(Object.keys(files).length, 8);
  end.writeUInt16LE(Object.keys(files).length, 10);
  end.writeUInt32LE(list.length, 12);
  end.writeUInt32LE(offset, 16);
  end.writeUInt16LE(comment.length, 20);
  return Buffer.concat([...parts, list, end, Buffer.from(comment)]);
}

/** Serves an archive; gives what a pin says of it. */
export function serveArchive(server: WorldServer, path: string, archive: Uint8Array) {
  return { url: server.serve(path, { body: archive }), sha256: sha256(archive), size: archive.length };
}

/** A language pack on the server, as the catalog names it. */
export function makeLanguagePack(
  server: WorldServer,
  code = "fr",
  files: Files = { "text.txt": "Bonjour", "fonts/menu.bin": "font" },
): CatalogPack {
  const inside = Object.entries(files).map(([name, text]) => [`${code}/${name}`, text]);
  // The folder's own entry comes first, then names such as fr/text.txt.
  const zip = makeZip({ [`${code}/`]: "", ...Object.fromEntries(inside) });
  return { code, name: "Français", version: "1.0", ...serveArchive(server, `/${code}.zip`, zip) };
}

/** An HD texture pack on the server, in as many parts as there are lists of images. */
export function makeTexturePack(server: WorldServer, folder: string, ...parts: string[][]): TexturePack {
  const lists = parts.length ? parts : [["tex1_8x8_0000000000000001_6.png"]];
  const archives = lists.map((names, n) => {
    const images = names.map((name) => [
      `${folder}/${name}`,
      PNG.sync.write(new PNG({ width: 32, height: 32 })),
    ]);
    return serveArchive(server, `/${folder}-${n}.zip`, makeZip(Object.fromEntries(images)));
  });
  const size = archives.reduce((sum, archive) => sum + archive.size, 0);
  const [first = serveArchive(server, "/none.zip", makeZip({}))] = archives;
  // The checksum is the first archive's even when there are several, while the size is the sum of
  // them all.
  const pin = { version: "2026-01-01", folder, sha256: first.sha256, size, unpacked: size };
  // Several archives are pinned by a list with a url, checksum and size each, and the pack then
  // has no url of its own.
  return archives.length > 1 ? { ...pin, parts: archives } : { ...pin, url: first.url };
}
