/*
 * Saves are built in temporary card folders, read back into a model or a context, and put to the
 * rules for what may leave a save and what it can take. The later tests go on to the entries of
 * received Shadows: they fill them all, free one by purifying its holder, and follow one record
 * from sender to receiver and out again. Contexts are changed in place there, so the order of the
 * steps matters.
 */
import { expect, test } from "vitest";
import { cardWith, differences } from "../../../world/saves/card-tests.ts";
import { type SavedPokemon, savedPokemon, xdShadowRecord } from "../../../world/saves/pokemon.ts";
import { u16, u32 } from "../../formats/bytes.ts";
import type { GameId } from "../../settings/games.ts";
import { newestCopy, readCard } from "./card.ts";
import { giveTo } from "./changes.ts";
import { findPokemon } from "./places.ts";
import { modelOf } from "./read-model.ts";
import { mergeXdRecord, outgoing, xdRecord } from "./shadows.ts";
import {
  acceptsAfterTaking,
  offerProblem,
  shadowAccepts,
  shadowtradeKind,
  tradeProblem,
} from "./trade-rules.ts";

/**
 * The spread order keeps both halves: `more.shadow` adds to the id instead of replacing the whole
 * shadow object.
 */
const shadow = (id: number, more: SavedPokemon = {}): SavedPokemon => ({
  ...more,
  shadow: { id, ...more.shadow },
});
const fit = { species: 25 };

// Each row gives the party, then what keeps its first Pokémon from Shadowtrade and from a plain
// trade; null means it may go. A fainted Pokémon or an egg beside it doesn't count as able to
// battle. The last row's two count as copies although their Shadow ids differ.
test.each<[GameId, SavedPokemon[], RegExp | null, RegExp | null]>([
  ["xd", [], /no Pokémon there/, /no Pokémon there/],
  ["xd", [{ egg: true }, fit], /^Eggs/, /^Eggs/],
  ["xd", [{ shadow: { id: 3, state: "purified" } }, fit], /^Only Shadow/, null],
  ["xd", [shadow(3), fit], null, /until it's purified/],
  ["xd", [shadow(3, { edited: true }), fit], /^Edited/, /purified/],
  ["xd", [shadow(3, { species: 890 }), fit], /^Pokémon pack/, /purified/],
  ["xd", [shadow(73), fit], /^XD-001/, /purified/],
  ["xd", [shadow(0x54), fit], /story's/, /purified/],
  ["xd", [{ shadow: { id: 3, state: "met" } }, fit], /^Only a snagged/, /purified/],
  ["xd", [shadow(3), shadow(3, fit)], /shares this one's/, /purified/],
  ["xd", [{ shadow: { id: 3, received: true } }, shadow(3, fit)], null, /purified/],
  ["colosseum", [shadow(45), fit], /story's/, /purified/],
  ["colosseum", [shadow(0x43), { hp: 0 }, { egg: true }], /your last/, /purified/],
  ["colosseum", [fit, { hp: 0 }], /^Only Shadow/, /your last/],
  ["colosseum", [fit, fit], /^Only Shadow/, /exact copy/],
  ["xd", [shadow(3, fit), shadow(4, fit)], /exact copy/, /purified/],
])("in %s the first of %j may leave unless %s, or be traded unless %s", (game, party, offer, trade) => {
  const model = readCard(cardWith(game, { party }).folder, game)!;
  // Null stays null through the `&&`, so the comparison then demands that no problem is told.
  const said = (sentence: RegExp | null) => sentence && expect.stringMatching(sentence);
  expect([offerProblem(model, model.party[0]), tradeProblem(model, model.party[0])]).toEqual(
    [offer, trade].map(said),
  );
});

test("each game's species have their Shadowtrade kinds", () => {
  const kinds = (game: GameId, ...species: number[]) =>
    species.map((one) => shadowtradeKind(game, one) ?? "-").join(" ");
  expect(kinds("colosseum", 0, 252, 412, 413, 519, 520, 792, 887, 888)).toBe(
    "- - - later later gen6 gen7 gen7 -",
  );
  // XD's numbers lie two above Colosseum's here: 521 is still "later" as 519 is there, and 890
  // falls past the end like 888.
  expect(kinds("xd", 414, 415, 521, 522, 793, 794, 889, 890)).toBe("base later later gen6 gen6 gen7 gen7 -");
});

test("a save with every entry in use takes a Shadow again once one leaves or is purified", () => {
  // Four boxes of 30 and one of 8 make 128, exactly the number of entries. Each gets its own
  // `rnd`, from 0 to 127.
  const received = (box: number) =>
    Array.from({ length: box < 4 ? 30 : 8 }, (_, slot) => ({
      rnd: box * 30 + slot,
      shadow: { id: 3, received: true },
    }));
  const { ctx } = newestCopy(cardWith("xd", { boxes: [0, 1, 2, 3, 4].map(received) }).folder, "xd")!;
  const model = modelOf(ctx, 1, "card");
  const next = shadow(5, fit);
  const give = () => giveTo(ctx, savedPokemon("xd", next), xdShadowRecord(next));
  expect([shadowAccepts(model, ctx), give()]).toMatchObject([[], { code: "entries" }]);
  // Story ids run to 0x53, which is 83, and XD-001's is left out: 82. The one leaving was traded,
  // so its own entry counts as free though all are in use now.
  expect(acceptsAfterTaking(model, ctx, model.boxes[0]!.pokemon[0]!)).toHaveLength(82);
  // The record is a view into the side data, so this writes to the save's own entry. The status is
  // the top three bits: 0x80 >> 5 is 4, purified.
  xdRecord(ctx, 0x102)![0] = 0x80;
  expect(give()).toMatchObject({ entry: 0x102 });
  // The purified one must lose its Shadow id, or it would point at the newcomer's entry.
  expect(modelOf(ctx, 1, "card").boxes[0]!.pokemon[2]).toMatchObject({ shadow: false, shadowId: 0 });
});

test("a received XD Shadow's record takes the receiver's marks, and travels on with its story id", () => {
  const sent = xdShadowRecord(shadow(5, { species: 179, shadow: { id: 5, heart: 0 } }), { order: 40 });
  const own = xdShadowRecord(shadow(5, fit), { order: 7 });
  const merged = mergeXdRecord(sent, own, 0x101, { area: "box", box: 4 }, 20);
  // 0x60000000 is status 3, snagged; 0x200000 is the new mark and 0x10000 says box. The other bits
  // are the sender's. Species 25 and order 7 come from the receiver, which had met this Shadow
  // already.
  expect([u32(merged, 0), u16(merged, 0x1a), u16(merged, 0x3e), merged[0x11], merged[0x13]]).toEqual([
    0x60790000, 25, 0x101, 4, 7,
  ]);
  // A receiver that never met the Shadow gets the next index instead, and the one-byte field keeps
  // only its low byte: 0x114 becomes 0x14.
  expect(mergeXdRecord(sent, new Uint8Array(0x48), 5, { area: "party", box: 0 }, 0x114)[0x13]).toBe(0x14);

  const { ctx } = newestCopy(
    cardWith("xd", { party: [{ shadow: { id: 5, received: true } }] }).folder,
    "xd",
  )!;
  const { bytes } = findPokemon(ctx, modelOf(ctx, 1, "card").party[0]!)!;
  const { data, record } = outgoing(ctx, bytes, merged);
  // The save's own bytes keep entry id 0x100; only the copies carry story id 5.
  expect([u16(bytes, 0xba), u16(data, 0xba), u16(record!, 0x3e), record![0x43]]).toEqual([0x100, 5, 5, 0]);
  // Bytes 1 and 2 hold the place, going from box (2) to traded away (7). The rest are the box,
  // both bytes of the id, and the mark.
  expect(differences(record!, merged)).toEqual([1, 2, 0x11, 0x3e, 0x3f, 0x43]);
});
