import type { MenuItemConstructorOptions } from "electron";

let chosen = false;

/** The browser's window has no menu; it is only noted that the launcher has put Electron's own away. */
export const Menu = {
  buildFromTemplate: (items: MenuItemConstructorOptions[]) => ({ items }),
  setApplicationMenu(_menu: unknown): void {
    chosen = true;
  },
};

export const hasDefaultMenu = (): boolean => !chosen;
