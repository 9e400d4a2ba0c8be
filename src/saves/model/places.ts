import { u16 } from "../../formats/bytes.ts";
import { RETAIL } from "../files/card-files.ts";
import { BOX_NAME_SIZE, BOX_SLOTS, boxSize, DAY_CARE, HERO, PARTY_SIZE, SIZE, XD } from "../layouts.ts";
import { identityOf, type PokemonIdentity, type PokemonPlace, sameIdentity } from "../pokemon/identity.ts";
import type { SaveContext } from "./context.ts";
import { SIDE_HEADER, sideCount } from "./side-data.ts";

/** Where bytes lie: in the save itself, or in its extra boxes. */
export type Spot = { buffer: Uint8Array; at: number };
export type Slot = Spot & PokemonPlace;
/** `bytes` are the save's own: changing them changes it. */
export type FoundPokemon = PokemonPlace & { bytes: Uint8Array };

const DAY_CARE_OCCUPIED = 1;

export const bytesAt = ({ game }: SaveContext, { buffer, at }: Spot): Uint8Array =>
  buffer.subarray(at, at + SIZE[game]);

/** The species comes first in both games. */
export const isOccupied = ({ buffer, at }: Spot): boolean => u16(buffer, at) !== 0;

export const placeOf = ({ area, box, slot }: PokemonPlace): PokemonPlace => ({ area, box, slot });

function run(ctx: SaveContext, { buffer, at }: Spot, area: Slot["area"], box: number): Slot[] {
  const size = SIZE[ctx.game];
  const count = area === "party" ? PARTY_SIZE : BOX_SLOTS;
  const slots: Slot[] = [];
  for (let slot = 0; slot < count; slot++) slots.push({ buffer, at: at + slot * size, area, box, slot });
  return slots;
}

export const partySlots = (ctx: SaveContext): Slot[] =>
  run(ctx, { buffer: ctx.plain, at: ctx.sections.hero + HERO.party }, "party", 0);

/** Each box: where its name lies, and its slots. */
export function boxesOf(ctx: SaveContext): { name: Spot; slots: Slot[] }[] {
  const { game, plain, side, sections } = ctx;
  return Array.from({ length: RETAIL[game] + sideCount(side.boxes) }, (_, box) => {
    const extra = box - RETAIL[game];
    const name =
      side.boxes && extra >= 0
        ? { buffer: side.boxes, at: SIDE_HEADER + extra * boxSize(game) }
        : { buffer: plain, at: sections.pc + box * boxSize(game) };
    return { name, slots: run(ctx, { buffer: name.buffer, at: name.at + BOX_NAME_SIZE }, "box", box) };
  });
}

/** The party's slots, then each box's. */
export const allSlots = (ctx: SaveContext): Slot[] =>
  partySlots(ctx).concat(...boxesOf(ctx).map(({ slots }) => slots));

/** Every place where a Pokémon may lie, empty ones too: party, boxes, day care, and XD's Purify Chamber. */
export function allPlaces(ctx: SaveContext): Spot[] {
  const { plain: buffer, sections } = ctx;
  const places: Spot[] = allSlots(ctx);
  // A collected Pokémon's bytes stay behind.
  if (buffer[sections.dayCare + DAY_CARE.state] === DAY_CARE_OCCUPIED) {
    places.push({ buffer, at: sections.dayCare + DAY_CARE.pokemon });
  }
  if (ctx.game !== "xd") return places;
  for (let set = 0; set < XD.chamber.sets; set++) {
    const start = ctx.sections.chamber + set * XD.chamber.size;
    for (let i = 0; i < XD.chamber.pokemon; i++) places.push({ buffer, at: start + i * XD.size });
  }
  return places;
}

const isAt = (ctx: SaveContext, spot: Spot, identity: PokemonIdentity): boolean =>
  identity.species !== 0 &&
  u16(spot.buffer, spot.at) === identity.species &&
  sameIdentity(identityOf(ctx.game, bytesAt(ctx, spot)), identity);

/** The Pokémon at the place when it is still there, else wherever in the party and boxes it went. */
export function findPokemon(
  ctx: SaveContext,
  identity: PokemonIdentity,
  place?: PokemonPlace | null,
): FoundPokemon | null {
  const matches = allSlots(ctx).filter((slot) => isAt(ctx, slot, identity));
  const there = ({ area, box, slot }: Slot) =>
    area === place?.area && slot === place.slot && (area === "party" || box === place.box);
  const found = matches.find(there) ?? matches[0];
  return found ? { ...placeOf(found), bytes: bytesAt(ctx, found) } : null;
}

/** Whether the save has a Pokémon anywhere, also where `findPokemon` doesn't look. */
export const holds = (ctx: SaveContext, identity: PokemonIdentity): boolean =>
  allPlaces(ctx).some((spot) => isAt(ctx, spot, identity));
