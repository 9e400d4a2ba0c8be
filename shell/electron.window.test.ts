import { spawnSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, it } from "vitest";
import { browserIn } from "./browser.ts";
import { SHELL } from "./built.mjs";
import { type Launcher, openLauncher } from "./drive.ts";
import { beganAt } from "./processes.ts";
import { buildTestApp } from "./test-app/build.ts";
import type { Bridge } from "./test-app/preload.ts";

const files = mkdtempSync(join(tmpdir(), "shell-"));
const app = join(files, "app");
let launcher: Launcher;

declare const bridge: Bridge;
declare global {
  // Has to be a var, since only that makes the name known as a property of globalThis. The drop
  // test stores its paths there, to be read in a later evaluate.
  var dropped: string[];
}

type Nested = { nested: [Date] };

/**
 * Playwright hands one argument to the page, so the channel and its arguments go as a pair and are
 * spread again there.
 */
const ask = (channel: string, ...args: unknown[]): Promise<unknown> =>
  launcher.page.evaluate(([name, rest]) => bridge.ask(name, ...rest), [channel, args] as const);

/**
 * Polls because output arrives through a pipe some time after the event. It needs a whole line to
 * match and searches everything printed so far, so a line from an earlier test would count as
 * well.
 */
const heard = (line: string) => expect.poll(() => launcher.output().split("\n")).toContain(line);

beforeAll(async () => {
  await buildTestApp(app);
  launcher = await openLauncher({ app });
});

afterAll(async () => {
  // The app's folder lies inside files, so the launcher has to end before it is removed.
  await launcher.close();
  rmSync(files, { recursive: true });
});

describe("the bridge", () => {
  it("carries values both ways, as a structured clone does", async () => {
    const echoed = await launcher.page.evaluate(async () => {
      // Holds what plain JSON would lose or change: undefined, NaN, a Date inside an object and a
      // byte array.
      const sent = [1, "é", null, undefined, Number.NaN, { nested: [new Date(5)] }, new Uint8Array([1, 255])];
      const answer = (await bridge.ask("echo", ...sent)) as [
        number,
        string,
        null,
        undefined,
        number,
        Nested,
        Uint8Array,
      ];
      const [one, text, nothing, missing, nan, { nested }, bytes] = answer;
      // The values are examined in the page itself, so the result doesn't depend on how Playwright
      // carries them out of it.
      return [one, text, nothing, missing === undefined, Number.isNaN(nan), nested[0].getTime(), [...bytes]];
    });
    expect(echoed).toEqual([1, "é", null, true, true, 5, [1, 255]]);
  });

  it("hands large sample arrays over as typed arrays, each with a buffer of its own", async () => {
    const song = await launcher.page.evaluate(async () => {
      const song = await bridge.ask("song", 2_000_000);
      const { left, wav } = song as { left: Float32Array; wav: Uint8Array };
      // 2,000,000 samples of 4 bytes make 8,000,000. A larger byteLength would mean the array
      // shares its buffer with something else.
      return [
        left instanceof Float32Array,
        left.buffer.byteLength,
        left[1_999_999],
        String.fromCharCode(...wav),
      ];
    });
    expect(song).toEqual([true, 8_000_000, 0.5, "RIFF"]);
  });

  it("refuses a view into a far larger buffer, all of which Electron would send", () =>
    expect(ask("give-view")).rejects.toThrow("all 1000000 bytes behind a view of 4"));

  // The three ways a request fails: its handler throws, no handler is there, or the handler's
  // result can't be cloned.
  it.each([
    ["fail", "Error invoking remote method 'fail': Error: No such game."],
    ["nobody", "Error invoking remote method 'nobody': Error: No handler registered for 'nobody'"],
    ["give-function", "Error invoking remote method 'give-function': Error: An object could not be cloned."],
  ])("rejects a failed request as Electron does: %s", async (channel, message) => {
    // Caught in the page, so the message can be compared exactly, without what Playwright adds to
    // an error it passes on.
    const said = await launcher.page.evaluate(
      (name) => bridge.ask(name).catch((error) => error.message),
      channel,
    );
    expect(said).toBe(message);
  });

  it("pushes events in order, long ones too", async () => {
    const order = await launcher.page.evaluate(async () => {
      const lengths: number[] = [];
      bridge.onNews((text) => lengths.push((text as string).length));
      // The long text stands between two short ones, so an overtaking would show in the order. The
      // lengths are returned right after the last request, so each push also has to arrive before
      // the answer to its own request.
      for (const length of [1, 1_000_000, 2]) await bridge.ask("push", "x".repeat(length));
      return lengths;
    });
    expect(order).toEqual([1, 1_000_000, 2]);
  });

  it("stays out of the page's reach", async () => {
    const found = await launcher.page.evaluate(() => {
      // Names from Node, Electron and the bridge's own wire; none may be visible to scripts of the
      // page.
      const names = ["require", "process", "module", "shellSend", "shellReceive", "ipcRenderer"];
      let replaced = true;
      try {
        // Object.assign throws when a property can't be written, so reaching the catch proves that
        // the bridge can't be replaced.
        Object.assign(window, { bridge: {} });
      } catch {
        replaced = false;
      }
      return [names.filter((name) => name in window), replaced];
    });
    expect(found).toEqual([[], false]);
  });

  it("tells a request of another frame from the page's own", async () => {
    // The counterpart to the false expected below: the same channel says true for the page's own
    // frame.
    expect(await ask("from-main-frame")).toBe(true);
    const session = await launcher.page.context().newCDPSession(launcher.page);
    await launcher.page.evaluate(() => document.body.append(document.createElement("iframe")));
    const { frameTree } = await session.send("Page.getFrameTree");
    const frameId = frameTree.childFrames![0]!.frame.id;
    // No page script can do this: a foreign frame that has got hold of the preload script's wire.
    const world = await session.send("Page.createIsolatedWorld", { frameId, worldName: "preload" });
    // Writes a request by hand as the preload script would, and takes the raw reply through
    // shellReceive. Because of awaitPromise the call returns only once the reply is stored in
    // parentAnswer, which the next evaluate reads.
    await session.send("Runtime.evaluate", {
      contextId: world.executionContextId,
      expression: `new Promise((done) => {
        globalThis.shellReceive = done;
        shellSend(JSON.stringify({ id: 1, channel: "from-main-frame", args: [] }));
      }).then((text) => { parentAnswer = text; })`,
      awaitPromise: true,
    });
    const { result } = await session.send("Runtime.evaluate", {
      contextId: world.executionContextId,
      expression: "parentAnswer",
    });
    expect(JSON.parse(result.value)).toMatchObject({ value: false });
  });
});

describe("the page", () => {
  it("is served by the launcher's own handlers, at its own size", async () => {
    // Runs in the page, so origin and the inner sizes are the window's own globals, and the
    // relative address is fetched from the launcher's handler. The long text shows that a body of
    // 3,000,000 characters arrives whole.
    const facts = await launcher.page.evaluate(async () => ({
      origin,
      size: [innerWidth, innerHeight],
      picture: document.querySelector("img")!.naturalWidth,
      long: (await (await fetch("/long.txt")).text()).length,
      webgl: document.createElement("canvas").getContext("webgl2") !== null,
    }));
    expect(facts).toEqual({
      origin: "https://launcher.invalid",
      size: [1080, 760],
      picture: 3,
      long: 3_000_000,
      webgl: true,
    });
  });

  it("can't go elsewhere, open windows or fill frames", async () => {
    const { page } = launcher;
    await page.click("#away");
    await heard("refused page https://elsewhere.invalid/");
    await page.click("#blank");
    await heard("refused a window");
    await page.evaluate(() => {
      const frame = document.createElement("iframe");
      // Even a page of the launcher's own origin is refused in a frame.
      frame.src = "/index.html";
      document.body.append(frame);
    });
    await heard("refused frame https://launcher.invalid/index.html");
    // The refused window may exist for a moment, so the count is polled until one page is left.
    await expect.poll(() => page.context().pages().length).toBe(1);
    expect(page.url()).toBe("https://launcher.invalid/index.html");
  });

  it("learns the paths of files dropped on it, and of no others", async () => {
    // The space and the umlaut would show a path that was encoded or decoded wrongly on its way.
    const names = ["a b.gci", "ü.gci"].map((name) => join(files, name));
    for (const name of names) writeFileSync(name, "save");
    await launcher.page.evaluate(() => {
      // Browsers take a drop only where dragover was cancelled; without this line the drop event
      // wouldn't come.
      addEventListener("dragover", (event) => event.preventDefault());
      addEventListener("drop", (event) => {
        globalThis.dropped = [...event.dataTransfer!.files].map((file) => bridge.pathOf(file));
      });
    });
    await launcher.drop("#drop", names);
    await expect.poll(() => launcher.page.evaluate(() => globalThis.dropped)).toEqual(names);
    // A File made by a script has no place on the disk, so its path is empty.
    expect(await launcher.page.evaluate(() => bridge.pathOf(new File(["x"], "made up.gci")))).toBe("");
  });
});

describe("the window", () => {
  it("goes through its modes and tells of each", async () => {
    // Each step lists the method, the expected maximized, full-screen and minimized states, the
    // line printed, and the arguments. The order matters, as each step starts from the state
    // before: leaving full screen and restoring both return to the maximized window, and the last
    // step returns to the first size.
    const steps: [string, boolean[], string, ...unknown[]][] = [
      ["maximize", [true, false, false], "window maximize"],
      ["setFullScreen", [true, true, false], "window enter-full-screen", true],
      ["setFullScreen", [true, false, false], "window leave-full-screen", false],
      ["minimize", [false, false, true], "window minimize"],
      ["restore", [true, false, false], "window restore"],
      ["unmaximize", [false, false, false], "window unmaximize"],
    ];
    for (const [method, state, event, ...args] of steps) {
      await ask("window", method, ...args);
      const now = await Promise.all(
        ["isMaximized", "isFullScreen", "isMinimized"].map((name) => ask("window", name)),
      );
      // The method's name is given as the message, so a failure tells which step it was.
      expect(now, method).toEqual(state);
      await heard(event);
    }
    await expect.poll(() => launcher.page.evaluate(() => [innerWidth, innerHeight])).toEqual([1080, 760]);
  });

  // Each of these settings alone would weaken the separation between page and Node, so making the
  // window has to fail with an error.
  it.each([{ sandbox: false }, { contextIsolation: false }, { nodeIntegration: true }])(
    "is refused with %o",
    (preferences) => expect(ask("make-window", preferences)).rejects.toThrow("past its bridge"),
  );

  it("has every permission where no handler refuses it, as in Electron", async () => {
    const asked = await launcher.page.evaluate(
      async () => (await navigator.permissions.query({ name: "geolocation" })).state,
    );
    expect(asked).toBe("granted");
  });

  it("can have a second one beside it, with the same bridge", async () => {
    // Listening starts before the window is requested, otherwise its page event could pass
    // unheard.
    const opened = launcher.page.context().waitForEvent("page");
    await ask("second-window");
    const second = await opened;
    await second.waitForURL("**/index.html?second");
    expect(await second.evaluate(() => bridge.ask("echo", 2))).toEqual([2]);
    // The void keeps evaluate from waiting for an answer, as the page that would receive it is
    // being closed.
    await second.evaluate(() => void bridge.ask("window", "close"));
    await expect.poll(() => launcher.page.context().pages().length).toBe(1);
    // The first window's bridge has to go on working after the second has closed.
    expect(await ask("echo", 1)).toEqual([1]);
  });
});

it.runIf(process.platform === "linux")("says why there is no window, and counts as failed", () => {
  // A data folder of its own keeps this start from being taken for a second start of the shared
  // launcher.
  const data = mkdtempSync(join(tmpdir(), "shell-"));
  const env = { ...process.env, DISPLAY: ":987", WAYLAND_DISPLAY: "" };
  const start = spawnSync(process.execPath, [SHELL, app, `--user-data-dir=${data}`], {
    env,
    timeout: 30_000,
  });
  rmSync(data, { recursive: true });
  // At least one line with text has to follow the heading, so the reason is printed and not just
  // the failure.
  expect(start.stderr.toString()).toMatch(/ended before it could show the launcher's window:\n.*\S/);
  expect(start.status).toBe(1);
});

describe("one launcher a data folder", () => {
  // Waits until the process has ended. If the timeout stops it first, the status is null, so a
  // start that hangs fails the comparison with 0.
  const start = (data: string, word: string) =>
    spawnSync(process.execPath, [SHELL, app, `--user-data-dir=${data}`, "--headless", word], {
      timeout: 30_000,
    });

  it("tells the first of a second start, which ends at once", async () => {
    // Uses the data folder of the running launcher, which makes this the second start there. Its
    // argument has to reach the first one, which prints it.
    expect(start(launcher.data, "--game=xd").status).toBe(0);
    await heard("second start --game=xd");
  });

  it("leaves nothing behind when it is killed, though a program it started goes on", async () => {
    const data = mkdtempSync(join(tmpdir(), "shell-"));
    const killed = await openLauncher({ app, data });
    const child = (await killed.page.evaluate(() => bridge.ask("child"))) as number;
    // Looked up while the launcher still runs, so that the browser's end can be followed after the
    // kill.
    const browser = browserIn(join(data, "browser"));

    const session = await killed.page.context().newCDPSession(killed.page);
    // A crashed page may never confirm the command, so nothing waits for it and an error is
    // dropped.
    void session.send("Page.crash").catch(() => {});
    await expect.poll(killed.output).toContain("page crashed");

    // SIGKILL can't be caught, so no cleanup code of the launcher gets to run and the browser has
    // to end without it.
    killed.process.kill("SIGKILL");
    await expect.poll(() => beganAt(browser)).toBe("");
    // Only now is the program ended, so it was there while the browser went away. The call throws
    // if the process no longer exists, which also proves that it outlived the launcher.
    process.kill(child);

    // A new start on the same data folder shows that nothing left by the killed one blocks it.
    const next = await openLauncher({ app, data });
    expect(await next.page.title()).toBe("Test");
    await next.close();
    // Read after closing, since the line is printed on the way out.
    expect(next.output()).toContain("before-quit");
    rmSync(data, { recursive: true });
  });
});
