import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { copy } from "../formats/bytes.ts";
import { create } from "../formats/sound/pokemon-cries.ts";
import { attempt } from "../main/files.ts";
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

/** The sound id of a disc Pokémon's cry. */
export const voiceOf = (rom: string, national: number): number | null =>
  attempt(() => cries.soundOf(rom, national));

const soundOf = (rom: string, key: string): number | null =>
  isPackKey(key) ? (registered(key)?.cry ?? null) : cries.soundOf(rom, Number(key));

export function hasCry(rom: string, key: string): boolean {
  if (registered(key)?.ownCry) return true;
  const sound = attempt(() => soundOf(rom, key));
  return sound !== null && cries.has(rom, sound);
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
  const sound = soundOf(rom, key);
  const wav = sound === null ? null : cries.wav(rom, sound);
  if (!wav) throw new Error("That Pokémon has no cry on this disc.");
  return copy(wav);
}
