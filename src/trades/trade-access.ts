import { readFileSync, statSync } from "node:fs";
import { broadcast } from "../main/events.ts";
import { attempt } from "../main/files/files.ts";
import { log } from "../main/logs/log.ts";
import { activeGame, binaryOf, config } from "../main/preferences.ts";
import { storyRules } from "../packs/play-additions.ts";
import { onlineFeatures } from "../port/capabilities.ts";
import { binaryReady } from "../port/checkout.ts";
import { heldGame, heldMessage, shortGameName } from "../port/running/game-note.ts";
import { running } from "../port/running/running.ts";
import { type GenerationSettings, normalize } from "../rules/generations.ts";
import { cardAccess } from "../saves/access/card-access.ts";
import { liveAccess } from "../saves/access/live-access.ts";
import { type LiveGame, storySave } from "../saves/access/live-game.ts";
import { type CommandFailed, failed, type SaveAccess } from "../saves/access/save-access.ts";
import { type BackupReason, backupRoot, backupSaves } from "../saves/backups/backups.ts";
import { cardDirectory, currentSaveDirectory } from "../saves/cards.ts";
import { damageOf, readCard } from "../saves/model/card.ts";
import type { SaveModel } from "../saves/model/save-model.ts";
import { problems, type TradeReceiver } from "../saves/pokemon/problems.ts";
import { read } from "../saves/pokemon/record.ts";
import { allFields } from "../settings/game-fields.ts";
import type { GameId } from "../settings/games.ts";

/**
 * How a game's save is reached for a trade at this moment. A story that runs never falls back to its card:
 * the game would save over the change.
 */

/** A log line of the builds that give each received Shadow Pokémon an entry of its own. */
const SHADOWTRADE_MARK = "shadowtrade: entries past the save";
export const OWN_ENTRIES = 2;

const runs = (game: GameId): boolean => running.storyGame === game;

/** Its save can't be reached: left running by an earlier launcher and not linked to this one, or a co-op guest's. */
export const isHeld = (game: GameId): boolean => (runs(game) ? running.guest : heldGame()?.game === game);

export const saveDirectoryOf = (game: GameId): string =>
  game === activeGame().id ? currentSaveDirectory(game) : cardDirectory(game);

const cardSave = (game: GameId): SaveModel | null => attempt(() => readCard(saveDirectoryOf(game), game));

/** The running story's save, else the card's. */
export const saveNow = (game: GameId): SaveModel | null =>
  (runs(game) && storySave.live?.current()?.model) || cardSave(game);

const readiness = new Map<string, { time: number; ready: boolean }>();

/** Whether the installed game can take a traded Shadow Pokémon. */
export function shadowtradeReady(game: GameId): boolean {
  const checkout = allFields(config)[game]?.repo;
  if (!checkout || !binaryReady(checkout, game)) return false;
  try {
    const file = binaryOf(checkout, game);
    const time = statSync(file).mtimeMs;
    const known = readiness.get(file);
    const ready = known?.time === time ? known.ready : readFileSync(file).includes(SHADOWTRADE_MARK);
    readiness.set(file, { time, ready });
    return ready;
  } catch {
    return false;
  }
}

function onCard(game: GameId): SaveAccess {
  const saveDir = saveDirectoryOf(game);
  const backup = (reason: BackupReason): void => {
    const made = backupSaves(saveDir, backupRoot(), reason);
    if (!("empty" in made)) log(`Saved ${made.count} memory card file(s) to ${made.directory}`);
    // By then the change that this backup is for has been written.
    setImmediate(() => broadcast("pokemon-changed", game));
  };
  return cardAccess({ game, saveDir, backup });
}

/** The running story, while it is linked and has its save loaded. */
const loadedStory = (): LiveGame | null => (storySave.live?.current()?.head.loaded ? storySave.live : null);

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
function throughGame(game: GameId, capability: string): SaveAccess | null {
  const live = loadedStory();
  if (!live?.link.has(capability)) return null;
  const onWaiting = () => broadcast("shadowtrade-waiting", game);
  const access = liveAccess({ game, live, cardTrainerId: cardSave(game)?.trainerId, onWaiting });
  return {
    ...access,
    give: async (data, record, place) =>
      (!place && notBefore(game, data)) || access.give(data, record, place),
    tradeGive: async (data, place) => (!place && notBefore(game, data)) || access.tradeGive(data, place),
  };
}

/** For Shadowtrade. */
export function tradeAccess(game: GameId): SaveAccess | null {
  if (isHeld(game)) return null;
  if (!runs(game)) return shadowtradeReady(game) ? onCard(game) : null;
  const entries = loadedStory()?.current()?.head.entries ?? 0;
  return entries >= OWN_ENTRIES ? throughGame(game, "shadowtrade.2") : null;
}

/** For Online Trades, arrivals, imports and gifts. */
export function onlineTradeAccess(game: GameId): SaveAccess | null {
  if (isHeld(game)) return null;
  return runs(game) ? throughGame(game, "trade.1") : onCard(game);
}

/** For a trade between the player's games, which needs a save on both sides. */
export function localTradeAccess(game: GameId): SaveAccess | null {
  const access = onlineTradeAccess(game);
  return access?.mode === "card" && !attempt(access.read) ? null : access;
}

export function localTradeUnavailable(game: GameId): string {
  const name = shortGameName(game);
  if (isHeld(game)) return heldMessage(game);
  if (runs(game) && !loadedStory())
    return `${name} is running: continue your save in it, and its Pokémon show here.`;
  if (runs(game) && !loadedStory()?.link.has("trade.1")) {
    return `This version of ${name} can't trade while it runs: update it, or close it and trade.`;
  }
  const damage = damageOf(saveDirectoryOf(game), game);
  if (damage) return `Your ${name} save can't be read: ${damage}`;
  return `There's no ${name} save yet: play ${name} and save once, and you can trade between your games.`;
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
  return {
    ...takesUnder(game, config.settings),
    hiddenAbilities: can.mechanics && normalize(config.settings).mechanics.includes("hiddenAbilities"),
  };
}
