/** The right side: a room, a Shadow Pokémon or a shop. */
import { html, nothing } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { keyed } from "lit-html/directives/keyed.js";
import { counted } from "../../page/counted.ts";
import { shadowList } from "../story-data.ts";
import type { CardEntry, RoomEntry } from "./catalogue.ts";
import { drawingNumber } from "./drawing.ts";
import { cardEdited, catalogue, editor, nameOf, shownRun, shownShadow, story } from "./editor.ts";
import { goToCard } from "./go-to.ts";
import { memberFields } from "./member-fields.ts";
import { movesText, promptOf, runChange, shadowBadge, spriteOf } from "./pieces.ts";
import { PRICE_NOTE, shopCard } from "./shop-card.ts";
import { shadowIdsOf, trainerCard } from "./trainer-card.ts";
import { placeText } from "./words.ts";

/**
 * The title may be plain text or a template: a Shadow Pokémon's has its level inside.
 */
const heading = (crumb: string, title: unknown, badges: unknown = nothing) =>
  html`<div class="se-head se-title"><div class="se-words"><p class="kicker">${crumb}</p><h2>${title}</h2></div><div class="actions">${badges}</div></div>`;

/** A room may hold a hundred cards, and a change in one member's fields shows in its own alone. */
function drawnWhenDue(entry: CardEntry) {
  const { key } = entry.card;
  // The card is drawn again when one of these values differs from last time. A closed card gives
  // false each time and is skipped; the open one gives a new object, which never equals the last,
  // so it is drawn every time. On closing, the object turns to false, which causes one last
  // drawing.
  return guard([drawingNumber(), editor.cardStates.get(key), editor.open?.card === key && {}], () =>
    trainerCard(entry),
  );
}

function roomView({ area, room }: RoomEntry) {
  // A shops room has an empty card list, so it is dealt with before anything is counted.
  if (room.shops) {
    return html`${heading(area.name, room.name === "Shops" ? `Shops in ${area.name}` : `${area.name} ${room.name}`)}
      <p class="se-aside">${PRICE_NOTE}</p>${room.shops.map((shop) => shopCard(shop, false))}`;
  }
  // The room's cards carry no trainers, so the catalogue's entries are fetched by key; a key
  // without one is skipped.
  const entries = room.cards.flatMap(({ key }) => catalogue().cards.get(key) ?? []);
  const shadows = shadowIdsOf(entries.flatMap(({ trainers }) => trainers)).length;
  // Edits belong to a version, not to a run, so the badge is left out while the run's teams are
  // shown.
  const edited = shownRun() ? 0 : entries.filter(cardEdited).length;
  const badges = html`<span class="badge">${counted(entries.length, "trainer")}</span>
    ${shadows ? shadowBadge(`${shadows} Shadow Pokémon`) : nothing} ${edited ? html`<span class="badge accent">${edited} edited</span>` : nothing}`;
  // Areas marked as other have no number: the third place reads "3 · " and its name, those the
  // name alone.
  const crumb = area.number ? `${area.number} · ${area.name}` : area.name;
  return html`${heading(crumb, room.name === "Trainers" ? `${area.name} trainers` : room.name, badges)}${entries.map(drawnWhenDue)}`;
}

const shadowPrompt = () =>
  shownRun()
    ? promptOf(
        "shadow",
        "Choose a Shadow Pokémon to see it as your run has it.",
        "The ones More Shadow Pokémon adds to your run are listed after the story's: each opens its trainer's battle.",
      )
    : promptOf(
        "shadow",
        "Choose a Shadow Pokémon to change it.",
        `A Shadow Pokémon is one Pokémon wherever it's met: a change to it shows in every battle it's in, and in the ${shadowList(story().game)}.`,
      );

function shadowView(id: number) {
  // The disc's Pokémon, kept beside the shown one to tell what a run has changed. If either is
  // missing, the prompt appears instead.
  const own = story().shadows[id]?.member;
  const member = shownShadow(id);
  if (!own || !member) return shadowPrompt();
  const met = catalogue().met.get(id) ?? [];
  const holds = (one: { shadow?: number } | null) => one?.shadow === id;
  // The first card that battles with it supplies the trainer. One that is in no card's battle is
  // looked for among all the story's trainers, so its fields can still be shown.
  const trainer = met[0]?.trainer ?? story().trainers.find(({ team }) => team.some(holds));
  const change = shownRun() ? runChange(own, member) : "";
  const battledBy = html`<div class="se-field"><span>Battled by</span><div class="actions">${met.map(
    ({ entry }) => html`<button type="button" class="se-tile" @click=${() => goToCard(entry)}>
      <span class="se-words"><strong>${entry.card.name}</strong><small>${placeText(entry)}</small></span></button>`,
  )}</div></div>`;
  // The fields work on a trainer's team slot, so the Pokémon is reached through this one trainer.
  // `holds` also chose the trainer or matches how `met` was filled, so the slot is found.
  const fields = trainer ? memberFields({ trainer, k: trainer.team.findIndex(holds) }) : nothing;
  // A run's Pokémon is shown as a picture and its moves, without fields to change it.
  return html`${heading(`Shadow Pokémon #${id}${change && ` · ${change}`}`, html`${nameOf(member)} <span class="se-level">Lv. ${member.level}</span>`)}
    ${met.length ? battledBy : nothing}
    ${shownRun() ? html`<div class="se-member se-head" data-shadow>${spriteOf(member, "large")}<p>${movesText(member)}</p></div>` : fields}`;
}

export function detail() {
  // Keyed by the id, so choosing another Pokémon builds new elements and nothing typed or focused
  // in the old fields carries over.
  if (editor.view === "shadows") return keyed(editor.shadowId, shadowView(editor.shadowId ?? 0));
  if (editor.view === "shops") {
    const shop = story().shops.find(({ id }) => id === editor.shopId);
    return shop
      ? shopCard(shop, true)
      : promptOf("shop", "Choose a shop to change what it sells and what each item costs.", PRICE_NOTE);
  }
  const entry = catalogue().rooms.get(editor.room ?? "");
  // Moving to another room also starts from new elements. With no room chosen, or one the
  // catalogue doesn't have, the prompt is shown.
  return keyed(editor.room, entry ? roomView(entry) : promptOf("story", "Choose a place on the left."));
}
