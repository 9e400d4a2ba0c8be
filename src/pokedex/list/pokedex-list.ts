/** The list that the Pokédex page shows, and that every other page takes its names and pictures from. */
import { attempt } from "../../main/files/files.ts";
import { config, supports } from "../../main/preferences.ts";
import { givingWay } from "../../main/tasks/give-way.ts";
import { storyHasMore } from "../../packs/expansion/play-packs.ts";
import { teamDisc } from "../../port/team-disc.ts";
import { criesOn, hasCry } from "../cries.ts";
import { discList } from "../disc/kept-disc.ts";
import type { DiscEntry, PackEntry, PokedexList } from "../entries.ts";
import { withHdSprites } from "../hd-textures.ts";
import { ownModelLooks, usumFormLooks } from "../own-looks.ts";
import { packRegistration } from "../pack-registry.ts";
import { availability } from "./availability.ts";
import { type Merged, mergePacks } from "./pack-entries.ts";
import { pokedexWays } from "./settings-ways.ts";

async function eachInTurn<Entry>(entries: readonly Entry[], change: (entry: Entry) => void): Promise<void> {
  const giveWay = givingWay();
  for (const entry of entries) {
    await giveWay();
    change(entry);
  }
}

/** `rom` has passed the disc check. Packs never fail the list: what is wrong with them is in its `problems`. */
export async function pokedexList(rom: string): Promise<PokedexList> {
  const registerPacks = packRegistration();
  const own = (await withHdSprites(rom, await discList(rom))).map((entry) => ({ ...entry }));
  const [withOwnModels, withUsumForms] = [ownModelLooks(), usumFormLooks()];
  await eachInTurn(own, (entry) => {
    entry.forms = withOwnModels(entry);
  });

  // Any game's packs are made from Colosseum's disc. Without it a player who has none misses nothing.
  const hasPacks = config.game === "colosseum" || attempt(() => teamDisc()) !== null;
  const merged: Merged = { packs: [], problems: [], registry: new Map() };
  try {
    if (hasPacks || storyHasMore()) await mergePacks(merged, rom, own);
  } catch (error) {
    merged.problems = [error instanceof Error ? error.message : String(error)];
  }
  registerPacks(merged.registry);

  const cries = criesOn(rom);
  const { species, packs } = availability(own, merged.packs, pokedexWays());
  await eachInTurn<DiscEntry | PackEntry>([...species, ...packs], (entry) => {
    if (!("key" in entry)) entry.forms = withUsumForms(entry.forms, entry.national);
    entry.hasCry = hasCry(cries, "key" in entry ? entry.key : String(entry.national));
  });
  return { species, packs, problems: merged.problems, canMakePacks: hasPacks && supports("pokemonPacks") };
}
