import { Menu } from "electron";

/**
 * Electron's own menu closes the window on Ctrl+W, in the middle of a build too, and opens the developer tools.
 * A Mac needs one all the same: copy, paste and quit work through it.
 */
export function replaceDefaultMenu(): void {
  const onMac = process.platform === "darwin";
  Menu.setApplicationMenu(
    onMac
      ? Menu.buildFromTemplate([{ role: "appMenu" }, { role: "editMenu" }, { role: "windowMenu" }])
      : null,
  );
}
