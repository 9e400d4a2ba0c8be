import { closeSync, openSync, readdirSync, readSync } from "node:fs";
import { basename, join } from "node:path";

/** Which DLLs a Windows program loads, read from its file. Windows' names have no letter case. */

type Imports = {
  machine: number;
  /** As the program's import table names them. */
  dlls: string[];
};

const I386 = 0x14c;
/** Where a program's data directories start, by the kind of its optional header. */
const DIRECTORIES: Readonly<Record<number, number>> = { 267: 96, 523: 112 };
const MOST_DLLS = 512;
const LONGEST_NAME = 260;

/** The imports of a program or DLL; null for anything else, and for a file that can't be read. */
export function imports(file: string): Imports | null {
  let handle: number | undefined;
  try {
    handle = openSync(file, "r");
    return readImports(handle);
  } catch {
    return null;
  } finally {
    if (handle !== undefined) closeSync(handle);
  }
}

function readImports(handle: number): Imports | null {
  const bytes = (at: number, length: number) => {
    const buffer = Buffer.alloc(length);
    return buffer.subarray(0, readSync(handle, buffer, 0, length, at));
  };
  const dos = bytes(0, 64);
  if (dos.length < 64 || dos.readUInt16LE(0) !== 0x5a4d) return null;
  const start = dos.readUInt32LE(0x3c);
  const header = bytes(start, 24);
  if (header.length < 24 || header.readUInt32LE(0) !== 0x4550) return null;
  const machine = header.readUInt16LE(4);

  const optionalSize = header.readUInt16LE(20);
  const optional = bytes(start + 24, optionalSize);
  const directories = optional.length < 2 ? undefined : DIRECTORIES[optional.readUInt16LE(0)];
  if (!directories || optional.length < directories + 16) return { machine, dlls: [] };

  const sections = bytes(start + 24 + optionalSize, header.readUInt16LE(6) * 40);
  const offsetOf = (address: number): number | null => {
    for (let at = 0; at + 40 <= sections.length; at += 40) {
      const from = sections.readUInt32LE(at + 12);
      const size = Math.max(sections.readUInt32LE(at + 8), sections.readUInt32LE(at + 16));
      if (address >= from && address < from + size) return address - from + sections.readUInt32LE(at + 20);
    }
    return null;
  };

  const dlls: string[] = [];
  const table = optional.readUInt32LE(directories + 8);
  const first = table ? offsetOf(table) : null;
  for (let at = first ?? 0; first !== null && dlls.length < MOST_DLLS; at += 20) {
    const descriptor = bytes(at, 20);
    if (descriptor.length < 20 || descriptor.every((byte) => byte === 0)) break;
    const place = offsetOf(descriptor.readUInt32LE(12));
    if (place === null) continue;
    const name = bytes(place, LONGEST_NAME);
    const end = name.indexOf(0);
    dlls.push(name.toString("latin1", 0, end < 0 ? name.length : end));
  }
  return { machine, dlls };
}

/** A folder's entries by lower-case name; an unreadable folder lists nothing. */
function listing(folder: string): Map<string, string> {
  try {
    return new Map(readdirSync(folder).map((name) => [name.toLowerCase(), name]));
  } catch {
    return new Map();
  }
}

/** The same-named DLLs in Windows' own folders, which it loads before any on the search path. */
export function systemCopies(
  names: Iterable<string>,
  machine: number,
  environment: NodeJS.ProcessEnv = process.env,
): string[] {
  const windows = environment.SystemRoot || environment.SYSTEMROOT || environment.windir;
  if (!windows) return [];
  const own = listing(windows);
  const system = machine === I386 && own.has("syswow64") ? "SysWOW64" : "System32";
  const wanted = [...names].map((name) => name.toLowerCase());
  return [join(windows, own.get(system.toLowerCase()) ?? system), windows].flatMap((folder) => {
    const there = listing(folder);
    return wanted.flatMap((name) => (there.has(name) ? [join(folder, there.get(name) ?? name)] : []));
  });
}

export type Dll = Imports & { file: string };
/** Finds a DLL for a machine by its name, in whatever letter case. */
export type FindDll = (name: string, machine: number) => Dll | null;

/** Looks through folders in their order; each folder is listed, and each DLL read, once. */
export function dllFinder(folders: readonly string[]): FindDll {
  const places = folders.map((folder) => ({ folder, names: listing(folder) }));
  const read = new Map<string, Imports | null>();
  const importsOf = (file: string) => {
    if (!read.has(file)) read.set(file, imports(file));
    return read.get(file) ?? null;
  };
  return (name, machine) => {
    for (const { folder, names } of places) {
      const written = names.get(name.toLowerCase());
      const file = written && join(folder, written);
      const found = file ? importsOf(file) : null;
      if (file && found?.machine === machine) return { ...found, file };
    }
    return null;
  };
}

/** Walks a program's imports, and theirs, each once: those found, and the lower-case names of the others. */
export function walkImports(
  { machine, dlls }: Imports,
  find: FindDll,
  skipped: RegExp,
): { found: Dll[]; missing: string[] } {
  const found: Dll[] = [];
  const missing: string[] = [];
  // A set goes on to what is added while it is walked.
  const names = new Set(dlls.map((name) => name.toLowerCase()));
  for (const name of names) {
    if (skipped.test(name)) continue;
    const dll = find(name, machine);
    if (!dll) {
      missing.push(name);
      continue;
    }
    found.push(dll);
    for (const next of dll.dlls) names.add(next.toLowerCase());
  }
  return { found, missing };
}

/** Windows' API sets are names without files. */
const API_SETS = /^(?:api|ext)-ms-/;

/** The DLLs a program would miss with only these folders to look in; null when it is no program. */
export function unresolved(
  program: string,
  folders: string[],
  { environment = process.env }: { environment?: NodeJS.ProcessEnv } = {},
): string[] | null {
  const own = imports(program);
  if (!own) return null;
  const { missing } = walkImports(own, dllFinder(folders), API_SETS);
  const copies = systemCopies(missing, own.machine, environment).map((file) => basename(file).toLowerCase());
  return missing.filter((name) => !copies.includes(name));
}
