import { join } from "node:path";

/**
 * Where the launcher's own files lie. Start-up names the folders once; tests name temporary ones.
 * Nothing else asks the application shell for a folder, so every module runs without one.
 */
type Folders = {
  /** Preferences, logs, game checkouts, build tools: everything the launcher keeps. */
  data: string;
  /** What is shipped with the launcher: `data/*.json` and `scripts/`. */
  resources: string;
  /** Where the player's downloads and exports go by default. */
  downloads: string;
  /** The player's documents, which Windows may keep in OneDrive. */
  documents: string;
  /** The worker threads' bundles, inside the launcher's archive. */
  workers: string;
};

/** The Windows portable launcher keeps everything in this folder beside its program. */
export const PORTABLE_FOLDER = "Teko-Launcher-Portable";

const folders: Partial<Folders> = {};

export function useFolders(places: Partial<Folders>): void {
  Object.assign(folders, places);
}

function folder(name: keyof Folders): string {
  const path = folders[name];
  if (!path) throw new Error(`The launcher's ${name} folder isn't set yet.`);
  return path;
}

export const hasDataFolder = (): boolean => Boolean(folders.data);
export const dataFolder = (): string => folder("data");
export const downloadsFolder = (): string => folder("downloads");
export const documentsFolder = (): string => folder("documents");

/** A file shipped with the launcher, such as `shippedFile("data", "releases.json")`. */
export const shippedFile = (...parts: string[]): string => join(folder("resources"), ...parts);

export const workerFile = (name: string): string => join(folder("workers"), `${name}.cjs`);
