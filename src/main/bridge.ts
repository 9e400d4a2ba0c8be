/**
 * What crosses between the page and the main process. Each feature declares its requests and events in its
 * `…-channels.ts`; `src/app/channels.ts` joins them, and `src/app/teko.ts` makes the page's `teko` object of them.
 */

type Request<Args extends unknown[], Result> = { args: Args; result: Result };
export const request = <Args extends unknown[], Result>() => ({}) as Request<Args, Result>;

export const event = <Payload>() => ({}) as { payload: Payload };

export type Cancelled = { cancelled: true };

/** Who asked: the window whose page sent the request, or null once it is gone. */
export type Sender = { window: import("electron").BrowserWindow | null };

type Untrusted<Args extends unknown[]> = { [I in keyof Args]: unknown };

/**
 * The answers to a feature's requests. What the page sends is never trusted: every argument arrives as `unknown`, so
 * an answer can't compile without making it what it needs.
 */
export type Answers<Requests extends Record<string, Request<unknown[], unknown>>> = {
  [C in keyof Requests]: (
    sender: Sender,
    ...args: Untrusted<Requests[C]["args"]>
  ) => Requests[C]["result"] | Promise<Requests[C]["result"]>;
};
