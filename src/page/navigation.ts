/*
 * Keeps which page is shown and moves between pages on clicks, on calls by key and on a
 * controller's steps. A registry ties each page to its section, its button and, for some, a
 * service whose show and hide run as hooks. wireNavigation has to run once before clicks work;
 * after that changes go through showPage, which redraws everything from the one current key.
 */
import type { Feature } from "../settings/games.ts";
import { inJukeboxWindow } from "./bridge.ts";
import { openDialog, openMenu } from "./dialogs.ts";
import { element, setAttribute, setVisible } from "./dom.ts";
import { shrinkConsole } from "./log-drawer.ts";
import { leaveMessage } from "./message-bar.ts";
import { type Services, services } from "./services.ts";

type PageModule = Exclude<Extract<keyof Services, `teko${string}`>, "tekoOpenSplitSettings">;
type PageEntry = { section: string; button: string; feature?: Feature; module?: PageModule };

/** The page registry, in the order of the screen: a controller steps through it. */
export const pages = {
  play: { section: "page-home", button: "nav-play" },
  saves: { section: "page-saves", button: "nav-saves" },
  pokedex: { section: "page-pokedex", button: "nav-pokedex", feature: "pokedex", module: "tekoPokedex" },
  pokemon: { section: "page-pokemon", button: "nav-pokemon", module: "tekoPokemon" },
  customize: {
    section: "page-customize",
    button: "nav-customize",
    feature: "customize",
    module: "tekoCustomize",
  },
  story: { section: "page-story", button: "nav-story", feature: "storyEditor", module: "tekoStoryEditor" },
  jukebox: { section: "page-jukebox", button: "nav-jukebox", feature: "jukebox", module: "tekoJukebox" },
  online: { section: "page-online", button: "nav-online", feature: "online", module: "tekoOnline" },
  changelog: { section: "changelog", button: "open-changelog", module: "tekoChangelog" },
  settings: { section: "page-settings", button: "settings-cog", module: "tekoSettings" },
} as const satisfies Record<string, PageEntry>;

type PageKey = keyof typeof pages;
const pageOrder = Object.keys(pages) as PageKey[];
/**
 * Widens the entry to PageEntry, so that `feature` and `module` can be read on pages that don't
 * have them.
 */
const entryOf = (key: PageKey): PageEntry => pages[key];

type Hooks = { show?: () => void; hide?: () => void };
const pageHooks: Partial<Record<PageKey, Hooks>> = {};

let page: PageKey = "play";
export const currentPage = (): PageKey => page;

/** Registers what a page does when it shows and hides, over what was registered before. */
export function onPage(key: PageKey, hooks: Hooks): void {
  // Merged by name: registering only `show` keeps an earlier `hide`.
  pageHooks[key] = { ...pageHooks[key], ...hooks };
}

function drawPage(): void {
  for (const key of pageOrder) {
    const { section, button } = entryOf(key);
    setVisible(element(section), key === page);
    element(button).classList.toggle("active", key === page);
    setAttribute(element(button), "aria-current", key === page ? "page" : null);
  }
  document.documentElement.dataset.page = page;
  for (const id of ["top-bar", "window-strip", "navigation", "jukebox-bar", "status"]) {
    element(id).classList.toggle("over-art", page === "play");
  }
}

export function showPage(key: string): void {
  // Own keys only, so a name such as "toString" is refused like any unknown one.
  if (!Object.hasOwn(pages, key)) return;
  if (inJukeboxWindow() && key !== "jukebox") return;
  const next = key as PageKey;
  const previous = page;
  // Asking for the page that is already open runs no hooks and keeps the message; it is only
  // redrawn, and an expanded log shrinks.
  if (next !== previous) {
    page = next;
    // Left open on a hidden page, it would keep the controller within it.
    openMenu()?.hidePopover();
    leaveMessage();
    // It covers part of the navigation.
    setVisible(element("update-card"), false);
    // `page` has changed by now, so currentPage already names the new page within this hook. The
    // old section is still visible here, whereas `show` runs after drawPage, once the new one is.
    pageHooks[previous]?.hide?.();
  }
  drawPage();
  if (next !== previous) pageHooks[next]?.show?.();
  shrinkConsole();
}

const pageShown = (key: PageKey): boolean => !element(entryOf(key).button).classList.contains("feature-off");

/** The controller's shoulder buttons: through Settings' tabs, elsewhere through the pages. */
export function stepPage(step: -1 | 1): void {
  if (openDialog()) return;
  if (page === "settings") {
    services.tekoSettings.stepTab(step);
    return;
  }
  const shown = pageOrder.filter(pageShown);
  // There is no wrapping: from the first page a step of -1 reads index -1, which is undefined, and
  // nothing happens. The same holds past the last.
  const next = shown[shown.indexOf(page) + step];
  if (!next) return;
  showPage(next);
  element(entryOf(next).button).focus();
}

export function wireNavigation(): void {
  for (const key of pageOrder) {
    const { button, module } = entryOf(key);
    element(button).addEventListener("click", () => showPage(key));
    // Registers the service's own show and hide; later onPage calls for the same page replace
    // them.
    if (module) onPage(key, services[module]);
  }
  drawPage();
}
