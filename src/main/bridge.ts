import type { BakedClip } from "../formats/models/model-data.ts";
import type { RenderedSong } from "../formats/sound/songs.ts";
import type { HeroLooks, HeroModel, HeroMotion } from "../heroes/customize/answers.ts";
import type { CharacterEntry } from "../heroes/import/character.ts";
import type { Looks } from "../heroes/looks/looks-record.ts";
import type { AdapterAllowed } from "../integrations/adapter/adapter-check.ts";
import type { AdapterStatus } from "../integrations/adapter/gc-adapter.ts";
import type { WhatsNew } from "../integrations/changelog/changelog.ts";
import type { LinkAnswer } from "../integrations/links.ts";
import type { SteamAdded } from "../integrations/steam/add-to-steam.ts";
import type { SteamStatus } from "../integrations/steam/steam-status.ts";
import type { AppUpdate } from "../integrations/updates/app-update.ts";
import type { ChannelEntry } from "../integrations/updates/update-channel.ts";
import type { Lane } from "../jukebox/lanes.ts";
import type { Playlists } from "../jukebox/playlists.ts";
import type { Snapshot } from "../jukebox/snapshot.ts";
import type { SoundtrackState } from "../jukebox/soundtrack.ts";
import type { Track } from "../jukebox/tracks.ts";
import type { Entered } from "../online/battle/enter-room.ts";
import type { Hosted } from "../online/coop/live-host.ts";
import type { TogetherSnapshot } from "../online/coop/story-coop.ts";
import type { OnlineState } from "../online/online-state.ts";
import type { ImportedReplays, ReplaysState } from "../online/replays/replays.ts";
import type { ReplayControl } from "../online/replays/watch-replay.ts";
import type { CoopRow, RoomRow } from "../online/rooms/room-rows.ts";
import type { LookModel, PokedexList, PosedModel } from "../pokedex/entries.ts";
import type { EcardState } from "../pokemon/ecards/ecard-requests.ts";
import type { EditOpened } from "../pokemon/editor/editor-requests.ts";
import type { FoundSave } from "../pokemon/gba/found-saves.ts";
import type { GbaFileKind } from "../pokemon/gba/gba-requests.ts";
import type { ImportAction, Imported, ImportWindowView } from "../pokemon/import/view.ts";
import type { PokemonPageView } from "../pokemon/model/view.ts";
import type { FormChange } from "../rules/forms.ts";
import type { BackupResult } from "../saves/backups/backups.ts";
import type { Restored } from "../saves/backups/restore.ts";
import type { DolphinExport, DolphinImport } from "../saves/dolphin/dolphin-tasks.ts";
import type { EditSaved } from "../saves/editor/edit-save.ts";
import type { PokemonIdentity } from "../saves/pokemon/identity.ts";
import type { GameId } from "../settings/games.ts";
import type { Socket } from "../settings/gba.ts";
import type { OnlineSetup } from "../settings/online-setup.ts";
import type { CoopRequest } from "../settings/together.ts";
import type { RandomizerApplied } from "../story/runs/randomizer-requests.ts";
import type { StoryView } from "../story/story-data.ts";
import type { EditorState, GameVersions } from "../story/versions/editor-state.ts";
import type { BuilderData } from "../teams/battle-data/shapes.ts";
import type { LocalTradeAction, LocalTradesView } from "../trades/local/view.ts";
import type { OnlineTradeAction, OnlineTradesView } from "../trades/online/view.ts";
import type { ShadowtradeView } from "../trades/shadowtrade/view.ts";
import type { ShownModel } from "../turntable/shown-model.ts";
import type { ActivityEntry } from "./logs/activity-log.ts";
import type { LaunchResult } from "./programs/child-runner.ts";
import type { OpenglOffer, ReportOffer, StateRecord, TaskRecord, WindowState } from "./state-record.ts";

/**
 * Everything that crosses between the page and the main process. The page's `teko` object, the main
 * process's handlers and the pushed events are all made from the two tables below.
 */

type Request<Args extends unknown[], Result> = { args: Args; result: Result };
const request = <Args extends unknown[], Result>() => ({}) as Request<Args, Result>;

type Place = { area: string; box: number; slot: number };
export type Cancelled = { cancelled: true };

export const REQUESTS = {
  // The launcher itself
  state: request<[], StateRecord>(),
  "check-tools": request<[], StateRecord>(),
  "select-game": request<[id: string], StateRecord>(),
  "save-settings": request<[settings: Record<string, unknown>], StateRecord>(),
  stop: request<[], boolean>(),
  "setup-guide-seen": request<[], void>(),
  "save-guide-settings": request<[settings: Record<string, unknown>], StateRecord>(),
  "copy-activity-log": request<[], { copied: true }>(),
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

  // The games and their settings
  "save-prompts": request<[images: Record<string, string>], void>(),
  "open-languages": request<[], string>(),
  "open-custom-textures": request<[], string>(),

  // Building the game
  "install-port": request<[], { ok: true }>(),
  "update-port": request<[], StateRecord>(),
  "install-textures": request<[], { installed: true }>(),
  build: request<[], { ok: true }>(),
  "setup-game": request<[], StateRecord>(),
  "set-game-source": request<[source: unknown], StateRecord>(),
  "clean-preview": request<[], { ok: true }>(),
  clean: request<[], { ok: true } | Cancelled>(),
  "remove-build-tools": request<[], StateRecord | Cancelled>(),
  "choose-rom": request<[], StateRecord>(),
  "choose-repo": request<[], StateRecord>(),
  "choose-location": request<[], StateRecord>(),
  "copy-mac-command": request<[index: number], void>(),
  "show-path-folder": request<[], void>(),

  // Playing, and the memory cards
  "prepare-game": request<[], StateRecord>(),
  play: request<[], LaunchResult>(),
  "launch-game": request<[], LaunchResult>(),
  "update-and-play": request<[], LaunchResult>(),
  "play-previous": request<[], LaunchResult>(),
  "backup-saves": request<[], BackupResult | { skipped: true }>(),
  "import-dolphin-save": request<[files: string[] | null], DolphinImport | Cancelled>(),
  "export-gci-save": request<[], DolphinExport | Cancelled>(),
  "restore-saves": request<[id: string], Restored | Cancelled>(),
  "save-slot": request<
    [action: string, slot?: number],
    { slot: number } | { backup: string | null } | Cancelled
  >(),
  "open-backups": request<[], string>(),

  // The Pokédex
  pokedex: request<[], PokedexList>(),
  "pokedex-model": request<[key: string, look: string], LookModel>(),
  "pokedex-clip": request<[key: string, look: string, index: number], BakedClip>(),
  "pokedex-cry": request<[key: string], Uint8Array<ArrayBuffer>>(),
  "pokedex-save-model": request<[key: string, look: string, label: string], string | null>(),
  "game-logos": request<[], Record<GameId, string | null>>(),
  "doll-model": request<[], PosedModel>(),

  // Later generations' Pokémon
  "make-pbr-models": request<[], StateRecord>(),
  "make-usum-models": request<[], StateRecord>(),
  "install-model-textures": request<[], StateRecord>(),
  "choose-pbr-disc": request<[], StateRecord>(),
  "choose-usum-rom": request<[], StateRecord>(),
  "save-doll-icons": request<[icons: { face: string; body: string }], StateRecord>(),
  "pokedex-make-pack": request<[national: number], { key: string; name: string; folder: string }>(),
  "open-pokemon-packs": request<[], string>(),

  // The save editor
  "pokemon-edit-open": request<[place: Place], EditOpened>(),
  "pokemon-edit-save": request<
    [payload: Pick<EditOpened, "game" | "place" | "identity" | "opened" | "values">],
    EditSaved
  >(),

  // Trades
  "shadowtrade-offer": request<[place: Place], ShadowtradeView>(),
  "shadowtrade-sync": request<[], ShadowtradeView>(),
  "shadowtrade-cancel": request<[id: string], ShadowtradeView>(),
  "online-trade": request<[action: OnlineTradeAction, value?: string | Place | null], OnlineTradesView>(),
  "local-trade": request<
    [action: LocalTradeAction, value?: { game: GameId; place?: Place | null }],
    LocalTradesView
  >(),

  // The Pokémon page
  "pokemon-page": request<[], PokemonPageView>(),
  "pokemon-change-form": request<[place: Place, identity: PokemonIdentity, to: number], FormChange>(),
  "save-import": request<[action: ImportAction, value?: unknown], ImportWindowView | Imported>(),
  "ecard-state": request<[], EcardState>(),
  "ecard-next": request<[file: string | null], EcardState>(),
  "ecard-import": request<[], EcardState>(),
  "ecard-choose-folder": request<[], EcardState>(),
  "choose-gba-file": request<[kind: GbaFileKind, socket?: Socket], StateRecord>(),
  "clear-gba-file": request<[kind: GbaFileKind, socket?: Socket], StateRecord>(),
  "use-gba-save": request<[socket: Socket, file: string], StateRecord>(),
  "gba-suggestions": request<[], FoundSave[]>(),
  "open-gba-backups": request<[], string>(),
  "receive-jirachi": request<[socket: Socket], StateRecord & { message: string }>(),
  "receive-jirachi-colosseum": request<[], { message: string }>(),

  // Online battles, replays and co-op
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
  "replays-import": request<[paths: string[] | null], ImportedReplays>(),
  "replays-show": request<[file: string | null], void>(),
  "play-together": request<[request: CoopRequest], Hosted | { ok: true }>(),
  "together-state": request<[], TogetherSnapshot>(),
  "together-rooms": request<[], CoopRow[]>(),
  "together-listed": request<[listed: boolean], TogetherSnapshot>(),
  "together-copy": request<[code: string], boolean>(),
  "together-stop": request<[], boolean>(),
  "battle-data": request<[], BuilderData>(),

  // The Jukebox
  "jukebox-tracks": request<[], Track[]>(),
  "jukebox-render": request<[id: string, lane: string, most: number], RenderedSong>(),
  "jukebox-close": request<[], void>(),
  "jukebox-game": request<[], GameId>(),
  "jukebox-ludicolo-model": request<[], ShownModel | null>(),
  "jukebox-ludicolo-clip": request<[index: number], BakedClip>(),
  "jukebox-miror-model": request<[], ShownModel | null>(),
  "jukebox-miror-clip": request<[index: number], BakedClip>(),
  "jukebox-playlists": request<[], Playlists>(),
  "jukebox-playlists-save": request<[list: Playlists, game: string], Playlists>(),
  "jukebox-window-open": request<[snapshot: Snapshot | null], true>(),
  "jukebox-window-take": request<[], Snapshot | null>(),
  "jukebox-window-report": request<[snapshot: Snapshot | null], void>(),
  "jukebox-window-close": request<[], true>(),
  "jukebox-window-state": request<[], boolean>(),
  "soundtrack-state": request<[], SoundtrackState>(),
  "soundtrack-replace": request<[id: string], SoundtrackState>(),
  "soundtrack-restore": request<[id: string], SoundtrackState>(),
  "soundtrack-open": request<[], string>(),

  // Heroes
  "hero-model": request<[id: string, kind: string], HeroModel>(),
  "hero-clip": request<[id: string, motion: string, wesMoves: boolean], HeroMotion>(),
  "hero-save-model": request<[id: string, kind: string], string | null>(),
  "hero-close": request<[], void>(),
  "hero-import-model": request<[], CharacterEntry | null>(),
  "hero-remove-model": request<[id: string], boolean>(),
  "hero-import-roles": request<[id: string, roles: unknown], CharacterEntry>(),
  "hero-looks": request<[], HeroLooks>(),
  "save-hero-looks": request<[looks: Looks], Looks>(),
  "hero-preset-copy": request<[text: string], true>(),
  "hero-preset-paste": request<[], string>(),
  "hero-preset-save": request<[text: string, name: string], string | null>(),
  "hero-preset-open": request<[], string | null>(),

  // The story editor and the randomizer
  "story-editor": request<[], EditorState & { data: StoryView }>(),
  "story-editor-save": request<[entry: GameVersions], GameVersions | null>(),
  "story-editor-export": request<[id: string, game: GameId], { file: string } | Cancelled>(),
  "story-editor-import": request<
    [paths: string[] | null, game: GameId],
    (EditorState & { imported: string[] }) | Cancelled
  >(),
  "story-trainer-model": request<[model: number], PosedModel | null>(),
  "randomizer-new-seed": request<[], string>(),
  "randomizer-spoilers": request<[], void>(),
  "randomizer-apply-to-save": request<[], StateRecord & { randomizerApplied: RandomizerApplied }>(),

  // Steam, the GameCube adapter and the launcher's own updates
  "add-to-steam": request<[options: { play: boolean }], SteamAdded | Cancelled>(),
  "steam-status": request<[], SteamStatus>(),
  "steam-offered": request<[prompt: "play" | "fix"], void>(),
  "gc-adapter-status": request<[], AdapterStatus>(),
  "gc-adapter-allow": request<[], AdapterAllowed>(),
  "gc-adapter-copy-command": request<[], void>(),
  "gc-adapter-open-zadig": request<[], void>(),
  "update-channels": request<[], ChannelEntry[]>(),
  changelog: request<[], WhatsNew>(),
  "changelog-seen": request<[], void>(),
  "open-changelog-page": request<[], LinkAnswer>(),
  "open-discord": request<[], LinkAnswer>(),
  "check-app-update": request<[], AppUpdate>(),
  "download-app-update": request<[], AppUpdate>(),
  "install-app-update": request<[], void>(),
  "open-releases-page": request<[], LinkAnswer>(),
};

const event = <Payload>() => ({}) as { payload: Payload };

export const EVENTS = {
  log: event<ActivityEntry>(),
  "log-reset": event<number>(),
  activity: event<TaskRecord | null>(),
  "app-update": event<AppUpdate>(),
  usage: event<{ online: number; playing: number }>(),
  online: event<OnlineState>(),
  "window-state": event<WindowState>(),
  "settings-changed": event<undefined>(),
  "pokemon-changed": event<string | undefined>(),
  shadowtrade: event<ShadowtradeView>(),
  "shadowtrade-waiting": event<GameId>(),
  "online-trades": event<OnlineTradesView>(),
  "local-trades": event<LocalTradesView>(),
  "together-state": event<TogetherSnapshot>(),
  replays: event<undefined>(),
  "report-offer": event<ReportOffer | null>(),
  "opengl-offer": event<OpenglOffer | null>(),
  "jukebox-stop": event<undefined>(),
  "jukebox-window": event<{ open: boolean; handoff: Snapshot | null }>(),
};

export type Channel = keyof typeof REQUESTS;
type ArgumentsOf<C extends Channel> = (typeof REQUESTS)[C]["args"];
export type ResultOf<C extends Channel> = (typeof REQUESTS)[C]["result"];
export type EventName = keyof typeof EVENTS;
export type PayloadOf<E extends EventName> = (typeof EVENTS)[E]["payload"];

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
export const subscriptionOf = (event: EventName): string => nameOf(`on-${event}`);

type Methods = { [C in Channel as NameOf<C>]: (...args: ArgumentsOf<C>) => Promise<ResultOf<C>> };
type Subscriptions = {
  [E in EventName as NameOf<`on-${E}`>]: (callback: (payload: PayloadOf<E>) => void) => void;
};

/** The page's side of the bridge, its global `teko`. */
export type Teko = Omit<
  Methods & Subscriptions,
  "jukeboxRender" | "replaysImport" | "replaysShow" | "importDolphinSave" | "onJukeboxWindow"
> & {
  jukeboxRender(id: string, lane?: Lane, most?: number): Promise<RenderedSong>;
  replaysImport(paths?: string[] | null): Promise<ImportedReplays>;
  replaysShow(file?: string | null): Promise<void>;
  /** Dropped files, or nothing to have the main process ask for them. */
  importDolphinSave(files?: File[]): Promise<ResultOf<"import-dolphin-save">>;
  onJukeboxWindow(callback: (open: boolean, handoff: Snapshot | null) => void): void;
  /** The path of a dropped file, or null for one that isn't on this computer. */
  droppedPath(file: File): string | null;
  zoomFactor(): number;
};

/** Who asked: the window whose page sent the request, or null once it is gone. */
export type Sender = { window: import("electron").BrowserWindow | null };

type Untrusted<Args extends unknown[]> = { [I in keyof Args]: unknown };

/**
 * The answers to the page, one for every channel. What the page sends is never trusted: every argument arrives as
 * `unknown`, so a handler can't compile without making it what it needs.
 */
export type Handlers = {
  [C in Channel]: (sender: Sender, ...args: Untrusted<ArgumentsOf<C>>) => ResultOf<C> | Promise<ResultOf<C>>;
};
