import type { AnyRecord } from "../rules/values.ts";
import pinned from "./data/game-release.json" with { type: "json" };

export type Renderer = "metal" | "vulkan" | "opengl";
export type Platform = { name: string; id: "linux" | "windows" | "macos"; renderers: Renderer[] };

/**
 * The processor the game is built for: the computer's own, unless the pinned game predates its
 * native Apple Silicon build and runs there through Rosetta.
 */
export function gameArch(cpu: string = process.arch, pin: AnyRecord = pinned): string {
  if (cpu === "x64") return cpu;
  return pin.rosetta === true ? "x64" : cpu;
}

/** The system with its renderers, the default one first. */
export function platformInfo(platform: string = process.platform, arch?: string): Platform {
  switch (platform) {
    case "linux":
      return { name: "Linux", id: "linux", renderers: ["vulkan", "opengl"] };
    case "win32":
      return { name: "Windows", id: "windows", renderers: ["vulkan", "opengl"] };
    case "darwin": {
      const metal: Renderer[] = (arch ?? gameArch()) === "arm64" ? ["metal"] : [];
      return { name: "macOS", id: "macos", renderers: [...metal, "vulkan", "opengl"] };
    }
    default:
      throw new Error(`This port does not support ${platform}.`);
  }
}
