import type { PageMark } from "../main/tasks/task-error.ts";

const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:(\w*Error): )?/;

export const isMarked = (error: unknown, mark: PageMark): boolean =>
  error instanceof Error && BRIDGE_PREFIX.exec(error.message)?.[1] === mark;

/** The player's words of a failure, without what the bridge puts in front of them. */
export function errorText(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return String(message ?? error).replace(BRIDGE_PREFIX, "");
}
