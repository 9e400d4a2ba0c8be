import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";

/** When a running process began, which tells it from a later one of the same number; empty when it's gone. */
export function beganAt(pid: number): string {
  if (!pid) return "";
  try {
    process.kill(pid, 0);
    if (process.platform === "linux") {
      const stat = readFileSync(`/proc/${pid}/stat`, "utf8");
      const [state, ...rest] = stat.slice(stat.lastIndexOf(")") + 2).split(" ");
      // An ended process keeps its number until its parent has asked for it.
      return state === "Z" ? "" : (rest[18] ?? "");
    }
    if (process.platform === "darwin") {
      return execFileSync("ps", ["-o", "lstart=", "-p", String(pid)], { encoding: "utf8" }).trim();
    }
    return "running";
  } catch {
    return "";
  }
}
