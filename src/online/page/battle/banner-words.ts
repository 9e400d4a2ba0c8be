/** Where the battle under way stands, as a player, a spectator or a replay's viewer reads it. */
import type { BattleView } from "../../online-state.ts";
import type { MyVersions } from "../../rooms/online-versions.ts";
import { vsText } from "../replays/replay-words.ts";
import { termsText } from "../wording.ts";

/**
 * `leave` is the label of the button that ends it all, which differs for a player, a spectator and
 * a replay.
 */
type BannerWords = { title: string; detail: string; leave: string };
/**
 * A status without an entry gets the general title of its role.
 */
type Titles = Partial<Record<BattleView["status"], string>>;

const lostText = (name: string): string => `${name} lost their connection. Waiting for them to come back.`;
/**
 * A single battle never counts as a set, and game 0 means that no game has started yet.
 */
const setHasBegun = ({ bestOf, game }: BattleView): boolean => bestOf > 1 && game > 0;
/**
 * Begins with its own separator so that it can be added to any title: the second game of three
 * gives " · game 2 of 3", a single battle nothing.
 */
const gameOfSet = (battle: BattleView): string =>
  setHasBegun(battle) ? ` · game ${battle.game} of ${battle.bestOf}` : "";

/**
 * A battle that ends with the game still at 0 never began, so it was only the room that closed.
 */
const sharedTitles = ({ game, bestOf }: BattleView): Titles => ({
  connecting: "Connecting…",
  between: `Game ${game} over`,
  ended: !game ? "Room closed" : bestOf > 1 ? "Set over" : "Battle over",
});

/** What goes for players and spectators alike, before anything else. */
function ownDetail({ status, code, offline, taskFirst }: BattleView): string | null {
  // A room that is still being created has no code to show yet.
  if (status === "connecting") return `Asking the room server for ${code ? `room ${code}` : "a room"}.`;
  if (offline) return "You lost your connection to the room. Coming back…";
  return taskFirst ? "Your game starts as soon as the launcher's current task is done." : null;
}

/**
 * The battle version, where there is one, decides alone; game and launcher versions are named only
 * without it. The leading space joins the text to the sentence before.
 */
function challengersNeed({ battle, version, launcher }: MyVersions): string {
  if (battle) return ` Challengers need a game of battle version ${battle}.`;
  return version ? ` Challengers need game ${version} and launcher v${launcher}.` : "";
}

function playerDetail(battle: BattleView, mine: MyVersions): string {
  const { rules, bestOf, opponent, side, wins } = battle;
  // Compared with false and not tested for truth, because side 0 would count as false.
  if (battle.peerLost !== false) return lostText(opponent || "The other player");
  const watchers = battle.watchers ? ` ${battle.watchers} watching.` : "";
  if (battle.status === "waiting")
    return `Waiting for a challenger. ${termsText(rules, bestOf)}.${watchers}${challengersNeed(mine)}`;
  // `wins` goes by side, so `1 - side` is the opponent: on side 1 with wins of 1 and 0 this reads
  // "You 0, Ann Lee 1."
  const score =
    setHasBegun(battle) && side !== null
      ? ` You ${wins[side]}, ${opponent || "them"} ${wins[1 - side]}.`
      : "";
  return `${termsText(rules)}.${score}${watchers}`;
}

function playerWords(battle: BattleView, mine: MyVersions): BannerWords {
  const against = (battle.opponent || "a player") + gameOfSet(battle);
  const titles: Titles = {
    ...sharedTitles(battle),
    waiting: `Room ${battle.code}`,
    picking: `Choosing for ${against}`,
    battling: `Battling ${against}`,
  };
  return {
    title: titles[battle.status] ?? "Online battle",
    detail: playerDetail(battle, mine),
    leave: "Leave",
  };
}

function spectatorDetail(battle: BattleView): string {
  const { rules, bestOf, peerLost, players, status, wins } = battle;
  // Here `peerLost` can name the side that is gone, 0 or 1, which gives the player's name. A plain
  // true doesn't say who, so the text stays general.
  if (peerLost !== false) return lostText((peerLost !== true && players?.[peerLost]) || "A player");
  if (status === "watch-waiting") return `Waiting for the battle to start. ${termsText(rules, bestOf)}.`;
  const [first, second] = players ?? [];
  const score = setHasBegun(battle) && first && second ? ` ${first} ${wins[0]}, ${second} ${wins[1]}.` : "";
  return `${termsText(rules)}.${score}`;
}

function spectatorWords(battle: BattleView): BannerWords {
  const [first, second] = battle.players ?? [];
  const match = first && second ? `${first} vs ${second}` : `room ${battle.code}`;
  const titles: Titles = {
    ...sharedTitles(battle),
    "watch-waiting": `Watching room ${battle.code}`,
    watching: `Watching ${match}${gameOfSet(battle)}`,
  };
  return {
    title: titles[battle.status] ?? "Watching a battle",
    detail: spectatorDetail(battle),
    leave: "Stop watching",
  };
}

function replayWords({ players, rules, replay }: BattleView): BannerWords {
  // The index counts from 0 and the words from 1.
  const game =
    replay && replay.games.length > 1 ? ` · game ${replay.index + 1} of ${replay.games.length}` : "";
  return {
    title: `Replay: ${vsText(players)}${game}`,
    detail: `${termsText(rules)}.${replay?.restarting ? " Starting the game again…" : ""}`,
    leave: "Stop replay",
  };
}

/**
 * A replay returns early, so words about connections never replace its own. For the other roles
 * `ownDetail` takes the place of the detail only, and the title stays.
 */
export function bannerWords(battle: BattleView, mine: MyVersions): BannerWords {
  if (battle.role === "replay") return replayWords(battle);
  const words = battle.role === "watcher" ? spectatorWords(battle) : playerWords(battle, mine);
  return { ...words, detail: ownDetail(battle) ?? words.detail };
}
