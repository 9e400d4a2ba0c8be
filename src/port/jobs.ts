import { spawnSync } from "node:child_process";
import { freemem } from "node:os";

/** What one build job takes: more of them than memory holds fail the build or freeze the computer. */
const BUILD_JOB_BYTES = 1.5 * 1024 ** 3;
const CONVERTER_BYTES = 600 * 1024 ** 2;
const MOST_CONVERTERS = 16;

export function buildJobs(cores: number, totalMemory: number): number {
  const byMemory = Math.floor(totalMemory / BUILD_JOB_BYTES) || 2;
  return Math.max(2, Math.min(Math.max(1, cores), byMemory));
}

export function converterJobs(cores: number, freeMemory: number): number {
  const byMemory = Math.floor(((freeMemory || 0) * 0.8) / CONVERTER_BYTES);
  return Math.max(1, Math.min(Math.max(1, cores), MOST_CONVERTERS, byMemory));
}

/** The bytes programs can get now. macOS's own count leaves out the file cache it gives up on demand. */
export function availableMemory(platform: NodeJS.Platform = process.platform): number {
  const mac = platform === "darwin" ? macAvailableMemory(vmStat()) : 0;
  return mac > 0 ? mac : freemem();
}

function vmStat(): string {
  const { status, stdout } = spawnSync("/usr/bin/vm_stat", { timeout: 5000, encoding: "utf8" });
  return status === 0 ? stdout : "";
}

/** The available bytes in a `vm_stat` report, 0 when it lacks a figure. */
export function macAvailableMemory(text: string): number {
  const pages = (label: string) => {
    const count = new RegExp(`^${label}:\\s*(\\d+)\\.`, "m").exec(text)?.[1];
    return count === undefined ? null : Number(count);
  };
  const pageSize = Number(/page size of (\d+) bytes/.exec(text)?.[1] ?? 0);
  const free = pages("Pages free");
  const cached = pages("File-backed pages");
  if (!pageSize || free === null || cached === null) return 0;
  return (free + cached + (pages("Pages purgeable") ?? 0)) * pageSize;
}
