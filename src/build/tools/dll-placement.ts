import { copyFileSync, linkSync, rmSync, statSync, utimesSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { namesIn } from "../../main/files/files.ts";
import {
  type Dll,
  dllFinder,
  type FindDll,
  imports,
  systemCopies,
  walkImports,
} from "../../port/versions/windows-imports.ts";

/**
 * Windows looks for a program's DLLs beside it, then in its own folders, and only then on the search path.
 * So an old DLL that some installer left in System32 breaks the compiler, whose own copy lies elsewhere,
 * unless the compiler's programs have theirs beside them.
 */

type Shield = {
  /** The file names of DLLs newly placed. */
  placed: string[];
  /** The same-named DLLs Windows would load first. */
  conflicts: string[];
  errors: string[];
};

type ShieldOptions = {
  /** Off: only looks for conflicts. */
  place?: boolean;
  environment?: NodeJS.ProcessEnv;
};

/** The runtimes of MSYS and Cygwin must stay single: a copy beside a program would run as another. */
const SINGLE = /^(?:msys-|cyg)/;

const sameText = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

export function needed(
  program: string,
  folders: readonly string[],
  find: FindDll = dllFinder(folders),
): { machine: number; dlls: string[] } | null {
  const own = imports(program);
  if (!own) return null;
  const { found } = walkImports(own, find, SINGLE);
  return { machine: own.machine, dlls: found.map(({ file }: Dll) => file) };
}

/** Puts a DLL into a folder; false when it is there already. */
function place(dll: string, folder: string): boolean {
  if (sameText(dirname(dll), folder)) return false;
  const copy = join(folder, basename(dll));
  const wanted = statSync(dll);
  const there = statSync(copy, { throwIfNoEntry: false });
  const current = there?.size === wanted.size && there.mtime.getTime() === wanted.mtime.getTime();
  if (current) return false;
  rmSync(copy, { force: true });
  try {
    linkSync(dll, copy);
  } catch {
    copyFileSync(dll, copy);
    // With the time of the original, the next look finds it current.
    utimesSync(copy, wanted.atime, wanted.mtime);
  }
  return true;
}

function shield(
  programs: readonly string[],
  folders: readonly string[],
  { place: placing = true, environment }: ShieldOptions = {},
): Shield {
  const find = dllFinder(folders);
  const placed = new Set<string>();
  const conflicts = new Set<string>();
  const errors: string[] = [];
  for (const program of programs) {
    const needs = needed(program, folders, find);
    if (!needs) continue;
    const names = needs.dlls.map((dll) => basename(dll));
    for (const copy of systemCopies(names, needs.machine, environment)) conflicts.add(copy);
    for (const dll of placing ? needs.dlls : []) {
      try {
        if (place(dll, dirname(program))) placed.add(basename(dll));
      } catch (error) {
        errors.push(`${basename(dll)} beside ${program}: ${(error as Error).message}`);
      }
    }
  }
  return { placed: [...placed], conflicts: [...conflicts], errors };
}

const inside = (folder: string): string[] => namesIn(folder).map((name) => join(folder, name));

/** The compiler's programs that lie away from the folder their DLLs are in. */
export function toolchainPrograms(msys: string, prefix = "mingw64"): string[] {
  const root = join(msys, prefix);
  const gcc = join(root, "lib", "gcc");
  const folders = [
    ...namesIn(gcc).flatMap((target) => [join(root, target, "bin"), ...inside(join(gcc, target))]),
    ...inside(join(root, "libexec", "gcc")).flatMap(inside),
  ];
  return [...new Set(folders)].flatMap(inside).filter((file) => /\.exe$/i.test(file));
}

export function shieldToolchain(msys: string, options: ShieldOptions = {}): Shield {
  const all = ["mingw64", "mingw32"]
    .map((prefix) => ({ prefix, bin: join(msys, prefix, "bin") }))
    .filter(({ bin }) => statSync(bin, { throwIfNoEntry: false }))
    .map(({ prefix, bin }) => shield(toolchainPrograms(msys, prefix), [bin], options));
  return {
    placed: [...new Set(all.flatMap(({ placed }) => placed))],
    conflicts: [...new Set(all.flatMap(({ conflicts }) => conflicts))],
    errors: all.flatMap(({ errors }) => errors),
  };
}
