/** The Pokédex page. What it holds lasts as long as the launcher runs; nothing of it is saved. */
import { html, nothing, render } from "lit-html";
import { teko } from "../../page/bridge.ts";
import { forgetDex, pokedexList } from "../../page/dex.ts";
import { errorText } from "../../page/errors.ts";
import { needsDisc } from "../../page/parts/page-states.ts";
import { pressNote } from "../../page/parts/press-note.ts";
import { searchField } from "../../page/parts/search-field.ts";
import { type StageStatus, stage } from "../../page/parts/stage.ts";
import { chosenGame, current } from "../../page/record.ts";
import { searchKey } from "../../rules/search-key.ts";
import type { Look, PokedexList } from "../entries.ts";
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

/**
 * `choice` is the entry of the Look menu and `look` is what the stage shows: the same one, or its
 * shiny variant. Both are missing for a Pokémon without forms.
 */
type Chosen = { entry: Entry; choices: LookChoice[]; choice?: LookChoice; look?: Look; family: Family };
type Shown = {
  entries: Entry[];
  canMakePacks: boolean;
  summary: string;
  problems: string[];
  chips: { filter: Filter; count: number }[];
  chosen: Chosen | null;
  /** It stays on screen while the next list is read, and nothing of it can be chosen any more. */
  outdated: boolean;
};

/**
 * Looked up once as the module loads, so the section has to be in the document by then.
 */
const section = document.getElementById("page-pokedex")!;

let shown: Shown | null = null;
/** The newest list on its way; the answer to any other is dropped. */
let reading: Promise<PokedexList> | null = null;
/** The key to choose once there is a list and the page is shown. */
let wanted: string | null = null;
let visible = false;
let filter = ALL;
let search = "";
let shiny = false;
let status: StageStatus | null = null;
const note = pressNote("pokedex-pack-made", draw);

/**
 * What may still be acted on. Code that chooses or filters goes through this, while the drawing
 * reads `shown` itself and so keeps an outdated list on screen.
 */
const list = (): Shown | null => (shown?.outdated ? null : shown);

function tell(next: StageStatus | null): void {
  status = next;
  draw();
}

const tellFailure = (text: string): void => tell({ kind: "note", text });

const player = createModelPlayer({ tell, draw, retry });
const entryList = createEntryList((entry) => choose(entry));
/**
 * One element for every draw, since `createCry` keeps hold of it: it listens for its clicks, hides
 * it and marks it as playing. A button made anew in the template would lose all that.
 */
const cryButton = Object.assign(document.createElement("button"), {
  type: "button",
  className: "small dex-cry",
  title: "Hear its cry, as the game plays it",
});
render(html`<i class="icon small icon-cry"></i>Cry`, cryButton);
const cry = createCry(cryButton, { onError: tellFailure });

const noneFound = Object.assign(document.createElement("p"), {
  className: "dex-none",
  role: "status",
  textContent: "No Pokémon match that search.",
  hidden: true,
});

const lacksDisc = (): boolean => !current()?.config.rom;

function applyFilter(): void {
  if (!list()) return;
  const found = searchFor(search);
  // A search begins at its first match; without one the chosen Pokémon stays in sight.
  noneFound.hidden = entryList.filter((entry) => filter.matches(entry) && found(entry), !search.trim()) > 0;
}

function showModel(): void {
  const chosen = list()?.chosen;
  if (!chosen) return;
  const { entry, look } = chosen;
  if (look) player.show({ key: entry.key, name: entry.name, look: look.id });
  else {
    // Drops a model that is still on its way, which would otherwise appear under the message that
    // there is none.
    player.release();
    tell({ kind: "empty", text: `${entry.name} has no model on this disc.` });
  }
}

/**
 * Falls back to the first look when the wanted one isn't there. With `shiny` on, a look that has a
 * shiny variant shows that, and one without shows itself. `shiny` belongs to the page, so it
 * carries over to the next Pokémon.
 */
function setLook(entry: Entry, wantedLook?: string | null): void {
  const from = list();
  if (!from) return;
  const choices = lookChoices(entry.forms);
  const choice = choices.find(({ id }) => id === wantedLook) ?? choices[0];
  const look = (shiny && choice?.shiny) || choice;
  from.chosen = { entry, choices, choice, look, family: familyOf(entry, look, from.entries) };
  showModel();
}

function choose(entry: Entry, wantedLook?: string | null): void {
  const from = list();
  // After a list was read again nothing is chosen yet, so `wanted` stands in for the last choice.
  // That is how the note about a new pack outlives the reading: `makePack` has set `wanted` to the
  // pack's key, and the entry chosen here has the same one.
  if (!from) return;
  // A list that was read again for the same Pokémon changes nothing for the player.
  if (entry.key !== (from.chosen?.entry.key ?? wanted)) {
    note.say("");
    // The player may have scrolled down to the last one's family.
    player.element.closest(".pane")?.scrollTo({ top: 0 });
  }
  cry.show(entry);
  entryList.mark(entry);
  setLook(entry, wantedLook);
}

function chooseRelative(relative: Entry): void {
  const { entry, look } = stageTarget(relative, list()?.entries ?? []);
  choose(entry, look);
  entryList.scrollToMarked();
}

function chooseWanted(): void {
  const entries = list()?.entries ?? [];
  // The wanted Pokémon may be gone, as when its pack was removed; then the first entry is chosen.
  // An empty list chooses nothing.
  const entry = entries.find(({ key }) => key === wanted) ?? entries[0];
  if (!entry) return;
  choose(entry);
  entryList.scrollToMarked();
}

function take({ problems, canMakePacks, ...answer }: PokedexList): void {
  const entries = combine(answer);
  // Form rows get no line in the list and don't count in the chips or the summary. They stay in
  // `entries`, where families and relatives are looked up.
  const listed = entries.filter((entry) => !isFormRow(entry));
  const filters = offeredFilters(entries);
  const chips = filters.map((one) => ({ filter: one, count: listed.filter(one.matches).length }));
  // Has to be set before `applyFilter`, which does nothing without a current list.
  shown = {
    entries,
    canMakePacks,
    summary: summary(listed),
    problems,
    chips,
    chosen: null,
    outdated: false,
  };
  // Compared by identity, so a filter lives on when `offeredFilters` returns the same object
  // again. Otherwise a filter without a chip would stay in force, with nothing to show it.
  if (!filters.includes(filter)) filter = ALL;
  entryList.take(listed);
  applyFilter();
  draw();
}

/** What is left on screen may be another disc's. */
function forgetList(): void {
  shown = null;
  noneFound.hidden = true;
  entryList.take([]);
}

async function readList(): Promise<void> {
  if (lacksDisc()) {
    forgetList();
    return draw();
  }
  const asked = pokedexList();
  // The promise itself is the mark of the newest request. `startOver` clears it and a later read
  // replaces it, and both answers and errors are dropped when it no longer matches.
  reading = asked;
  tell({ kind: "waiting", text: "Reading your disc…" });
  try {
    const answer = await asked;
    if (reading !== asked) return;
    take(answer);
    // On a hidden page nothing is chosen yet, which keeps the model from being read; `show` does
    // it on return.
    if (visible) chooseWanted();
  } catch (error) {
    if (reading !== asked) return;
    forgetList();
    tell({ kind: "failed", text: errorText(error), retry });
  }
  reading = null;
}

/** Reads the list again, at once where the page is shown. */
async function startOver(key: string | null): Promise<void> {
  // The order matters: `forgetDex` comes before `readList`, which would otherwise be given the
  // list that is already known. The old one is marked as outdated and not removed, so that the
  // page doesn't go blank meanwhile. While the page is hidden nothing is read, and `show` starts
  // over with `wanted`.
  wanted = key;
  reading = null;
  forgetDex();
  if (shown) shown.outdated = true;
  cry.show(null);
  player.release();
  if (visible) await readList();
}

/**
 * An outdated list has no choice to keep, so a second start during a read keeps the key of the
 * first.
 */
const keptKey = (): string | null => list()?.chosen?.entry.key ?? wanted;

/**
 * Serves both kinds of failure: with a list at hand the model is shown again, without one the list
 * is read again.
 */
function retry(): void {
  player.release();
  tell(null);
  if (list()) showModel();
  else if (!reading) void readList();
}

function refresh(): void {
  if (reading) return;
  note.say("");
  void startOver(keptKey());
}

const makePack = ({ national }: Entry) =>
  note.report(async () => {
    const { key, name, folder } = await teko.pokedexMakePack(national);
    // Awaited before the message is returned, so the list with the new pack is there when the
    // player is told of it.
    await startOver(key);
    return `${name} is now a pack of your own, in ${folder} in your packs folder. Change its pokemon.json there, then press Refresh.`;
  });

const saveModel = ({ key, name }: Entry, look: Look) =>
  note.report(async () => {
    const label = look.label === "Normal" ? name : `${name} (${look.label})`;
    const file = await teko.pokedexSaveModel(key, look.id, label);
    // Without a file name there is no message, and the empty value is passed on as it is.
    return file && `Saved ${label}'s model as ${file}, with all its motions.`;
  });

/**
 * Left out when no look has a shiny variant, but only disabled when others have one, so that the
 * button doesn't come and go as the player changes looks.
 */
function shinyToggle({ entry, choices, choice }: Chosen) {
  if (!choices.some((one) => one.shiny)) return nothing;
  const title = shiny ? "Show it as it usually looks" : "Show its shiny look";
  function flip(): void {
    shiny = !shiny;
    // `choice` is the plain look in both states, so its id finds the same look again and `setLook`
    // decides on the variant.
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

function controls(chosen: Chosen) {
  const { entry, choices, choice, look } = chosen;
  return html`${menu(
    "Look",
    choices,
    (one) => one === choice,
    ({ id }) => setLook(entry, id),
  )}
    ${shinyToggle(chosen)} ${player.motionMenu()} ${cryButton}
    <button
      type="button"
      class="small"
      title="Copy this Pokémon into your packs folder as a pack of your own, to change from there"
      ?hidden=${!shown?.canMakePacks || !canBecomePack(entry)}
      ?disabled=${note.busy()}
      @click=${() => makePack(entry)}
    >
      Make a pack
    </button>
    <button
      type="button"
      class="small"
      title="Save this look's model file, with all its motions, to open in a model tool such as Blender"
      ?hidden=${!look}
      ?disabled=${note.busy()}
      @click=${() => look && saveModel(entry, look)}
    >
      Save model…
    </button>`;
}

const head = () =>
  html`<header class="page-head">
      <div>
        <h1 class="page-title">Pokédex</h1>
        <p id="pokedex-summary" class="page-lead">${shown?.summary ?? "Every Pokémon on your disc, in 3D."}</p>
      </div>
      <div class="actions">
        <button
          type="button"
          title="Add your own Pokémon: each pack is a folder here"
          @click=${() => teko.openPokemonPacks().catch((error) => tellFailure(errorText(error)))}
        >
          <i class="icon small icon-folder"></i>Open Pokémon packs folder
        </button>
        <button
          type="button"
          title="Read the packs folder again"
          ?disabled=${lacksDisc()}
          @click=${refresh}
        >
          <i class="icon small icon-refresh"></i>Refresh
        </button>
      </div>
    </header>
    <div id="pokedex-problems" tabindex="0" role="note" ?hidden=${!shown?.problems.length}>
      <strong>Some of your Pokémon packs couldn't be loaded:</strong>
      <ul>${shown?.problems.map((problem) => html`<li>${problem}</li>`)}</ul>
    </div>
    ${note.line()}`;

function chip({ filter: own, count }: Shown["chips"][number]) {
  function press({ currentTarget }: Event): void {
    filter = own;
    applyFilter();
    draw();
    // Read while the event is still being handled, since the browser clears `currentTarget`
    // afterwards.
    if (currentTarget instanceof Element)
      currentTarget.scrollIntoView({ inline: "center", block: "nearest" });
  }
  return html`<button type="button" aria-pressed=${own === filter} @click=${press}>
    ${own.label} <span class="figures">${count}</span>
  </button>`;
}

function scrollSideways({ currentTarget, deltaY }: WheelEvent): void {
  // An ordinary wheel reports only vertical movement, which is used here to move the row of chips
  // sideways.
  if (currentTarget instanceof Element) currentTarget.scrollBy({ left: deltaY });
}

function typed({ target }: Event): void {
  if (target instanceof HTMLInputElement) search = target.value;
  applyFilter();
}

/** "mew" is also in Mewtwo's name, which stands before it. */
function chooseTyped({ key, isComposing }: KeyboardEvent): void {
  // During composition Enter confirms the characters being put together and isn't meant for the
  // search.
  if (key !== "Enter" || isComposing || !search.trim()) return;
  const name = searchKey(search);
  const found = entryList.first(({ searchName }) => searchName === name);
  if (found) choose(found);
}

function panes() {
  // Taken from `shown` and not from `list()`: the last Pokémon's panel stays during a new read,
  // while its controls, which could act on it, are left out.
  const chosen = shown?.chosen;
  const seen = chosen && seenIn(chosen.entry, chosen.look);
  return html`<div class="panes">
    <div class="pane narrow">
      ${searchField(html`<input
        type="search"
        placeholder="Search by name or number"
        aria-label="Search Pokémon by name or number"
        spellcheck="false"
        .value=${search}
        @input=${typed}
        @keydown=${chooseTyped}
      />`)}
      <div class="filter-chips" role="group" aria-label="Which Pokémon to show" @wheel=${scrollSideways}>
        ${shown?.chips.map(chip)}
      </div>
      ${noneFound} ${entryList.element}
    </div>
    <div class="pane scrolls dex-shown">
      ${stage({
        view: player.element,
        types: seen?.types,
        status,
        controls: chosen && list() ? controls(chosen) : nothing,
        footer: player.playback(),
      })}
      ${seen ? entryPanel(seen, chosen.family, chooseRelative) : nothing}
    </div>
  </div>`;
}

function draw(): void {
  const text = `The Pokédex shows every Pokémon on your ${chosenGame(current()).name} disc, in 3D.`;
  render(
    html`<div class="full-page">${head()} ${lacksDisc() ? needsDisc({ text }) : panes()}</div>`,
    section,
  );
}

/**
 * Since `hide` frees the model, a Pokémon that was chosen before is put on the stage again. A list
 * that arrived while the page was hidden has no choice yet. With a read under way there is nothing
 * to do: `readList` sees `visible` when the answer comes.
 */
export function show(): void {
  visible = true;
  const chosen = list()?.chosen;
  if (chosen) {
    cry.show(chosen.entry);
    showModel();
  } else if (list()) chooseWanted();
  // Packs may have changed since another page asked for the list.
  else if (!reading) void startOver(wanted);
}

export function hide(): void {
  visible = false;
  note.say("");
  cry.show(null);
  player.release();
}

/** Takes up pictures that were made after the list was asked for, and disturbs nothing that the player is doing. */
export async function renewSprites(): Promise<void> {
  // A list on its way is waited for, as its entries would otherwise miss the new pictures. Its
  // failure is told by `readList` and ignored here.
  await reading?.catch(() => null);
  const entries = list()?.entries;
  if (!entries?.some(({ pack }) => pack)) return;
  forgetDex();
  const sprites = new Map((await pokedexList()).packs.map(({ key, sprite }) => [key, sprite]));
  // Changed in place, so the list, the choice and the family go on using the same objects. An
  // entry that isn't among the packs keeps its picture.
  for (const entry of entries) entry.sprite = sprites.get(entry.key) ?? entry.sprite;
  entryList.redraw();
  draw();
}

/**
 * A visible page keeps its Pokémon. A hidden one forgets it and opens at the first entry next
 * time.
 */
export const reset = (): void => void startOver(visible ? keptKey() : null);
