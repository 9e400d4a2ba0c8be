/** A language pack's code, which also names its folder. */
export const LANGUAGE_CODE = /^[A-Za-z0-9][A-Za-z0-9_-]{0,31}$/;

/** The setting's value: "en", the language in the game itself, or a pack's code. */
export const normalizeLanguage = (value: unknown): string =>
  typeof value === "string" && LANGUAGE_CODE.test(value) ? value : "en";
