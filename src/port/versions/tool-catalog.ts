import { shippedRecord } from "../../main/releases.ts";
import { refused } from "../../main/tasks/task-error.ts";

/** The build tool sets this release of the launcher pins, one archive a platform. */

export type ToolAsset = {
  /** Wins over the catalog's own version; the two may differ in their last number. */
  toolset?: string;
  name: string;
  url: string;
  sha256: string;
  size?: number;
};

type Catalog = { toolset?: string; platforms?: Record<string, ToolAsset | undefined> };

const catalogFor = (platform: string): Catalog =>
  shippedRecord(platform === "darwin" ? "mac-tool-assets.json" : "tool-assets.json") ?? {};

/** The catalog's entry, or null while nothing is published for this platform. */
export function publishedAsset(
  platform: string = process.platform,
  arch: string = process.arch,
): ToolAsset | null {
  return catalogFor(platform).platforms?.[platform === "darwin" ? arch : platform] ?? null;
}

export function assetFor(platform?: string, arch?: string): ToolAsset {
  const asset = publishedAsset(platform, arch);
  if (!asset) throw refused("The build tools for this release are not available yet.");
  return asset;
}

export const toolsetFor = (platform: string = process.platform, arch: string = process.arch): string | null =>
  publishedAsset(platform, arch)?.toolset ?? catalogFor(platform).toolset ?? null;

export function platformId(platform: string = process.platform, arch: string = process.arch): string {
  if (platform === "win32") return "windows-x64";
  return platform === "darwin" ? `macos-${arch}` : "linux-x64";
}
