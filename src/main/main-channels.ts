import { type Cancelled, event, request } from "./bridge.ts";
import type { ActivityEntry } from "./logs/activity-log.ts";
import type { OpenglOffer, ReportOffer, StateRecord, TaskRecord, WindowState } from "./state-record.ts";

export const mainChannels = {
  state: request<[], StateRecord>(),
  "select-game": request<[id: string], StateRecord>(),
  "save-settings": request<[settings: Record<string, unknown>], StateRecord>(),
  stop: request<[], boolean>(),
  "setup-guide-seen": request<[], void>(),
  "save-guide-settings": request<[settings: Record<string, unknown>], StateRecord>(),
  "copy-activity-log": request<[], { copied: true; isWhole: boolean }>(),
  "save-activity-log": request<[], { saved: true } | Cancelled>(),
  "window-state": request<[], WindowState>(),
  "window-minimize": request<[], { minimized: boolean }>(),
  "window-toggle-maximize": request<[], WindowState>(),
  "window-toggle-full-screen": request<[], WindowState>(),
  "window-close": request<[], void>(),
  "report-offer-manual": request<[], ReportOffer>(),
  "send-report": request<[input: { id: string; note: string; contact: string }], { id: string }>(),
  "dismiss-report": request<[input: { id: string; never: boolean }], true>(),
  "use-opengl": request<[id: string], StateRecord>(),
  "copy-crash-report": request<[], void>(),
  "open-crash-reports": request<[], string>(),
  "usage-refresh": request<[], void>(),
};

export const mainEvents = {
  log: event<ActivityEntry>(),
  "log-reset": event<number>(),
  activity: event<TaskRecord | null>(),
  "window-state": event<WindowState>(),
  "settings-changed": event<undefined>(),
  "report-offer": event<ReportOffer | null>(),
  "opengl-offer": event<OpenglOffer | null>(),
};
