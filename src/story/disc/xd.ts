/** XD's trainers: a deck for each kind of battle, and one that makes rows of the story's deck Shadow Pokémon. */
import { u8, u16 } from "../../formats/bytes.ts";
import {
  DDPK_ROW,
  DECK_ARCHIVE,
  type DeckSection,
  DPKM_ROW,
  deckSections,
  SHADOW_DECK,
  STORY_DECK,
} from "../../formats/disc/decks.ts";
import { entries } from "../../formats/disc/fsys.ts";
import { DECK, rowKey, STORY_GROUP, TEAM, type Trainer } from "../story-data.ts";
import type { Cast } from "./colosseum.ts";
import { words, type XdPlaces, xdRowMember, xdShadowMember, xdTeam } from "./rows.ts";
import { isTrainerName, type OpenStory, shownName } from "./tables.ts";
import { xdClassNames } from "./xd-classes.ts";

/**
 * The story's deck has to stay first: its pass fills `cast.shadows`, which the teams of the later
 * decks look up as well. The order is also that of the trainers in the cast.
 */
const DECKS = [
  { kind: DECK.story, file: STORY_DECK, label: STORY_GROUP },
  { kind: DECK.mountain, file: "DeckData_Hundred.bin", label: "Mt. Battle" },
  { kind: DECK.colosseum, file: "DeckData_Colosseum.bin", label: "Quarn Colosseum" },
];
const DTNR = { size: 0x38, flags: 4, class: 5, name: 6, model: 0x10, slots: 0x1c };
/**
 * By Shadow id. The text ends up in the `fixed` field of that Shadow Pokémon, which is null for
 * the others.
 */
const FIXED: Record<number, string> = {
  73: "XD-001 must stay a Lugia: the Purification Chamber only purifies it as one.",
  81: "This Togepi must stay a Togepi: a trade later in the story asks for it.",
};

/** As many rows as the section claims and holds. */
const rowsOf = ({ rows, count }: DeckSection, size: number): Uint8Array[] =>
  Array.from({ length: Math.min(count, Math.floor(rows.length / size)) }, (_, i) =>
    rows.subarray(i * size, (i + 1) * size),
  );

const placesOf = (row: Uint8Array): XdPlaces => ({
  flags: u8(row, DTNR.flags),
  slots: words(row, DTNR.slots, TEAM),
});

/** How many places name each row, also of trainers that are left out. */
function usesOf(trainers: readonly Uint8Array[]): Map<number, number> {
  const uses = new Map<number, number>();
  for (const { flags, slots } of trainers.map(placesOf)) {
    // Bit k of the flags takes slot k out of the count, as its number is no row of this deck. With
    // flags 0b100 and slots 5, 5, 9, 0, 0, 0, row 5 has two uses and row 9 none. Empty slots count
    // for row 0, which `memberIn` answers with null before it looks at any count.
    for (const [k, row] of slots.entries()) if (!((flags >> k) & 1)) uses.set(row, (uses.get(row) ?? 0) + 1);
  }
  return uses;
}

export function readXd({ disc, data, messages }: OpenStory): Cast {
  const files = entries(disc.file(DECK_ARCHIVE));
  const sectionsOf = (file: string) =>
    deckSections(files.find(({ name }) => name === file)?.data() ?? new Uint8Array());
  // Only a missing DDPK section stops the reading. A deck without DTNR or DPKM is passed over, and
  // then has no entry in `cast.decks` either.
  const dark = sectionsOf(SHADOW_DECK).get("DDPK");
  if (!dark) throw new Error("The trainers on this disc aren't where they should be.");
  const classes = xdClassNames(data);
  const cast: Cast = { trainers: [], shadows: {}, decks: {}, raw: new Map() };

  for (const { kind, file, label } of DECKS) {
    const sections = sectionsOf(file);
    const [dtnr, dpkm] = [sections.get("DTNR"), sections.get("DPKM")];
    if (!dtnr || !dpkm) continue;
    const pokemon = rowsOf(dpkm, DPKM_ROW);
    cast.decks[kind] = { count: pokemon.length };
    // Row 0 means "nobody" in a slot, so its bytes are not kept.
    for (const [row, bytes] of pokemon.entries()) if (row) cast.raw.set(rowKey(kind, row), bytes);
    const memberIn = (row: number) => (row ? xdRowMember(pokemon[row], row) : null);

    // This has to run before the teams are read, since `shadow` takes its members from here.
    // `memberIn` looks in the current deck, so it is done in the story's pass alone.
    for (const [id, bytes] of (kind === DECK.story ? rowsOf(dark, DDPK_ROW) : []).entries()) {
      const member = id ? xdShadowMember(bytes, id, memberIn) : null;
      if (member) cast.shadows[id] = { id, rows: [member.row], member, fixed: FIXED[id] ?? null };
    }

    const rows = rowsOf(dtnr, DTNR.size);
    const uses = usesOf(rows);
    const own = (row: number) => {
      const member = memberIn(row);
      return member && { ...member, shared: (uses.get(row) ?? 0) > 1 };
    };
    // Each team gets its own copy, so changing a team's member leaves `cast.shadows` as it is.
    const shadow = (id: number) => structuredClone(cast.shadows[id]?.member ?? null);
    for (const [index, row] of rows.entries()) {
      const trainer: Trainer = {
        key: `${kind}:${index}`,
        deck: kind,
        index,
        first: 0,
        className: classes[u8(row, DTNR.class)] ?? "",
        name: shownName(messages.get(u16(row, DTNR.name))),
        group: label,
        team: xdTeam(placesOf(row), own, shadow),
        model: u16(row, DTNR.model),
        sharedWith: [],
      };
      // A trainer who is left out still uses up an index, so `index` stays the row in the disc's
      // table.
      if (trainer.team.some(Boolean) && isTrainerName(trainer.name)) cast.trainers.push(trainer);
    }
  }
  return cast;
}
