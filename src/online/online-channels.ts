/*
 * Declares what the Online page can ask of the main side and what is pushed to it, as types for
 * arguments, answers and payloads. The handlers in online-requests.ts are checked against the
 * requests, so a renamed channel or a changed answer shows up there as a type error.
 */
import { event, request } from "../main/bridge.ts";
import type { OnlineSetup } from "../settings/online-setup.ts";
import type { CoopRequest } from "../settings/together.ts";
import type { Entered } from "./battle/enter-room.ts";
import type { Hosted } from "./coop/live-host.ts";
import type { TogetherSnapshot } from "./coop/story-coop.ts";
import type { OnlineState } from "./online-state.ts";
import type { ImportedReplays, ReplaysState } from "./replays/replays.ts";
import type { ReplayControl } from "./replays/watch-replay.ts";
import type { CoopRow, RoomRow } from "./rooms/room-rows.ts";

/**
 * The argument types describe a proper call but check nothing at run time, which is why handlers
 * convert or test what they get.
 */
export const onlineChannels = {
  "online-save": request<[setup: OnlineSetup], OnlineState>(),
  "online-rooms": request<[], RoomRow[]>(),
  "online-create": request<[], Entered>(),
  "online-join": request<[code: string], Entered>(),
  "online-watch": request<[code: string], Entered>(),
  "online-leave": request<[], void>(),
  "online-pick": request<[order: number[]], OnlineState>(),
  "replays-list": request<[], ReplaysState>(),
  "replays-watch": request<[file: string], OnlineState>(),
  "replays-control": request<[control: ReplayControl], OnlineState>(),
  "replays-keep": request<[file: string, kept: boolean], ReplaysState>(),
  "replays-delete": request<[file: string], ReplaysState>(),
  "replays-import": request<[paths?: string[] | null], ImportedReplays>(),
  "replays-show": request<[file?: string | null], void>(),
  "play-together": request<[request: CoopRequest], Hosted | { ok: true }>(),
  "together-state": request<[], TogetherSnapshot>(),
  "together-rooms": request<[], CoopRow[]>(),
  "together-listed": request<[listed: boolean], TogetherSnapshot>(),
  "together-copy": request<[code: string], boolean>(),
  "together-stop": request<[], boolean>(),
};

/**
 * A push of "together-state" carries the same snapshot as the request of that name, so either can
 * replace what the page holds. "replays" carries no data: it tells that something changed, not
 * what.
 */
export const onlineEvents = {
  online: event<OnlineState>(),
  "together-state": event<TogetherSnapshot>(),
  replays: event<undefined>(),
};
