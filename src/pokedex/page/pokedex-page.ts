/** The Pokédex page. What it holds lasts as long as the launcher runs; nothing of it is saved. */
import { html, nothing, render } from "lit-html";
import { teko } from "../../page/bridge.ts";
import { errorText } from "../../page/errors.ts";
import { needsDisc } from "../../page/parts/page-states.ts";
import { searchField } from "../../page/parts/search-field.ts";
import { type StageStatus, stage } from "../../page/parts/stage.ts";
import { chosenGame, current } from "../../page/record.ts";
import type { Look } from "../entries.ts";
import {
  ALL,
  canBecomePack,
  combine,
  type Entry,
  type Filter,
  isFormRow,
  offeredFilters,
  searchFor,
  summary,
} from "./catalogue.ts";
import { type LookChoice, lookChoices, seenIn } from "./choices.ts";
import { createEntryList } from "./entry-list.ts";
import { entryPanel } from "./entry-panel.ts";
import { type Family, familyOf, stageTarget } from "./family.ts";
import { createModelPlayer, menu } from "./model-player.ts";
import { createCry } from "./pokedex-cry.ts";

/** What is drawn of a list. It stays on screen while the next one is read. */
type Drawn = { summary: string; problems: string[]; chips: { filter: Filter; count: number }[] };
type Chosen = { entry: Entry; choices: LookChoice[]; choice?: LookChoice; look?: Look; family: Family };

const section = document.getElementById("page-pokedex")!;

let list: { entries: Entry[]; canMakePacks: boolean } | null = null;
let drawn: Drawn | null = null;
let reading = false;
let newestAnswer: Promise<unknown> = Promise.resolve();
/** The number of the list wanted; the answer to any other is dropped. */
let listFor = 0;
/** The key to choose once there is a list and the page is shown. */
let wanted: string | null = null;
let visible = false;
let filter = ALL;
let search = "";
let noneShown = false;
let chosen: Chosen | null = null;
/** The entry chosen last. It too stays on screen while the next list is read. */
let onPanel: Chosen | null = null;
let shiny = false;
let status: StageStatus | null = null;
let noteLine = "";
const busy = new Set<"pack" | "save">();

function tell(next: StageStatus | null): void {
  status = next;
  draw();
}

const tellFailure = (text: string): void => tell({ kind: "note", text });

const player = createModelPlayer({ tell, draw, retry });
const entryList = createEntryList((entry) => choose(entry));
const cryButton = Object.assign(document.createElement("button"), {
  type: "button",
  className: "small dex-cry",
  title: "Hear its cry, as the game plays it",
});
render(html`<i class="icon small icon-cry"></i>Cry`, cryButton);
const cry = createCry(cryButton, { onError: tellFailure });

const lacksDisc = (): boolean => !current()?.config.rom;

function applyFilter(): void {
  if (!list) return;
  const found = searchFor(search);
  const none = !entryList.filter((entry) => filter.matches(entry) && found(entry));
  if (none === noneShown) return;
  noneShown = none;
  draw();
}

function showModel(): void {
  if (!chosen) return;
  const { entry, look } = chosen;
  if (look) return void player.show({ key: entry.key, name: entry.name, look: look.id });
  player.release();
  tell({ kind: "empty", text: `${entry.name} has no model on this disc.` });
}

function setLook(entry: Entry, wantedLook?: string | null): void {
  if (!list) return;
  const choices = lookChoices(entry.forms);
  const choice = choices.find(({ id }) => id === wantedLook) ?? choices[0];
  const look = (shiny && choice?.shiny) || choice;
  chosen = { entry, choices, choice, look, family: familyOf(entry, look, list.entries) };
  onPanel = chosen;
  showModel();
}

function choose(entry: Entry, wantedLook?: string | null): void {
  if (!list) return;
  cry.show(entry);
  entryList.mark(entry);
  setLook(entry, wantedLook);
}

function chooseRelative(relative: Entry): void {
  const { entry, look } = stageTarget(relative, list?.entries ?? []);
  choose(entry, look);
  entryList.scrollToMarked();
}

function chooseWanted(): void {
  const listed = list?.entries.filter((entry) => !isFormRow(entry)) ?? [];
  const entry = listed.find(({ key }) => key === wanted) ?? listed[0];
  if (!entry) return;
  choose(entry);
  entryList.scrollToMarked();
}

async function readList(): Promise<void> {
  if (lacksDisc()) return draw();
  const number = listFor;
  reading = true;
  tell({ kind: "waiting", text: "Reading your disc…" });
  try {
    const asked = teko.pokedex();
    newestAnswer = asked.catch(() => null);
    const answer = await asked;
    if (number !== listFor) return;
    reading = false;
    const entries = combine(answer);
    const listed = entries.filter((entry) => !isFormRow(entry));
    const filters = offeredFilters(entries);
    const chips = filters.map((one) => ({ filter: one, count: listed.filter(one.matches).length }));
    list = { entries, canMakePacks: answer.canMakePacks };
    drawn = { summary: summary(listed), problems: answer.problems, chips };
    if (!filters.includes(filter)) filter = ALL;
    entryList.take(listed);
    applyFilter();
    draw();
    if (visible) chooseWanted();
  } catch (error) {
    if (number !== listFor) return;
    reading = false;
    // What is left on screen may be another disc's.
    [drawn, onPanel, noneShown] = [null, null, false];
    entryList.take([]);
    tell({ kind: "failed", text: errorText(error), retry });
  }
}

/** Forgets the list and everything on its way, and reads it again where the page is shown. */
async function startOver(key: string | null): Promise<void> {
  listFor++;
  reading = false;
  wanted = key;
  list = null;
  chosen = null;
  noteLine = "";
  cry.show(null);
  player.release();
  if (visible) await readList();
}

const keptKey = (): string | null => chosen?.entry.key ?? wanted;

function retry(): void {
  player.release();
  tell(null);
  if (list) showModel();
  else if (!reading) void readList();
}

/** Runs what a button does, which stays disabled meanwhile; the note line tells how it went. */
async function report(button: "pack" | "save", work: () => Promise<string | null>): Promise<void> {
  busy.add(button);
  draw();
  noteLine = (await work().catch(errorText)) ?? noteLine;
  busy.delete(button);
  draw();
}

const makePack = ({ national }: Entry) =>
  report("pack", async () => {
    const { key, name, folder } = await teko.pokedexMakePack(national);
    await startOver(key);
    return `${name} is now a pack of your own, in ${folder} in your packs folder. Change its pokemon.json there, then press Reload.`;
  });

const saveModel = ({ key, name }: Entry, look: Look) =>
  report("save", async () => {
    const label = look.label === "Normal" ? name : `${name} (${look.label})`;
    const file = await teko.pokedexSaveModel(key, look.id, label);
    return file && `Saved ${label}'s model as ${file}, with all its motions.`;
  });

function shinyToggle({ entry, choices, choice }: Chosen) {
  if (!choices.some((one) => one.shiny)) return nothing;
  const title = shiny ? "Show it as it usually looks" : "Show its shiny look";
  function flip(): void {
    shiny = !shiny;
    setLook(entry, choice?.id);
  }
  return html`<button
    type="button"
    class="small"
    aria-pressed=${shiny}
    ?disabled=${!choice?.shiny}
    title=${choice?.shiny ? title : "This look has no shiny one of its own"}
    @click=${flip}
  >
    <i class="icon small icon-shiny"></i>Shiny
  </button>`;
}

function controls(shown: Chosen) {
  const { entry, choices, choice, look } = shown;
  return html`${menu(
    "Look",
    choices,
    (one) => one === choice,
    ({ id }) => setLook(entry, id),
  )}
    ${shinyToggle(shown)} ${player.motionMenu()} ${cryButton}
    <button
      type="button"
      class="small"
      title="Copy this Pokémon into your packs folder as a pack of your own, to change from there"
      ?hidden=${!list?.canMakePacks || !canBecomePack(entry)}
      ?disabled=${busy.has("pack")}
      @click=${() => makePack(entry)}
    >
      Make a pack
    </button>
    <button
      type="button"
      class="small"
      title="Save this look's model file, with all its motions, to open in a model tool such as Blender"
      ?hidden=${!look}
      ?disabled=${busy.has("save")}
      @click=${() => look && saveModel(entry, look)}
    >
      Save model…
    </button>`;
}

const head = () =>
  html`<header class="page-head long-lead">
      <div>
        <h1 class="page-title">Pokédex</h1>
        <p id="pokedex-summary" class="page-lead">${drawn?.summary ?? "Every Pokémon on your disc, in 3D."}</p>
      </div>
      <div class="actions">
        <button
          type="button"
          class="small"
          title="Add your own Pokémon: each pack is a folder here"
          @click=${() => teko.openPokemonPacks().catch((error) => tellFailure(errorText(error)))}
        >
          <i class="icon small icon-folder"></i>Open Pokémon packs folder
        </button>
        <button
          type="button"
          class="small"
          title="Read the packs folder again"
          @click=${() => !reading && startOver(keptKey())}
        >
          <i class="icon small icon-reread"></i>Reload
        </button>
      </div>
    </header>
    <div id="pokedex-problems" tabindex="0" role="note" ?hidden=${!drawn?.problems.length}>
      <strong>Some of your Pokémon packs couldn't be loaded:</strong>
      <ul>${drawn?.problems.map((problem) => html`<li>${problem}</li>`)}</ul>
    </div>
    <p id="pokedex-pack-made" role="status" ?hidden=${!noteLine}>${noteLine}</p>`;

function chip({ filter: own, count }: Drawn["chips"][number]) {
  function press(): void {
    filter = own;
    applyFilter();
    draw();
  }
  return html`<button type="button" aria-pressed=${own === filter} @click=${press}>
    ${own.label} <span class="figures">${count}</span>
  </button>`;
}

function typed({ target }: Event): void {
  if (target instanceof HTMLInputElement) search = target.value;
  applyFilter();
}

function panes() {
  const seen = onPanel && seenIn(onPanel.entry, onPanel.look);
  return html`<div class="panes">
    <div class="pane narrow">
      ${searchField(html`<input
        type="search"
        placeholder="Search by name or number"
        aria-label="Search Pokémon by name or number"
        spellcheck="false"
        .value=${search}
        @input=${typed}
      />`)}
      <div class="filter-chips" role="group" aria-label="Which Pokémon to show">${drawn?.chips.map(chip)}</div>
      <p class="dex-none" role="status" ?hidden=${!noneShown}>No Pokémon match that search.</p>
      ${entryList.element}
    </div>
    <div class="pane dex-shown">
      ${stage({
        view: player.element,
        types: seen?.types,
        status,
        controls: chosen ? controls(chosen) : nothing,
        footer: player.playback(),
      })}
      ${onPanel && seen ? entryPanel(seen, onPanel.family, chooseRelative) : nothing}
    </div>
  </div>`;
}

function draw(): void {
  const text = `The Pokédex shows every Pokémon on your ${chosenGame(current()).name} disc, in 3D.`;
  render(
    html`<div class="full-page">${lacksDisc() ? needsDisc({ text }) : [head(), panes()]}</div>`,
    section,
  );
}

export function show(): void {
  visible = true;
  if (chosen) showModel();
  else if (list) chooseWanted();
  else if (!reading) void readList();
}

export function hide(): void {
  visible = false;
  cry.stop();
  player.release();
}

/** Takes up pictures that were made after the list was asked for, and disturbs nothing that the player is doing. */
export async function renewSprites(): Promise<void> {
  await newestAnswer;
  const entries = list?.entries;
  if (!entries?.some(({ pack }) => pack)) return;
  const sprites = new Map((await teko.pokedex()).packs.map(({ key, sprite }) => [key, sprite]));
  for (const entry of entries) entry.sprite = sprites.get(entry.key) ?? entry.sprite;
  entryList.redraw();
  draw();
}

export const reset = (): void => void startOver(visible ? keptKey() : null);
