/*
 * Switches between the tabs of Settings and runs the search across them. settingsTab remembers the
 * tab to come back to, while searching tells that panes are shown by their matches instead.
 * showSettingsTab ends a search and leaves one pane visible; searchSettings shows each pane with a
 * match and marks no tab as current. Tab clicks, the shoulder buttons and an emptied search box
 * all end in showSettingsTab.
 */
import { element, setAttribute, setVisible } from "../dom.ts";
import { services } from "../services.ts";
import { loadUpdateChannels } from "./settings-choices.ts";
import { clampDescriptions } from "./settings-descriptions.ts";
import { clearMisses, matcher, searchPane } from "./settings-search.ts";

type SettingsTab =
  | "gameplay"
  | "battles"
  | "randomizer"
  | "generations"
  | "coop"
  | "display"
  | "graphics"
  | "sound"
  | "controls"
  | "gba"
  | "manage"
  | "launcher";

/** The tab shown last; the page opens on it again. */
let settingsTab: SettingsTab = "gameplay";
let searching = false;

const buttons = () => [...element("settings-tabs").querySelectorAll<HTMLButtonElement>("[data-tab]")];
const buttonOf = (tab: SettingsTab) => buttons().find(({ dataset }) => dataset.tab === tab) ?? null;
const panes = () => element("settings-panes");
const paneOf = (tab: string) => panes().querySelector<HTMLElement>(`[data-pane="${tab}"]`);
const box = () => element<HTMLInputElement>("settings-search");

export const currentTabButton = (): HTMLButtonElement | null => buttonOf(settingsTab);

/**
 * The button answers for its pane: a tab that fails here is replaced by gameplay in
 * showSettingsTab, and its matches are left out of a search.
 */
function settingsTabShown(tab: SettingsTab): boolean {
  const button = buttonOf(tab);
  return button !== null && !button.hidden && !button.classList.contains("feature-off");
}

/**
 * Null leaves no button active, as in a search, where several panes may be visible at once.
 */
function select(tab: SettingsTab | null): void {
  for (const button of buttons()) {
    const selected = button.dataset.tab === tab;
    button.classList.toggle("active", selected);
    setAttribute(button, "aria-current", selected ? "true" : null);
  }
}

function clearSettingsSearch(): void {
  // When the player empties the box its value is already gone while the marks still stand, so
  // searching is asked as well.
  if (!box().value && !searching) return;
  box().value = "";
  searching = false;
  panes().classList.remove("searching");
  clearMisses(panes());
  setVisible(element("settings-none"), false);
}

/** Shows a tab, or the one shown last, and brings the row of the element named into view. */
export function showSettingsTab(name = settingsTab, row?: string): void {
  clearSettingsSearch();
  // The fallback to gameplay is taken without a check of its own.
  const tab = settingsTabShown(name) ? name : "gameplay";
  // A search may have shown the controls beside any tab.
  if (tab !== "controls") services.endCapture();
  settingsTab = tab;
  for (const button of buttons()) {
    const pane = paneOf(button.dataset.tab ?? "");
    setVisible(pane, button.dataset.tab === tab);
  }
  select(tab);
  panes().scrollTop = 0;
  if (tab === "controls") {
    services.renderBindings();
    services.loadGcAdapter();
  }
  if (tab === "launcher") void loadUpdateChannels();
  clampDescriptions([paneOf(tab)].filter((pane) => pane !== null));
  // Comes after the scroll position is reset, which would otherwise undo it.
  const target = row ? document.getElementById(row) : null;
  target?.closest(".field, .switch, .row, .rows")?.scrollIntoView({ block: "center" });
}

function searchSettings(): void {
  // Spaces alone trim to nothing, so showSettingsTab runs and wipes them from the box too.
  const query = box().value.trim();
  if (!query) {
    showSettingsTab();
    return;
  }
  searching = true;
  panes().classList.add("searching");
  const matches = matcher(query);
  const shown: Element[] = [];
  for (const button of buttons()) {
    const tab = button.dataset.tab as SettingsTab;
    const pane = paneOf(tab);
    if (!pane) continue;
    // searchPane stands first so that the marks are renewed even in a tab that isn't shown.
    const found = searchPane(pane, button.textContent ?? "", matches) > 0 && settingsTabShown(tab);
    setVisible(pane, found);
    if (found) shown.push(pane);
  }
  clampDescriptions(shown);
  select(null);
  setVisible(element("settings-none"), shown.length === 0);
  panes().scrollTop = 0;
}

/** The controller's shoulder buttons: the next shown tab, without wrapping. */
export function stepTab(step: -1 | 1): void {
  const shown = buttons().filter(({ dataset }) => settingsTabShown(dataset.tab as SettingsTab));
  const at = shown.findIndex(({ dataset }) => dataset.tab === settingsTab);
  // Before the first tab and past the last the index finds nothing, so the step is dropped. If the
  // remembered tab is no longer shown, at is -1 and a step of 1 lands on the first.
  const next = shown[at + step];
  if (!next) return;
  showSettingsTab(next.dataset.tab as SettingsTab);
  next.focus();
}

/** After the other game was chosen, which may lack the tab shown. */
export function leaveMissingTab(): void {
  if (settingsTabShown(settingsTab)) return;
  // Only the remembered tab changes here, because showSettingsTab would wipe the player's query or
  // draw a page nobody sees.
  if (searching || element("page-settings").hidden) settingsTab = "gameplay";
  else showSettingsTab("gameplay");
}

export function wireTabs(): void {
  for (const button of buttons()) {
    button.addEventListener("click", () => showSettingsTab(button.dataset.tab as SettingsTab));
  }
  box().addEventListener("input", searchSettings);
  box().addEventListener("keydown", (event) => {
    // An Escape that belongs to an input method's composition, or comes in an empty box, passes
    // through.
    if (event.key !== "Escape" || event.isComposing || !box().value) return;
    // Escape would also leave the page.
    event.preventDefault();
    event.stopPropagation();
    showSettingsTab();
  });
  document.addEventListener("keydown", (event) => {
    // Exactly one of Ctrl and Meta must be held: either with F opens the search, both together
    // don't.
    const find = event.key.toLowerCase() === "f" && event.ctrlKey !== event.metaKey && !event.altKey;
    if (!find || element("page-settings").hidden) return;
    event.preventDefault();
    box().focus();
    box().select();
  });
}
