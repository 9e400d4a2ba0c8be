/** What one shop sells, and what each item costs. */
import { html, nothing } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { repeat } from "lit-html/directives/repeat.js";
import { counted } from "../../page/counted.ts";
import { element } from "../../page/dom.ts";
import { askBeforeLosing } from "../../page/parts/ask-before-losing.ts";
import { listField } from "../../page/parts/list-field.ts";
import { numberField } from "../../page/parts/number-field.ts";
import { type Edits, itemPrice, MAX_PRICE, MAX_SHOP_ITEMS } from "../edit-rules.ts";
import type { Prices, Shop } from "../story-data.ts";
import { redraw, redrawAll } from "./drawing.ts";
import { catalogue, current, editor, itemName, ownPrices, shopEdited, shopItems, story } from "./editor.ts";
import { itemNeedsWhere, options } from "./options.ts";
import { editedBadge } from "./pieces.ts";
import { changed, editable, refuse } from "./versions.ts";

export const PRICE_NOTE =
  "A price is the item's own: change it here and it costs that in every shop that sells it, and selling it pays half. An item at 0 is free.";

const PRICE_STRIDE = 10;
const VENDING_MACHINE = 1;
/**
 * Shops of these kinds show and edit an item's `coupons`, all others its `price`. An item holds
 * both, so the kind of shop decides which one a row changes.
 */
const COUPON_KINDS = [2, 3, 4];

/**
 * Every edit on this card goes through here. `make` writes into the version that editable() gives,
 * and changed() follows once it has. Without a version nothing is written, but the page is still
 * drawn again, so that the fields show what is really kept.
 */
function change(make: (version: Edits) => void): void {
  const version = editable();
  if (version) {
    make(version);
    changed();
  }
  redrawAll();
}

/**
 * The whole list is replaced, so callers pass a new array and leave the one they were drawn from
 * untouched.
 */
const sell = ({ id }: Shop, items: number[]): void =>
  change(({ shops }) => {
    shops[id] = items;
  });

/**
 * No entry means the disc's value, so deleting is enough, and deleting an entry that isn't there
 * does no harm. Prices are kept by item and not by shop, which is why the reset reaches other
 * shops too.
 */
const reset = ({ id, items }: Shop): void =>
  change(({ shops, prices }) => {
    delete shops[id];
    for (const item of items) delete prices[item];
  });

/**
 * The page closes this dialog by its id when another game is chosen, so the id must be the same in
 * both places.
 */
const askToReset = (shop: Shop): void =>
  askBeforeLosing({
    id: "story-reset-dialog",
    question: `Put back ${shop.name} as the disc has it?`,
    sentence:
      "Your changes to what it sells are lost, and its items cost what they do on the disc again, in every shop.",
    yes: "Reset",
    onYes: () => reset(shop),
  });

const setPrice = (id: number, field: keyof Prices, value: number): void =>
  change((version) => {
    const own = ownPrices(id);
    // Both prices are stored together, so the one that wasn't changed is carried along.
    const prices = { ...itemPrice(version, id, own), [field]: value };
    // An entry equal to the disc's is removed rather than stored. If the disc has 300 and the
    // player sets 500 and then 300 again, no edit is left, provided that the coupons are the
    // disc's too.
    if (prices.price === own.price && prices.coupons === own.coupons) delete version.prices[id];
    else version.prices[id] = prices;
  });

function priceField(id: number, field: keyof Prices) {
  const coupons = field === "coupons";
  const own = ownPrices(id)[field];
  const value = itemPrice(current(), id, ownPrices(id))[field];
  const onDisc = coupons ? `${own} coupons on the disc` : `₽${own} on the disc`;
  // This is shown only while the value is the disc's. A disc price of 0 left alone gives this
  // sentence, 300 left alone gives no title, and 300 changed to 0 gives "₽300 on the disc" beside
  // the "free" badge.
  const free = value ? "" : "This item has no price on the disc, so it's free. Give it one here.";
  return html`<span class="se-price" ?data-edited=${value !== own}>
    ${value ? nothing : html`<span class="badge good">free</span>`} ${coupons ? nothing : "₽"}
    ${numberField({
      label: `${itemName(id)} price${coupons ? " in Poké Coupons" : ""}`,
      title: value === own ? free : onDisc,
      value,
      most: MAX_PRICE,
      stride: PRICE_STRIDE,
      disabled: !story().later.prices.ok,
      onChange: (price) => setPrice(id, field, price),
    })}
    ${coupons ? "coupons" : nothing}
  </span>`;
}

function itemRow(shop: Shop, items: number[], id: number, i: number) {
  const needs = itemNeedsWhere(catalogue().items.get(id));
  // The item is taken out first and then put in at `to`, which is its place in the finished list:
  // B moved down in A, B, C leaves A, C and then gives A, C, B. Beyond either end items[to] is
  // undefined, which turns the button off.
  const mover = (label: string, icon: string, to: number) =>
    html`<button type="button" class="quiet small icon-button" aria-label=${label} title=${label} ?disabled=${items[to] === undefined}
      @click=${() => sell(shop, items.toSpliced(i, 1).toSpliced(to, 0, id))}><i class="icon small icon-${icon}"></i></button>`;
  return html`<li ?data-off=${needs !== ""}>
    <span class="se-words"><strong>${itemName(id)}</strong>${needs ? html`<small>Sold with ${needs}</small>` : nothing}</span>
    ${priceField(id, COUPON_KINDS.includes(shop.kind) ? "coupons" : "price")}
    ${mover("Move up", "move-up", i - 1)} ${mover("Move down", "move-down", i + 1)}
    <button type="button" class="quiet small" @click=${() => sell(shop, items.toSpliced(i, 1))}>Remove</button>
  </li>`;
}

/**
 * The pick is kept in `editor`, so it outlasts a redraw and is still there when another shop is
 * opened.
 */
function addRow(shop: Shop, items: number[]) {
  // It may have been chosen in the other game.
  const id = catalogue().items.get(editor.shopPick ?? 0)?.id;
  const add = (): void => {
    if (!id) return;
    // An item that is already sold leaves the button on, so that the player is told why it isn't
    // added.
    if (items.includes(id)) refuse("The shop already sells that.");
    else sell(shop, [...items, id]);
  };
  // onNext finds the button through this same text as the field's aria-label, so the two must
  // match.
  const label = `Item to add to ${shop.name}`;
  return html`<div class="se-add-item">
    ${listField({
      label,
      placeholder: "Choose an item",
      text: id ? itemName(id) : "",
      value: id,
      rows: options().shopItems,
      onPick(item) {
        editor.shopPick = item;
        redraw("detail");
      },
      onNext: () =>
        element("story-detail").querySelector<HTMLElement>(`[aria-label="${label}"] ~ button`)?.focus(),
    })}
    <button type="button" ?disabled=${!id || items.length >= MAX_SHOP_ITEMS} @click=${add}>Add to the shop</button>
  </div>`;
}

export function shopCard(shop: Shop, solo: boolean) {
  // A list may hold an item twice, but the keys of `repeat` must differ. The first of its kind is
  // keyed by its id and a later one by its negative place, so 5, 7, 5 gets 5, 7 and -2.
  const items = shopItems(shop);
  const edited = shopEdited(shop);
  const money = COUPON_KINDS.includes(shop.kind) ? "Poké Coupons" : "Poké Dollars";
  // Parts that are false or undefined are filtered out before the joining, so no stray dot is
  // left. The area is given only when the card stands alone.
  const about = [
    shop.kind === VENDING_MACHINE ? "Vending machine" : money,
    counted(items.length, "item"),
    solo && catalogue().shopAreas.get(shop.id)?.name,
  ];
  const noPrices =
    "This version of the game can't play the prices you give items yet. Update the game (Play page) to change them.";
  // Another shop gets new elements instead of reusing these, so nothing typed into one shop's
  // fields carries over to the next.
  return keyed(
    shop.id,
    html`<article class="se-card" aria-label=${shop.name} ?data-edited=${edited}>
      <div class="se-head">
        <div class="se-words">${solo ? html`<h2>${shop.name}</h2>` : html`<h3>${shop.name}</h3>`}<small>${about.filter(Boolean).join(" · ")}</small></div>
        <div class="actions">${edited ? html`${editedBadge}<button type="button" class="small" @click=${() => askToReset(shop)}>Reset</button>` : nothing}</div>
      </div>
      ${story().later.prices.ok ? nothing : html`<p class="note warning">${noPrices}</p>`}
      ${
        items.length
          ? html`<ul class="list se-stock">${repeat(
              items,
              (id, i) => (items.indexOf(id) === i ? id : -i),
              (id, i) => itemRow(shop, items, id, i),
            )}</ul>`
          : html`<p class="muted">This shop sells nothing. Add an item below.</p>`
      }
      ${addRow(shop, items)}
    </article>`,
  );
}
