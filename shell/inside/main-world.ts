/**
 * Runs in the page's own world before any of its scripts. It puts there what the preload script exposes,
 * and carries calls across to it over events whose names nobody else on the page knows.
 */
declare const SHELL_SECRET: string;

type Answer = { call: number; value?: unknown; error?: string; later?: boolean };
type Message =
  | ({ kind: "answer" } & Answer)
  | { kind: "expose"; key: string; shape: unknown }
  | { kind: "callback"; callback: number; args: unknown[] };

// The page could replace any of these later; what was taken now stays whole.
const { CustomEvent: Call, Error: Failure, Object: Objects, Promise: Later, window: page } = globalThis;
const dispatch = page.dispatchEvent.bind(page);
const callbacks: ((...args: unknown[]) => void)[] = [];
const answers = new Map<number, Answer>();
const later = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
let calls = 0;

function call(path: string[], args: unknown[]): unknown {
  const id = ++calls;
  const functions: [number, number][] = [];
  const values = args.map((value, place) => {
    if (typeof value !== "function") return value;
    functions.push([place, callbacks.push(value as () => void) - 1]);
    return null;
  });
  dispatch(new Call(`${SHELL_SECRET}-call`, { detail: { call: id, path, args: values, functions } }));
  const answer = answers.get(id);
  answers.delete(id);
  if (!answer) throw new Failure("An object could not be cloned.");
  if (answer.later) return new Later((resolve, reject) => later.set(id, { resolve, reject }));
  if (answer.error !== undefined) throw new Failure(answer.error);
  return answer.value;
}

/** Builds the exposed object from its outline, in which every function is the text "function". */
function build(shape: unknown, path: string[]): unknown {
  if (shape === "function") return (...args: unknown[]) => call(path, args);
  if (shape === null || typeof shape !== "object") return undefined;
  if ("value" in shape) return shape.value;
  const { fields } = shape as { fields: [string, unknown][] };
  return Objects.freeze(
    Objects.fromEntries(fields.map(([name, field]) => [name, build(field, [...path, name])])),
  );
}

page.addEventListener(`${SHELL_SECRET}-page`, (event) => {
  const message = (event as CustomEvent<Message>).detail;
  if (message.kind === "expose") {
    Objects.defineProperty(page, message.key, {
      value: build(message.shape, [message.key]),
      enumerable: true,
    });
  } else if (message.kind === "callback") {
    callbacks[message.callback]?.(...message.args);
  } else {
    const waiting = later.get(message.call);
    if (!waiting) return void answers.set(message.call, message);
    later.delete(message.call);
    if (message.error === undefined) waiting.resolve(message.value);
    else waiting.reject(new Failure(message.error));
  }
});

export {};
