import { type Cancelled, request } from "../main/bridge.ts";
import type { StateRecord } from "../main/state-record.ts";

export const buildChannels = {
  "check-tools": request<[], StateRecord>(),
  "install-port": request<[], { ok: true }>(),
  "install-textures": request<[], { installed: true }>(),
  build: request<[], { ok: true }>(),
  "set-game-source": request<[source: unknown], StateRecord>(),
  "clean-preview": request<[], { ok: true }>(),
  clean: request<[], { ok: true } | Cancelled>(),
  "remove-build-tools": request<[], StateRecord | Cancelled>(),
  "choose-rom": request<[], StateRecord>(),
  "choose-team-disc": request<[], StateRecord>(),
  "choose-repo": request<[], StateRecord>(),
  "choose-location": request<[], StateRecord>(),
  "set-up-anew": request<[], StateRecord>(),
  "copy-mac-command": request<[index: number], void>(),
  "show-path-folder": request<[], void>(),
};
