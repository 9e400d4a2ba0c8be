import { inJukeboxWindow, teko } from "../bridge.ts";
import { leaveDialog, leaveDialogs, openDialog, openMenu } from "../dialogs.ts";
import { element } from "../dom.ts";
import { consoleOpen, setConsoleOpen, showActivityLog } from "../log-drawer.ts";
import { showError } from "../message-bar.ts";
import { currentPage, pages, showPage, stepPage } from "../navigation.ts";
import { underWay } from "../record.ts";
import { services } from "../services.ts";
import { pressKey } from "./gamepad-fields.ts";
import { start } from "./gamepad-nav.ts";

/** B: the nearest thing that can be left. */
function gamepadBack(): void {
  if (services.closePlayMenu()) return;
  const dropped = openMenu();
  if (dropped) {
    dropped.hidePopover();
  } else if (openDialog()) {
    leaveDialog();
  } else if (consoleOpen()) {
    setConsoleOpen(false);
  } else if (currentPage() !== "play") {
    // What a page has open, it closes on Escape.
    const unused = pressKey(document.activeElement ?? document.body, "Escape");
    if (unused && inJukeboxWindow()) teko.jukeboxWindowClose().catch(showError);
  } else {
    const back = [...document.querySelectorAll<HTMLButtonElement>("[data-setup-back]")];
    back.find((button) => !button.disabled && button.checkVisibility())?.click();
  }
}

function menu(): void {
  if (openDialog()) leaveDialogs();
  else showPage(currentPage() === "settings" ? "play" : "settings");
}

function view(): void {
  if (consoleOpen()) setConsoleOpen(false);
  // The Jukebox's own window has no log.
  else if (!inJukeboxWindow()) showActivityLog();
}

function pageFocus(): (Element | null | undefined)[] {
  const page = currentPage();
  const own = page === "settings" ? services.tekoSettings.tabButton() : element(pages[page].button);
  const play = services.playButton();
  return [page === "play" ? play : own, play, element(pages.settings.button)];
}

/** What a game controller's buttons do on the launcher's page. */
export function startController(): void {
  start({
    document,
    window,
    regions: ".switch, .field, .check",
    defaultFocus: pageFocus,
    // The game reads the same controller, and the Controls tab waits for a button of it.
    paused: () => underWay()?.kind === "play" || services.capturing(),
    actions: {
      back: gamepadBack,
      menu,
      view,
      previous: () => stepPage(-1),
      next: () => stepPage(1),
      alternate: () => {
        if (currentPage() === "play" && !openDialog()) services.chooseGame();
      },
    },
  });
}
