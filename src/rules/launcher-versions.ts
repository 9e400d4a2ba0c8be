/** The launcher's own versions: x.y.z, and after it perhaps a pre-release or build mark. */

export const isVersion = (value: unknown): value is string =>
  typeof value === "string" && /^\d+\.\d+\.\d+$/.test(value);

/** The release that a version is, or is a preview of. */
export function baseVersion(version: unknown): string | null {
  const base = typeof version === "string" ? version.split(/[-+]/)[0] : null;
  return isVersion(base) ? base : null;
}

export function compareVersions(a: string, b: string): -1 | 0 | 1 {
  const others = b.split(".").map(Number);
  for (const [index, part] of a.split(".").map(Number).entries()) {
    if (part !== others[index]) return part < others[index]! ? -1 : 1;
  }
  return 0;
}

export const isBeta = (version: string): boolean => /^\d+\.\d+\.\d+-beta\../.test(version);
