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
export function renderWindowState(value: WindowState | null | undefined): void {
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

export function wireWindowFrame(): void {
  const ignore = () => {};
  onClick("window-minimize", () => void teko.minimizeWindow().catch(ignore));
  onClick("window-maximize", () => drawAnswer(teko.toggleMaximize()));
  onClick("window-close", () => void teko.closeWindow().catch(ignore));
  teko.onWindowState(renderWindowState);
}

export const askWindowState = (): void => drawAnswer(teko.windowState());
