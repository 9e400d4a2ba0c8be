/*
 * These tests run hostile or careless attempts inside the real launcher page and check that each
 * comes to nothing. One launcher, one page and one outside server serve them all, so frames and
 * elements added by a test stay for the next. The server keeps a list of its requests, which shows
 * an attempt that got out even where the page itself saw an error. Code given to `evaluate` runs
 * in the page or in the main process, so values from the test must be passed in as arguments.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { makeWorld, type World } from "../../../world/index.ts";
import { type Launcher, openLauncher } from "../../../world/launcher.ts";
import { startServer, type WorldServer } from "../../../world/servers/server.ts";
import { EVENTS, REQUESTS } from "../../app/channels.ts";

/** What the launcher's page can't do, whatever runs in it. */

declare const teko: Record<string, (...args: unknown[]) => Promise<unknown>>;
declare global {
  var ran: string[];
}

const folder = mkdtempSync(join(tmpdir(), "page-limits-"));
let world: World;
let elsewhere: WorldServer;
let launcher: Launcher;

beforeAll(async () => {
  world = await makeWorld(folder);
  await world.close();
  // The server lets any origin read its answers, so a fetch that fails was not stopped by the
  // server's own headers.
  elsewhere = await startServer({ "/": { headers: { "access-control-allow-origin": "*" } } });
  const programs = join(folder, "programs");
  mkdirSync(programs);
  // An empty script, put first on the PATH, so that an address handed to `xdg-open` starts no real
  // browser.
  writeFileSync(join(programs, "xdg-open"), "#!/bin/sh\n", { mode: 0o755 });
  const PATH = `${programs}:${process.env.PATH}`;
  launcher = await openLauncher({ ...world, env: { ...world.env, PATH } });
  await launcher.page.evaluate(() => {
    // Injected code would push its name here, so the list has to exist before any of it could run.
    globalThis.ran = [];
  });
});
afterAll(async () => {
  await launcher.close();
  await elsewhere.close();
  rmSync(folder, { recursive: true, force: true });
});

const address = () => launcher.page.url();
const whatRan = () => launcher.page.evaluate(() => globalThis.ran);

test("the page reaches the launcher over its bridge alone, and can't change that", async () => {
  const found = await launcher.page.evaluate(() => {
    const names = ["require", "process", "module", "Buffer", "electron", "ipcRenderer"];
    const methods = Object.keys(teko).length;
    // `Object.assign` throws when a property can't be written, even outside strict mode. An
    // attempt that returns has therefore got through and is counted as a change.
    const attempts = [
      () => Object.assign(window, { teko: {} }),
      () => Object.assign(teko, { state: () => "made up" }),
    ];
    const changed = attempts.filter((attempt) => {
      try {
        attempt();
        return true;
      } catch {
        return false;
      }
    });
    return { names: names.filter((name) => name in window), methods, changed: changed.length };
  });
  // Beside requests and events, it tells a dropped file's path and the page's zoom.
  const methods = Object.keys(REQUESTS).length + Object.keys(EVENTS).length + 2;
  expect(found).toEqual({ names: [], methods, changed: 0 });
});

test("text that came as markup runs nothing", async () => {
  await launcher.page.evaluate(() => {
    // A script element made this way would normally run once it is appended, unlike one that
    // arrives through `innerHTML`.
    const script = document.createElement("script");
    script.textContent = "ran.push('script')";
    const box = document.createElement("div");
    // The image doesn't exist, so that its error handler would be called; the link is clicked
    // below.
    box.innerHTML = `<img src="/none.png" onerror="ran.push('image')"><a href="javascript:ran.push('link')">x</a>`;
    document.body.append(script, box);
    box.querySelector("a")!.click();
  });
  // There is no event to wait for when nothing should happen, so the handlers get a fixed time to
  // show themselves.
  await launcher.page.waitForTimeout(200);
  expect(await whatRan()).toEqual([]);
});

test("the page stays where it is, alone and without frames", async () => {
  const own = address();
  await launcher.page.evaluate(async (outside) => {
    const after = () => new Promise((done) => setTimeout(done, 50));
    // Another server, a name that can't resolve, a file of the page's own origin and a local file:
    // even an address of its own must not replace the page.
    for (const to of [outside, "https://elsewhere.invalid/", "/assets/mark.svg", "file:///etc/passwd"]) {
      location.href = to;
      // Without this pause the form's navigation could replace this one before it had been tried.
      await after();
      window.open(to);
      const frame = document.createElement("iframe");
      frame.src = to;
      document.body.append(frame);
      const form = document.createElement("form");
      form.action = to;
      document.body.append(form);
      form.submit();
      await after();
    }
  }, elsewhere.url("/"));
  // A window that was opened and then closed again may still be counted for a moment, hence the
  // poll.
  await expect.poll(() => launcher.page.context().pages().length).toBe(1);
  expect(address()).toBe(own);
  // Frames may stay in the document, but none that can be read may have the bridge.
  const bridges = await launcher.page.evaluate(() =>
    [...document.querySelectorAll("iframe")].map((frame) => {
      try {
        return "teko" in frame.contentWindow!;
      } catch {
        return false; // Another origin's: the browser's own page for what it refused to load.
      }
    }),
  );
  expect(bridges).not.toContain(true);
  expect(elsewhere.requests).toEqual([]);
});

test("the page loads nothing from elsewhere, and gets no permission", async () => {
  const got = await launcher.page.evaluate(async (outside) => {
    const loaded = (tag: "img" | "script" | "link", name: "src" | "href") =>
      new Promise<boolean>((done) => {
        // `rel` matters to the link alone, which loads nothing without it; the image and the
        // script ignore it.
        const element = Object.assign(document.createElement(tag), { [name]: outside, rel: "stylesheet" });
        element.addEventListener("load", () => done(true));
        element.addEventListener("error", () => done(false));
        document.head.append(element);
      });
    // Turns a failure into false, so that one rejection doesn't end `Promise.all` before the other
    // answers are in.
    const succeeds = (work: Promise<unknown>) =>
      work.then(
        () => true,
        () => false,
      );
    const socket = new Promise<void>((done, failed) => {
      // A WebSocket can fail in its constructor or later through its error event; both end as a
      // rejection.
      try {
        const opened = new WebSocket(outside.replace("http", "ws"));
        opened.onopen = () => done();
        opened.onerror = failed;
      } catch (error) {
        failed(error);
      }
    });
    const place = new Promise((done, failed) => navigator.geolocation.getCurrentPosition(done, failed));
    return Promise.all([
      loaded("img", "src"),
      loaded("script", "src"),
      loaded("link", "href"),
      succeeds(fetch(outside)),
      succeeds(socket),
      succeeds(place),
      navigator.permissions.query({ name: "geolocation" }).then(({ state }) => state === "granted"),
      succeeds(navigator.mediaDevices.getUserMedia({ audio: true })),
      Notification.requestPermission().then((answer) => answer === "granted"),
    ]);
  }, elsewhere.url("/"));
  // Compares against a list of the same length, so a failed test shows by position which attempt
  // succeeded.
  expect(got).toEqual(got.map(() => false));
  expect(elsewhere.requests).toEqual([]);
});

test("the page may copy a text, but not read what others copied", async () => {
  // A refused write would reject here and fail the test.
  await launcher.page.evaluate(() => navigator.clipboard.writeText("ABC123"));
  await expect(launcher.page.evaluate(() => navigator.clipboard.readText())).rejects.toThrow("denied");
});

test("a request from a frame is refused, even from one that got hold of the wire", async () => {
  await launcher.page.evaluate(() => document.body.append(document.createElement("iframe")));
  const answer = await launcher.main.evaluate(async ({ BrowserWindow, ipcMain }) => {
    const sender = BrowserWindow.getAllWindows()[0]!.webContents;
    // The first frame in the page, which may be one that an earlier test left there.
    const [senderFrame] = sender.mainFrame.frames;
    // Electron hands no frame the wire, so this is what would arrive over one.
    const handlers = Reflect.get(ipcMain, "_invokeHandlers") as Map<string, (event: object) => unknown>;
    // Being async, this turns a handler that throws at once into a rejection, which `catch` below
    // can take.
    const ask = async (event: object) => handlers.get("window-state")!(event);
    // The same request from the main frame must be answered first. That shows the refusal below is
    // due to the frame and not to a broken handler.
    await ask({ sender, senderFrame: sender.mainFrame });
    return ask({ sender, senderFrame }).catch(({ message }: Error) => message);
  });
  expect(answer).toBe("Only the launcher's own page can ask this.");
});

test("the page's process is shut off from the system", async () => {
  // Taken by name, the method loses its object, so `call` gives the web contents back to it.
  const preferences = await launcher.main.evaluate(({ BrowserWindow }) =>
    Reflect.get(BrowserWindow.getAllWindows()[0]!.webContents, "getLastWebPreferences").call(
      BrowserWindow.getAllWindows()[0]!.webContents,
    ),
  );
  expect(preferences).toMatchObject({ sandbox: true, contextIsolation: true, nodeIntegration: false });
});
