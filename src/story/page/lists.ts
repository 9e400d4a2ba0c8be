/** The left side's lists: the places, what a search finds, the Shadow Pokémon and the shops. */
import { html, nothing } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { repeat } from "lit-html/directives/repeat.js";
import { counted } from "../../page/counted.ts";
import { portraitHtml } from "../../pokedex/page/trainer-portraits.ts";
import { searchKey } from "../../rules/search-key.ts";
import { sameMember } from "../edit-rules.ts";
import type { Member, Shop } from "../story-data.ts";
import { addTo, type CardEntry, type ShownArea, type ShownRoom } from "./catalogue.ts";
import { drawingNumber, redraw } from "./drawing.ts";
import {
  cardEdited,
  catalogue,
  current,
  editor,
  itemName,
  nameOf,
  roomEdited,
  shopEdited,
  shopItems,
  shownRun,
  shownShadow,
  shownTeam,
  story,
} from "./editor.ts";
import { goTo, goToCard, showFromTop } from "./go-to.ts";
import { editedMark, spriteOf } from "./pieces.ts";
import { addedShadows, shadowOf } from "./teams.ts";

export const RESULTS = 120;

const searched = (): string => searchKey(editor.search);
/**
 * An empty search is contained in any word, so with nothing typed the Shadow Pokémon and shop
 * lists keep their rows.
 */
const matches = (...words: (string | number)[]): boolean =>
  words.some((word) => searchKey(String(word)).includes(searched()));
const none = (text: string) => html`<p class="se-none">${text}</p>`;
const group = (title: string) => html`<p class="kicker se-group">${title}</p>`;

/**
 * Set.delete tells whether the area was open, so the test itself closes an open area and only a
 * closed one goes on to be opened.
 */
function toggleArea({ key, rooms }: ShownArea): void {
  if (!editor.openAreas.delete(key)) {
    editor.openAreas.add(key);
    // Opening an area that doesn't hold the shown room also goes to its first room, and goTo
    // closes the other areas. When the shown room is already inside, or the area has no rooms, the
    // other open areas stay open.
    if (rooms[0] && !rooms.some((room) => room.key === editor.room)) goTo(rooms[0].key);
  }
  redraw("list");
}

const roomRow = (room: ShownRoom) =>
  html`<button type="button" class="se-row se-room" aria-current=${room.key === editor.room} @click=${() => goTo(room.key)}>
    ${room.shops ? html`<i class="icon small icon-shop"></i>` : nothing}
    <span class="se-name">${room.name}</span>${editedMark(roomEdited(room))}
    <small class="se-count">${room.shops ? counted(room.shops.length, "shop") : room.cards.length}</small>
  </button>`;

function areaRows(area: ShownArea) {
  const open = editor.openAreas.has(area.key);
  return html`<button type="button" class="se-row se-area" aria-expanded=${open} @click=${() => toggleArea(area)}>
      <span class="se-number">${area.number ?? "·"}</span>
      <span class="se-name">${area.name}</span>${editedMark(area.rooms.some(roomEdited))}
      <small class="se-count">${area.rooms.reduce((sum, { cards }) => sum + cards.length, 0)}</small>
      <i class="icon small icon-chevron-up"></i>
    </button>${open ? area.rooms.map(roomRow) : nothing}`;
}

/**
 * Lower is better: 0 when the name starts with the text, 1 when it holds it further on, 2 for the
 * class, 3 for a team member, room or area, null for no match. With a name key of "marco", "mar"
 * is found at 0 and ranks 0, while "co" is found at 3 and ranks 1.
 */
function rankOf({ card, trainers, room, area }: CardEntry, text: string): number | null {
  const at = searchKey(card.name).indexOf(text);
  if (at >= 0) return at ? 1 : 0;
  if (matches(card.className)) return 2;
  // Empty places are dropped before naming, because nameOf would turn each into a "?" that a
  // search could match.
  return matches(...trainers.flatMap(shownTeam).filter(Boolean).map(nameOf), room.name, area.name) ? 3 : null;
}

/**
 * The portrait and the sprites come from the card's first trainer alone, while the edited mark
 * looks at all of its trainers.
 */
function result(entry: CardEntry) {
  const {
    card,
    area,
    room,
    trainers: [trainer],
  } = entry;
  return html`<button type="button" class="se-row se-result" @click=${() => goToCard(entry)}>
    ${portraitHtml(story().game, trainer?.model, "small")}
    <span class="se-words">
      <span class="se-line"><strong>${card.name}</strong>${editedMark(cardEdited(entry))} <small>${card.className}</small></span>
      <small>${area.name} › ${room.name}</small>
      <span class="se-sprites">${trainer && shownTeam(trainer).map((member) => (member ? spriteOf(member, "tiny") : nothing))}</span>
    </span>
  </button>`;
}

function results(most: number) {
  const text = searched();
  const ranked: CardEntry[][] = [[], [], [], []];
  // A card without a rank goes to index -1, where there is no array, so the optional push skips
  // it. Cards of equal rank keep the catalogue's order.
  for (const entry of catalogue().cards.values()) ranked[rankOf(entry, text) ?? -1]?.push(entry);
  // The cut comes after the ranks are joined, so the weakest matches are the ones that fall off.
  const found = ranked.flat().slice(0, most);
  if (!found.length) return none("No trainers match.");
  // The trainer being edited may have cards in other rooms too.
  const isOpen = ({ trainers }: CardEntry) => trainers.some(({ key }) => key === editor.open?.trainer);
  // guard keeps a row's old drawing while its values stay the same. The drawing number moves on
  // with redrawAll; the {} is a new object each time, so the open trainer's cards never count as
  // unchanged, while the others give a steady false.
  return repeat(
    found,
    ({ card }) => card.key,
    (entry) => guard([drawingNumber(), isOpen(entry) && {}], () => result(entry)),
  );
}

/** The run's extra Shadow Pokémon, or else those that the version adds. */
export function moreShadows(): { member: Member; entry: CardEntry | undefined }[] {
  // Without a run, an added one is listed even if its trainer has no home card; the list drops it
  // later, as it needs a card to go to.
  const { homes, data } = catalogue();
  const run = shownRun();
  if (!run)
    return addedShadows(data, current()).map(({ trainer, member }) => ({
      member,
      entry: homes.get(trainer.key),
    }));
  return Object.entries(run.shadows).flatMap(([key, member]) => {
    const id = Number(key);
    // An id that the story itself has is already in the story's own list, so it is skipped here.
    // For another id the trainer is the first whose team in the run holds it.
    const trainer = data.shadows[id]
      ? null
      : data.trainers.find((one) => run.trainers[one.key]?.some((held) => held?.shadow === id));
    const entry = trainer && homes.get(trainer.key);
    // One whom nobody meets may only hold the number of an added one that is away.
    return entry && !entry.area.other ? { member, entry } : [];
  });
}

const shadowRow = (
  member: Member | null,
  under: string,
  press: () => void,
  { edited = false, chosen = false } = {},
) =>
  html`<button type="button" class="se-row" aria-current=${chosen} @click=${press}>
    ${spriteOf(member)}
    <span class="se-words">
      <span class="se-line"><strong>${nameOf(member)}</strong> <span class="se-level">Lv. ${member?.level ?? "?"}</span>${editedMark(edited)}</span>
      <small>${under}</small>
    </span>
  </button>`;

/**
 * Only the id that is given changes, so the choice made in the other view is still there on going
 * back to it.
 */
function choose(sight: { shadowId: number } | { shopId: number }): void {
  Object.assign(editor, sight);
  showFromTop();
}

function shadowList() {
  // A search can hit the shown name, the name of a card it is met on, or the number. One met in
  // three battles reads "#12 · first card's name · 3 battles"; with a single battle the count is
  // left off.
  const own = Object.values(story().shadows).flatMap(({ id, member }) => {
    const names = (catalogue().met.get(id) ?? []).map(({ entry }) => entry.card.name);
    if (!matches(nameOf(shownShadow(id)), ...names, id)) return [];
    const under = `#${id} · ${names[0] ?? "Not in a battle"}${names.length > 1 ? ` · ${names.length} battles` : ""}`;
    // The mark compares the version with the disc, even while the row shows the Pokémon of the
    // run.
    const edited = !sameMember(shadowOf(story(), current(), id), member);
    return shadowRow(shownShadow(id), under, () => choose({ shadowId: id }), {
      edited,
      chosen: id === editor.shadowId,
    });
  });
  const more = moreShadows().flatMap(({ member, entry }) =>
    entry && matches(nameOf(member), entry.card.name)
      ? shadowRow(member, `${entry.card.name} · ${entry.area.name}`, () => goToCard(entry))
      : [],
  );
  if (!own.length && !more.length) return none("No Shadow Pokémon match.");
  // The story's heading is needed only when both groups have rows; the second group is titled
  // whenever it has any.
  return html`${own.length && more.length ? group("The story's") : nothing}${own}
    ${more.length ? group(shownRun() ? "More Shadow Pokémon in your run" : "Added in this version") : nothing}${more}`;
}

function shopList() {
  // A Map keeps the order in which keys are first added, so the groups follow the order of the
  // story's shops. Locked shops are left out, and a search also looks at the names of the items as
  // the version has them.
  const groups = new Map<string, Shop[]>();
  for (const shop of story().shops) {
    if (!shop.locked && matches(shop.name, ...shopItems(shop).map(itemName))) {
      addTo(groups, catalogue().shopAreas.get(shop.id)?.name ?? "Other shops", shop);
    }
  }
  const row = (shop: Shop) =>
    html`<button type="button" class="se-row" aria-current=${shop.id === editor.shopId} @click=${() => choose({ shopId: shop.id })}>
      <span class="se-name">${shop.name}</span>${editedMark(shopEdited(shop))}
      <small class="se-count">${counted(shopItems(shop).length, "item")}</small>
    </button>`;
  return groups.size
    ? [...groups].map(([title, shops]) => html`${group(title)}${shops.map(row)}`)
    : none("No shops match.");
}

/** `most` bounds the search results. */
export function list(most: number) {
  // The views for Shadow Pokémon and shops filter their own rows, so the search text is turned
  // into trainer results only in the places view.
  if (editor.view === "shadows") return shadowList();
  if (editor.view === "shops") return shopList();
  if (searched()) return results(most);
  const { areas } = catalogue();
  return areas.length ? areas.map(areaRows) : none("This disc's battles couldn't be read.");
}
