import { COLOSSEUM_RULES } from "../generations/numbering.ts";
import { LATER_GENERATIONS, normalize } from "../rules/generations.ts";
import { listing } from "../rules/listing.ts";
import { parseCode } from "../rules/room-code.ts";
import { shortText } from "../rules/short-text.ts";
import { type AnyRecord, isRecord, recordOf, textOf } from "../rules/values.ts";
import type { Settings } from "./settings.ts";

/** Story co-op: who plays, with which Pokémon, and what their game is told. */

const NAME_LENGTH = 23;
/** What a room keeps of a build. */
const COOP_BUILD = 64;

/** What the preferences remember of co-op: the last code joined, and whether hosted rooms are public. */
export function remembered(value: unknown): { code: string; listed: boolean } {
  const saved = recordOf(value);
  return { code: parseCode(saved.code) ?? "", listed: Boolean(saved.listed) };
}

export const name = (value: unknown): string =>
  shortText(textOf(value).trim(), NAME_LENGTH).trim() || "Player";

export type CoopRequest =
  { mode: "host"; name: string; listed: boolean } | { mode: "join"; name: string; code: string };

export function request(value: unknown): CoopRequest {
  const asked = recordOf(value);
  if (asked.mode === "host") return { mode: "host", name: name(asked.name), listed: Boolean(asked.listed) };
  if (asked.mode !== "join") throw new Error("Choose to host or to join.");
  const code = parseCode(asked.code);
  if (!code) throw new Error("Enter the host's co-op code: six letters and numbers, like KQ7-M2D.");
  return { mode: "join", code, name: name(asked.name) };
}

/** Only the same game at the very same commit plays together: the save's layout must be alike. */
export function coopBuild(
  game: string,
  installed: { commit?: unknown; gameVersion?: unknown } | null,
): string {
  const version = textOf(installed?.commit) || textOf(installed?.gameVersion) || "unknown";
  return `${game}-${version.slice(0, 16)}`.slice(0, COOP_BUILD);
}

/** The settings that decide which species, moves and rules a game has. Two games with others would part. */
export function pokemonRules(settings: AnyRecord) {
  const { battleRules, generationPokemon, mechanicChanges, learnsets, fairyType } = normalize(settings);
  return { battleRules, generationPokemon, mechanicChanges, learnsets, fairyType };
}
export type PokemonRules = ReturnType<typeof pokemonRules>;

/** A joining game's settings; the very ones given when the host's launcher told none. */
export function withHostPokemon(settings: Settings, pokemon: unknown): Settings {
  if (!isRecord(pokemon) || !Array.isArray(pokemon.generationPokemon)) return settings;
  const hosts = pokemonRules(pokemon);
  const switches = LATER_GENERATIONS.map((generation) => [
    `generation${generation}Pokemon`,
    hosts.generationPokemon.includes(generation),
  ]);
  // The list of mechanics follows from the five, and must not stay the player's own.
  return { ...settings, ...normalize(hosts), ...Object.fromEntries(switches) };
}

export function pokemonText(settings: AnyRecord): string {
  const { generationPokemon: added, battleRules, fairyType } = pokemonRules(settings);
  const pokemon =
    added.length > 1
      ? `Generations ${listing(added)} Pokémon`
      : added.length
        ? `Generation ${added[0]} Pokémon`
        : "no later generations' Pokémon";
  const rules =
    battleRules > COLOSSEUM_RULES ? `generation ${battleRules} battle rules` : "the game's own battle rules";
  return `${pokemon}, ${rules}${fairyType ? " and the Fairy type" : ""}`;
}

/** A co-op game that plays. A host's port is its game's own, a joiner's that of its launcher's relay. */
export type CoopPlay = {
  port: number;
  name: string;
  build: string;
  /** As the host's launcher told the room. */
  pokemon: AnyRecord | null;
} & ({ mode: "host"; code: string; listed: boolean } | { mode: "join" });

export const environment = (together: CoopPlay): Record<string, string> => ({
  TEKO_MULTIPLAYER: together.mode,
  TEKO_MULTIPLAYER_NAME: together.name,
  ...(together.mode === "host"
    ? {
        TEKO_MULTIPLAYER_PORT: String(together.port),
        TEKO_MULTIPLAYER_LOCAL: "1",
        TEKO_MULTIPLAYER_CODE: together.code,
        ...(together.listed && { TEKO_MULTIPLAYER_LISTED: "1" }),
      }
    : { TEKO_MULTIPLAYER_ADDRESS: `127.0.0.1:${together.port}` }),
  ...(together.build && { TEKO_GAME_VERSION: together.build }),
});
