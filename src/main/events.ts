import type { EventName, PayloadOf } from "./bridge.ts";

type Push = (event: EventName, payload: unknown) => void;

let push: Push = () => {};

/** Names where events go: the main window's page. Without one they are dropped, never queued. */
export function sendEventsTo(receiver: Push): void {
  push = receiver;
}

export function broadcast<E extends EventName>(
  event: E,
  ...payload: undefined extends PayloadOf<E> ? [PayloadOf<E>?] : [PayloadOf<E>]
): void {
  push(event, payload[0]);
}
