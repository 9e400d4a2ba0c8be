/*
 * Makes the party that a battle session takes to a room, or throws the sentence that says why it
 * can't go. The game's features are checked first, then a built party's generation, and only then
 * are the members made and held against the rules. A built party comes from the settings and a
 * Story party from the save. Genders and names come from the facts that `readPartyFacts` keeps, so
 * that has to run first: nothing here waits for a disc.
 */
import { log } from "../../main/logs/log.ts";
import { activeGame, config } from "../../main/preferences.ts";
import type { RoomRules } from "../../rules/formats.ts";
import { problems as crossProblems } from "../../rules/rooms/crossplay.ts";
import { problems as rulesProblems } from "../../rules/rooms/party-problems.ts";
import { describe } from "../../rules/rooms/room-words.ts";
import { toWire } from "../../rules/team-sets.ts";
import { wireVariants } from "../../rules/wire-member.ts";
import { type Party, rulesProblem, selectedParty } from "../../settings/online-setup.ts";
import type { BattleParty } from "../battle/player-session.ts";
import { gameCan } from "./game-build.ts";
import { crossLater, genderRatios, partyNames } from "./party-facts.ts";
import { wireMember } from "./story-party.ts";
import { crossStory, readStory, storyBlocked } from "./story-state.ts";

/** The party that goes to a room, once it is clear that it and the game can play by the room's rules. */

/** What the game lacks for these rules, as the start of a sentence. */
function gameLacks(rules: RoomRules, cross: boolean, built: boolean): string | null {
  const can = gameCan();
  const { format, battleRules, mechanics } = rules;
  if (format !== "casual" && !can.rules)
    return `This room plays ${describe(rules).name.replace(/\*$/, "")}, which needs the newest game.`;
  if (!can.mechanics && battleRules >= 6) return "X and Y battle rules need a newer game.";
  if (!can.mechanics && mechanics) return "A room's own mechanics need a newer game.";
  // A room for both games needs `crossPlatinum` on top of `platinum`, while a room for one game
  // needs `platinum` alone.
  if (battleRules >= 4 && (!can.platinum || (cross && !can.crossPlatinum))) {
    return cross
      ? "A room for both games with Diamond and Pearl battle rules need a newer game."
      : `Diamond and Pearl battle rules in ${activeGame().shortName} need a newer game.`;
  }
  if (cross && battleRules >= 6 && !can.crossGen6)
    return "A room for both games with X and Y battle rules needs a newer game.";
  // Only a built party is held to `members` here. For a Story party, `storyBlocked` asks whether
  // the game can take it.
  return cross && built && !can.members ? "A room for both games needs a newer game." : null;
}

function storyParty(rules: RoomRules, cross: boolean): BattleParty {
  const blocked = storyBlocked(rules.size);
  if (blocked) throw new Error(blocked);
  const all = readStory().party?.members ?? [];
  // Only a room for both games leaves anyone out at this point.
  const { kept, reasons } = cross ? crossStory(all, rules) : { kept: all, reasons: [] };
  // `storyBlocked` counted before anyone was left out, so the count is taken again. Six in the
  // save with one refused passes there, and fails here with 5 for a room of 6.
  if (kept.length < rules.size) {
    const why = reasons.map(([first]) => first).join(" ");
    throw new Error(
      `Your Story party has ${kept.length} Pokémon a room for both games can take, and this room plays ${rules.size} each. ${why}`,
    );
  }
  for (const why of reasons)
    log(`Online: left out of the Story party for a room for both games: ${why.join(" ")}`);
  // The three lists come from `kept` in the same order, so one index means the same Pokémon in
  // each.
  return {
    party: kept.map(({ species }) => species),
    members: kept.map(wireMember),
    variants: wireVariants(kept),
  };
}

function builtParty({ members, sets, generation }: Party): BattleParty {
  // A game without `members` gets the species alone, so the genders and other choices of the sets
  // don't go along.
  if (!gameCan().members) return { party: members };
  const ratioOf = genderRatios(generation);
  return { party: members, members: sets.map((set, slot) => toWire(set, ratioOf(set.species), slot)) };
}

/** Fails with the sentence the player reads. */
export function partyFor(rules: RoomRules, { cross }: { cross: boolean }): BattleParty {
  const built = selectedParty(config.online);
  const lacking = gameLacks(rules, cross, built !== null);
  if (lacking) throw new Error(`${lacking} Update it from the Play page.`);
  const wrongRules = rulesProblem(built, rules.battleRules);
  if (wrongRules) throw new Error(wrongRules);

  const made = built ? builtParty(built) : storyParty(rules, cross);
  const names = partyNames();
  // Both checks look at the same party, and a set keeps a sentence that both give from being read
  // twice.
  const problems = new Set([
    ...rulesProblems(rules, made.party, made.members, names),
    ...(cross ? crossProblems(made.party, made.members, names, crossLater(rules)) : []),
  ]);
  if (problems.size)
    throw new Error(`Your party can't play ${describe(rules).name}: ${[...problems].join(" ")}`);
  return made;
}
