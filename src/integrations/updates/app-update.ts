import { broadcast } from "../../main/events.ts";

/** How the launcher's own update stands: one record, replaced whole and pushed to the page. */

export type AppUpdate = {
  state: "idle" | "checking" | "available" | "downloading" | "current" | "ready" | "error" | "unconfigured";
  /** A portable one, and whatever else can't replace itself, is updated by hand. */
  kind: "auto" | "portable" | "none";
  /** The version found. */
  version: string | null;
  percent: number | null;
  message: string;
  /** Of one updated by hand: the latest release, when it is newer. */
  latest?: string;
  /** Why one that isn't portable is updated by hand. */
  obstacle?: string;
};

let status: AppUpdate = { state: "idle", kind: "auto", version: null, percent: null, message: "" };

export const appUpdate = (): AppUpdate => status;

export function setAppUpdate(next: AppUpdate): void {
  status = next;
  broadcast("app-update", next);
}

/** One of the ways in which a launcher comes by its next version, or doesn't. */
export type UpdateMode = {
  /** Never fails: a failure is told in the record. */
  check(): Promise<void>;
  download(): Promise<void> | void;
  install?(): void;
  /** Points at the saved channel, and drops what the one before had brought. */
  applyUpdateChannel?(): void;
  /** Downloads the waiting update as if updates had been automatic when it was found. */
  catchUp?(): void;
};
