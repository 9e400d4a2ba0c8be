const MULTIPLIER = 0x01000193;

/** What guards a stamp against the noise that may lie in its place. The game works it out alike. */
export const checkWord = (seed: number, words: readonly number[]): number =>
  words.reduce((check, word) => Math.imul(check ^ word, MULTIPLIER), seed) >>> 0;
