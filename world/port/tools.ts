import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { TOOL_FILES } from "../../src/build/tools/tool-files.ts";
import type { ToolAsset } from "../../src/port/versions/tool-catalog.ts";
import type { WorldServer } from "../servers/server.ts";
import { sha256 } from "./downloads.ts";
import { type TarEntry, tarGz } from "./tar.ts";

/** Small build tool sets whose programs do their work through this computer's own. */

/** Where the tools lay when they were packed; unpacking writes their new place over it. */
const PACKED_AT = "/opt/packed-tools";
const SPECS = "env/lib/gcc/x86_64-conda-linux-gnu/16.2.0/conda.specs";

const RELOCATE = `import pathlib

prefix = pathlib.Path(__file__).resolve().parent.parent
for specs in prefix.glob("lib/gcc/*/*/*.specs"):
    specs.write_text(specs.read_text().replace("${PACKED_AT}", str(prefix)))
(prefix / "relocated").write_text(str(prefix))
`;

/** The compilers of every set are this computer's own. */
const STANDS_FOR: Record<string, string> = {
  gcc: "cc",
  clang: "cc",
  "clang-19": "cc",
  "clang++": "g++",
  "llvm-objcopy": "objcopy",
  "llvm-nm": "nm",
  "ld.lld": "ld",
  bash: "sh",
};

let python: string | undefined;

/** A version manager's python3 needs its own search path; the interpreter behind it doesn't. */
function interpreter(): string {
  python ??= execFileSync("python3", ["-c", "import sys; print(sys.executable)"], {
    encoding: "utf8",
  }).trim();
  return python;
}

function find(program: string): string | null {
  if (program === "python3" || program === "python") return interpreter();
  const folders = (process.env.PATH ?? "").split(":");
  return folders.map((folder) => join(folder, program)).find((file) => existsSync(file)) ?? null;
}

function stub(file: string): string {
  const name =
    file
      .split("/")
      .at(-1)
      ?.replace(/\.exe$/, "") ?? "";
  // zig is called as "zig clang".
  if (name === "zig") return `#!/bin/sh\nshift\nexec "${find("cc")}" "$@"\n`;
  const program = find(STANDS_FOR[name] ?? name);
  return program
    ? `#!/bin/sh\nexec "${program}" "$@"\n`
    : `#!/bin/sh\necho "${name} of the generated world"\n`;
}

const isProgram = (file: string): boolean => /\/s?bin\/|\.exe$|\/zig$/.test(file);

/** The files of a tool set: what the launcher asks for, what the set is moved with, and `more`. */
export function toolFiles(platform = "linux", more: readonly TarEntry[] = []): TarEntry[] {
  const required = (TOOL_FILES[platform] ?? []).map((name) =>
    isProgram(name) ? { name, body: stub(name), mode: 0o755 } : { name, body: name },
  );
  const unix: TarEntry[] = [
    { name: "env/bin/gcc", body: stub("env/bin/gcc"), mode: 0o755 },
    { name: "env/bin/conda-unpack", body: RELOCATE, mode: 0o755 },
    { name: SPECS, body: `*link:\n-rpath ${PACKED_AT}/lib\n` },
  ];
  const all = [...required, ...(platform === "win32" ? [] : unix), ...more];
  return [...new Map(all.map((entry) => [entry.name, entry])).values()];
}

export type WorldTools = {
  asset: ToolAsset;
  archive: Uint8Array;
  /** The catalogs that pin this tool set, by file name, for a release's data. */
  data: Record<string, unknown>;
};

/** Packs a tool set, serves it, and pins it. */
export function makeTools(
  server: WorldServer,
  { platform = "linux", version = "2026-01-01.1", files = toolFiles(platform) } = {},
): WorldTools {
  const archive = tarGz(files);
  const name = `teko-build-tools-${platform}-${version}.tar.gz`;
  const asset: ToolAsset = {
    name,
    url: server.serve(`/${name}`, { body: archive }),
    sha256: sha256(archive),
    size: archive.length,
  };
  const catalog = (keys: string[]) => ({
    toolset: version,
    platforms: Object.fromEntries(keys.map((key) => [key, asset])),
  });
  const data =
    platform === "darwin"
      ? { "mac-tool-assets.json": catalog(["x64", "arm64"]) }
      : { "tool-assets.json": catalog([platform]) };
  return { asset, archive, data };
}
