import type { TradeSummary } from "../../../trades/summary.ts";

/** What the Import menu and its window need of the page they stand on. */
export type ImportHost = {
  /** The page's status line. */
  say(text: string, failed?: boolean): void;
  /** Reads the page's model again. */
  refresh(): unknown;
  /** The page shows the running game's save. */
  isLive(): boolean;
  /** Reads the names that the every-stat sheet needs. */
  readNames(): Promise<unknown>;
  shownName(pokemon: TradeSummary): string;
  picture(pokemon: TradeSummary): string | null | undefined;
  statSheet(pokemon: TradeSummary, heading: string, options: { problems: string[]; from: string }): unknown;
};
