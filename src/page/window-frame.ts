import type { WindowState } from "../main/state-record.ts";
import { teko } from "./bridge.ts";
import { element, onClick, setAttribute } from "./dom.ts";
import { showError } from "./message-bar.ts";

const WINDOW_BUTTON = {
  normal: "Maximize",
  maximized: "Restore down",
  fullscreen: "Exit full screen",
} as const;

/** The middle window button: maximize, restore or leave full screen. */
function renderWindowState(value: WindowState | null | undefined): void {
  const state = value?.fullscreen ? "fullscreen" : value?.maximized ? "maximized" : "normal";
  const words = WINDOW_BUTTON[state];
  const button = element("window-maximize");
  setAttribute(button, "data-state", state);
  setAttribute(button, "aria-label", state === "normal" ? "Maximize window" : words);
  button.title = state === "fullscreen" ? words : `${words} (F11: full screen)`;
}

const drawAnswer = (request: Promise<WindowState>): void =>
  void request.then(renderWindowState).catch(showError);

export const toggleFullScreen = (): void => drawAnswer(teko.toggleFullScreen());

/**
 * A modal dialog deadens all that lies outside it, and this window has no other frame. So while one is open the
 * window's buttons, and a strip to move it by, are lent to the dialog.
 */
function keepFrameAlive(): void {
  const [bar, strip, buttons] = [element("top-bar"), element("window-strip"), element("window-buttons")];
  new MutationObserver(() => {
    const dialog = document.activeElement?.closest("dialog:modal") ?? document.querySelector("dialog:modal");
    if (strip.parentElement === (dialog ?? bar)) return;
    // They stay out of the dialog's own order for the keyboard and the controller.
    for (const button of buttons.querySelectorAll("button")) button.tabIndex = dialog ? -1 : 0;
    (dialog ?? bar).prepend(strip);
    (dialog ? strip : bar).append(buttons);
    if (dialog) strip.showPopover();
  }).observe(document.body, { subtree: true, attributeFilter: ["open"] });
}

export function wireWindowFrame(): void {
  keepFrameAlive();
  const ignore = () => {};
  onClick("window-minimize", () => void teko.minimizeWindow().catch(ignore));
  onClick("window-maximize", () => drawAnswer(teko.toggleMaximize()));
  onClick("window-close", () => void teko.closeWindow().catch(ignore));
  teko.onWindowState(renderWindowState);
}

export const askWindowState = (): void => drawAnswer(teko.windowState());
