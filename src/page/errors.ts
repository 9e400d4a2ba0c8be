const BRIDGE_PREFIX = /^Error invoking remote method '[^']*': (?:\w*Error: )?/;

/** Whether it was refused for what runs right now. */
export const isForNow = (error: unknown): boolean =>
  error instanceof Error && /^Error invoking remote method '[^']*': BusyError: /.test(error.message);

/** The player's words of a failure, without what the bridge puts in front of them. */
export function errorText(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message;
  return String(message ?? error).replace(BRIDGE_PREFIX, "");
}
