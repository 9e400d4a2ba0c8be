import { Menu } from "electron";

const MAC_MENU = ["appMenu", "fileMenu", "editMenu", "windowMenu"] as const;

/**
 * Electron's own menu closes the window on Ctrl+W, in the middle of a build too, and opens the developer tools.
 * A Mac needs one all the same: copy, paste, quit and closing the window work through it, and there the
 * launcher goes on without its window.
 */
export function replaceDefaultMenu(): void {
  const onMac = process.platform === "darwin";
  Menu.setApplicationMenu(onMac ? Menu.buildFromTemplate(MAC_MENU.map((role) => ({ role }))) : null);
}
