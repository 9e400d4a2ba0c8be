import { closeSync, openSync, readSync, statSync } from "node:fs";
import { activeGame } from "../main/preferences.ts";
import { binaryPath } from "../settings/game-paths.ts";
import { type GameId, supports } from "../settings/games.ts";
import type { RandomizerAbilities } from "../settings/randomizer.ts";

/**
 * What a built game can do, read from its executable before it ever starts: each feature prints fixed
 * texts to the game's log, so those texts stand in the file.
 */

/** A text that shows the capability, or true for a game that always has it. */
type Marker = string | true;

/**
 * For both games, or Colosseum's and XD's own: older XD builds hold Colosseum's text for features that
 * they lack.
 */
const MARKERS = {
  online: "TEKO_ONLINE",
  story: ["online: story member", true],
  members: ["online: story member", true],
  rules: ["battle, rules: ", "online: crossplay "],
  timers: ["online: turn timer", "online: XD turn timer"],
  picks: ["online: picks, ", "online: XD picks, "],
  platinum: [true, "online: XD Platinum rules "],
  crossPlatinum: "online: crossplay set: the fourth generation's under Platinum's rules",
  crossGen6: "online: crossplay set: generations 5 and 6 under X and Y's rules",
  spectate: ["online: spectating", "online: XD spectating"],
  replays: "replay: a saved battle of",
  looks: ["battles as hero", "online: XD side %d battles as hero"],
  randomizer: "randomizer: seed ",
  randomizerGenerations: "randomizer: later generations",
  randomizerGen6: "randomizer: gen 5 and 6",
  randomizerGen7: "randomizer: gen 7",
  randomizerPacks: "randomizer: packs' Pokemon",
  randomizerNoRepeats: "randomizer: no repeated families",
  randomizerBaseForms: "randomizer: base forms only",
  randomizerSpread: "randomizer: similar strength spread evenly",
  fairy: "online: Fairy type",
  mechanics: "Pokemon have later base stats, %u a hidden ability",
  storyEdits: "story edits: ",
  storyLater: "story edits: shadows and later species",
  storyPrices: "story edits: prices",
  storyHidden: "story edits: hidden abilities",
  storyTeams: "story teams: ",
} as const satisfies Record<string, string | readonly [colosseum: Marker, xd: Marker]>;

const XD = "online: Pokemon XD";
const BATTLE_VERSION = "online: battle version ";

type Capability = keyof typeof MARKERS | "crossplay";
type GameCapabilities = Record<Capability, boolean> & { battle: number | null };

const CAPABILITIES = [...(Object.keys(MARKERS) as (keyof typeof MARKERS)[]), "crossplay"] as const;

/** A game that can do none of it; also the answer for one that isn't built or can't be read. */
const NOTHING = {
  ...(Object.fromEntries(CAPABILITIES.map((name) => [name, false])) as Record<Capability, boolean>),
  battle: null,
} as GameCapabilities;

/** The battle version an executable declares: rooms pair games by it. */
export function battleVersion(bytes: Uint8Array): number | null {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const at = data.indexOf(BATTLE_VERSION);
  if (at < 0) return null;
  const start = at + BATTLE_VERSION.length;
  const declared = /^(\d{1,6});/.exec(data.toString("latin1", start, start + 8));
  return declared ? Number(declared[1]) : null;
}

const TEXTS = new Set([XD, BATTLE_VERSION, ...Object.values(MARKERS).flat()].filter((text) => text !== true));

/**
 * Searching a whole program for each text would take far longer than reading it. So it is searched for
 * these few rare bits, one of which stands in every text, and the rest is compared around them.
 */
const BITS = [": ", "KO_", "%u a", "hero"];

/** The texts by the four bytes that end with their bit, each with the length up to there. */
const BY_BIT = new Map<number, { text: string; length: number }[]>();
for (const text of TEXTS) {
  const bit = BITS.find((part) => text.includes(part))!;
  const length = text.indexOf(bit) + bit.length;
  const bytes = Buffer.from(text, "latin1").readUInt32LE(length - 4);
  BY_BIT.set(bytes, [...(BY_BIT.get(bytes) ?? []), { text, length }]);
}

const PIECE = 1024 * 1024;
/** Room for any text and for the version after it. */
const MARGIN = Math.max(...[...TEXTS].map((text) => text.length)) + 8;

/** Which of the texts a file holds, and its battle version. */
function search(file: string): { found: Set<string>; battle: number | null } {
  const found = new Set<string>();
  let battle: number | null = null;

  function compareAround(piece: Buffer, bitEnd: number): void {
    if (bitEnd < 4) return;
    for (const { text, length } of BY_BIT.get(piece.readUInt32LE(bitEnd - 4)) ?? []) {
      const start = bitEnd - length;
      if (start < 0 || found.has(text) || piece.toString("latin1", start, start + text.length) !== text)
        continue;
      found.add(text);
      if (text === BATTLE_VERSION) battle = battleVersion(piece.subarray(start));
    }
  }

  // Small enough to stay in the processor's cache while it is searched.
  const buffer = Buffer.allocUnsafe(2 * MARGIN + PIECE);
  const handle = openSync(file, "r");
  try {
    for (let kept = 0, read = -1; read !== 0; ) {
      read = readSync(handle, buffer, kept, PIECE, null);
      const piece = buffer.subarray(0, kept + read);
      // What stands too near the end comes again at the start of the next piece.
      const end = read > 0 ? piece.length - MARGIN : piece.length;
      for (const bit of BITS) {
        for (let at = piece.indexOf(bit); at >= 0 && at < end; at = piece.indexOf(bit, at + 1)) {
          compareAround(piece, at + bit.length);
        }
      }
      const rest = piece.subarray(Math.max(0, piece.length - 2 * MARGIN));
      buffer.set(rest);
      kept = rest.length;
    }
  } finally {
    closeSync(handle);
  }
  return { found, battle };
}

function probe(file: string): GameCapabilities {
  const { found, battle } = search(file);
  const game = found.has(XD) ? 1 : 0;
  const has = (name: keyof typeof MARKERS): boolean => {
    const markers: string | readonly [Marker, Marker] = MARKERS[name];
    const marker = typeof markers === "string" ? markers : markers[game];
    return marker === true || found.has(marker);
  };
  const capabilities = { ...NOTHING, battle };
  for (const name of Object.keys(MARKERS) as (keyof typeof MARKERS)[]) capabilities[name] = has(name);
  capabilities.crossplay = capabilities.rules && capabilities.story;
  return capabilities;
}

const probed = new Map<string, { time: number; capabilities: GameCapabilities }>();

/** What the game built in a checkout can do. Never fails; asked all the time, so the answers are kept. */
export function onlineFeatures(root: string, id: GameId = activeGame().id): GameCapabilities {
  if (!supports(id, "online")) return NOTHING;
  try {
    const file = binaryPath(root, process.platform, id);
    const time = statSync(file).mtimeMs;
    const known = probed.get(file);
    if (known?.time === time) return known.capabilities;
    const capabilities = probe(file);
    probed.set(file, { time, capabilities });
    return capabilities;
  } catch {
    return NOTHING;
  }
}

/** What the randomizer of the game in a checkout can do. `packPokemon`: the player has packs with Pokémon of their own. */
export function randomizerCapabilities(
  root: string,
  packPokemon: boolean,
  id: GameId = activeGame().id,
): RandomizerAbilities {
  const can = onlineFeatures(root, id);
  return {
    laterGenerations: can.randomizerGenerations,
    gen6Randomizer: can.randomizerGen6,
    gen7Randomizer: can.randomizerGen7,
    packPokemon: packPokemon && can.randomizerPacks,
    noRepeats: can.randomizerNoRepeats,
    baseForms: can.randomizerBaseForms,
    spread: can.randomizerSpread,
  };
}
