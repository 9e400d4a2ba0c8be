/** So that "pokemon" finds "Pokémon" in a text of many words. */
export const withoutAccents = (text: string): string =>
  text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();

/** What names are looked up by: "Mr. Mime" is found by "mr mime", Flabébé by "flabebe", Nidoran♀ by "nidoran f". */
export const searchKey = (text: string): string =>
  withoutAccents(text)
    .replaceAll("♀", "f")
    .replaceAll("♂", "m")
    .replace(/[^a-z0-9]/g, "");
