/** The Pokémon's body sprites and faces. */
import { copy, u32 } from "../bytes.ts";
import {
  type DiscTexture,
  decodeStandalone,
  type Picture,
  standaloneTexture,
} from "../textures/gx-texture.ts";
import { png } from "../textures/png.ts";
import { dataSection } from "./common-rel.ts";
import { type Disc, withDisc } from "./disc.ts";
import { type ArchiveEntry, entries } from "./fsys.ts";
import { isXd } from "./game-tables.ts";
import { archivedModel, archiveOf, modelStems } from "./model-archives.ts";
import { NATIONAL_UNOWN, readSpeciesTable, type SpeciesRow } from "./species-table.ts";

/** Where Colosseum's species row names the entries of its sprites. */
const BODY_ID = 0x110;
const SHINY_BODY_ID = 0x118;
const UNOWN_SPRITE = "body201a";
/** They are packed while the player scrolls, and none is kept on disk. */
const QUICKEST = 1;

/** Few are ever looked at, so a sprite is unpacked only when it is asked for. */
export type Sprite = Pick<ArchiveEntry, "name" | "stored"> & {
  /** The same one on every ask: what is known of its HD image is kept with it. */
  texture(): DiscTexture | null;
  png(): Uint8Array | null;
};
export type SpriteLookup = (id: number | null, name?: string | null) => Sprite | null;

const threeDigits = (id: number): string => String(id).padStart(3, "0");
const asPng = ({ width, height, rgba }: Picture, level?: number): Buffer => png(width, height, rgba, level);

function entryLookup(archive: Uint8Array) {
  const all = entries(archive);
  const byId = new Map<number | null, ArchiveEntry>(all.map((entry) => [entry.id, entry]));
  const byName = new Map<string | null, ArchiveEntry>(all.map((entry) => [entry.name, entry]));
  return (id: number | null, name: string | null = null) => byId.get(id) ?? byName.get(name);
}

const pictureOf = (entry: ArchiveEntry | undefined) => (entry ? decodeStandalone(entry.data()) : null);

function spriteOf(entry: ArchiveEntry): Sprite {
  let texture: DiscTexture | null = null;
  return {
    name: entry.name,
    stored: entry.stored,
    texture() {
      texture ??= standaloneTexture(entry.data())?.disc ?? null;
      return texture;
    },
    png() {
      const picture = pictureOf(entry);
      return picture && asPng(picture, QUICKEST);
    },
  };
}

/** A lookup of the body sprites by entry id, else by entry name. It needs the disc no longer. */
export function spritesOf(disc: Disc): SpriteLookup {
  const find = entryLookup(disc.file("poke_body.fsys"));
  return (id, name) => {
    const entry = find(id, name);
    return entry ? spriteOf(entry) : null;
  };
}

/** Colosseum's rows name their sprites by id; XD's are known by name alone. */
export function bodySprite(
  lookup: SpriteLookup,
  { id, national, row }: Pick<SpeciesRow, "id" | "national" | "row">,
  xd: boolean,
): Sprite | null {
  if (!xd) return lookup(u32(row, BODY_ID), national === NATIONAL_UNOWN ? UNOWN_SPRITE : null);
  const name = `body${threeDigits(id)}`;
  return lookup(null, name) ?? lookup(null, `${name}a`);
}

export const shinySprite = (lookup: SpriteLookup, body: Sprite | null): Sprite | null =>
  body && lookup(null, `${body.name}_c`);

/** Named as a Pokémon pack's files are: pkx files and PNG files. */
export type DiscLooks = Partial<
  Record<"model" | "modelShiny" | "body" | "bodyShiny" | "face" | "faceShiny", Uint8Array>
>;

function modelsOf(disc: Disc, { model }: SpeciesRow): DiscLooks {
  const stem = modelStems(disc)(model);
  if (!stem) return {};
  const rare = archiveOf(`rare_${stem}`);
  return {
    model: copy(archivedModel(disc, archiveOf(stem))),
    ...(disc.files.has(rare) && { modelShiny: copy(archivedModel(disc, rare)) }),
  };
}

function bodiesOf(disc: Disc, { national, row }: SpeciesRow): DiscLooks {
  const find = entryLookup(disc.file("poke_body.fsys"));
  const [id, shinyId] = [u32(row, BODY_ID), u32(row, SHINY_BODY_ID)];
  const body = pictureOf(find(id, national === NATIONAL_UNOWN ? UNOWN_SPRITE : null));
  if (!body) return {};
  const shiny = shinyId === id ? null : pictureOf(find(shinyId));
  return { body: asPng(body), ...(shiny && { bodyShiny: asPng(shiny) }) };
}

function facesOf(disc: Disc, { id, national }: SpeciesRow): DiscLooks {
  const name = `face${threeDigits(id)}${national === NATIONAL_UNOWN ? "a" : ""}`;
  const face = pictureOf(entryLookup(disc.file("poke_face.fsys"))(null, name));
  if (!face) return {};
  const { width, height, rgba } = face;
  if (height !== width * 2) return { face: asPng(face) };
  // The shiny face lies under the usual one.
  return { face: png(width, width, rgba), faceShiny: png(width, width, rgba.subarray(width * width * 4)) };
}

/** A Colosseum Pokémon's own files; none from XD's disc. */
export function discLooks(rom: string, national: number): DiscLooks {
  return withDisc(rom, (disc) => {
    if (isXd(disc)) return {};
    const data = dataSection(entries(disc.file("common.fsys")));
    const species = readSpeciesTable(data, false).find((row) => row.national === national);
    if (!species) return {};
    return { ...modelsOf(disc, species), ...bodiesOf(disc, species), ...facesOf(disc, species) };
  });
}
