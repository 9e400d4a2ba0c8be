/** The list that the Pokédex page shows, and that every other page takes its names and pictures from. */

import { givingWay } from "../../main/give-way.ts";
import { hasCry } from "../cries.ts";
import { discList } from "../disc/reader.ts";
import type { DiscEntry, PackEntry, PokedexList } from "../entries.ts";
import { withHdSprites } from "../hd-textures.ts";
import { asListImage } from "../list-images.ts";
import { availability } from "./availability.ts";
import { pokedexWays } from "./settings-ways.ts";

async function finish(rom: string, entries: readonly (DiscEntry | PackEntry)[]): Promise<void> {
  const giveWay = givingWay();
  for (const entry of entries) {
    await giveWay();
    entry.sprite = asListImage(entry.sprite);
    entry.spriteShiny = asListImage(entry.spriteShiny);
    entry.hasCry = hasCry(rom, "key" in entry ? entry.key : String(entry.national));
  }
}

/** `rom` has passed the disc check. Packs never fail the list: what is wrong with them is in its `problems`. */
export async function pokedexList(rom: string): Promise<PokedexList> {
  const disc = await withHdSprites(rom, await discList(rom));
  const { species, packs } = availability(disc, [], pokedexWays(false));
  await finish(rom, [...species, ...packs]);
  return { species, packs, problems: [], canMakePacks: false };
}
