/** Every event and what comes with it: `src/app/channels.ts` fills it with those that the features declare. */
export interface Events {}

type Push = (event: keyof Events, payload: unknown) => void;

let push: Push = () => {};

/** Names where events go: the main window's page. Without one they are dropped, never queued. */
export function sendEventsTo(receiver: Push): void {
  push = receiver;
}

export function broadcast<E extends keyof Events>(
  event: E,
  ...payload: undefined extends Events[E] ? [Events[E]?] : [Events[E]]
): void {
  push(event, payload[0]);
}
