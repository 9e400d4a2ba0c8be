/** The party that the player battles with, and what it asks of a room's rules. */
import type { RoomRules } from "../../../rules/formats.ts";
import { problems } from "../../../rules/rooms/party-problems.ts";
import type { TeamSet } from "../../../rules/team-sets.ts";
import { wireOf } from "../../../rules/wire-member.ts";
import {
  type OnlineSetup,
  PARTY_SIZE,
  rulesProblem,
  STORY,
  selectedParty,
} from "../../../settings/online-setup.ts";
import { itemName, moveName, speciesName } from "../../../teams/page/team-data.ts";
import type { OnlineState } from "../../online-state.ts";

type Member = Omit<TeamSet, "gender">;

export const partyCount = ({ setup, story }: OnlineState): number =>
  setup.selected === STORY ? story.members.length : PARTY_SIZE;

/** The room's battle rules, raised to the least that a party of this generation battles under. */
export const rulesAtLeast = (battleRules: number, generation: number): number =>
  Math.max(battleRules, Math.min(generation, 6));

/** Other battle rules bring their own mechanics, and X and Y's their types. */
export function withBattleRules(
  { setup, fairySupported }: OnlineState,
  battleRules: number,
): Partial<OnlineSetup> {
  const [had, has] = [setup.battleRules >= 6, battleRules >= 6];
  return { battleRules, mechanics: {}, fairy: had === has ? setup.fairy : has && fairySupported };
}

/** Only what the checks look at; it is never sent. */
const checkedMember = (set: Member) =>
  wireOf({ ...set, rnd: 0, trainer: 0, nickname: "", moves: set.moves.map((move) => [move, 0]) });

export function partyProblems({ setup, story }: OnlineState, rules: RoomRules): string[] {
  const built = selectedParty(setup);
  const tooEarly = rulesProblem(built, rules.battleRules);
  if (tooEarly) return [tooEarly];
  const sets =
    setup.selected === STORY ? story.members.slice(0, PARTY_SIZE).map(({ set }) => set) : (built?.sets ?? []);
  const party = sets.map(({ species }) => species);
  return problems(rules, party, sets.map(checkedMember), {
    species: speciesName,
    move: moveName,
    item: itemName,
  });
}
