/** The game's own Pokémon with a later generation's moves and evolutions. */
import { copy, u16 } from "../../formats/bytes.ts";
import { isGenerationSpecies } from "../../generations/numbering.ts";
import type { Built } from "../../rules/later/build.ts";
import type { More, PackPokemon } from "../pack-pokemon.ts";
import { evolutionBytes } from "./evolution-bytes.ts";
import { putEvolutions, putLevelUp, rowEvolutions } from "./row-layout.ts";
import type { Target } from "./target.ts";

/**
 * `row` and `more` belong together: the row holds what fits in it, and `more` takes the rest of
 * the moves and evolutions.
 */
export type OwnRow = {
  id: number;
  national: number;
  row: Uint8Array;
  more: More;
  /** All of them, 6 bytes each: the row's, then those of `more`. */
  evolutions: Uint8Array[];
};

export function ownRows(target: Target, built: Built, loaded: readonly PackPokemon[]): OwnRow[] {
  const present = new Set(loaded.map(({ id }) => id));
  // Bytes 4 and 5 of an evolution hold the species it leads to. One of a later generation counts
  // only when it is among the loaded Pokémon; the others always pass.
  const reaches = (bytes: Uint8Array) => !isGenerationSpecies(u16(bytes, 4)) || present.has(u16(bytes, 4));
  const rows = new Map(target.tables.species.map(({ id, row }) => [id, row]));
  return built.ownSpecies.map(({ id, national, levelUp, evolutions: ways }) => {
    // A copy, since the target's tables are shared and the writes below would otherwise change
    // them.
    const row = copy(rows.get(id)!);
    const added = ways.flatMap((way) => evolutionBytes(way, target) ?? []).filter(reaches);
    // Three evolutions in the row and four added make seven: five go into the row and two into
    // `more`.
    const more = {
      moves: levelUp.length ? putLevelUp(row, levelUp) : [],
      evolutions: putEvolutions(row, [...rowEvolutions(row), ...added]),
    };
    // Read anew, as the row may now hold added ones too.
    return { id, national, row, more, evolutions: [...rowEvolutions(row), ...more.evolutions] };
  });
}
