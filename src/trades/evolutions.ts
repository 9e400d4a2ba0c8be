import { speciesFromColosseum } from "../generations/numbering.ts";
import { SIZE } from "../saves/layouts.ts";
import { read } from "../saves/pokemon/record.ts";
import type { GameId } from "../settings/games.ts";

/** Which Pokémon may evolve when traded, in Colosseum's numbers. The running game has the last word. */

type Rule = { into: number; item?: number; partner?: number };

const EVERSTONE = 195;
const KINGS_ROCK = 187;
const METAL_COAT = 199;

const TRADE_EVOLUTIONS: Readonly<Record<number, readonly Rule[]>> = {
  61: [{ item: KINGS_ROCK, into: 186 }], // Poliwhirl
  64: [{ into: 65 }], // Kadabra
  67: [{ into: 68 }], // Machoke
  75: [{ into: 76 }], // Graveler
  79: [{ item: KINGS_ROCK, into: 199 }], // Slowpoke
  93: [{ into: 94 }], // Haunter
  95: [{ item: METAL_COAT, into: 208 }], // Onix
  112: [{ item: 617, into: 490 }], // Rhydon, Protector
  117: [{ item: 201, into: 230 }], // Seadra, Dragon Scale
  123: [{ item: METAL_COAT, into: 212 }], // Scyther
  125: [{ item: 570, into: 492 }], // Electabuzz, Electirizer
  126: [{ item: 597, into: 493 }], // Magmar, Magmarizer
  137: [{ item: 218, into: 233 }], // Porygon, Up-Grade
  233: [{ item: 567, into: 500 }], // Porygon2, Dubious Disc
  328: [{ item: 0x2a2, into: 329 }], // Feebas, Prism Scale
  362: [{ item: 623, into: 503 }], // Dusclops, Reaper Cloth
  373: [
    { item: 192, into: 374 }, // Clamperl, Deep Sea Tooth
    { item: 193, into: 375 }, // Clamperl, Deep Sea Scale
  ],
  551: [{ into: 552 }], // Boldore
  559: [{ into: 560 }], // Gurdurr
  614: [{ partner: 642, into: 615 }], // Karrablast, for Shelmet
  642: [{ partner: 614, into: 643 }], // Shelmet, for Karrablast
  708: [{ item: 0x2a4, into: 709 }], // Spritzee, Sachet
  710: [{ item: 0x2a3, into: 711 }], // Swirlix, Whipped Dream
  734: [{ into: 735 }], // Phantump
  736: [{ into: 737 }], // Pumpkaboo, and its other sizes
  767: [{ into: 770 }],
  768: [{ into: 771 }],
  769: [{ into: 772 }],
  786: [{ into: 787 }], // Alolan Graveler
};

/** What a Pokémon becomes when it is traded for `partner`, or 0. All in the game's own layout and numbers. */
export function tradeEvolution(game: GameId, bytes: Uint8Array, partner?: Uint8Array | null): number {
  const { species, item, egg, shadowNow } = read(game, bytes);
  if (item === EVERSTONE || egg || shadowNow) return 0;
  const other = partner?.length === SIZE[game] ? read(game, partner).species : 0;
  const rule = TRADE_EVOLUTIONS[species]?.find(
    (rule) => (rule.item ?? item) === item && (rule.partner ?? other) === other,
  );
  return rule ? speciesFromColosseum(game, rule.into) : 0;
}
