import { textOf } from "../../rules/values.ts";

/** What the room server pairs two players by: their launchers' protocol and their games' build id. */

/** Raised whenever rooms carry something that an older launcher would battle differently with. */
export const PROTOCOL = 15;

type Built = { commit?: unknown; decomp?: unknown } | null;

/** The room server keeps 64 characters of a build id. */
const short = (commit: unknown): string => textOf(commit).slice(0, 16);

export const buildId = (build: Built, { battle, game }: { battle: number | null; game: string }): string =>
  battle
    ? `${game === "xd" ? "xd" : "colosseum"}-battle-${battle}`
    : `${short(build?.commit)}-${short(build?.decomp)}`;

/** For a room of Colosseum's and XD's players together. */
export const crossBuildId = (build: Built, { battle }: { battle: number | null }): string =>
  battle ? `cross-battle-${battle}` : `cross-${short(build?.commit)}`;

export const isCrossBuild = (id: unknown): boolean => textOf(id).startsWith("cross-");

export function battleOf(id: unknown): number | null {
  const declared = /-battle-(\d+)$/.exec(textOf(id));
  return declared ? Number(declared[1]) : null;
}
