import { dataView } from "../../formats/bytes.ts";

/** Who a save belongs to and the Pokémon that travel with them; empty places of the party are null. */
export type Team = { trainer: string; party: (Member | null)[] };
type Member = { nickname: string; level: number };

/** Where a game keeps them in the plain bytes of a save. */
type Places = { trainer: number; party: number; size: number; nickname: number; level: number };

const PARTY_SIZE = 6;
const NAME_UNITS = 10;

/** A name ends at its first zero; what follows is whatever the console had in memory. */
function readName(view: DataView, at: number): string {
  let name = "";
  for (let i = 0; i < NAME_UNITS; i++) {
    const unit = view.getUint16(at + i * 2);
    if (!unit) break;
    name += String.fromCharCode(unit);
  }
  return name;
}

export function readTeam(plain: Uint8Array, places: Places): Team {
  const view = dataView(plain);
  const party = Array.from({ length: PARTY_SIZE }, (_, i): Member | null => {
    const at = places.party + i * places.size;
    const species = view.getUint16(at);
    if (!species) return null;
    return { nickname: readName(view, at + places.nickname), level: view.getUint8(at + places.level) };
  });
  return { trainer: readName(view, places.trainer), party };
}
