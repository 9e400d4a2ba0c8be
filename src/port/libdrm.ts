import { basename, join } from "node:path";
import { firstBytes } from "../main/files/files.ts";

/**
 * The game uses the system's graphics drivers, and a recent Mesa needs the system's own copy of this
 * library: with the build tools' older one loaded first, Vulkan sees no device.
 */
const LIBRARY = "libdrm_amdgpu.so.1";

const PROCESSORS: Readonly<Record<string, { machine: number; folders: string[] }>> = {
  x64: {
    machine: 0x3e,
    folders: ["/usr/lib/x86_64-linux-gnu", "/lib/x86_64-linux-gnu", "/usr/lib64", "/usr/lib"],
  },
  arm64: {
    machine: 0xb7,
    folders: ["/usr/lib/aarch64-linux-gnu", "/lib/aarch64-linux-gnu", "/usr/lib64", "/usr/lib"],
  },
};

export function systemLibdrmAmdgpu(
  arch: string = process.arch,
  folders = PROCESSORS[arch]?.folders ?? [],
): string | null {
  return folders.map((folder) => join(folder, LIBRARY)).find((file) => elfMatches(file, arch)) ?? null;
}

/** Whether a file is a 64-bit library for this processor; `/usr/lib` of some systems holds 32-bit ones. */
export function elfMatches(file: string, arch: string): boolean {
  const header = firstBytes(file, 20);
  if (header?.length !== 20) return false;
  const elf = header.readUInt32BE(0) === 0x7f454c46 && header[4] === 2 && header[5] === 1;
  return elf && header.readUInt16LE(18) === PROCESSORS[arch]?.machine;
}

/** Adds the library behind what is preloaded already, such as Steam's overlay. */
export function withSystemLibdrmAmdgpu(env: NodeJS.ProcessEnv, library: string | null): NodeJS.ProcessEnv {
  const loaded = (env.LD_PRELOAD ?? "").split(/[\s:]+/).filter(Boolean);
  if (!library || loaded.some((entry) => basename(entry) === LIBRARY)) return env;
  return { ...env, LD_PRELOAD: [...loaded, library].join(":") };
}
