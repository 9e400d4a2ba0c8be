/** How the main window was left, for the next start. */
const MODES = ["normal", "maximized", "fullscreen"] as const;
export type WindowMode = (typeof MODES)[number];

export const normalize = (value: unknown): WindowMode => MODES.find((mode) => mode === value) ?? "normal";

/** Full screen wins: a maximised window put in full screen reports both. */
export function modeOf(window: { isFullScreen(): boolean; isMaximized(): boolean } | null): WindowMode {
  if (window?.isFullScreen()) return "fullscreen";
  return window?.isMaximized() ? "maximized" : "normal";
}
