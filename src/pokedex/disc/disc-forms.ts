/** The looks that a disc has for a Pokémon. A look's id is the stem of its archive. */
import type { Disc } from "../../formats/disc/disc.ts";
import { isXd } from "../../formats/disc/game-tables.ts";
import { archiveOf } from "../../formats/disc/model-archives.ts";
import { NATIONAL_UNOWN } from "../../formats/disc/species-table.ts";
import type { Look } from "../entries.ts";

/** Before a stem: the usual model, drawn through the colour filter that it carries. */
export const SHINY_FILTER = "shiny:";

const NATIONAL_CASTFORM = 351;
const NATIONAL_DEOXYS = 386;
const CASTFORM: Look[] = [
  { id: "powalen_f", label: "Sunny" },
  { id: "powalen_w", label: "Rainy" },
  { id: "powalen_i", label: "Snowy" },
];
const DEOXYS: Look[] = [
  { id: "deoxys_atk", label: "Attack" },
  { id: "deoxys_def", label: "Defense" },
  { id: "deoxys_sp", label: "Speed" },
];
const unownForms = (): Look[] => [
  ...[..."abcdefghijklmnopqrstuvwxyz"].map((letter) => ({
    id: `unknown_${letter}`,
    label: letter.toUpperCase(),
  })),
  { id: "unknown_ex", label: "!" },
  { id: "unknown_qu", label: "?" },
];

export function formsOf(national: number, stem: string | null, disc: Pick<Disc, "files" | "gameId">): Look[] {
  const has = (id: string) => disc.files.has(archiveOf(id));
  const present = (looks: Look[]) => looks.filter(({ id }) => has(id));
  const shinyLook = (id: string) => [`rare_${id}`, `${id}_c`].find(has) ?? SHINY_FILTER + id;
  const withShiny = (looks: Look[]) => [
    ...looks,
    ...looks.map(({ id, label }) => ({ id: shinyLook(id), label: `Shiny ${label}` })),
  ];

  if (national === NATIONAL_UNOWN) return withShiny(present(unownForms()));
  if (!stem) return [];
  return [
    { id: stem, label: "Normal" },
    { id: shinyLook(stem), label: "Shiny" },
    // The game draws Castform's weather the same when it is shiny.
    ...(national === NATIONAL_CASTFORM ? present(CASTFORM) : []),
    ...(national === NATIONAL_DEOXYS && isXd(disc) ? withShiny(present(DEOXYS)) : []),
  ];
}
