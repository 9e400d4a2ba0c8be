/** Small things that several parts of the page draw. */
import { html, nothing } from "lit-html";
import { sprite } from "../../page/parts/sprite-tile.ts";
import type { Member } from "../story-data.ts";
import { catalogue, nameOf, speciesOf, story } from "./editor.ts";

/** An old game lacks what the settings have turned on. */
export const gameIsOld = (): boolean => !story().later.shadows.ok;

/**
 * An unknown species, or one without the flag, doesn't count as left out: only an explicit false
 * does.
 */
export const isLeftOut = (member: Member): boolean => speciesOf(member)?.available === false;

export const isFaulty = ({ pack = "" }: Member): boolean => story().later.faulty?.includes(pack) ?? false;

/** Why the game leaves a Pokémon out for now. `own` is the disc's in its place. */
export function leftOutText(member: Member, own: Member | null | undefined): string {
  // The first reason that fits is told, so the order matters. Call it only for a member that is
  // left out, since the last sentence is given without a check of its own.
  const name = nameOf(member);
  const instead = own ? "the disc's Pokémon battles in its place" : "its place stays empty";
  if (gameIsOld())
    return `This version of the game can't play ${name} yet, so ${instead}. Update the game (Play page) to play with it.`;
  if (story().later.needsDisc)
    return `XD can't play ${name} without your Pokémon Colosseum disc, so ${instead}. To play with it, choose Colosseum on the Play page and set up its disc.`;
  // This comes before the question of the pack, or a faulty Pokémon that has a pack would be said
  // to miss it.
  if (isFaulty(member))
    return `${name} has a fault, which the Pokédex page tells, so ${instead} until you mend it.`;
  return member.pack
    ? `${name}'s pack isn't in your packs folder, so ${instead} until you put it back.`
    : `${name}'s generation is off under Settings → Later generations, so ${instead} until you turn it on.`;
}

export function spriteOf(member: Member | null, size: "tiny" | "small" | "large" = "small") {
  // Without a member or a sprite, the first two letters of the name are handed to the placeholder
  // instead.
  const src = member && speciesOf(member)?.sprite;
  if (src) return sprite({ src, size });
  return html`<span class="sprite" data-size=${size} data-initials=${nameOf(member).slice(0, 2)} aria-hidden="true"></span>`;
}

export const editedMark = (edited: boolean) =>
  edited ? html`<i class="se-dot" role="img" title="Edited" aria-label="Edited"></i>` : nothing;

export const editedBadge = html`<span class="badge accent">Edited</span>`;
export const shadowBadge = (text: string) => html`<span class="badge se-shadow">${text}</span>`;

/** Struck through while the game leaves it out. */
export const playedName = ({ name, available }: { name: string; available?: boolean }) =>
  available === false ? html`<s>${name}</s>` : name;

export function movesText({ moves }: Member) {
  // A 0 is an empty slot and is dropped, while an id that the catalogue lacks shows as "?".
  const known = moves.filter(Boolean).map((id) => catalogue().moves.get(id) ?? { name: "?" });
  // The names may be templates, so they can't be joined as text. Each one comes in a pair with
  // what stands before it: "" for the first, " · " for the others.
  return known.length ? known.map((move, i) => [i ? " · " : "", playedName(move)]) : "No moves";
}

/** How a run's Pokémon differs from the disc's. */
export function runChange(own: Member | null, member: Member | null): string {
  if (!member) return "";
  if (!own) return "added to the team";
  // Another species is told with its level even if the level is the same. With the same species, a
  // disc level of 30 and a run level of 35 give "was Lv. 30".
  if (own.species !== member.species) return `was ${nameOf(own)} Lv. ${own.level}`;
  return own.level === member.level ? "" : `was Lv. ${own.level}`;
}

export const promptOf = (icon: string, title: string, text = "") =>
  html`<div class="empty"><i class="icon icon-${icon}"></i><h2>${title}</h2>${text ? html`<p>${text}</p>` : nothing}</div>`;

type Segment = { label: unknown; on: boolean; press(): void };

/**
 * Without an id the attribute is left off. aria-pressed is a plain attribute, so false is written
 * out as "false", which marks the button as one that can be pressed.
 */
export const segments = (label: string, choices: readonly Segment[], id?: string) =>
  html`<div class="segments" role="group" aria-label=${label} id=${id ?? nothing}>
    ${choices.map(({ label: words, on, press }) => html`<button type="button" aria-pressed=${on} @click=${press}>${words}</button>`)}
  </div>`;
