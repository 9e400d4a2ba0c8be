import type { Asks } from "../dialog.ts";

/** The dialog's questions to the main process. */
export type Ask = <Name extends keyof Asks>(
  name: Name,
  ...args: Parameters<Asks[Name]>
) => Promise<ReturnType<Asks[Name]>>;
