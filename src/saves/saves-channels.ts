import { type Cancelled, request } from "../main/bridge.ts";
import type { BackupResult } from "./backups/backups.ts";
import type { Restored } from "./backups/restore.ts";
import type { DolphinExport, DolphinImport } from "./dolphin/dolphin-tasks.ts";

export type SlotChange = { slot: number } | { backup: string | null };

export const savesChannels = {
  "backup-saves": request<[], BackupResult | { skipped: true }>(),
  "import-dolphin-save": request<[files: string[] | null], DolphinImport | Cancelled>(),
  "export-gci-save": request<[], DolphinExport | Cancelled>(),
  "restore-saves": request<[id: string], Restored | Cancelled>(),
  "save-slot": request<[action: string, slot?: number], SlotChange | Cancelled>(),
  "open-backups": request<[], string>(),
};
