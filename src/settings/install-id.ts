/**
 * Hyphenated groups of 8-4-4-4-12 hex digits, in either case.
 */
const INSTALL_ID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;

export const validInstallId = (value: unknown): value is string =>
  typeof value === "string" && INSTALL_ID.test(value);
