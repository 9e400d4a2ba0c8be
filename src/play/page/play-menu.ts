/*
 * Shows the ways to play that playMenu derives from a record. Each drawing goes through
 * renderPlayMenu, which fills the items and settles whether the toggle is offered, while the
 * listeners from wirePlayMenu open, close and act on the menu. The element's hidden state is the
 * only note of its being open. wirePlayMenu is meant to run once, as its listeners on the document
 * stay.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { runAction } from "../../page/actions.ts";
import { button, element, onClick, setAttribute, setDisabled, setText, setVisible } from "../../page/dom.ts";
import { messageText, setMessage } from "../../page/message-bar.ts";
import { current, underWay } from "../../page/record.ts";
import { playValues } from "./play-values.ts";
import { otherWays, playMenu } from "./play-words.ts";
import { runWizardAction } from "./setup-actions.ts";

/** The menu of other ways to play, beside the Play button. */

const menu = element("play-menu");
const more = button("play-more");
const isOpen = () => !menu.hidden;
const shownItems = () =>
  [...menu.querySelectorAll<HTMLButtonElement>("[role=menuitem]")].filter(({ hidden }) => !hidden);

/**
 * Opening moves focus to the first shown item; closing leaves focus alone, so closePlayMenu hands
 * it back to the toggle and a click elsewhere doesn't.
 */
function setOpen(open: boolean): void {
  setVisible(menu, open);
  setAttribute(more, "aria-expanded", String(open));
  if (open) shownItems()[0]?.focus();
}

/** Closes the menu; false when it wasn't open. */
export function closePlayMenu(): boolean {
  if (!isOpen()) return false;
  setOpen(false);
  more.focus();
  return true;
}

function renderItem(id: string, entry: { label: string; detail: string } | null): void {
  const item = element(id);
  setVisible(item, entry !== null);
  setText(item.querySelector(".label"), entry?.label ?? "");
  setText(item.querySelector(".detail"), entry?.detail ?? "");
}

export function renderPlayMenu(record: StateRecord): void {
  const ways = playMenu(record);
  renderItem("play-default", ways.normal);
  // Replaces the whole class, so the icon of the way shown before goes with it.
  setAttribute(element("play-default").querySelector(".icon"), "class", `icon icon-way-${ways.normal.icon}`);
  renderItem("play-update", ways.updateAndPlay);
  renderItem("play-prepare", ways.prepareOnly);
  renderItem("play-now", ways.playNow);
  setVisible(element("play-menu-note"), ways.followsUpdates);

  const others = otherWays(ways);
  const busy = underWay(record) !== null;
  const offered = record.repoReady && record.romReady && playValues.wizardStep === 0 && others.length > 0;
  setVisible(more, offered);
  setDisabled(more, busy || playValues.setupPending !== null);
  element("play-buttons").classList.toggle("joined", offered);
  // Comes after the toggle's new state is set, because it reads more.disabled.
  if (isOpen() && (!offered || more.disabled)) setOpen(false);
  setVisible(element("play-hint"), offered && !busy);
  setText(element("play-hint"), `▾ for ${others.join(" or ")}`);
}

/** Builds or updates the game without starting it. */
async function prepareOnly(): Promise<void> {
  // Taken before the action: a first build makes binaryReady true as well, and the message
  // couldn't tell it from an update.
  const updates = current()?.binaryReady === true;
  await runWizardAction("prepareGame");
  const record = current();
  // A failure stays to be read, also that of a step after the build.
  if (!record?.binaryReady || record.game.needsUpdate || record.active || messageText()) return;
  const version = record.game.installedVersion || record.game.availableVersion;
  const done = updates ? `Updated to game ${version}.` : "The game is ready.";
  setMessage(`${done} Play whenever you're ready.`);
}

function moveFocus(event: KeyboardEvent): void {
  const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
  if (!step) return;
  event.preventDefault();
  const items = shownItems();
  const at = items.indexOf(document.activeElement as HTMLButtonElement);
  // Adding the length keeps the remainder from going negative: with 3 items, Up from the first
  // gives (0 - 1 + 3) % 3 = 2, the last.
  items[(at + step + items.length) % items.length]?.focus();
}

export function wirePlayMenu(): void {
  more.addEventListener("click", () => setOpen(!isOpen()));
  menu.addEventListener("keydown", moveFocus);
  document.addEventListener("keydown", (event) => {
    if (event.key === "Escape" && closePlayMenu()) event.preventDefault();
  });
  // The toggle counts as inside; otherwise pressing it would close the menu and the click that
  // follows would open it again.
  const leave = (to: EventTarget | null) => {
    if (isOpen() && to instanceof Node && !menu.contains(to) && !more.contains(to)) setOpen(false);
  };
  document.addEventListener("pointerdown", ({ target }) => leave(target));
  document.addEventListener("focusin", ({ target }) => leave(target));
  const choose = (id: string, run: () => void) =>
    onClick(id, () => {
      closePlayMenu();
      run();
    });
  // Goes through the Play button itself, so a disabled Play ignores this too.
  choose("play-default", () => element("play-button").click());
  choose("play-update", () => void runWizardAction("updateAndPlay"));
  choose("play-prepare", () => void prepareOnly());
  choose("play-now", () => runAction("play"));
}
