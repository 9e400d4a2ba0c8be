import { speciesFromColosseum, speciesToColosseum } from "../../../generations/numbering.ts";
import type { GameId } from "../../../settings/games.ts";
import type { OnlineTradesView } from "../../../trades/online/online-view.ts";

const SPECIES = ["species", "evolvesInto", "evolvedInto"];

/** A room stays with its game when the player chooses the other, by whose numbers the page then names species. */
export function inNumbersOf(chosen: GameId, view: OnlineTradesView): OnlineTradesView {
  function renumbered<Row extends { game: GameId }>(row: Row): Row {
    if (row.game === chosen) return row;
    const own = (species: number) => speciesFromColosseum(chosen, speciesToColosseum(row.game, species));
    return JSON.parse(JSON.stringify(row, (key, value) => (SPECIES.includes(key) ? own(value) : value)));
  }
  const { room, journal, history } = view;
  return {
    ...view,
    room: room && renumbered(room),
    journal: journal.map(renumbered),
    history: history.map(renumbered),
  };
}
