/**
 * Tells the code that makes the heroes' files from any other, so that what another launcher made is made again. The
 * build puts in a digest of that code.
 */
export const BUILDER = process.env.HERO_BUILDER ?? "source";
