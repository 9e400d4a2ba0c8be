import { Menu, type MenuItemConstructorOptions } from "electron";

/** Electron's own entries would name the program as its data folder is named. */
const MAC_MENU: MenuItemConstructorOptions[] = [
  {
    role: "appMenu",
    submenu: [
      { role: "about", label: "About Quarn Launcher" },
      { type: "separator" },
      { role: "services" },
      { type: "separator" },
      { role: "hide", label: "Hide Quarn Launcher" },
      { role: "hideOthers" },
      { role: "unhide" },
      { type: "separator" },
      { role: "quit", label: "Quit Quarn Launcher" },
    ],
  },
  { role: "fileMenu" },
  { role: "editMenu" },
  { role: "windowMenu" },
];

/**
 * Electron's own menu closes the window on Ctrl+W, in the middle of a build too, and opens the developer tools.
 * A Mac needs one all the same: copy, paste, quit and closing the window work through it, and there the
 * launcher goes on without its window.
 */
export function replaceDefaultMenu(): void {
  const onMac = process.platform === "darwin";
  Menu.setApplicationMenu(onMac ? Menu.buildFromTemplate(MAC_MENU) : null);
}
