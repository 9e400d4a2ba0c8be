/** Nameless trainers: just enough of them that some species are Shadow Pokémon and most are met in battle. */
import { block, join } from "../bytes.ts";
import type { DiscPart, OnDisc } from "../discs/disc-part.ts";
import { archive } from "../discs/fsys.ts";
import { allSpecies } from "./facts/facts.ts";

/**
 * Leaves out the National numbers that end in 1, so some species are never met.
 */
const met = () => allSpecies().filter(({ national }) => national % 10 !== 1);
/**
 * Picks 6, 13, 20 and so on. Both games use it on the species met, so a number such as 41 is
 * passed over.
 */
const isShadow = (national: number): boolean => national % 7 === 6;

function colosseum(): DiscPart {
  // Rows count from 1 and row 0 stays blank, hence the extra row.
  const members = block((met().length + 1) * 0x50);
  const trainers = block(820 * 0x34);
  let shadow = 0;
  for (const [i, { id, national }] of met().entries()) {
    // Shadow Pokémon are numbered from 1 in the order met; 0 marks an ordinary one.
    members.u8((i + 1) * 0x50 + 3, isShadow(national) ? ++shadow : 0, 30).u16((i + 1) * 0x50 + 0x0a, id);
    // Every sixth member opens a new trainer: member 1 goes to trainer row 1, member 7 to row 2.
    // The row holds only the first member's number.
    if (i % 6 === 0) trainers.u16((i / 6 + 1) * 0x34 + 4, i + 1);
  }
  return {
    places: [
      [0x91684, trainers.bytes],
      [0x9e5dc, members.bytes],
    ],
  };
}

/** A deck file of one section, whose row 0 is none. */
function deck(tag: string, size: number, rows: Uint8Array[]): Uint8Array {
  // The blank row 0 is counted too, and its bytes are part of the header block below.
  const count = rows.length + 1;
  return join(
    block(0x20 + size)
      .text(0, "DECK")
      .text(0x10, tag)
      .u32(0x14, 0x10 + count * size, count).bytes,
    ...rows,
  );
}

function xd(): DiscPart {
  const members = met().map(({ id }) => block(0x20).u16(0, id).u8(2, 30).bytes);
  // A shadow row points to its member by row number. Species 6 is fifth among those met, so its
  // row holds 5.
  const shadows = met().flatMap(({ national }, i) =>
    isShadow(national) ? [block(0x18).u16(6, i + 1).bytes] : [],
  );
  const decks = [
    { name: "DeckData_Story.bin", data: deck("DPKM", 0x20, members) },
    { name: "DeckData_DarkPokemon.bin", data: deck("DDPK", 0x18, shadows) },
  ];
  return { files: { "deck_archive.fsys": archive(decks) } };
}

export const onDisc: OnDisc = (game) => (game === "xd" ? xd() : colosseum());
