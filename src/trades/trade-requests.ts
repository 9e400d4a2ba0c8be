/*
 * Answers the requests of the trade channels by passing them to the trade desk. An online or local
 * request names an action, which is looked up in that kind's table and awaited, and the reply is
 * the view as it stands afterwards. Shadowtrade has a channel for each of its requests instead.
 */
import type { Answers } from "../main/bridge.ts";
import { activeGame } from "../main/preferences.ts";
import { recordOf, textOf } from "../rules/values.ts";
import type { Picked } from "../saves/model/save-model.ts";
import { placeFrom } from "../saves/pokemon/identity.ts";
import { reachSave, SHADOWTRADE } from "./trade-access.ts";
import { syncLocalTrades, syncTrades } from "./trade-timer.ts";
import { desk } from "./trades.ts";
import type { tradesChannels } from "./trades-channels.ts";

type Actions = Readonly<Record<string, (value: unknown) => unknown>>;

/**
 * A falsy value stays null, for no Pokémon picked; anything else is read as a place, with its key
 * as text.
 */
const pickedFrom = (value: unknown): Picked | null =>
  value ? { ...placeFrom(value), key: textOf(recordOf(value).key) } : null;

const ONLINE: Actions = {
  view: () => desk().online.lookAgain(),
  open(code) {
    const { local, online } = desk();
    // An open local trade gives way to the room only while it has no unfinished entries.
    if (local.isOpen && !local.entries.length) local.close();
    return online.open(activeGame().id, code === undefined || code === null ? null : String(code));
  },
  offer: (place) => desk().online.offer(pickedFrom(place)),
  ready: (shown) => desk().online.ready(shown),
  unready: () => desk().online.unready(),
  leave: () => desk().online.leave(),
  sync: () => desk().online.sync(),
};

const LOCAL: Actions = {
  // Nothing to do, since the channel replies with the view after each action.
  view: () => {},
  open() {
    if (desk().online.inRoom) throw new Error("Leave the trade room first.");
    desk().local.open();
  },
  close: () => desk().local.close(),
  pick: (value) => desk().local.pick(recordOf(value).game, pickedFrom(recordOf(value).place)),
  trade: () => desk().local.trade(),
  sync: syncLocalTrades,
};

async function act(actions: Actions, action: unknown, value: unknown): Promise<void> {
  // Own keys only: "toString", which the table inherits, is refused rather than called.
  if (!Object.hasOwn(actions, textOf(action))) throw new Error("No such trade action.");
  await actions[textOf(action)]!(value);
}

export const tradeRequests = {
  "shadowtrade-offer": (_sender, place) => {
    const access = reachSave(activeGame().id, SHADOWTRADE);
    const picked = pickedFrom(place);
    // Read as a place, anything else would send the party's first Pokémon away.
    if (!picked || !Number.isInteger(recordOf(place).slot)) throw new Error("There is no Pokémon there.");
    return desk().shadowtrade.offer(access, picked);
  },
  "shadowtrade-sync": async () => {
    // A failed sync is logged and not thrown, so the view is still given.
    await syncTrades();
    return desk().shadowtrade.view();
  },
  "shadowtrade-cancel": (_sender, id) => desk().shadowtrade.cancel(textOf(id)),
  "online-trade": async (_sender, action, value) => {
    await act(ONLINE, action, value);
    return desk().online.view();
  },
  "local-trade": async (_sender, action, value) => {
    await act(LOCAL, action, value);
    return desk().local.view(activeGame().id);
  },
} satisfies Answers<typeof tradesChannels>;
