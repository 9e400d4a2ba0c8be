import { buildChannels } from "../build/build-channels.ts";
import { heroesChannels } from "../heroes/heroes-channels.ts";
import { integrationsChannels, integrationsEvents } from "../integrations/integrations-channels.ts";
import { jukeboxChannels, jukeboxEvents } from "../jukebox/jukebox-channels.ts";
import type { Snapshot } from "../jukebox/snapshot.ts";
import type { Answers } from "../main/bridge.ts";
import { mainChannels, mainEvents } from "../main/main-channels.ts";
import { onlineChannels, onlineEvents } from "../online/online-channels.ts";
import { packsChannels } from "../packs/packs-channels.ts";
import { playChannels, playEvents } from "../play/play-channels.ts";
import { pokedexChannels } from "../pokedex/pokedex-channels.ts";
import { pokemonChannels } from "../pokemon/pokemon-channels.ts";
import { portChannels, portEvents } from "../port/port-channels.ts";
import { savesChannels } from "../saves/saves-channels.ts";
import { storyChannels } from "../story/story-channels.ts";
import { teamsChannels } from "../teams/teams-channels.ts";
import { tradesChannels, tradesEvents } from "../trades/trades-channels.ts";

/** Every request and every event: the page's `teko` object and the main process's answers are made from these. */
export const REQUESTS = {
  ...mainChannels,
  ...portChannels,
  ...buildChannels,
  ...playChannels,
  ...savesChannels,
  ...packsChannels,
  ...pokedexChannels,
  ...teamsChannels,
  ...tradesChannels,
  ...integrationsChannels,
  ...jukeboxChannels,
  ...heroesChannels,
  ...onlineChannels,
  ...storyChannels,
  ...pokemonChannels,
};
export const EVENTS = {
  ...mainEvents,
  ...portEvents,
  ...playEvents,
  ...tradesEvents,
  ...integrationsEvents,
  ...jukeboxEvents,
  ...onlineEvents,
};

export type Channel = keyof typeof REQUESTS;
export type ResultOf<C extends Channel> = (typeof REQUESTS)[C]["result"];
type EventName = keyof typeof EVENTS;
export type Handlers = Answers<typeof REQUESTS>;
type Payloads = { [E in EventName]: (typeof EVENTS)[E]["payload"] };

/** Methods and subscriptions whose names are not their channel's in camel case. */
const NAMES = {
  "gc-adapter-allow": "allowGcAdapter",
  "gc-adapter-copy-command": "copyGcAdapterCommand",
  "gc-adapter-open-zadig": "openZadig",
  "pokemon-change-form": "changeForm",
  "jukebox-playlists-save": "jukeboxSavePlaylists",
  "changelog-seen": "markChangelogSeen",
  "report-offer-manual": "manualReportOffer",
  "window-minimize": "minimizeWindow",
  "window-toggle-maximize": "toggleMaximize",
  "window-toggle-full-screen": "toggleFullScreen",
  "window-close": "closeWindow",
  "on-together-state": "onTogether",
} as const;

type Camel<Name extends string> = Name extends `${infer First}-${infer Rest}`
  ? `${First}${Capitalize<Camel<Rest>>}`
  : Name;
type NameOf<Name extends string> = Name extends keyof typeof NAMES ? (typeof NAMES)[Name] : Camel<Name>;

function nameOf(name: string): string {
  if (name in NAMES) return NAMES[name as keyof typeof NAMES];
  return name.replace(/-(.)/g, (_, letter: string) => letter.toUpperCase());
}
export const methodOf = (channel: Channel): string => nameOf(channel);
export const subscriptionOf = (event: string): string => nameOf(`on-${event}`);

type Methods = {
  [C in Channel as NameOf<C>]: (...args: (typeof REQUESTS)[C]["args"]) => Promise<ResultOf<C>>;
};
type Subscriptions = {
  [E in EventName as NameOf<`on-${E}`>]: (callback: (payload: Payloads[E]) => void) => void;
};
type Made = Omit<Methods & Subscriptions, "importDolphinSave" | "onJukeboxWindow">;

// The floors below name the whole, which starts empty there, and only here is it known what it holds.
declare module "../main/events.ts" {
  interface Events extends Payloads {}
}
declare module "../page/bridge.ts" {
  interface Teko extends Made {
    /** Dropped files, or nothing to have the main process ask for them. */
    importDolphinSave(files?: File[]): Promise<ResultOf<"import-dolphin-save">>;
    onJukeboxWindow(callback: (open: boolean, handoff: Snapshot | null) => void): void;
    /** The path of a dropped file, or null for one that isn't on this computer. */
    droppedPath(file: File): string | null;
    zoomFactor(): number;
  }
}
