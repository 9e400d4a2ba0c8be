import { refused, type TaskError } from "../../main/tasks/task-error.ts";

/** Why a file isn't the save that was asked for, with a few words for a list of files passed over. */
type Refusal = TaskError & {
  /** Another game's or region's save, or the right game's with nothing saved in it yet. */
  code: "OTHER_FILE" | "NO_PROGRESS";
  reason: string;
};

export const refusal = (code: Refusal["code"], reason: string, message: string): Refusal =>
  Object.assign(refused(message), { code, reason });

export const isRefusal = (error: unknown): error is Refusal =>
  error instanceof Error && "reason" in error && "code" in error;
