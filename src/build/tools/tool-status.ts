import { environment } from "./build-environment.ts";
import { isMissing, type MacReport, report } from "./mac-report.ts";
import { inspect, lastInspection, renewInspection } from "./mac-tools.ts";
import { privateReady } from "./tool-files.ts";

/** Whether the game can be built now, and with whose tools. */
export type ToolsStatus = {
  ready: boolean;
  /** `private`: the launcher's own tools; `own`: the player's; `missing`: none yet. */
  mode: "private" | "own" | "missing";
  privateInstalled?: boolean;
  /** On a Mac: Apple's own tools are there. */
  appleReady?: boolean;
} & Partial<Omit<MacReport, "ready" | "mode">>;

function macStatus(data: string): ToolsStatus {
  const found = report(lastInspection(), true);
  const installed = privateReady(data, "darwin");
  const appleReady = found.checked && !found.requirements.some((item) => isMissing(item) && !item.package);
  const ready = appleReady && installed && found.ready;
  return { ...found, ready, mode: ready ? "private" : "missing", privateInstalled: installed, appleReady };
}

export function status(
  data: string,
  platform: string = process.platform,
  env: NodeJS.ProcessEnv = process.env,
): ToolsStatus {
  if (platform === "darwin") return macStatus(data);
  if (platform === "win32" && env.TEKO_MSYS2_ROOT) return { ready: true, mode: "own" };
  return privateReady(data, platform) ? { ready: true, mode: "private" } : { ready: false, mode: "missing" };
}

export type CheckOptions = {
  platform?: string;
  env?: NodeJS.ProcessEnv;
  /** Inspects a Mac again, however fresh the last look is. */
  refresh?: boolean;
  /** How long each of a Mac's programs may take. */
  timeout?: number;
  inspectMac?: typeof inspect;
};

/** The status, on a Mac after a look at its tools. */
export async function check(data: string, options: CheckOptions = {}): Promise<ToolsStatus> {
  const { platform = process.platform, env = process.env, refresh = false, timeout, inspectMac } = options;
  if (platform === "darwin") {
    const look = inspectMac ?? inspect;
    await renewInspection(() => look(environment(data, env, platform), { timeout }), refresh);
  }
  return status(data, platform, env);
}
