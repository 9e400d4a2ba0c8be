import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { barriers, faintWords } from "../../../world/page-checks.ts";
import { stateRecord } from "../../../world/page-state.ts";
import { type PageWindow, pageWindows } from "../../../world/page-window.ts";
import type { StateRecord, TaskRecord } from "../../main/state-record.ts";
import type { GameId } from "../../port/games.ts";

let windows: Awaited<ReturnType<typeof pageWindows>>;
let open: PageWindow;
/** What the launcher has, as its main process would tell it. */
let record: StateRecord;
beforeAll(async () => {
  windows = await pageWindows();
});
afterEach(() => {
  expect(open.faults).toEqual([]);
  open.release();
});
afterAll(() => windows.close());

type Parts = Parameters<typeof stateRecord>[0];
type Options = Omit<NonNullable<Parameters<typeof windows.open>[0]>, "record">;

const show = async (parts: Parts = {}, { answers, ...options }: Options = {}) => {
  record = stateRecord(parts);
  const noLogos = () => ({ colosseum: null, xd: null });
  open = await windows.open({
    ...options,
    answers: { state: () => record, "game-logos": noLogos, ...answers },
  });
  return open.page;
};
const asked = () => open.requests.map(({ channel }) => channel);
const text = (id: string) => open.page.locator(`#${id}`).innerText();
const play = () => open.page.locator("#play-button");
const playWords = () => play().locator(".label").innerText();

const newcomer: Parts = {
  repoReady: false,
  romReady: false,
  binaryReady: false,
  hdVisualsReady: false,
  texturesInstalled: false,
  tools: { ready: false, mode: "missing" },
  config: { rom: "", completedSetup: false },
};
const building: TaskRecord = {
  label: "Build Pokémon Colosseum",
  detail: "Compiling",
  percent: 42,
  startedAt: Date.now(),
  canStop: true,
};
/** A request that is only answered when the test says so. */
function held() {
  let answer = () => {};
  const waiting = new Promise<void>((resolve) => {
    answer = resolve;
  });
  return { answer, request: () => waiting };
}

describe("a newcomer's way to the game", () => {
  it("takes three steps, each of which leads to the next", async () => {
    const got = (parts: Partial<StateRecord>) => () => {
      record = { ...record, ...parts };
      return record;
    };
    const build = held();
    const page = await show(
      { ...newcomer, setupGuideDue: true },
      {
        answers: {
          "install-port": got({ repoReady: true, tools: { ready: true, mode: "private" } }),
          "choose-rom": got({ romReady: true }),
          "setup-game": build.request,
          "setup-guide-seen": () => undefined,
        },
      },
    );
    expect(await text("setup-count")).toBe("Step 1 of 3");
    expect(await playWords()).toBe("Download setup files");
    await play().click();
    await expect.poll(() => text("setup-count")).toBe("Step 2 of 3");
    expect(await text("setup-disc-line")).toContain("North American Pokémon Colosseum disc (GC6E01)");
    expect(await playWords()).toBe("Choose disc image");
    await play().click();
    await expect.poll(() => text("setup-count")).toBe("Step 3 of 3");

    await page.click("#setup-back");
    expect(await text("setup-count")).toBe("Step 2 of 3");
    expect(await playWords()).toBe("Continue");
    await play().click();
    expect(asked().filter((channel) => channel === "choose-rom")).toHaveLength(1);

    await play().click();
    expect(asked()).toContain("setup-game");
    // The guide stands over the build and follows it.
    record = { ...record, active: building };
    await open.push("activity", building);
    await expect.poll(() => text("guide-build-words")).toBe("Setting up your game in the background · 42%");
    await page.click("#guide-skip");
    expect(await play().isDisabled()).toBe(true);
    expect(await page.isDisabled("#setup-back")).toBe(true);

    record = { ...record, active: null, binaryReady: true, hdVisualsReady: true };
    build.answer();
    await expect.poll(playWords).toBe("Play");
    expect(await page.isVisible("#setup-panel")).toBe(false);
    expect(asked()).not.toContain("launch-game");
  });

  it("says why a disc was refused and keeps the step", async () => {
    const refusal = "This disc image is not Pokémon Colosseum.";
    const refuse = () => {
      throw new Error(refusal);
    };
    const tools = { ready: true, mode: "private" } as const;
    const page = await show({ ...newcomer, repoReady: true, tools }, { answers: { "choose-rom": refuse } });
    await play().click();
    await expect.poll(() => text("message-text")).toBe(refusal);
    expect(await text("setup-count")).toBe("Step 2 of 3");
    expect(await play().isEnabled()).toBe(true);
    expect(await page.isVisible("#setup-change-rom")).toBe(false);
  });

  it("shows a Mac its missing tools instead of downloading", async () => {
    const tools = {
      ready: false,
      mode: "missing",
      checked: true,
      managed: true,
      appleReady: false,
      requirements: [
        { id: "apple", label: "Apple's command line tools", ready: false },
        { id: "cmake", label: "CMake", ready: false, package: "cmake" },
      ],
      commands: "xcode-select --install\nsoftwareupdate --install-rosetta",
    } as const;
    const page = await show(
      { ...newcomer, platform: { name: "macOS", id: "macos", renderers: ["metal"] }, tools },
      { answers: { "copy-mac-command": () => undefined } },
    );
    expect(await playWords()).toBe("Set up Mac tools");
    await play().click();
    expect(await page.locator("#mac-requirements li").allInnerTexts()).toEqual([
      expect.stringMatching(/command line tools\s+Needed/),
      expect.stringMatching(/Launcher build tools\s+Download in Step 1/),
    ]);
    await page.locator("#mac-terminal button").click();
    await expect.poll(() => page.locator("#mac-terminal button").innerText()).toBe("Copied");
    expect(open.requests.find(({ channel }) => channel === "copy-mac-command")?.args).toEqual([1]);
    expect(asked()).not.toContain("install-port");
  });

  it("explains a folder that Windows can't build in, and sends nothing", async () => {
    const problem = {
      folder: "C:\\aaaa",
      length: 7,
      limit: 6,
      deepest: 253,
      portable: false,
      message: "No.",
    };
    const page = await show({ binaryReady: false, pathProblem: problem });
    expect(await text("path-problem-title")).toBe("Move the launcher to a shorter folder");
    expect(await text("path-problem-body")).toContain("1 character too long");
    expect(await page.locator(".marked-path mark").innerText()).toBe("a");
    await page.locator("#path-problem footer [data-close-modal]").click();
    await play().click();
    expect(await page.isVisible("#path-problem")).toBe(true);
    expect(asked()).not.toContain("launch-game");
  });
});

describe("the two games", () => {
  const pressed = () => open.page.locator(".game-button[aria-pressed=true]").getAttribute("data-game");

  it("moves to the other game at once, and back when it is refused", async () => {
    const choice = held();
    const page = await show(
      {},
      {
        answers: {
          "select-game": async () => {
            await choice.request();
            throw new Error("Finish the current task before choosing another game.");
          },
        },
      },
    );
    const { width = 0, height = 0 } = page.viewportSize() ?? {};
    // Anywhere on the other game's side will do.
    await page.mouse.click(width - 20, height / 2);
    expect(await pressed()).toBe("xd");
    await page.click("#choose-colosseum");
    choice.answer();
    await expect.poll(() => text("message-text")).toMatch(/^Finish the current task/);
    expect(await pressed()).toBe("colosseum");
    expect(asked().filter((channel) => channel === "select-game")).toHaveLength(1);
  });

  it("starts with the step the other game needs, and locks the choice during a task", async () => {
    const page = await show(
      {},
      {
        answers: {
          "select-game": (id) => {
            record = stateRecord({ ...newcomer, chosen: id as GameId });
            return record;
          },
        },
      },
    );
    await page.click("#choose-xd");
    await expect.poll(() => text("setup-count")).toBe("Step 1 of 3");
    record = { ...record, active: building };
    await open.push("activity", building);
    expect(await page.isDisabled("#choose-colosseum")).toBe(true);
    await page.mouse.click(20, 400);
    expect(await pressed()).toBe("xd");
  });

  it("shows each logo in place of its game's name, until the disc it came from changes", async () => {
    const pixel = "data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=";
    let logos: Record<string, unknown> = { colosseum: pixel, xd: "javascript:1" };
    const page = await show({}, { answers: { "game-logos": () => logos } });
    await page.waitForSelector("#colosseum-logo:visible");
    expect(await page.isVisible("#colosseum-name")).toBe(false);
    expect(await page.isVisible("#xd-logo")).toBe(false);
    logos = {};
    await open.push("settings-changed", undefined);
    record = { ...record, config: { ...record.config, rom: "" } };
    await open.push("settings-changed", undefined);
    await page.waitForSelector("#colosseum-name:visible");
    expect(asked().filter((channel) => channel === "game-logos")).toHaveLength(2);
  });

  it("carries everything along with the line, and ends where it would stand without moving", async () => {
    const answers = {
      "select-game": (id: unknown) => {
        record = stateRecord({ chosen: id as GameId });
        return record;
      },
    };
    const places = () =>
      open.page
        .locator("#colosseum-art, #xd-art, #play-headline, #play-panel")
        .evaluateAll((parts) => parts.map((part) => Object.values(part.getBoundingClientRect().toJSON())));
    const page = await show({}, { answers, reducedMotion: false });
    const before = await places();
    await page.click("#choose-xd");
    const moving = await places();
    expect(moving).not.toEqual(before);
    await page.waitForFunction(() => document.getAnimations().length === 0);
    const moved = await places();
    expect(moved).not.toEqual(moving);
    open.release();
    await show({ chosen: "xd" });
    expect(await places()).toEqual(moved);
  });
});

describe("Play", () => {
  const waiting = { needsUpdate: true, availableVersion: "2026.12.1" };

  it("offers other ways to play while an update waits", async () => {
    const page = await show(
      { game: waiting },
      {
        answers: {
          "prepare-game": () => {
            const game = { ...record.game, needsUpdate: false, installedVersion: "2026.12.1" };
            record = { ...record, game };
          },
        },
      },
    );
    expect(await text("play-hint")).toBe("▾ for Update only or Play now");
    await page.click("#play-more");
    expect(await page.evaluate(() => document.activeElement?.id)).toBe("play-default");
    await page.keyboard.press("ArrowUp");
    expect(await page.evaluate(() => document.activeElement?.id)).toBe("play-now");
    await page.keyboard.press("Escape");
    expect(await page.isVisible("#play-menu")).toBe(false);

    await page.click("#play-more");
    await page.click("#play-prepare");
    await expect
      .poll(() => text("message-text"))
      .toBe("Updated to game 2026.12.1. Play whenever you're ready.");
    expect(await page.isVisible("#play-more")).toBe(false);
  });

  it("plays once, however often it is pressed", async () => {
    const game = held();
    await show({}, { answers: { "launch-game": game.request } });
    await play().dblclick();
    expect(await play().isDisabled()).toBe(true);
    game.answer();
    await expect.poll(() => play().isEnabled()).toBe(true);
    expect(asked().filter((channel) => channel === "launch-game")).toHaveLength(1);
  });

  it("shows the setup guide once, saves its choices and then plays", async () => {
    const saved: Record<string, unknown>[] = [];
    const page = await show(
      { setupGuideDue: true },
      {
        answers: {
          "save-guide-settings": (values) => {
            saved.push(values as Record<string, unknown>);
            return record;
          },
          // Even when it can't be noted, the guide has been seen for this time.
          "setup-guide-seen": () => {
            throw new Error("No space left.");
          },
          "launch-game": () => ({ ok: true }),
        },
      },
    );
    await play().click();
    expect(await text("guide-kicker")).toBe("CHOOSE HOW YOU PLAY · 1 OF 5");
    await page.keyboard.press("Escape");
    expect(asked()).not.toContain("setup-guide-seen");

    await play().click();
    await page.check("[data-guide=generation7Pokemon]");
    await page.getByText("X and Y", { exact: true }).click();
    // Only the randomizer brings later Pokémon into the story.
    for (const title of ["Choose your Pokémon models", "Randomize your adventure"]) {
      await page.click("#guide-next");
      expect(await text("guide-title")).toBe(title);
    }
    expect(await page.isChecked("[data-guide=randomizer]")).toBe(true);
    await page.click("#guide-next");
    expect(await page.isDisabled("[data-guide=chooseStarters]")).toBe(true);
    await page.click("#guide-next");
    expect(await page.locator(".ticks li").allInnerTexts()).toContain("Generation 7 Pokémon");
    await page.click("#guide-next");
    await expect.poll(asked).toContain("launch-game");
    expect(saved).toEqual([
      expect.objectContaining({ generation7Pokemon: true, randomizerGen7: true, battleRules: 6 }),
    ]);
    await play().click();
    expect(await page.isVisible("#setup-guide")).toBe(false);
  });
});

describe("everyone", () => {
  it("can use the page and its dialogs, in both themes", async () => {
    const page = await show(newcomer);
    expect(await barriers(page)).toEqual([]);
    open.release();
    await show({ setupGuideDue: true });
    await play().click();
    for (const theme of ["dark", "light", "dark", "light", "dark"]) {
      await page.evaluate((look) => Object.assign(document.documentElement.dataset, look), { theme });
      expect(await barriers(page, "#setup-guide"), `${theme}: ${await text("guide-title")}`).toEqual([]);
      if ((await text("guide-next")) === "Next") await page.click("#guide-next");
    }
  });

  it("can read every word over the paintings, whatever the window", async () => {
    const page = await show();
    const words = ".game-button[aria-pressed=true], #play-headline, #setup-panel, #play-hint";
    for (const [width, height] of [
      [900, 600],
      [1280, 800],
      [1920, 1080],
    ] as const) {
      await page.setViewportSize({ width, height });
      for (const chosen of ["colosseum", "xd"] as const) {
        for (const parts of [{ binaryReady: false }, newcomer]) {
          record = stateRecord({ ...parts, chosen });
          await open.push("settings-changed", undefined);
          await expect.poll(() => page.getAttribute("html", "data-stage")).toBe(chosen);
          await expect.poll(() => page.isVisible("#setup-panel")).toBe(parts === newcomer);
          const faint = await faintWords(page, `${words}, #navigation, #top-bar, #status`);
          expect(faint, `${chosen}, ${width} × ${height}`).toEqual([]);
        }
      }
    }
  });
});
