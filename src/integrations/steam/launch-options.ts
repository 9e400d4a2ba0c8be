import { startOptions } from "../../main/start-options.ts";
import { DEFAULT } from "../../settings/games.ts";

/** A shortcut's launch options, as words. */

/** Steam puts the program here: what stands before it is a wrapper's, such as `mangohud`. */
const COMMAND = "%command%";

const wordsOf = (options: string): string[] => options.split(/\s+/).filter(Boolean);

export const shortcutGame = (options: string): string => startOptions(wordsOf(options)).game ?? DEFAULT;

export const gameOption = (game: string): string => (game === DEFAULT ? "" : `--game=${game}`);

export const skipsLauncher = (options: string): boolean => startOptions(wordsOf(options)).play;

export function withPlay(options: string, play: boolean): string {
  const others = wordsOf(options).filter((word) => !startOptions([word]).play);
  return [...others, ...(play ? ["--play"] : [])].join(" ");
}

/** The words of `needed` that the options lack. */
export function missingOptions(options: string, needed: string): string[] {
  const words = wordsOf(options);
  return wordsOf(needed).filter((word) => !words.includes(word));
}

export function withOptions(options: string, needed: string): string {
  const words = wordsOf(options);
  words.splice(words.indexOf(COMMAND) + 1, 0, ...missingOptions(options, needed));
  return words.join(" ");
}
