import { readFileSync, statSync } from "node:fs";
import { broadcast } from "../main/events.ts";
import { attempt } from "../main/files/files.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, binaryOf, config } from "../main/preferences.ts";
import { storyRules } from "../packs/play-additions.ts";
import { onlineFeatures } from "../port/capabilities.ts";
import { binaryReady } from "../port/checkout.ts";
import { shortGameName } from "../port/running/game-note.ts";
import { hasLater } from "../port/team-disc.ts";
import { type GenerationSettings, normalize } from "../rules/generations.ts";
import { cardAccess } from "../saves/access/card-access.ts";
import { liveAccess } from "../saves/access/live-access.ts";
import type { LiveGame } from "../saves/access/live-game.ts";
import { type CommandFailed, failed, type SaveAccess } from "../saves/access/save-access.ts";
import { type BackupReason, backupRoot, backupSaves } from "../saves/backups/backups.ts";
import { cardDirectory, currentSaveDirectory } from "../saves/cards.ts";
import { damageOf, readCard } from "../saves/model/card.ts";
import type { SaveModel } from "../saves/model/save-model.ts";
import { problems, type TradeReceiver } from "../saves/pokemon/problems.ts";
import { read } from "../saves/pokemon/record.ts";
import { heldMessage, liveGame, presenceOf } from "../saves/presence.ts";
import { allFields } from "../settings/game-fields.ts";
import { type GameId, withoutTeamDisc } from "../settings/games.ts";

/** How a game's save is reached at this moment, by whatever reads it, takes a Pokémon out or puts one in. */

/** A log line of the builds that give each received Shadow Pokémon an entry of its own. */
const SHADOWTRADE_MARK = "shadowtrade: entries past the save";
const OWN_ENTRIES = 2;

export const saveDirectoryOf = (game: GameId): string =>
  game === activeGame().id ? currentSaveDirectory(game) : cardDirectory(game);

const cardSave = (game: GameId): SaveModel | null => attempt(() => readCard(saveDirectoryOf(game), game));

/** The running story's save, else the card's. */
export const saveNow = (game: GameId): SaveModel | null => liveGame(game)?.current()?.model ?? cardSave(game);

const readiness = new Map<string, { time: number; ready: boolean }>();

/** Whether the installed game can take a traded Shadow Pokémon. */
function shadowtradeReady(game: GameId): boolean {
  const checkout = allFields(config)[game]?.repo ?? "";
  const takesShadows = (): boolean => {
    const file = binaryOf(checkout, game);
    const time = statSync(file).mtimeMs;
    const known = readiness.get(file);
    const ready = known?.time === time ? known.ready : readFileSync(file).includes(SHADOWTRADE_MARK);
    readiness.set(file, { time, ready });
    return ready;
  };
  return binaryReady(checkout, game) && attempt(takesShadows) === true;
}

function onCard(game: GameId, always?: BackupReason): SaveAccess {
  const saveDir = saveDirectoryOf(game);
  const backup = (reason: BackupReason): void => {
    const made = backupSaves(saveDir, backupRoot(), always ?? reason);
    if (!("empty" in made)) log(`Saved ${made.count} memory card file(s) to ${made.directory}`);
    // By then the change that this backup is for has been written.
    setImmediate(() => broadcast("pokemon-changed", game));
  };
  return cardAccess({ game, saveDir, backup });
}

/** A running game has no more than it was started with, whatever was turned on since. */
function notBefore(game: GameId, data: Uint8Array): CommandFailed | null {
  const started = storyRules();
  const found = started ? problems(read(game, data), takesUnder(game, started)) : [];
  if (!found.some(({ remedy }) => remedy)) return null;
  return failed(
    "",
    `${shortGameName(game)} was started without the later generations it needs: close the game, and it can come.`,
  );
}

/** Its own Pokémon goes back to a place, whatever it is. */
function throughGame(game: GameId, live: LiveGame): SaveAccess {
  const onWaiting = () => broadcast("shadowtrade-waiting", game);
  const access = liveAccess({ game, live, cardTrainerId: cardSave(game)?.trainerId, onWaiting });
  return {
    ...access,
    give: async (data, record, place) =>
      (!place && notBefore(game, data)) || access.give(data, record, place),
    tradeGive: async (data, place) => (!place && notBefore(game, data)) || access.tradeGive(data, place),
  };
}

type Sentence = (name: string, game: GameId) => string;

/** What a save is wanted for: what the player reads where it can't be had for that, and what else it takes. */
export type Purpose = {
  /** The game runs without a save loaded. */
  unloaded: Sentence;
  /** The game is too old for it. */
  outdated: Sentence;
  /** The card has no save. Without this sentence a card is given as it is. */
  missing?: Sentence;
  /** The game has to take a traded Shadow Pokémon. */
  shadows?: true;
  /** Why the card is backed up before a change, where that isn't for a trade. */
  backup?: BackupReason;
};

/** An online trade, and arrivals. */
export const TRADE: Purpose = {
  unloaded: (name) => `${name} is running: continue your save in it, and its Pokémon show here.`,
  outdated: (name) => `This version of ${name} can't trade while it runs: update it, or close it and trade.`,
};

/** A trade between the player's games. */
export const LOCAL_TRADE: Purpose = {
  ...TRADE,
  missing: (name) =>
    `There's no ${name} save yet: play ${name} and save once, and you can trade between your games.`,
};

export const SHADOWTRADE: Purpose = {
  unloaded: () => "Continue your save in the game first.",
  outdated: (_, game) =>
    binaryReady(allFields(config)[game]?.repo, game)
      ? "Update the game to use Shadowtrade: this version of it can't take a traded Shadow Pokémon."
      : "Set up the game to use Shadowtrade.",
  shadows: true,
};

/** Whether the game, running or closed, is new enough. */
function isAble(game: GameId, live: LiveGame | null, shadows = false): boolean {
  if (!live) return !shadows || shadowtradeReady(game);
  if (!shadows) return live.link.has("trade.1");
  return live.link.has("shadowtrade.2") && (live.current()?.head.entries ?? 0) >= OWN_ENTRIES;
}

/** Why a game's save can't be had now, as the player reads it; null when it can. */
export function whyNoSave(game: GameId, purpose: Purpose = TRADE): string | null {
  const name = shortGameName(game);
  const presence = presenceOf(game);
  if (presence === "guest" || presence === "held") return heldMessage(game);
  if (presence === "unloaded") return purpose.unloaded(name, game);
  if (!isAble(game, liveGame(game), purpose.shadows)) return purpose.outdated(name, game);
  if (presence === "loaded" || !purpose.missing || cardSave(game)) return null;
  const damage = damageOf(saveDirectoryOf(game), game);
  return damage ? `Your ${name} save can't be read: ${damage}` : purpose.missing(name, game);
}

/**
 * A game's save, to be read and changed: on its card, or while the game runs through the game alone, which would save
 * over a change of the card. Fails with the sentence of `whyNoSave` where it can't be had. Ask anew for each piece of
 * work, as the game may be started or closed at any time.
 */
export function reachSave(game: GameId, purpose: Purpose = TRADE): SaveAccess {
  const why = whyNoSave(game, purpose);
  if (why) throw new Error(why);
  const live = liveGame(game);
  return live ? throughGame(game, live) : onCard(game, purpose.backup);
}

function takesUnder(
  game: GameId,
  { generationPokemon, battleRules }: Pick<GenerationSettings, "generationPokemon" | "battleRules">,
) {
  const has = (generation: number): boolean => generationPokemon.map(Number).includes(generation);
  return {
    game,
    laterPokemon: has(4),
    laterMoves: has(4) || battleRules >= 4,
    laterItems: battleRules >= 4,
    gen6Pokemon: has(6),
    gen6Moves: has(6) || battleRules >= 6,
    gen6Items: battleRules >= 6,
    gen7Pokemon: has(7),
    gen7Moves: has(7) || battleRules >= 7,
    gen7Items: battleRules >= 7,
  };
}

/** What a game's save may be given under the settings as they are now. */
export function tradeReceiver(game: GameId): TradeReceiver {
  const can = onlineFeatures(allFields(config)[game]?.repo ?? "", game);
  const lacking = hasLater(game) ? undefined : withoutTeamDisc(game);
  const settings = lacking ? normalize({}) : config.settings;
  return {
    ...takesUnder(game, settings),
    hiddenAbilities: can.mechanics && normalize(settings).mechanics.includes("hiddenAbilities"),
    lacking,
  };
}
