/** The Story editor's page: its frame, and what is drawn where. */
import { html, nothing, render } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { teko } from "../../page/bridge.ts";
import { openDialog, openMenu } from "../../page/dialogs.ts";
import { element, find } from "../../page/dom.ts";
import { onDraw, onGameChange } from "../../page/draw.ts";
import { errorText } from "../../page/errors.ts";
import { closeList } from "../../page/parts/list-field.ts";
import { needsDisc, pageFailed, pageWaiting } from "../../page/parts/page-states.ts";
import { searchField } from "../../page/parts/search-field.ts";
import { current as record } from "../../page/record.ts";
import { fillPortraits } from "../../pokedex/page/trainer-portraits.ts";
import { bar, teamsNote } from "./bar.ts";
import { detail } from "./detail.ts";
import { drawWith, type Part, redraw, redrawAll } from "./drawing.ts";
import { catalogue, current, editor, remember, type View } from "./editor.ts";
import { list, moreShadows, RESULTS } from "./lists.ts";
import { segments } from "./pieces.ts";
import { flush, gameEnded, importVersions, load } from "./versions.ts";

/** While the player types, only the results in sight are drawn; the rest follow at the first pause. */
const IN_SIGHT = 12;
const PAUSE = 150;

const VIEWS: [view: View, label: string, placeholder: string][] = [
  ["places", "Places", "Search trainers or Pokémon"],
  ["shadows", "Shadow Pokémon", "Search Shadow Pokémon"],
  ["shops", "Shops", "Search shops or items"],
];

const page = element("page-story");
let visible = false;
let loading = false;
/** Another game was chosen since the reading under way began. */
let overtaken = false;
let failure = "";
let typing: ReturnType<typeof setTimeout> | undefined;

const chosenGame = () => record()?.currentGame.id;

function countOf(view: View): number {
  const { cards, data } = catalogue();
  if (view === "places") return cards.size;
  return view === "shops"
    ? data.shops.filter(({ locked }) => !locked).length
    : Object.keys(data.shadows).length + moreShadows().length;
}

function chooseView(view: View): void {
  if (!editor.state || view === editor.view) return;
  Object.assign(editor, { view, search: "", open: null });
  redrawAll();
}

function search(): void {
  editor.search = element<HTMLInputElement>("story-search").value;
  clearTimeout(typing);
  typing = setTimeout(() => {
    typing = undefined;
    redraw("list");
  }, PAUSE);
  redraw("list");
}

function side() {
  const { state } = editor;
  const placeholder = VIEWS.find(([view]) => view === editor.view)?.[2];
  const tabs = VIEWS.map(([view, label]) => ({
    label: html`<span>${label}</span> ${state ? html`<small>${countOf(view)}</small>` : nothing}`,
    on: view === editor.view,
    press: () => chooseView(view),
  }));
  return html`${segments("What to edit", tabs, "story-views")}
    ${searchField(html`<input type="search" id="story-search" aria-label=${placeholder} placeholder=${placeholder} spellcheck="false"
      .value=${live(editor.search)} ?disabled=${!state} @input=${search} />`)}
    <div id="story-list" class="scrolls">${state ? list(typing ? IN_SIGHT : RESULTS) : nothing}</div>`;
}

function withoutStory() {
  if (!record()?.config.rom)
    return needsDisc({ text: "The Story editor reads every trainer and shop from your own disc." });
  return failure
    ? pageFailed(failure, show)
    : html`<div id="story-loading">${pageWaiting("Reading your disc…")}</div>`;
}

const controlsIn = (part: Element) => [
  ...part.querySelectorAll<HTMLElement>("button, input, select, summary"),
];
const canFocus = (control: HTMLElement | null | undefined): boolean =>
  Boolean(control?.isConnected && control.checkVisibility() && !control.matches(":disabled"));

function drawInto(id: string, content: unknown): void {
  const root = element(id);
  const focused = controlsIn(root).find((control) => control === document.activeElement);
  const part = focused?.closest(".se-card") ?? root;
  const tileNow = (which = "") => part.querySelector<HTMLElement>(`.se-tile${which}`);
  const openTile = () => tileNow('[aria-expanded="true"]');
  const tile = openTile();
  const before = controlsIn(part);
  render(content, root);
  // A control that moved or went must not send the keyboard back to the top of the page.
  if (!focused || (document.activeElement === focused && canFocus(focused))) return;
  const now = controlsIn(part);
  // What is drawn anew above it, such as Reset, doesn't change how many come after it.
  const place = now.includes(focused)
    ? now.indexOf(focused)
    : now.length - before.length + before.indexOf(focused);
  const near = now.slice(0, Math.max(0, place) + 1).findLast(canFocus) ?? now.find(canFocus);
  [focused, openTile(), tile, tileNow(), near].find(canFocus)?.focus({ preventScroll: true });
}

function drawPart(part: Part): void {
  const { state } = editor;
  if (part === "bar") {
    const version = current();
    if (version) remember("editor", version.id);
    drawInto("story-bar", bar());
    return;
  }
  if (part === "list") drawInto("story-side", side());
  else drawInto("story-detail", state ? [teamsNote(), detail()] : withoutStory());
  // The models come from the chosen game's disc, and an update may have chosen the other.
  if (state && visible && state.game === chosenGame()) fillPortraits(page, state.game);
}

// Escape would leave the page. A pick from a list leaves the focus on nothing.
document.addEventListener(
  "keydown",
  (event) => {
    const isList =
      event.target instanceof Element && event.target.matches('[role="combobox"][aria-expanded="true"]');
    if (event.key !== "Escape" || !visible || !editor.open || isList || openDialog() || openMenu()) return;
    event.preventDefault();
    editor.open = null;
    redraw("detail");
  },
  true,
);

const carriesFiles = ({ dataTransfer }: DragEvent): boolean =>
  editor.state !== null && Boolean(dataTransfer?.types.includes("Files"));

page.addEventListener("dragover", (event) => {
  if (!carriesFiles(event)) return;
  event.preventDefault();
  page.classList.add("dropping");
});
page.addEventListener("dragleave", ({ relatedTarget }) => {
  if (!(relatedTarget instanceof Node && page.contains(relatedTarget))) page.classList.remove("dropping");
});
page.addEventListener("drop", (event) => {
  page.classList.remove("dropping");
  const paths = [...(event.dataTransfer?.files ?? [])].flatMap((file) => teko.droppedPath(file) ?? []);
  if (!paths.length) return;
  event.preventDefault();
  void importVersions(paths);
});

render(
  html`<div class="full-page">
    <div id="story-bar"></div>
    <div class="panes">
      <div id="story-side" class="pane narrow"></div>
      <div class="pane"><div id="story-detail" class="scrolls"></div></div>
    </div>
  </div>`,
  page,
);
drawWith(drawPart);

async function read(): Promise<void> {
  loading = true;
  overtaken = false;
  failure = "";
  // The other game's story must not stand there to be edited as this one's.
  if (editor.state && editor.state.game !== chosenGame() && (await flush())) editor.state = null;
  if (!editor.state) redrawAll();
  try {
    await load();
  } catch (error) {
    failure = errorText(error);
  }
  loading = false;
  redrawAll();
  if (visible && overtaken) await read();
}

export function show(): void {
  visible = true;
  if (!loading) void read();
}

export function hide(): void {
  visible = false;
  closeList();
  void flush();
}

onGameChange(() => {
  overtaken = true;
  for (const id of ["story-delete-dialog", "story-reset-dialog"]) find<HTMLDialogElement>(id)?.close();
  if (!visible) return;
  // A field gives up what was typed into it as it is left, which must be while its own story is loaded.
  page.querySelector<HTMLElement>("input:focus")?.blur();
  show();
});

// A disc that is chosen from this page is read at once.
let disc = record()?.config.rom;
onDraw("locations", ({ config, active }) => {
  if (!active) gameEnded();
  if (config.rom !== disc && visible && !editor.state) show();
  disc = config.rom;
});
