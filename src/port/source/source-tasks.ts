import { log } from "../../main/logs/log.ts";
import { withoutLogin } from "../../main/logs/redact.ts";
import { activeGame, changeConfig, config, portableRoot } from "../../main/preferences.ts";
import { capture } from "../../main/programs/child-runner.ts";
import { pinnedRelease } from "../../main/releases.ts";
import {
  type GameRelease,
  normalizeOverride,
  type SourceInput,
  type SourcePart,
} from "../../settings/game-source.ts";
import { isCurrent } from "../versions/versions.ts";
import { requireRelease, resolve } from "./source.ts";

/** What the chosen game is built from: its chosen source, else the release's pin; null while there is none. */
export const currentSource = (): GameRelease | null =>
  config.gameSource?.resolved ?? pinnedRelease(activeGame().id);

export const requireSource = (): GameRelease => requireRelease(currentSource());

/** Whether the chosen game is what building its source now would give. */
export function gameIsCurrent(): boolean {
  const source = currentSource();
  return source !== null && isCurrent(config.repo, source, portableRoot());
}

/** Whether an update of the chosen game is waiting. */
export const updateWaits = (): boolean => currentSource() !== null && !gameIsCurrent();

type Tools = {
  /** Makes the build tools ready: git is one of them. */
  ensureBuildTools: () => Promise<unknown>;
  toolEnv: () => NodeJS.ProcessEnv;
};

const resolveNow = (override: Parameters<typeof resolve>[0], env: NodeJS.ProcessEnv) =>
  resolve(override, { capture, env, release: pinnedRelease(activeGame().id), game: activeGame().id });

/** The page shows addresses without their logins; one that comes back as shown keeps its login. */
function withStoredLogin(part: SourceInput, stored: SourceInput): SourceInput {
  const keep = (name: "port" | "decomp") => {
    const entered = part?.[name];
    const known = (stored?.[name] as SourcePart | null | undefined)?.repository;
    const same =
      known && typeof entered?.repository === "string" && entered.repository.trim() === withoutLogin(known);
    return same ? { ...entered, repository: known } : entered;
  };
  return part && { port: keep("port"), decomp: keep("decomp") };
}

/** Chooses another source for the game, or its release again. Nothing is downloaded before Update game. */
export async function chooseGameSource(input: SourceInput, tools: Tools): Promise<void> {
  await tools.ensureBuildTools();
  const pin = pinnedRelease(activeGame().id);
  const override = normalizeOverride(withStoredLogin(input, config.gameSource?.override ?? null), pin);
  if (!override) {
    changeConfig({ gameSource: null });
    const version = pin ? ` (${pin.version})` : "";
    log(`Game source: this launcher release${version}. Update game to switch back.`);
    return;
  }
  const resolved = await resolveNow(override, tools.toolEnv());
  changeConfig({ gameSource: { override, resolved } });
  const { repository, commit, decompRepository, decomp } = resolved;
  const from = decompRepository || "pinned by it";
  log(
    withoutLogin(
      `Game source: ${repository} at ${commit.slice(0, 12)}, decomp ${from} at ${decomp.slice(0, 12)}. Update game to build it.`,
    ),
  );
}

/** Follows a chosen branch to its newest commit. The stored source stays when that can't be found out. */
export async function refreshGameSource(toolEnv: () => NodeJS.ProcessEnv): Promise<void> {
  const chosen = config.gameSource;
  if (!chosen) return;
  try {
    const resolved = await resolveNow(chosen.override, toolEnv());
    const { commit, decomp } = chosen.resolved;
    if (resolved.commit === commit && resolved.decomp === decomp) return;
    changeConfig({ gameSource: { override: chosen.override, resolved } });
    log(`Game source moved to ${resolved.version}.`);
  } catch (error) {
    log(`Could not check the chosen game source for changes: ${withoutLogin((error as Error).message)}`);
  }
}
