/** Team preview: the player picks who battles, in order, before a deadline that holds on every page. */
import { html, nothing, type TemplateResult } from "lit-html";
import { teko } from "../../../page/bridge.ts";
import { showError } from "../../../page/message-bar.ts";
import { closeTeamBuilder } from "../../../teams/page/close-builder.ts";
import { speciesName, speciesSprite } from "../../../teams/page/team-data.ts";
import type { Preview } from "../../battle/battle-record.ts";
import type { BattleView } from "../../online-state.ts";
import { pressButton } from "../buttons-and-fields.ts";
import { redraw, takeState } from "../page-state.ts";

/**
 * Half a second, so the count in whole seconds never lags noticeably.
 */
const TICK = 500;
const LAST_SECONDS = 10;

/**
 * `own` holds species by party slot, and 0 stands for an empty slot.
 */
type Picking = Preview & { own: number[]; other: Preview["players"][number] };

/** Party slots, in the order chosen. */
let picks: number[] = [];
/** Sent once only: a refusal draws the page, which would send them again. */
let sentAtDeadline = false;
/** The deadline of the preview shown last. */
let begun = 0;
/**
 * At most one redraw is pending, because each drawing clears the last before it sets another.
 */
let timer: ReturnType<typeof setTimeout> | undefined;

/**
 * Null whenever there is nothing to choose, which callers take as no preview. The parties are
 * listed by side, so only side 1 swaps them.
 */
function pickingOf(battle: BattleView | null): Picking | null {
  if (battle?.status !== "picking" || battle.role === "watcher" || !battle.preview) return null;
  const [first, second] = battle.preview.players;
  const [own, other] = battle.side === 1 ? [second, first] : [first, second];
  return { ...battle.preview, own: own.party, other };
}

/**
 * Rounded up, so 400 ms still reads as 1 and 0 appears only once the deadline has passed.
 */
const secondsLeft = (deadline: number): number => Math.max(0, Math.ceil((deadline - Date.now()) / 1000));
const send = (order: number[]): void => void teko.onlinePick(order).then(takeState, showError);

/** Before every drawing: keeps the picks to the preview that is shown, and the clock going. */
export function followPreview(battle: BattleView | null): void {
  clearTimeout(timer);
  const picking = pickingOf(battle);
  if (!picking) {
    // Leaving the preview is what clears the picks and allows another sending at the next
    // deadline.
    picks = [];
    sentAtDeadline = false;
    return;
  }
  const { own, picked, size, deadline } = picking;
  // The choice would run out unseen behind it.
  if (deadline !== begun) closeTeamBuilder();
  begun = deadline;
  // A choice already accepted outranks the local picks. Slots that are empty in this party drop
  // out.
  picks = (picked ?? picks).filter((slot) => own[slot]);
  if (picked || sentAtDeadline) return;
  if (secondsLeft(deadline) > 0) {
    // The redraw comes back through this function, which sets the next tick; that is how the clock
    // keeps going.
    timer = setTimeout(redraw, TICK);
    return;
  }
  sentAtDeadline = true;
  const everyone = [...own.keys()].filter((slot) => own[slot]);
  // Fills the choice up in party order and keeps the picks in front. With slot 3 picked out of a
  // full party and a size of 3, [3, 0, 1, 2, 3, 4, 5] loses its repeat and is cut to [3, 0, 1].
  send([...new Set([...picks, ...everyone])].slice(0, size));
}

function setPicks(slots: number[]): void {
  picks = slots;
  redraw();
}

function pickButton({ picked, size }: Picking, species: number, slot: number): TemplateResult {
  if (!species) return html`<button type="button" class="pick" aria-label="Empty" disabled></button>`;
  // Counts from 1, so 0 means not picked.
  const place = picks.indexOf(slot) + 1;
  // When the choice is full, only Pokémon not yet picked are turned off; a picked one can still be
  // taken back.
  const off = picked !== null || (!place && picks.length >= size);
  // The button has aria-disabled and not disabled, so it still receives clicks and the check has
  // to be made here. Taking slot 0 out of [3, 0, 1] leaves [3, 1], and the later one moves up a
  // place.
  const toggle = () => off || setPicks(place ? picks.filter((other) => other !== slot) : [...picks, slot]);
  return html`<button
    type="button"
    class="pick"
    title=${speciesName(species)}
    aria-label=${place ? `${place}. ${speciesName(species)}` : speciesName(species)}
    aria-pressed=${place > 0}
    aria-disabled=${off}
    @click=${toggle}
  >${speciesSprite(species, "small")}${place ? html`<b>${place}</b>` : nothing}</button>`;
}

const theirs = (species: number) =>
  html`<span role="img" title=${speciesName(species)}>${speciesSprite(species, "small")}</span>`;

/**
 * Draws from the shared picks, so `followPreview` has to have run for the same battle first. Once
 * the choice is sent, the timer is hidden and both buttons are off.
 */
export function teamPreview(battle: BattleView) {
  const picking = pickingOf(battle);
  if (!picking) return nothing;
  const { own, other, size, deadline } = picking;
  const sent = picking.picked !== null;
  const seconds = secondsLeft(deadline);
  const lead = battle.rules.battle === "double" ? "the first two lead" : "the first leads";
  return html`<div id="online-pick">
    <div class="pick-words">
      <h3>${battle.bestOf > 1 ? `Game ${battle.game}: choose ${size}` : `Choose ${size} to battle with`}</h3>
      <p class="online-aside">
        ${sent ? `Waiting for ${other.name} to choose…` : `Pick them in order: ${lead}. ${other.name} sees your party too, but not your picks.`}
      </p>
      <span role="timer" class="badge figures ${seconds > LAST_SECONDS ? "accent" : "error"}" ?hidden=${sent}>${seconds} s</span>
    </div>
    <div class="pick-sides">
      <div class="actions" role="group" aria-label="Your party">${own.map((species, slot) => pickButton(picking, species, slot))}</div>
      <div class="actions">
        ${pressButton({ label: "Battle", style: "primary", off: sent || picks.length !== size, onPress: () => send(picks) })}
        ${pressButton({ label: "Clear", off: sent || !picks.length, onPress: () => setPicks([]) })}
      </div>
      <figure><figcaption>${other.name}'s party</figcaption>${other.party.filter(Boolean).map(theirs)}</figure>
    </div>
  </div>`;
}
