/** Every Pokémon of either game's disc. */
import { dataSection } from "../../formats/disc/common-rel.ts";
import { Disc } from "../../formats/disc/disc.ts";
import { entries } from "../../formats/disc/fsys.ts";
import { isXd } from "../../formats/disc/game-tables.ts";
import { modelStems } from "../../formats/disc/model-archives.ts";
import { readSpeciesTable, type SpeciesRow } from "../../formats/disc/species-table.ts";
import { bodySprite, type Sprite, shinySprite, spritesOf } from "../../formats/disc/sprites.ts";
import { TYPE_NAMES } from "../../generations/numbering.ts";
import { givingWay } from "../../main/tasks/give-way.ts";
import { describeBytes } from "../../rules/evolution-ways.ts";
import type { DiscEntry } from "../entries.ts";
import { onDemandImageUrl } from "../list-images.ts";
import { classify } from "./classify.ts";
import { formsOf } from "./disc-forms.ts";
import { colosseumSources, xdSources } from "./sources.ts";

/**
 * `entries` carry only links to pictures, while `sprites` keeps the sprites themselves, whose
 * textures are needed later to look up HD replacements.
 */
export type DiscPokedex = {
  /** By National number. */
  entries: DiscEntry[];
  /** By National number. */
  sprites: Map<number, { body: Sprite | null; shiny: Sprite | null }>;
};

const INCHES_IN_DECIMETRE = 3.937;
/**
 * Only XD's weights need this: 69 × 0.220462 gives 15.2. Colosseum's are tenths of a pound, so 152
 * gives 15.2.
 */
const POUNDS_IN_HECTOGRAM = 0.220462;

/** XD's metric figures are shown as Colosseum shows its own. */
function sizeOf({ height, weight }: SpeciesRow, xd: boolean) {
  // Colosseum writes feet and inches as one decimal number: 204 is 2'04". XD's 7 decimetres become
  // 27.6 inches, rounded to 28, which is 2 × 12 + 4. Rounding comes before the split, so that the
  // inches can't reach 12.
  const [length, foot] = xd ? [Math.round(height * INCHES_IN_DECIMETRE), 12] : [height, 100];
  return {
    height: `${Math.floor(length / foot)}'${String(length % foot).padStart(2, "0")}"`,
    weight: `${(xd ? weight * POUNDS_IN_HECTOGRAM : weight / 10).toFixed(1)} lbs`,
  };
}

/**
 * `png` is handed over uncalled, and without its sprite, so it must not rely on `this`.
 */
const linkOf = (sprite: Sprite | null): string | null =>
  sprite && onDemandImageUrl(sprite.stored, sprite.png);

/**
 * The disc must stay open until this has ended. It awaits `giveWay` between the large steps and
 * before each row, so the read isn't one unbroken stretch.
 */
async function readOpenDisc(disc: Disc): Promise<DiscPokedex> {
  const giveWay = givingWay();
  const xd = isXd(disc);
  const data = dataSection(entries(disc.file("common.fsys")));
  await giveWay();
  const rows = readSpeciesTable(data, xd);
  await giveWay();
  const statusOf = classify(rows, xd ? xdSources(disc, data) : colosseumSources(data));
  const stemOf = modelStems(disc);
  await giveWay();
  const lookup = spritesOf(disc);
  const nationals = new Map(rows.map(({ id, national }) => [id, national]));
  const read: DiscPokedex = { entries: [], sprites: new Map() };
  for (const row of rows) {
    await giveWay();
    const { id, national, name, abilities, catchRate, stats } = row;
    const body = bodySprite(lookup, row, xd);
    const shiny = shinySprite(lookup, body);
    // An evolution into a species without a row is dropped here, once for both lists below. That
    // keeps `evolutions` and `evolutionWays` in step and makes the `!` hold.
    const evolutions = row.evolutions.filter(({ into }) => nationals.has(into));
    read.sprites.set(national, { body, shiny });
    read.entries.push({
      id,
      national,
      name,
      types: [...new Set(row.types)].map((type) => TYPE_NAMES[type] ?? "???"),
      abilities,
      ...sizeOf(row, xd),
      catchRate,
      stats,
      evolutions: evolutions.map(({ into }) => nationals.get(into)!),
      evolutionWays: evolutions.map(({ bytes }) =>
        describeBytes(bytes, 0, { game: xd ? "xd" : "colosseum" }),
      ),
      forms: formsOf(national, stemOf(row.model), disc),
      sprite: linkOf(body),
      spriteShiny: linkOf(shiny),
      status: statusOf(id),
    });
  }
  // The rows follow the disc's numbering, which parts from the National one after 251.
  read.entries.sort((a, b) => a.national - b.national);
  return read;
}

export async function readPokedex(rom: string): Promise<DiscPokedex> {
  const disc = Disc(rom);
  try {
    // The `await` matters: without it, `finally` would close the disc while it is still being
    // read.
    return await readOpenDisc(disc);
  } finally {
    disc.close();
  }
}
