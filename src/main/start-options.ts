type StartOptions = {
  /** Play without the window, and quit when the game closes. */
  play: boolean;
  /** The game named, whatever it says; null without one. */
  game: string | null;
};

export function startOptions(args: string[]): StartOptions {
  const play = args.some((arg) => arg === "--play" || arg.startsWith("--play="));
  const named = args.find((arg) => /^--(game|play)=./.test(arg));
  // A bare --play is Colosseum's: every Steam shortcut from before there were two games says so.
  const game = named ? named.slice(named.indexOf("=") + 1) : play ? "colosseum" : null;
  return { play, game };
}
