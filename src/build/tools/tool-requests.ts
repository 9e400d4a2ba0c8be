/*
 * Answers what the page asks about the build tools: a new check, the copying of one Mac command,
 * and showing the folder whose path is a problem. To copy a command the page sends its index, and
 * the text itself is taken from the tools' status here.
 */
import type { Answers } from "../../main/bridge.ts";
import { copyText, showFile } from "../../main/desktop.ts";
import type { StateRecord } from "../../main/state-record.ts";
import type { buildChannels } from "../build-channels.ts";
import { shownPathProblem } from "../build-folder.ts";
import { checkTools, toolsStatus } from "./prepare-tools.ts";

/** One of the commands that the Mac setup help shows. */
export function macCommand(commands: unknown, index: unknown): string {
  const lines = String(commands ?? "")
    .split("\n")
    .filter(Boolean);
  // Empty lines are gone before counting, so "a\n\nb" has b at index 1. An index past the end or
  // below zero finds nothing and ends in the error below.
  const command = Number.isInteger(index) ? lines[index as number] : undefined;
  if (!command) throw new Error("Check your Mac tools again.");
  return command;
}

/** What the page asks about the build tools and the folder they build in. */
export const toolRequests = ({ state }: { state: () => StateRecord | Promise<StateRecord> }) =>
  ({
    "check-tools": async () => {
      await checkTools(true);
      return state();
    },
    "copy-mac-command": async (_, index) => {
      if (process.platform !== "darwin") throw new Error("This help is for macOS.");
      await copyText(macCommand(toolsStatus().commands, index));
    },
    "show-path-folder": () => {
      const problem = shownPathProblem();
      if (problem) showFile(problem.folder);
    },
  }) satisfies Partial<Answers<typeof buildChannels>>;
