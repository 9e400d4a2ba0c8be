/** The way into the team builder, and what becomes of the party that it gives back. */
import { openDialog } from "../../../page/dialogs.ts";
import { showError } from "../../../page/message-bar.ts";
import { currentPage } from "../../../page/navigation.ts";
import {
  GENDER,
  genderOf,
  genders,
  generationNeeded,
  HIDDEN_ABILITY,
  normalizeSet,
  type TeamSet,
} from "../../../rules/team-sets.ts";
import { PARTY_SIZE, type Party } from "../../../settings/online-setup.ts";
import { loadTeamData, speciesName, teamData } from "../../../teams/page/team-data.ts";
import type { StoryState } from "../../party/story-state.ts";
import { changeSetup, held } from "../page-state.ts";

/**
 * What a copied party brings to the builder: its sets, and the name and generation that replace
 * the defaults in editParty.
 */
type Copy = { from: TeamSet[]; name: string; generation: number };

/**
 * Replaces the party with the same id in its place, or adds it at the end. It works on the setup
 * as it is when the builder saves, not as it was when the builder opened. A party short of six is
 * kept without becoming the selected one.
 */
function keepParty(party: Party, chosen: boolean): void {
  changeSetup(({ parties, selected }) => ({
    parties: parties.some(({ id }) => id === party.id)
      ? parties.map((other) => (other.id === party.id ? party : other))
      : [...parties, party],
    selected: chosen && party.members.length === PARTY_SIZE ? party.id : selected,
  }));
}

/**
 * Null starts a new party. Nothing happens before the page has its state, since the defaults are
 * read from the setup.
 */
export function editParty(party: Party | null, copy?: Copy): void {
  if (!held.state) return;
  const { parties, selected, level, battleRules } = held.state.setup;
  // While it is short of six, saving it chooses another.
  const chosen = selected === null || selected === party?.id;
  // The order counts: the copy's name and generation override the two above it, while level and
  // battle rules come from the room. A new party takes the room's generation, at most 6, and a
  // saved one keeps its own.
  const options = {
    name: `Party ${parties.length + 1}`,
    generation: party?.generation ?? Math.min(battleRules, 6),
    ...copy,
    level,
    battleRules,
    keep: (kept: Party) => keepParty(kept, chosen),
    remove: (gone: string) =>
      changeSetup(({ parties: all }) => ({ parties: all.filter(({ id }) => id !== gone) })),
  };
  // The builder's code is loaded on demand, and a failure to load or open it ends in the message
  // bar.
  import("../../../teams/page/team-builder.ts")
    .then(({ openTeamBuilder }) => {
      // A copy waits for the disc's first reading: the player may have gone on, or have pressed twice.
      if (currentPage() === "online" && !openDialog()) return openTeamBuilder(party, options);
    })
    .catch(showError);
}

function copiedSet(set: StoryState["members"][number]["set"], generation: number): TeamSet {
  const { species, genderByte } = set;
  const data = teamData();
  // The species as it stood in this generation comes first, then the general entry, then no gender
  // at all.
  const ratio =
    (data?.generations[generation]?.species[species] ?? data?.species[species])?.gender ?? GENDER.none;
  // The save holds a gender byte, which means something only where the species can have more than
  // one gender.
  const gender = genders(ratio).length > 1 ? genderOf(genderByte, ratio) : "";
  // A nickname that is just the species name in any case, such as "PIKACHU", counts as none.
  const nickname = set.nickname.toLowerCase() === speciesName(species).toLowerCase() ? "" : set.nickname;
  return normalizeSet({ ...set, nickname, gender }, species, generation);
}

/**
 * The team data must be in before the sets are copied, because copiedSet looks up genders and
 * species names in it.
 */
export async function copyStory({ members, trainer }: StoryState): Promise<void> {
  await loadTeamData();
  const sets = members.slice(0, PARTY_SIZE).map(({ set }) => set);
  const hidden = sets.some(({ ability }) => ability === HIDDEN_ABILITY);
  // At least 3, and at least 6 if any set has its hidden ability. Sets that need 4 give 4, but one
  // hidden ability among them gives 6.
  const generation = Math.max(generationNeeded(sets), hidden ? 6 : 3);
  const from = sets.map((set) => copiedSet(set, generation));
  editParty(null, { from, generation, name: trainer ? `${trainer}'s team` : "Story team" });
}
