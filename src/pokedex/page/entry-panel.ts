/** The facts under the stage. */
import { html, nothing, type TemplateResult } from "lit-html";
import { sprite } from "../../page/parts/sprite-tile.ts";
import { statBars } from "../../page/parts/stat-bar.ts";
import { typePills } from "../../page/parts/type-pill.ts";
import type { Way } from "../../rules/evolution-ways.ts";
import { type Entry, threeDigits } from "./catalogue.ts";
import { type Branch, type Family, familyName } from "./family.ts";

type OnStage = (entry: Entry) => void;

/**
 * The star points to the notes below the tree, and the same note is the tooltip. Without a note,
 * `nothing` leaves the title attribute out altogether.
 */
const arrow = (way: Way | undefined) =>
  html`<span class="dex-way ${way?.blocked ? "blocked" : ""}" title=${way?.note ?? nothing}
    >${way?.text}${way?.note ? " *" : ""}</span
  >`;

/**
 * If the first stage leads nowhere it is the whole family, so a single sentence takes the tree's
 * place.
 */
function familyTree({ own, first, notes }: Family, onStage: OnStage): TemplateResult {
  if (!first.into.length) return html`<p class="muted">${familyName(own)} doesn't evolve.</p>`;
  // Calls itself for each further stage, and ends because the family holds no stage twice. The
  // stage on show is told by identity, not by key; its button stays in the tree, but a press on it
  // does nothing.
  const branch = ({ entry, into }: Branch): TemplateResult =>
    html`<div class="dex-branch">
      <button
        type="button"
        class="dex-relative"
        aria-current=${entry === own}
        title=${entry === own ? familyName(entry) : `Show ${familyName(entry)}`}
        @click=${() => entry !== own && onStage(entry)}
      >
        ${sprite({ src: entry.sprite, size: "small" })}
        <span class="tile-words">
          <small>#${threeDigits(entry.formOf ?? entry.national)}</small> <strong>${familyName(entry)}</strong>
        </span>
      </button>
      <div class="dex-evolutions">${into.map((one) => html`${arrow(one.way)}${branch(one.branch)}`)}</div>
    </div>`;
  // A family can have ways but no notes, and then no empty list is left on the page.
  return html`<div class="dex-tree">${branch(first)}</div>
    ${notes.length ? html`<ul class="dex-notes">${notes.map((note) => html`<li>* ${note}</li>`)}</ul>` : nothing}`;
}

/**
 * Puts the facts and the family together. A press on a relative goes straight to `onStage`;
 * nothing is kept here between draws. The number prefers `formOf`, so a form row based on 37 shows
 * #037 and not the number of its own row.
 */
export function entryPanel(entry: Entry, family: Family, onStage: OnStage): TemplateResult {
  const { status, hiddenAbility } = entry;
  // The hidden ability comes last and is marked as such. With no abilities at all the joined text
  // is empty, and a dash is shown instead.
  const abilities = [...entry.abilities, ...(hiddenAbility ? [`${hiddenAbility} (Hidden)`] : [])];
  return html`<section id="pokedex-entry" class="sheet" aria-labelledby="pokedex-name">
    <div class="dex-identity">
      <header>
        <span class="dex-number figures">#${threeDigits(entry.formOf ?? entry.national)}</span>
        <h2 id="pokedex-name">${entry.name}</h2>
        ${typePills(entry.types)}
      </header>
      <p class="dex-availability ${status.locked ? "locked" : ""}" data-kind=${status.kind}>
        <strong>${status.locked ? html`<i class="icon small icon-lock"></i>` : nothing}${status.label}</strong>
        ${status.note}
      </p>
    </div>
    ${statBars(entry.stats)}
    <dl class="dex-facts">
      <div><dt>Height</dt><dd class="figures">${entry.height}</dd></div>
      <div><dt>Weight</dt><dd class="figures">${entry.weight}</dd></div>
      <div><dt>Abilities</dt><dd>${abilities.join(", ") || "—"}</dd></div>
    </dl>
    <section class="dex-family" aria-labelledby="pokedex-evolution">
      <h3 id="pokedex-evolution">Evolution</h3>
      ${familyTree(family, onStage)}
    </section>
  </section>`;
}
