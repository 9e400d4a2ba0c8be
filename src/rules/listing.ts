/** "4, 5, 6 and 7" */
export const listing = (names: readonly (string | number)[]): string =>
  names.length > 1 ? `${names.slice(0, -1).join(", ")} and ${names.at(-1)}` : names.join("");
