/*
 * Takes pictures of states that are hard to reach in a real world, by giving the page a made-up
 * state record and made-up answers. `scene` opens the windows and hands its `show` to one part
 * after another; a part shows a state, brings the page to the right place and takes its picture.
 * Only one window is open at a time, so a part has to finish with a page before it shows the next.
 */
import type { Page } from "playwright-core";
import type { ActivityEntry } from "../../src/main/logs/activity-log.ts";
import type { ReportOffer } from "../../src/main/state-record.ts";
import { longPathProblem } from "../../src/port/path-problems.ts";
import { ONLINE, stateRecord } from "../../world/page/page-state.ts";
import { type PageWindow, pageWindows } from "../../world/page/page-window.ts";
import { take } from "../taking.ts";

/** What a world shows only for a moment or on another system: the page is told of it. */

type Parts = NonNullable<Parameters<typeof stateRecord>[0]>;
type Answer = () => unknown;
type Show = (parts: Parts, answers?: Record<string, Answer>) => Promise<PageWindow>;

/**
 * The base for the setup states: the parts below spread it and override what has been done by
 * then.
 */
const NEWCOMER: Parts = {
  repoReady: false,
  romReady: false,
  binaryReady: false,
  tools: { ready: false, mode: "missing" },
  config: { rom: "", completedSetup: false },
};
const DISC_PAGES = ["pokedex", "customize", "story", "jukebox"];
/**
 * The channels through which pages ask for their content. `withoutContent` answers them all alike.
 */
const READINGS = ["pokedex", "pokemon-page", "hero-looks", "story-editor", "jukebox-tracks", "changelog"];
const FAILURE = "The game stopped while it was starting its graphics.";

const LINES: [ActivityEntry["stream"], string][] = [
  ["launcher", "Build Pokémon Colosseum"],
  ["stdout", "[211/503] Building C object src/battle/fight_menu.c.o"],
  ["stderr", "src/battle/fight_menu.c:88:7: warning: unused variable 'slot'"],
  ["stdout", "[212/503] Building C object src/battle/fight_timer.c.o"],
];
/**
 * Numbered from 1 in the order of `LINES`, so the four lines get 1 to 4.
 */
const logs = LINES.map(([stream, text], at) => ({ id: at + 1, sequence: at + 1, stream, text }));

async function settingUp(show: Show): Promise<void> {
  const withFiles: Parts = { ...NEWCOMER, repoReady: true, tools: { ready: true, mode: "private" } };
  await take((await show(withFiles)).page, "setup-disc");
  // The spread is shallow: this `config` replaces the newcomer's as a whole, and with it goes the
  // empty `rom`.
  const withDisc: Parts = { ...withFiles, romReady: true, config: { completedSetup: false } };
  await take((await show(withDisc)).page, "setup-install");

  const mac = await show({
    ...NEWCOMER,
    platform: { name: "macOS", id: "macos", renderers: ["metal"] },
    tools: {
      ready: false,
      mode: "missing",
      checked: true,
      managed: true,
      appleReady: false,
      requirements: [{ id: "apple", label: "Apple's command line tools", ready: false }],
      commands: "xcode-select --install\nsoftwareupdate --install-rosetta",
    },
  });
  await mac.page.click("#play-button");
  await take(mac.page, "dialog-mac-help");

  // Six times 26 characters, with 13 before and 19 after them, make a path of 188 characters.
  // `platform` has it judged as on Windows, whatever system takes the pictures.
  const deep = `C:\\Users\\Rei\\${"Documents and old backups\\".repeat(6)}Quarn Launcher\\game`;
  const { page } = await show({ ...NEWCOMER, pathProblem: longPathProblem(deep, { platform: "win32" }) });
  // The dialog may be open already; pressing Play is only the way to it if not.
  if (await page.isHidden("#path-problem")) await page.click("#play-button");
  await take(page, "dialog-path-problem");
}

async function atWork(show: Show): Promise<void> {
  const full = await show({
    usage: { online: 1234, playing: 310 },
    game: { needsUpdate: true, availableVersion: "2026.12.1" },
    appUpdate: { state: "ready", kind: "auto", version: "1.1.0", percent: null, message: "Update ready." },
  });
  // Set straight on the document, as no controller takes part. It stays for the picture of the
  // menu too.
  await full.page.evaluate(() => document.documentElement.classList.add("gamepad-active"));
  await take(full.page, "frame-full");
  await full.page.click("#play-more");
  await take(full.page, "play-menu");

  const task = { kind: "build", label: "", detail: "Compiling", percent: 42, canStop: true } as const;
  const { page } = await show({ logs, binaryReady: false, active: { ...task, startedAt: Date.now() } });
  await take(page, "play-building");
  // The button toggles, so pressing it while the log is open would close it.
  if (await page.isHidden("#console")) await page.click("#console-toggle");
  await take(page, "log-drawer");
}

async function failing(show: Show): Promise<void> {
  const { page, push } = await show({ chosen: "xd" });
  const offer: ReportOffer = {
    id: "1",
    kind: "crash",
    label: "Play",
    message: FAILURE,
    game: "Pokémon XD",
    crashReport: true,
    logSize: 48_000,
  };
  // Both offers carry the id "1" and the same message, so they tell of one failure.
  await push("opengl-offer", { id: "1", message: FAILURE, again: "play" });
  await push("report-offer", offer);
  await take(page, "dialog-send-logs");
  await page.keyboard.press("Escape");
  await page.click("#settings-cog");
  // A search that no setting matches, which brings up the empty result.
  await page.getByRole("searchbox").fill("zzz");
  await take(page, "settings-nothing-found");
}

async function takeEach(page: Page, state: string, pages: readonly string[]): Promise<void> {
  for (const name of pages) {
    // "pokedex" gives `#nav-pokedex` and `#page-pokedex`. The changelog has no entry of that form
    // and needs its own pair.
    const [button, section] =
      name === "changelog" ? ["#open-changelog", "#changelog"] : [`#nav-${name}`, `#page-${name}`];
    await page.click(button);
    // The message may stand on the page or on its stage, and more than once; `first` keeps
    // Playwright from refusing several matches.
    await page.locator(section).locator(".page-state, .stage-message").first().waitFor();
    await take(page, `${name}-${state}`);
  }
}

async function withoutContent(show: Show): Promise<void> {
  // Makes one record with the same answer under every channel in `READINGS`.
  const all = (answer: Answer) => Object.fromEntries(READINGS.map((channel) => [channel, answer]));
  // The promise is made anew for each question. One rejected ahead of time would count as
  // unhandled until a page asked.
  const fail = all(() => Promise.reject(new Error("Your disc image can't be read.")));
  // A promise that never settles keeps the page waiting for as long as the picture takes.
  const wait = all(() => new Promise(() => {}));
  await takeEach((await show(NEWCOMER, fail)).page, "no-disc", DISC_PAGES);
  // These two runs have a disc and so also visit the Pokémon page and the changelog, which the run
  // without a disc leaves out.
  await takeEach((await show({}, wait)).page, "waiting", [...DISC_PAGES, "pokemon", "changelog"]);
  await takeEach((await show({}, fail)).page, "failed", [...DISC_PAGES, "pokemon", "changelog"]);
}

async function aloneOnline(show: Show): Promise<void> {
  // The channels fail or come back empty in their own ways: the online rooms with an error, the
  // others with empty lists.
  const answers = {
    "online-rooms": () => Promise.reject(new Error("No answer.")),
    "together-rooms": () => [],
    "replays-list": () => ({ folder: "/replays", keep: 50, replays: [], game: "colosseum" }),
  };
  const { page } = await show({ online: ONLINE }, answers);
  await page.click("#nav-online");
  for (const mode of ["coop", "battles", "replays"]) {
    await page.click(`#online-tab-${mode}`);
    await take(page, `online-${mode}-empty`);
  }
}

/**
 * Takes no folder, although each scene is given one: the states here need no world on disk.
 */
export async function scene(): Promise<void> {
  const windows = await pageWindows();
  let open: PageWindow | undefined;
  const show: Show = async (parts, answers) => {
    // The window before is released first, so pages from an earlier `show` must not be used any
    // more.
    open?.release();
    const always = {
      "dismiss-report": () => undefined,
      "game-logos": () => ({}),
      "jukebox-game": () => "colosseum",
    };
    // A part's own answers come last and win over the standing ones.
    open = await windows.open({ record: stateRecord(parts), answers: { ...always, ...answers } });
    return open;
  };
  try {
    // One after another, since the parts share `open`; side by side they would release each
    // other's windows.
    for (const part of [settingUp, atWork, failing, withoutContent, aloneOnline]) await part(show);
  } finally {
    await windows.close();
  }
}
