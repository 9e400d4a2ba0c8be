import { log } from "../../main/logs/log.ts";
import { activeGame, config, supports } from "../../main/preferences.ts";
import { discordAppId } from "../../main/releases.ts";
import { DEFAULT } from "../../settings/games.ts";
import { discordInvite, releasesPage } from "../publishing.ts";
import { createPresence, type PresenceClient } from "./discord.ts";
import { activity, type OnlinePresence, type PresenceLine, parseLine } from "./presence.ts";

/** Shows each run of the game on the player's Discord profile. */

/** What presence needs of the online battle, watched battle or replay under way. */
type BattleRecord = {
  role: string;
  players?: readonly (string | null | undefined)[] | null;
  opponent?: string | null;
};

/** Reads the battle as it is now; online battles call `showPresence` when it changes. */
type BattleReader = () => BattleRecord | null;

let presenceSession: { startedAt: number; game: PresenceLine | null; battle: BattleReader | null } | null =
  null;
/** Kept from run to run, so that activities stay apart also across a soft reset. */
let client: PresenceClient | null = null;
let toldNoApplication = false;

function onlinePresence(battle: BattleRecord | null): OnlinePresence {
  if (battle?.role !== "watcher" && battle?.role !== "replay") return { opponent: battle?.opponent ?? null };
  return { watching: (battle.players ?? []).flatMap((name) => name || []) };
}

export function showPresence(): void {
  if (!presenceSession || !client) return;
  const { startedAt, game, battle } = presenceSession;
  const { id, name } = activeGame();
  client.set(
    activity(game, {
      startedAt,
      online: battle && onlinePresence(battle()),
      gameName: name,
      areaImages: id === "colosseum",
      xdArt: id === "xd" && client.clientId !== discordAppId(DEFAULT),
      launcherUrl: releasesPage(),
      discordUrl: discordInvite(),
    }),
  );
}

export function takePresenceLine(line: string): void {
  const game = parseLine(line);
  if (!game || !presenceSession) return;
  presenceSession.game = game;
  showPresence();
}

export function startPresence(startedAt: number, battle: BattleReader | null): void {
  if (!config.settings.discordPresence || !supports("discordPresence")) return;
  const clientId = discordAppId(config.game);
  if (!clientId) {
    if (!toldNoApplication) log("This build of the launcher has no Discord application to show the game in.");
    toldNoApplication = true;
    return;
  }
  if (client?.clientId !== clientId) {
    client?.stop();
    client = createPresence({ clientId, log });
  }
  presenceSession = { startedAt, game: null, battle };
  showPresence();
}

export function stopPresence(): void {
  presenceSession = null;
  client?.stop();
}
