/** What the Import menu and its window need of the page they stand on. */
export type ImportHost = {
  /** The page's status line. */
  say(text: string, failed?: boolean): void;
  /** Reads the page's model again. */
  refresh(): unknown;
  /** The page shows the running game's save. */
  isLive(): boolean;
};
