/** What both games keep alike: names, species, moves, items and the trainers' models. */
import { marked, u8, u16, u32, view } from "../../formats/bytes.ts";
import type { Disc } from "../../formats/disc/disc.ts";
import { ABILITY_MESSAGES, SPECIES, TABLES, table } from "../../formats/disc/game-tables.ts";
import { dolOffset } from "../../formats/disc/main-program.ts";
import { displayName } from "../../formats/disc/messages.ts";
import { ITEM_TEXTS, itemRows, MOVE_TEXTS, moveRows } from "../../formats/disc/named-rows.ts";
import { bodySprite, spritesOf } from "../../formats/disc/sprites.ts";
import { attempt } from "../../main/files/files.ts";
import { rowAbilities, rowLevelUp, XD_LEVEL_UP } from "../../rules/later/game-tables.ts";
import type { GameId } from "../../settings/games.ts";
import type { DiscSpecies, DiscStory, Item, Move } from "../story-data.ts";

type Messages = ReadonlyMap<number, string>;

const LAST_ABILITY = 77;
/**
 * Moves with a higher id count as Shadow moves.
 */
const LAST_PLAIN_MOVE = 354;
const SPECIES_ROW = { national: 0x12, name: 0x18 };
const MOVE_TARGET = 3;
const ITEM_ROW = { price: 6, coupons: 8 };
/**
 * Where the main program's table of models is in memory, how many rows it has and how long each
 * is. trainerModels turns the address into a file offset.
 */
const MODELS = {
  colosseum: { address: 0x80370840, count: 76, size: 12 },
  xd: { address: 0x8040ce88, count: 68, size: 8 },
};
const ARCHIVE_HEAD = 0x60;

/**
 * The ids from 1 to `last`, as row 0 of these tables is skipped. A `last` below 1, as a damaged
 * count can give, makes an empty list and not an error.
 */
export const from1 = (last: number): number[] => Array.from({ length: Math.max(last, 0) }, (_, i) => i + 1);

/**
 * Runs of whitespace become one space before the capitals are set. A missing message counts as an
 * empty text.
 */
export const shownName = (text = ""): string => displayName(text.replace(/\s+/g, " ").trim());

/** The discs keep trainers that were never translated. */
export const isTrainerName = (name: string): boolean => /^[\x20-\x7e\u00c0-\u017f]+$/.test(name);

/**
 * Rows whose name is empty or only question marks are placeholders and are left out.
 */
const isNamed = ({ name }: { name: string }): boolean => !/^\?*$/.test(name);

/** The messages after the last ability's are other texts. */
const abilityNames = (messages: Messages): Record<number, string> =>
  Object.fromEntries(
    from1(LAST_ABILITY).flatMap((id) =>
      messages.has(ABILITY_MESSAGES + id) ? [[id, shownName(messages.get(ABILITY_MESSAGES + id))]] : [],
    ),
  );

/** Gives a species' picture its address. Making hundreds of them takes longer than all the rest of the reading. */
export type SpriteLink = (species: number, make: () => Uint8Array | null) => string | null;

/**
 * What each reader works from. The messages must belong to the same data, since rows name their
 * texts by id.
 */
export type OpenStory = { disc: Disc; game: GameId; data: Uint8Array; messages: Messages };

function readSpecies(
  { disc, game, data, messages }: OpenStory,
  abilities: Record<number, string>,
  link: SpriteLink,
): DiscSpecies[] {
  const xd = game === "xd";
  const { offset, size } = xd ? TABLES.species : SPECIES;
  // If the pictures can't be opened, the species are still read, each without a sprite.
  const sprites = attempt(() => spritesOf(disc));
  // XD's count comes from the disc and Colosseum's is fixed. Either includes row 0, hence the 1
  // taken off.
  const species = from1((xd ? table(data, TABLES.species) : SPECIES.count) - 1).flatMap((id) => {
    const row = view(data, offset + id * size, size);
    const [national, nameId] = [u16(row, SPECIES_ROW.national), u32(row, SPECIES_ROW.name)];
    // Rows without a national number or a known name are skipped, so a species' id isn't its
    // position in the result.
    if (!national || !messages.has(nameId)) return [];
    return {
      id,
      name: shownName(messages.get(nameId)),
      nameId,
      national,
      abilities: rowAbilities(row).map((ability) => abilities[ability] ?? ""),
      learnset: rowLevelUp(row, xd ? XD_LEVEL_UP : undefined),
      sprite:
        sprites &&
        link(id, () => attempt(() => bodySprite(sprites, { id, national, row }, xd)?.png() ?? null)),
    };
  });
  // Wrong offsets would give nonsense rather than an error, so the first species is checked by
  // name. An empty list fails here too.
  if (species[0]?.name !== "Bulbasaur")
    throw new Error("The Pokémon data on this disc isn't where it should be.");
  return species;
}

/**
 * The unnamed rows go last, once the names are looked up, so each move keeps the id of its row.
 */
const readMoves = ({ game, data, messages }: OpenStory): Move[] =>
  moveRows(data, game === "xd")
    .map(({ id, row, power }) => ({
      id,
      name: shownName(messages.get(u32(row, MOVE_TEXTS.name))),
      shadow: id > LAST_PLAIN_MOVE,
      power,
      target: u8(row, MOVE_TARGET),
    }))
    .filter(isNamed);

const readItems = ({ disc, game, data, messages }: OpenStory): Item[] =>
  itemRows({ data, dol: disc.dol() }, game === "xd")
    .map(({ id, row }) => ({
      id,
      name: shownName(messages.get(u32(row, ITEM_TEXTS.name))),
      price: u16(row, ITEM_ROW.price),
      coupons: u16(row, ITEM_ROW.coupons),
    }))
    .filter(isNamed);

export function readTables(
  story: OpenStory,
  link: SpriteLink,
): Pick<DiscStory, "species" | "moves" | "items" | "abilityNames"> {
  // Read first, because each species turns its ability numbers into these names.
  const abilities = abilityNames(story.messages);
  return {
    species: readSpecies(story, abilities, link),
    moves: readMoves(story),
    items: readItems(story),
    abilityNames: abilities,
  };
}

/** The main program names each model by its archive's group. Empty where its table can't be read. */
export function trainerModels({ disc, game }: OpenStory): DiscStory["trainerModels"] {
  const read = () => {
    // Joins two sources by group number: the archives give a file for each group, and the main
    // program's table gives a group for each model.
    const byGroup = new Map<number, { file: string }>();
    for (const [file, { offset, size }] of disc.files) {
      // Takes only pkx_ files outside any folder, and skips those too short to hold an archive's
      // head.
      if (!/^pkx_[^/]*$/.test(file) || size < ARCHIVE_HEAD) continue;
      // Twelve bytes are enough: the mark is at the start and the group number at 8.
      const head = disc.read(offset, 12);
      if (marked(head, "FSYS")) byGroup.set(u32(head, 8), { file });
    }
    const { address, count, size } = MODELS[game];
    const dol = disc.dol();
    const rows = view(dol, dolOffset(dol, address), count * size);
    // The result is indexed by a trainer's model, so 0 is null and a model without an archive
    // keeps its place as null. Row 0 of the table isn't read.
    return [null, ...from1(count - 1).map((model) => byGroup.get(u32(rows, model * size)) ?? null)];
  };
  return attempt(read) ?? [];
}
