/** What names are looked up by: "Mr. Mime" is found by "mr mime", Flabébé by "flabebe", Nidoran♀ by "nidoran f". */
export const searchKey = (text: string): string =>
  text
    .normalize("NFD")
    .toLowerCase()
    .replaceAll("♀", "f")
    .replaceAll("♂", "m")
    .replace(/[^a-z0-9]/g, "");
