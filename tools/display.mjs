/** Whether this computer has a display for the launcher's window, and with it a clipboard. */
export const hasDisplay = () =>
  process.platform !== "linux" || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
