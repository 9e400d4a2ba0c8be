import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { copy } from "../formats/bytes.ts";
import { type CryTables, create } from "../formats/sound/pokemon-cries.ts";
import { attempt } from "../main/files/files.ts";
import { config } from "../main/preferences.ts";
import { readCry } from "../packs/cry.ts";
import { playsPackCries } from "../port/probes.ts";
import { chosenDisc } from "./chosen-disc.ts";
import { isPackKey, registered } from "./pack-registry.ts";

const XD_PACK_CRIES = "host/xd/cries.c";

const cries = create();

/** An older game plays the cry of a pack Pokémon's row, so the Pokédex does too. */
export function gamePlaysPackCries(): boolean {
  const { repo, game } = config;
  if (!repo) return false;
  return game === "colosseum" ? playsPackCries(repo) : existsSync(join(repo, XD_PACK_CRIES));
}

/** A disc whose cries can't be read has none. */
export const criesOn = (rom: string): CryTables =>
  attempt(() => cries.tablesOf(rom)) ?? { voices: new Map(), has: () => false };

const soundOf = ({ voices }: CryTables, key: string): number | null =>
  (isPackKey(key) ? registered(key)?.cry : voices.get(Number(key))) ?? null;

export function hasCry(tables: CryTables, key: string): boolean {
  if (registered(key)?.ownCry) return true;
  const sound = soundOf(tables, key);
  return sound !== null && attempt(() => tables.has(sound)) === true;
}

/** A cry file that the game couldn't play counts as none. */
function ownCry(key: string): Uint8Array | null {
  const cry = registered(key)?.ownCry;
  if (!cry) return null;
  return attempt(() => {
    const wav = readFileSync(cry);
    readCry(wav);
    return wav;
  });
}

/** A WAV file. */
export function pokedexCry(key: string): Uint8Array<ArrayBuffer> {
  const own = ownCry(key);
  if (own) return copy(own);
  const rom = chosenDisc();
  const sound = soundOf(cries.tablesOf(rom), key);
  const wav = sound === null ? null : cries.wav(rom, sound);
  if (!wav) throw new Error("That Pokémon has no cry on this disc.");
  return copy(wav);
}
