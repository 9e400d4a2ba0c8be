/** Why a file isn't the save that was asked for, with a few words for a list of files passed over. */
export type Refusal = Error & {
  /** Another game's or region's save, or the right game's with nothing saved in it yet. */
  code: "OTHER_FILE" | "NO_PROGRESS";
  reason: string;
  /** The player fixes it by choosing another file. */
  noReport: true;
};

export const refusal = (code: Refusal["code"], reason: string, message: string): Refusal =>
  Object.assign(new Error(message), { code, reason, noReport: true as const });

export const isRefusal = (error: unknown): error is Refusal =>
  error instanceof Error && "reason" in error && "code" in error;
