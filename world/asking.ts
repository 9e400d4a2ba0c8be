import type { Channel, Handlers, ResultOf } from "../src/app/channels.ts";
import type { Sender } from "../src/main/bridge.ts";

/** Asks a feature's answers as the page would, without a window and with whatever arguments. */
export const askerOf =
  (handlers: Partial<Handlers>) =>
  async <C extends Channel>(channel: C, ...args: unknown[]): Promise<ResultOf<C>> =>
    (handlers[channel] as (sender: Sender, ...args: unknown[]) => ResultOf<C>)({ window: null }, ...args);
