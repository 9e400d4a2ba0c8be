import { createHash } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Launcher, openLauncher } from "../../../shell/drive.ts";
import { makeWorld, type World } from "../../../world/index.ts";
import { startServer, type WorldServer } from "../../../world/servers/server.ts";
import { type Channel, methodOf, REQUESTS } from "../bridge.ts";
import type { StateRecord } from "../state-record.ts";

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
  // Without build tools no task gets far enough to write what it should.
  writeFileSync(join(world.app, "data", "tool-assets.json"), JSON.stringify({ toolset: "", platforms: {} }));
  elsewhere = await startServer({ "/": { headers: { "access-control-allow-origin": "*" } } });
  const programs = join(folder, "programs");
  mkdirSync(programs);
  writeFileSync(join(programs, "xdg-open"), "#!/bin/sh\n", { mode: 0o755 });
  const PATH = `${programs}:${process.env.PATH}`;
  launcher = await openLauncher({ ...world, args: ["--close-dialogs"], env: { ...world.env, PATH } });
  await launcher.page.evaluate(() => {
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
  expect(found).toEqual({ names: [], methods: 162 + 19 + 2, changed: 0 });
});

test("text that came as markup runs nothing", async () => {
  await launcher.page.evaluate(() => {
    const script = document.createElement("script");
    script.textContent = "ran.push('script')";
    const box = document.createElement("div");
    box.innerHTML = `<img src="/none.png" onerror="ran.push('image')"><a href="javascript:ran.push('link')">x</a>`;
    document.body.append(script, box);
    box.querySelector("a")!.click();
  });
  await launcher.page.waitForTimeout(200);
  expect(await whatRan()).toEqual([]);
});

test("the page stays where it is, alone and without frames", async () => {
  const own = address();
  await launcher.page.evaluate(async (outside) => {
    const after = () => new Promise((done) => setTimeout(done, 50));
    for (const to of [outside, "https://elsewhere.invalid/", "/assets/mark.svg", "file:///etc/passwd"]) {
      location.href = to;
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
  await expect.poll(() => launcher.page.context().pages().length).toBe(1);
  expect(address()).toBe(own);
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
        const element = Object.assign(document.createElement(tag), { [name]: outside, rel: "stylesheet" });
        element.addEventListener("load", () => done(true));
        element.addEventListener("error", () => done(false));
        document.head.append(element);
      });
    const succeeds = (work: Promise<unknown>) =>
      work.then(
        () => true,
        () => false,
      );
    const socket = new Promise<void>((done, failed) => {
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
  expect(got).toEqual(got.map(() => false));
  expect(elsewhere.requests).toEqual([]);
});

test("a request from a frame is refused, even from one that got hold of the wire", async () => {
  const { page } = launcher;
  const session = await page.context().newCDPSession(page);
  await page.evaluate(() => document.body.append(document.createElement("iframe")));
  const { frameTree } = await session.send("Page.getFrameTree");
  const frameId = frameTree.childFrames!.at(-1)!.frame.id;
  const world = await session.send("Page.createIsolatedWorld", { frameId, worldName: "preload" });
  const { result } = await session.send("Runtime.evaluate", {
    contextId: world.executionContextId,
    expression: `new Promise((done) => {
      globalThis.shellReceive = done;
      shellSend(JSON.stringify({ id: 1, channel: "state", args: [] }));
    })`,
    awaitPromise: true,
  });
  expect(JSON.parse(result.value).error).toContain("Only the launcher's own page can ask this.");
});

/** Every file the launcher keeps, by what it holds; the browser's own and the log go on by themselves. */
function files(at: string, found: Record<string, string> = {}): Record<string, string> {
  for (const name of readdirSync(at)) {
    const path = join(at, name);
    if (["browser", "logs", "single-instance"].includes(name)) continue;
    if (statSync(path).isDirectory()) files(path, found);
    else found[path] = createHash("sha256").update(readFileSync(path)).digest("hex");
  }
  return found;
}

test("junk on any channel writes nothing and breaks nothing", async () => {
  const { page } = launcher;
  const channels = Object.keys(REQUESTS) as Channel[];
  // These take nothing, and do the same whatever comes with them.
  const methods = channels
    .filter((name) => !/^(window-|(setup-guide|changelog)-seen$)/.test(name))
    .map(methodOf);
  await page.evaluate(() => Promise.all([teko.setupGuideSeen!(), teko.markChangelogSeen!()]));
  const before = files(folder);
  const faults = await page.evaluate(async (names) => {
    const long = "x".repeat(100_000);
    const junk = [
      [],
      [null, null, null],
      [[[]], [null], [{}]],
      ["../../../../etc/passwd", "__proto__", "constructor"],
      [-1, Number.NaN, 1e99],
      [long, long, long],
      [{ id: {}, files: 5, length: 1e9, port: { repository: "--upload-pack=x", ref: "-x" } }, {}, {}],
    ];
    const wrong: string[] = [];
    for (const name of names) {
      for (const args of junk) {
        await teko[name]!(...args).catch(({ message }: Error) => {
          // A sentence for the player is an Error; anything else is a value that nobody looked at.
          if (/^Error invoking remote method '[^']+': (?!Error: )/.test(message)) wrong.push(message);
        });
      }
    }
    return wrong;
  }, methods);
  expect(faults).toEqual([]);
  expect(files(folder)).toEqual(before);
  const { logs } = (await page.evaluate(() => teko.state!())) as StateRecord;
  expect(logs.filter(({ text }) => /^(Uncaught|Launcher warning)/.test(text))).toEqual([]);
  expect(launcher.process.exitCode).toBeNull();
});
