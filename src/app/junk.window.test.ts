/*
 * Sends unsuitable values to the launcher's request channels, once in a world that was just set up
 * and once in one with discs, games and saves. `CALLS` turns each value of `JUNK` into argument
 * lists for a channel, `refusals` sends them from a page and gathers the error messages, and
 * `standsJunk` compares the files before and after. Each refusal has to read as a sentence, no
 * file may change, and neither the log nor the pages may report an error. The Jukebox's window
 * comes last, because a request in its test opens it; there the channels it may not use must
 * refuse it.
 */
import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { livedInWorld, makeWorld, type World } from "../../world/index.ts";
import { JUNK } from "../../world/junk.ts";
import { isElectrons, type Launcher, openLauncher } from "../../world/launcher.ts";
import type { StateRecord } from "../main/state-record.ts";
import { DRAWN } from "../settings/prompts.ts";
import { type Channel, methodOf, REQUESTS } from "./channels.ts";

/** Whatever a page sends, on any channel and from either window, writes nothing and ends nothing. */

declare const teko: Record<string, (...args: unknown[]) => Promise<unknown>>;

/**
 * A channel without arguments becomes `never` and drops out of the union. `CALLS` is a record over
 * what remains, so a new channel that takes arguments doesn't compile until it has its calls here.
 */
type WithArguments = { [C in Channel]: (typeof REQUESTS)[C]["args"] extends [] ? never : C }[Channel];
/**
 * Turns one junk value into a list of calls, each a list of arguments. With junk j,
 * `behind(["25"])` gives `[j, j, j]` and `["25", j, j, j]`, and `within` with a `keyboard` field
 * gives `[j, j]` and `[{ keyboard: j }, j]`.
 */
type Calls = (junk: unknown) => unknown[][];

const plain: Calls = (junk) => [[junk, junk, junk]];
/** Also behind sound arguments, which get it past a handler's first refusal. */
const behind =
  (...leads: unknown[][]): Calls =>
  (junk) =>
    [[], ...leads].map((lead) => [...lead, junk, junk, junk]);
/** Also as a field of the record that the handler expects. */
const within =
  (records: (junk: unknown) => unknown[]): Calls =>
  (junk) =>
    [junk, ...records(junk)].map((first) => [first, junk]);

const SHORT_SOUND = "208";
/**
 * A place of the right shape, which brings a handler as far as the junk that comes with it.
 */
const FIRST = { area: "party", box: 0, slot: 0 };
const places = (junk: unknown) => [{ area: junk, box: junk, slot: junk }];
const snapshots = within((junk) => [{ id: "3", position: junk, volume: junk, queue: junk }]);

/** The other channels take nothing, so they are asked once. */
const CALLS: Record<WithArguments, Calls> = {
  "select-game": plain,
  "save-settings": plain,
  "save-guide-settings": plain,
  "send-report": within((junk) => [{ id: junk, note: junk, contact: junk }]),
  "dismiss-report": within((junk) => [{ id: junk, never: [junk] }]),
  "use-opengl": plain,
  "save-prompts": within((junk) => [{ keyboard: junk }]),
  "set-game-source": within((junk) => [{ port: { repository: junk, ref: junk }, decomp: junk }]),
  "copy-mac-command": plain,
  "import-dolphin-save": plain,
  "restore-saves": plain,
  "save-slot": behind(["use"], ["delete"]),
  "pokedex-model": behind(["25"]),
  "pokedex-clip": behind(["25"], ["25", "model"]),
  "pokedex-cry": plain,
  "pokedex-save-model": behind(["25"], ["25", "model"]),
  "save-doll-icons": within((junk) => [{ face: junk, body: junk }]),
  "pokedex-make-pack": plain,
  "pokemon-edit-open": within(places),
  "pokemon-edit-save": within((junk) => [{ place: FIRST, identity: junk, opened: junk, values: junk }]),
  "shadowtrade-offer": within(places),
  "shadowtrade-cancel": plain,
  "online-trade": behind(["offer"]),
  "local-trade": (junk) => [...behind(["pick"])(junk), ["pick", { game: "xd", place: junk }]],
  "pokemon-change-form": behind([FIRST]),
  "save-import": behind(["open"], ["import"]),
  "ecard-next": plain,
  "choose-gba-file": behind(["save"], ["rom"]),
  "clear-gba-file": behind(["save"], ["rom"]),
  "use-gba-save": behind([2]),
  "receive-jirachi": plain,
  "online-save": plain,
  "online-join": plain,
  "online-watch": plain,
  "online-pick": within((junk) => [[junk, junk, junk]]),
  "replays-watch": plain,
  "replays-control": within((junk) => [{ action: "seek", turn: junk, index: junk }]),
  "replays-keep": plain,
  "replays-delete": plain,
  "replays-import": within((junk) => [[junk]]),
  "replays-show": plain,
  "play-together": within((junk) => [{ mode: "join", name: junk, code: junk }]),
  "together-listed": (junk) => (junk === true ? [] : plain(junk)),
  "together-copy": plain,
  "jukebox-render": (junk) => [...plain(junk), ["3", junk, 1], [SHORT_SOUND, "now", junk]],
  "jukebox-ludicolo-clip": plain,
  "jukebox-miror-clip": plain,
  "jukebox-playlists-save": within((junk) => [[junk]]),
  "jukebox-window-open": snapshots,
  "jukebox-window-report": snapshots,
  "soundtrack-replace": plain,
  "soundtrack-restore": plain,
  "hero-model": behind(["wes"]),
  "hero-clip": behind(["wes"]),
  "hero-save-model": behind(["wes"]),
  "hero-remove-model": plain,
  "hero-import-roles": behind(["wes"]),
  "hero-import-turn": plain,
  "save-hero-looks": plain,
  "hero-preset-copy": plain,
  "hero-preset-save": plain,
  "story-editor-save": within((junk) => (Array.isArray(junk) ? [] : [{ game: "colosseum", versions: junk }])),
  "story-editor-export": (junk) => [...plain(junk), [junk, "colosseum"]],
  "story-editor-import": (junk) => [...plain(junk), [junk, "colosseum"], [[junk], "colosseum"]],
  "story-trainer-model": (junk) => [...plain(junk), [junk, "colosseum"]],
  "add-to-steam": within((junk) => [{ play: junk }]),
  "steam-offered": plain,
};

/** These take nothing and rightly act, whatever comes with them. They are asked only where they must be refused. */
const ALWAYS_ACT: Channel[] = [
  "window-minimize",
  "window-toggle-maximize",
  "window-toggle-full-screen",
  "window-close",
  "jukebox-window-close",
  "setup-guide-seen",
  "changelog-seen",
];
/** So do these, once there is a disc, a game, a save and a server. */
const ACT_WHEN_LIVED_IN: Channel[] = [
  "install-port",
  "update-port",
  "install-textures",
  "install-model-textures",
  "build",
  "setup-game",
  "prepare-game",
  "play",
  "launch-game",
  "update-and-play",
  "play-previous",
  "backup-saves",
  "randomizer-apply-to-save",
  "online-create",
  "download-app-update",
  "install-app-update",
];

const CHANNELS = Object.keys(REQUESTS) as Channel[];
const takesArguments = (channel: Channel): channel is WithArguments => channel in CALLS;
/**
 * Anchored at both ends, so the whole name counts: `window-state` and `pokedex-clip` fit, while
 * `window-close` and `pokedex-cry` don't and must be refused.
 */
const JUKEBOX_ASKS =
  /^(state|window-(state|toggle-full-screen)|pokedex(-model|-clip)?|(jukebox|soundtrack)-.+)$/;
const NOT_HERE = "Only the launcher's main window can ask this.";

/** A refusal for the player, and not the system's words or those about a value that nobody looked at. */
const isSentence = (message: string): boolean =>
  /^(Error invoking remote method '[^']+': Error: |Drop ).+[.?]$/s.test(message) &&
  !/\bE[A-Z]+: |\[object |undefined/.test(message);

/** Every file by what it holds, or a disc by its time; the log goes on by itself. */
function files(at: string, found = new Map<string, string>(), isOther = (_name: string) => false) {
  // Also walks into folders, adding to the same map. `isOther` isn't handed down, so it leaves out
  // names at the top level alone, while `logs` is skipped at any depth.
  for (const name of readdirSync(at)) {
    if (name === "logs" || isOther(name)) continue;
    const path = join(at, name);
    const file = statSync(path, { throwIfNoEntry: false });
    // A file can vanish between the listing and this look at it. It then counts as absent instead
    // of ending the walk.
    if (!file) continue;
    if (file.isDirectory()) files(path, found);
    else if (file.size > 2 ** 20) found.set(path, `${file.size} ${file.mtimeMs}`);
    else found.set(path, createHash("sha256").update(readFileSync(path)).digest("hex"));
  }
  return found;
}

/** The refusals that a channel gives to its junk. */
function refusals(page: Page, channel: Channel): Promise<string[]> {
  // `flatMap` joins the calls for all junk values into one list. A channel without arguments gets
  // a single call, with the whole of `JUNK` as its arguments in reverse order.
  const calls = takesArguments(channel) ? JUNK.flatMap(CALLS[channel]) : [JUNK.toReversed()];
  return page.evaluate(
    async ([method, calls]) => {
      const said = new Set<string>();
      // Calls go one after another, and one that succeeds adds nothing: what it may have done
      // shows in the files. The set keeps a message once, however many values caused it.
      for (const args of calls) await teko[method]!(...args).catch(({ message }: Error) => said.add(message));
      return [...said];
    },
    [methodOf(channel), calls] as const,
  );
}

async function bareWorld(folder: string): Promise<World> {
  const world = await makeWorld(folder);
  // The same world is closed again in `afterAll`, so `close` has to bear a second call.
  await world.close();
  // Without build tools no task gets far enough to write what it should.
  writeFileSync(join(world.app, "data", "tool-assets.json"), JSON.stringify({ toolset: "", platforms: {} }));
  return world;
}

describe.each([
  ["on a first start", bareWorld, ALWAYS_ACT],
  ["with discs, games and saves", livedInWorld, [...ALWAYS_ACT, ...ACT_WHEN_LIVED_IN]],
])("%s", (_, make, acting) => {
  const folder = mkdtempSync(join(tmpdir(), "junk-"));
  let world: World;
  let launcher: Launcher;
  const pageErrors: string[] = [];

  beforeAll(async () => {
    world = await make(folder);
    const programs = join(folder, "programs");
    mkdirSync(programs);
    // An empty script that is found first on `PATH`, so a request to open a file or a link starts
    // no real program.
    writeFileSync(join(programs, "xdg-open"), "#!/bin/sh\n", { mode: 0o755 });
    const env = { ...world.env, PATH: `${programs}:${process.env.PATH}` };
    // The page draws the button prompts at every start: earlier ones would hide that these are still to come.
    const prompts = join(world.data, "prompts");
    rmSync(prompts, { recursive: true, force: true });
    launcher = await openLauncher({ ...world, env });
    // Listens on the context and not on the page, so errors in the Jukebox's window are caught as
    // well.
    const pages = launcher.page.context();
    pages.on("weberror", (thrown) => pageErrors.push(String(thrown.error())));
    pages.on("console", (message) => {
      if (message.type() === "error") pageErrors.push(message.text());
    });
    // Every dialog closes unanswered.
    await launcher.main.evaluate(({ dialog }) => {
      dialog.showOpenDialog = async () => ({ canceled: true, filePaths: [] });
      dialog.showSaveDialog = async () => ({ canceled: true, filePath: "" });
      dialog.showMessageBox = async () => ({ response: 0, checkboxChecked: false });
    });
    // Asked before the first look at the files, so that whatever these write isn't blamed on the
    // junk.
    await launcher.page.evaluate(() =>
      Promise.all([teko.setupGuideSeen!(), teko.markChangelogSeen!(), teko.gameLogos!()]),
    );
    await launcher.page.evaluate(() => localStorage.setItem("teko.jukebox.chamber", "off"));
    const isWritten = (style: string) =>
      statSync(join(prompts, `${style}.png`), { throwIfNoEntry: false })?.size;
    // An empty file has size 0 and counts as not yet written. Waiting for all of them keeps a late
    // one from looking like a change made by junk.
    await vi.waitUntil(() => DRAWN.every(isWritten), 30_000);
  });
  afterAll(async () => {
    await launcher.close();
    await world.close();
    rmSync(folder, { recursive: true, force: true });
  });

  async function standsJunk(page: Page, channels: Channel[]): Promise<void> {
    // Builds a fresh map each time, first from the data folder without Electron's own files and
    // then from the home folder.
    const kept = () => files(world.home, files(world.data, new Map(), isElectrons));
    const before = kept();
    const faults: string[] = [];
    // The channels that rightly act are left out, as their work would change files and make the
    // comparison below mean nothing.
    for (const channel of channels.filter((one) => !acting.includes(one))) {
      const wrong = (await refusals(page, channel)).filter((message) => !isSentence(message));
      // Names the channel with each fault and cuts the message to 200 characters, so a failure can
      // be read without the whole junk value in it.
      faults.push(...wrong.map((message) => `${channel}: ${message.slice(0, 200)}`));
    }
    expect(faults).toEqual([]);
    const after = kept();
    // Paths from both sides, so that a new file and a deleted one count too: one of the two maps
    // then gives undefined.
    const paths = new Set([...before.keys(), ...after.keys()]);
    expect([...paths].filter((path) => before.get(path) !== after.get(path))).toEqual([]);
    const { logs } = (await launcher.page.evaluate(() => teko.state!())) as StateRecord;
    expect(logs.filter(({ text }) => /^(Uncaught|Launcher warning)/.test(text))).toEqual([]);
    // The list isn't emptied between tests, so an error that comes late still fails one of the
    // next tests in the same world.
    expect(pageErrors).toEqual([]);
  }

  // `jukebox-window-open` is kept for the last test, which waits for the window that it opens.
  const inMain = CHANNELS.filter((channel) => channel !== "jukebox-window-open");

  test("junk with a request that takes nothing", () =>
    standsJunk(
      launcher.page,
      inMain.filter((channel) => !takesArguments(channel)),
    ));

  test("junk in place of arguments", () => standsJunk(launcher.page, inMain.filter(takesArguments)));

  test("junk from the Jukebox's window, which may ask for music and little else", async () => {
    // The wait for the new page begins before the junk is sent, or a window that opens quickly
    // would be missed.
    const [jukebox] = await Promise.all([
      launcher.page.context().waitForEvent("page"),
      standsJunk(launcher.page, ["jukebox-window-open"]),
    ]);
    // The window exists before its script has run, and the calls below need `teko` to be there.
    await jukebox.waitForFunction(() => "teko" in window);
    const own = CHANNELS.filter((channel) => JUKEBOX_ASKS.test(channel));
    const others = CHANNELS.filter((channel) => !own.includes(channel));
    // A refusal becomes its message and a success its value. Here even the channels that always
    // act are asked, since in this window each of `others` must be refused.
    const answers = await jukebox.evaluate(
      (methods) => Promise.all(methods.map((name) => teko[name]!().catch(({ message }: Error) => message))),
      others.map(methodOf),
    );
    // Compared by its end, as Electron puts its own words about the remote method before the
    // message. An answer that isn't this refusal leaves its channel in the list.
    expect(others.filter((_, at) => !String(answers[at]).endsWith(NOT_HERE))).toEqual([]);
    // `jukebox-window-close` is among `own` but also in `acting`, so `standsJunk` passes it over
    // and the window stays open for the rest.
    await standsJunk(jukebox, own);
  });
});
