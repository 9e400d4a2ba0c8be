type Environment = Readonly<Record<string, string | undefined>>;

/** Whether Steam started the launcher from its AppImage. */
export const steamRunsAppImage = ({ APPIMAGE, SteamGameId, SteamAppId }: Environment): boolean =>
  Boolean(APPIMAGE && (SteamGameId || SteamAppId));

/**
 * Steam's Stop ends everything it started at once, also the program that serves an AppImage's files. Quitting
 * in order would then run code that can no longer be read, so SIGTERM gets back its default action.
 */
export function endOnSigterm(): void {
  // Node restores it when the last listener goes, over any handler of the shell's own.
  process.on("SIGTERM", () => {});
  process.removeAllListeners("SIGTERM");
}
