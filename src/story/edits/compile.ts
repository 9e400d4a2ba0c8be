/**
 * A version as the lines that the game applies to its own tables. The launcher works out every byte, and only
 * what differs from the disc goes in.
 */

import { HIDDEN_ABILITY } from "../../rules/team-sets.ts";
import { colosseumRow, xdRow } from "../disc/rows.ts";
import {
  itemPrice,
  levelUpMoves,
  memberAt,
  sameList,
  sameMember,
  teamHolders,
  type Version,
} from "../edit-rules.ts";
import { idsOf } from "../later/ids.ts";
import {
  DECK,
  type Member,
  rowKey,
  type ShadowPokemon,
  type StoryData,
  type StoryView,
  type Trainer,
} from "../story-data.ts";
import { NEVER_PLAYED, numberShadows, type Played, type Standing } from "./shadow-numbers.ts";

const HEAD = "storyedits 1";

/** What this play can't have. */
export type Skipped = Record<"pokemon" | "moves" | "items" | "shadows" | "hidden", number>;
/**
 * `skipped` is one object handed through the whole compilation, and `playable` counts up in it.
 * `Compiling` needs the full `StoryData` for the disc's raw rows and deck sizes.
 */
type Playing = { data: StoryView; version: Version; skipped: Skipped };
type Compiling = Playing & { data: StoryData };
const nothingSkipped = (): Skipped => ({ pokemon: 0, moves: 0, items: 0, shadows: 0, hidden: 0 });

const line = (...fields: (string | number)[]): string => fields.join(" ");
const rowLine = (deck: number, row: number, bytes: Uint8Array) =>
  line("row", deck, row, Buffer.from(bytes).toString("hex"));

/** The member as this play can have it. What the disc's `own` member has in that place is always there. */
function playable(member: Member, own: Member | null, { data, skipped }: Playing): Member | null {
  const { available, packs } = idsOf(data);
  const { shadows, hidden } = data.later;
  // A pack that is away rules the Pokémon out even if its number is in use, since that number may
  // now belong to another species.
  const packAway = member.pack !== undefined && !packs.has(member.pack);
  if (packAway || (!available.species.has(member.species) && member.species !== own?.species)) {
    skipped.pokemon++;
    return null;
  }
  // The disc's own value passes only in the same position; elsewhere it has to be available like
  // any other. A 0 means none and isn't counted as skipped.
  const kept = (kind: "moves" | "items", id: number, ownId: number | undefined): number => {
    if (!id || id === ownId || available[kind].has(id)) return id;
    skipped[kind]++;
    return 0;
  };
  let moves = member.moves.map((move, i) => kept("moves", move, own?.moves[i]));
  // Without any it could only struggle.
  if (member.moves.some(Boolean) && !moves.some(Boolean)) {
    // The moves are chosen from what is available, so these need no second check. A member that
    // came without any move is left as it is.
    const species = [...data.species, ...data.later.species].find(({ id }) => id === member.species);
    moves = levelUpMoves(species, member.level, (move) => available.moves.has(move));
  }
  // A new object, because the fields changed below must not change the version itself.
  const played: Member = {
    ...member,
    item: kept("items", member.item, own?.item),
    moves,
    shadowMoves: member.shadowMoves?.map((move, i) => kept("moves", move, own?.shadowMoves?.[i])),
  };
  if (played.addShadow && !shadows.ok) {
    played.addShadow = undefined;
    skipped.shadows++;
  }
  if (played.ability === HIDDEN_ABILITY && !(hidden.ok && hidden.on)) {
    played.ability = 0;
    skipped.hidden++;
  }
  // This fallback isn't counted as skipped. Where the data lists no abilities for the species, the
  // choice stands.
  const choices = data.later.abilities[member.species];
  // Later battle rules give some a second one: without them the game would find none there.
  if (played.ability === 1 && choices && !choices.some(({ slot }) => slot === 1)) played.ability = 0;
  return played;
}

/** A place that the game gets another Pokémon for, or none. */
type Change = Omit<Standing, "member"> & { member: Member | null };

/** None where the trainer would have nobody left. */
function changesOf(trainer: Trainer, playing: Playing): Change[] {
  const changes = (playing.version.trainers[trainer.key] ?? []).flatMap((place, k): Change[] => {
    const [own, wanted] = [trainer.team[k] ?? null, memberAt(place)];
    // A story's Shadow Pokémon is changed through `version.shadows`, so a team's place for it
    // never counts as a change.
    if (own?.shadow || sameMember(wanted, own)) return [];
    const member = wanted && playable(wanted, own, playing);
    // An empty result leaves the disc's Pokémon in place, while a change with a null member
    // empties it. A wanted Pokémon that can't be had must give the first, or the trainer would
    // lose one.
    return wanted && !member ? [] : [{ trainer, k, member }];
  });
  // The team as it would stand after the changes. If places 0 and 1 are emptied and the Pokémon
  // for place 2 is skipped, nobody is left, so the whole set of changes is dropped.
  const left = trainer.team.map((own, k) => {
    const change = changes.find((one) => one.k === k);
    return change ? change.member : own;
  });
  return left.some(Boolean) ? changes : [];
}

/** What the teams get, with the added Shadow Pokémon in the order of their numbers. */
export function teamChanges(
  { data, version, skipped = nothingSkipped() }: Omit<Playing, "skipped"> & Partial<Playing>,
  played: Played,
) {
  const playing = { data, version, skipped };
  // Trainers who share a team are compiled once, through its holder.
  const changes = teamHolders(data).flatMap((trainer) => changesOf(trainer, playing));
  const added = changes.filter((change): change is Standing => change.member?.addShadow === true);
  const { lines, ...numbered } = data.later.shadows.ok
    ? numberShadows({
        data,
        version,
        added,
        played,
        // Members tried out for numbering have no counterpart on the disc and count in a throwaway
        // object, so that `skipped` tells only of this version's own changes.
        playable: (member) => playable(member, null, { data, version, skipped: nothingSkipped() }),
      })
    : { lines: [], given: played.own, moved: 0 };
  // The set compares by identity: a place that is the same object in both lists is written once.
  // Places found only in `lines` need their rows written as well, so they join the changes.
  return { ...numbered, changes: [...new Set([...changes, ...lines])], added: lines };
}

function changedShadows(
  compiling: Compiling,
): { shadow: ShadowPokemon; member: Member; speciesLine: string[] }[] {
  return Object.values(compiling.data.shadows).flatMap((shadow) => {
    const [own, wanted] = [shadow.member, compiling.version.shadows[shadow.id]];
    // Null for a member that is unchanged or can't be had; either way the disc's Shadow Pokémon
    // stays.
    const member = wanted && !sameMember(wanted, own) ? playable(wanted, own, compiling) : null;
    if (!member) return [];
    return {
      shadow,
      member,
      speciesLine:
        member.species === own.species ? [] : [line("shadow", shadow.id, own.species, member.species)],
    };
  });
}

const addedLine = ({ trainer: { deck, index }, k, member }: Standing): string =>
  line("addshadow", deck, index, k, member.level, ...(member.shadowMoves ?? [0, 0, 0, 0]));

function colosseumLines(compiling: Compiling, changes: readonly Change[]): string[] {
  const { raw, species } = compiling.data;
  const nameIds = new Map(species.map(({ id, nameId }) => [id, nameId]));
  // Keyed by row, so each row gives one line, and a later write to it replaces an earlier one.
  const rows = new Map<number, Uint8Array>();
  const write = (row: number, member: Member | null): void => {
    const base = raw.get(rowKey(0, row));
    if (base) rows.set(row, colosseumRow(base, member, nameIds.get(member?.species ?? 0)));
  };
  // A team's rows lie one after another: with `first` 12, place 2 is row 14. A null member is
  // written too, as emptying a place here means rewriting its row.
  for (const { trainer, k, member } of changes) write(trainer.first + k, member);
  const shadows = changedShadows(compiling);
  for (const { shadow, member } of shadows) for (const row of shadow.rows) write(row, member);
  return [
    ...shadows.flatMap(({ speciesLine }) => speciesLine),
    ...[...rows].sort(([a], [b]) => a - b).map(([row, bytes]) => rowLine(0, row, bytes)),
  ];
}

function xdLines(compiling: Compiling, changes: readonly Change[]): string[] {
  const { raw, decks } = compiling.data;
  const [places, rows]: [string[], string[]] = [[], []];
  const rowsAdded = new Map<number, number>();
  // Numbers go on from the end of the deck, counted for each deck apart: with 30 rows on the disc,
  // the first two added are 30 and 31.
  const newRow = (deck: number): number => {
    const count = rowsAdded.get(deck) ?? 0;
    rowsAdded.set(deck, count + 1);
    return (decks[deck]?.count ?? 0) + count;
  };
  for (const { trainer, k, member } of changes) {
    const { deck, index, team } = trainer;
    const own = team[k];
    // Row 0 empties the place. A row that only this place uses is overwritten; a shared one is
    // left alone for its other users, and the member goes to a new row, as it does where the place
    // was empty.
    const row = !member ? 0 : own && !own.shared ? own.row : newRow(deck);
    if (row !== own?.row) places.push(line("team", deck, index, k, row));
    // The new bytes start from the row that the place had, also when they go to a copy. An empty
    // place has no such base.
    if (member)
      rows.push(rowLine(deck, row, xdRow(own ? raw.get(rowKey(deck, own.row)) : undefined, member)));
  }
  // Level and Shadow moves go in the dark line, which is written for each changed Shadow Pokémon,
  // even if only other fields differ.
  for (const { shadow, member, speciesLine } of changedShadows(compiling)) {
    const { row } = shadow.member;
    rows.push(rowLine(DECK.story, row, xdRow(raw.get(rowKey(DECK.story, row)), member)));
    places.push(
      line("dark", shadow.id, member.level, ...(member.shadowMoves ?? [0, 0, 0, 0])),
      ...speciesLine,
    );
  }
  return [...places, ...rows];
}

function shopLines({ data, version }: Compiling): string[] {
  const { available, items } = idsOf(data);
  // What the shop sells on the disc stays sellable even if it isn't in the available list. A
  // locked shop gives no line, whatever the version holds for it.
  const shops = data.shops.flatMap(({ id, locked, items: own }) => {
    const list = version.shops[id];
    return !list || locked || sameList(list, own)
      ? []
      : { id, sold: list.filter((item) => available.items.has(item) || own.includes(item)) };
  });
  // A later item's price is the one that the editor shows, whatever the game's own row says.
  const later = new Set(data.later.items.map(({ id }) => id));
  const priced = new Set([
    ...Object.keys(version.prices).map(Number),
    ...shops.flatMap(({ sold }) => sold.filter((item) => later.has(item))),
  ]);
  // A price in the version for an item that this play lacks is passed over here, and so are all
  // prices where the play can't set them.
  const prices = [...priced]
    .filter((id) => data.later.prices.ok && available.items.has(id))
    .sort((a, b) => a - b);
  return [
    ...shops.map(({ id, sold }) => line("shop", id, ...sold)),
    ...prices.map((id) => {
      const { price, coupons } = itemPrice(version, id, items.get(id));
      return line("price", id, price, coupons);
    }),
  ];
}

/** `version` has been validated against the same data. `given` and `moved` tell how its Shadow Pokémon are numbered. */
export function compileEdits(data: StoryData, version: Version, played = NEVER_PLAYED) {
  const skipped = nothingSkipped();
  const compiling = { data, version, skipped };
  const { changes, added, given, moved } = teamChanges(compiling, played);
  // Building these lines also counts what the changed Shadow Pokémon lack, so `skipped` is
  // complete only after this.
  const lines = [
    ...(data.game === "xd" ? xdLines : colosseumLines)(compiling, changes),
    ...added.map(addedLine),
    ...shopLines(compiling),
  ];
  // Line breaks in the name become spaces, or the rest of the name would be read as a line of its
  // own. The empty last entry ends the text with a line break, and neither it nor the first two
  // lines count in `changes`.
  const text = [HEAD, `# ${version.name.replace(/[\r\n]/g, " ")}`, ...lines, ""].join("\n");
  return { text, changes: lines.length, skipped, given, moved };
}
