import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import { createServer as createHttpsServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { session } from "../../../world/electron.ts";
import { makePort, makeRepository, type WorldPort } from "../../../world/port/port.ts";
import { makeResources } from "../../../world/port/releases.ts";
import { OWN_CERTIFICATE, systemCertificates } from "../../../world/servers/certificates.ts";
import { readText } from "../../main/files/files.ts";
import { useFolders } from "../../main/folders.ts";
import { activityLog } from "../../main/logs/log.ts";
import { config, readPreferences, useConfig } from "../../main/preferences.ts";
import { capture, launch } from "../../main/programs/child-runner.ts";
import type { GameRelease } from "../../settings/game-source.ts";
import { normalizeOverride, type SourceInput, savedGameSource } from "../../settings/game-source.ts";
import { resolve } from "./source.ts";
import { checkout } from "./source-download.ts";
import { chooseGameSource, currentSource, refreshGameSource } from "./source-tasks.ts";

let folder: string;
let world: WorldPort;
let pin: GameRelease;
let xdPin: GameRelease;

beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), "source-"));
  world = makePort(join(folder, "world"));
  pin = world.release();
  xdPin = world.release("xd");
  const data = { "game-release.json": pin, "xd-release.json": xdPin };
  useFolders({ resources: makeResources(join(folder, "resources"), data), data: join(folder, "data") });
});
beforeEach(() => useConfig(readPreferences({})));
afterAll(() => rmSync(folder, { recursive: true }));

const resolved = (input: SourceInput, release = pin) =>
  resolve(normalizeOverride(input, release), { capture, env: process.env, release, wait: async () => {} });

const logged = () => activityLog.snapshot().map(({ text }) => text);

test("what is entered is checked, and a blank repository is the release's own", () => {
  expect(normalizeOverride(null, pin)).toBeNull();
  expect(normalizeOverride({ port: { repository: " ", ref: "" }, decomp: null }, pin)).toBeNull();
  expect(normalizeOverride({ port: { ref: " main " } }, pin)).toEqual({
    port: { repository: pin.repository, ref: "main" },
    decomp: null,
  });
  const bad: [SourceInput, string][] = [
    [{ port: { repository: "--upload-pack=x", ref: "main" } }, "Enter the game repository as an https:// or"],
    [{ decomp: { repository: "http://host.invalid/a", ref: "main" } }, "Enter the decomp repository as"],
    [{ port: { repository: "/folder" } }, "Enter a branch, tag or commit for the game."],
    ...["-x", "a..b", "a/", "a.lock", "a b", "x".repeat(201)].map((ref): [SourceInput, string] => [
      { decomp: { ref } },
      "Enter a branch, tag or commit for the decomp.",
    ]),
  ];
  for (const [input, message] of bad) expect(() => normalizeOverride(input, pin)).toThrow(message);
});

test("a ref is a branch first, then the commit a tag marks, whatever repository the player's home is", async () => {
  const home = makeRepository(mkdtempSync(join(folder, "home-")), {});
  home.git("remote", "add", "origin", home.address);
  vi.stubEnv("TMPDIR", home.folder);
  const { address: repository, commit, git } = makeRepository(join(folder, "tagged"), {});
  const marked = git("rev-parse", "HEAD");
  git("tag", "-a", "v1", "-m", "The first");
  git("tag", "plain");
  const newest = commit({});
  const found = async (ref: string) => (await resolved({ decomp: { repository, ref } })).decomp;
  for (const ref of ["v1", "refs/tags/v1", "plain"]) expect(await found(ref)).toBe(marked);
  git("branch", "v1");
  for (const ref of ["v1", "main"]) expect(await found(ref)).toBe(newest);
  vi.unstubAllEnvs();
});

test("a chosen port brings the decompilation it names; a chosen decompilation keeps the port", async () => {
  const temporary = mkdtempSync(join(folder, "temporary-"));
  vi.stubEnv("TMPDIR", temporary);
  const decomp = world.decomps.colosseum.commit({ "decomp.h": '#define DECOMP_VERSION "2"\n' });
  const commit = world.port.commit({ "tools/ci/linux-build.sh": `DECOMP_REF=${decomp}\n` });
  const port = await resolved({ port: { ref: "main" } });
  expect(port).toMatchObject({ version: `custom ${commit.slice(0, 7)}`, branch: "main", commit, decomp });
  expect(port).toMatchObject({ custom: true, portPatch: pin.portPatch, repository: pin.repository });

  const both = await resolved({ decomp: { ref: pin.decomp } });
  const version = `custom ${pin.commit.slice(0, 7)} + decomp ${pin.decomp.slice(0, 7)}`;
  expect(both).toMatchObject({ version, commit: pin.commit, branch: "main", decomp: pin.decomp });

  // That port commit names no decompilation for XD, so the release's own stands in.
  const xd = await resolved({ port: { ref: commit } }, xdPin);
  expect(xd).toMatchObject({ game: "xd", commit, branch: null, decomp: xdPin.decomp });
  expect(readdirSync(temporary)).toEqual([]);
  vi.unstubAllEnvs();
});

test("an older port's renderer is found with the headers it uses", async () => {
  const headers = "c".repeat(40);
  const renderer = makeRepository(join(folder, "renderer"), { "renderer.c": "" });
  const bare = renderer.git("rev-parse", "HEAD");
  renderer.git("update-index", "--add", "--cacheinfo", `160000,${headers},decomp`);
  renderer.git("commit", "-q", "-m", "Use the headers");
  const commit = renderer.git("rev-parse", "HEAD");
  const from = { repository: renderer.address, decompRepository: "https://host.invalid/headers" };
  makeResources(join(folder, "resources"), { "older-renderer.json": from });

  const script = (ref: string) => ({
    "tools/ci/linux-build.sh": `DECOMP_REF=${pin.decomp}\nZRN_PORT_REF=${ref}\n`,
  });
  const ref = world.port.commit(script(commit));
  expect((await resolved({ port: { ref } })).renderer).toEqual({ ...from, commit, decomp: headers });
  const without = world.port.commit(script(bare));
  await expect(resolved({ port: { ref: without } })).rejects.toThrow(
    "That renderer commit has no decomp submodule.",
  );
  const broken = world.port.commit(script("main"));
  await expect(resolved({ port: { ref: broken } })).rejects.toThrow(
    "That game commit's tools/ci/linux-build.sh does not pin ZRN_PORT_REF.",
  );
});

const tools = { ensureBuildTools: async () => {}, toolEnv: () => process.env };

test("a chosen branch is followed to its newest commit, and given up again", async () => {
  const branch = (text: string) =>
    world.port.commit({ "host/note": text, "tools/ci/linux-build.sh": `DECOMP_REF=${pin.decomp}\n` });
  const first = branch("1");
  await chooseGameSource({ port: { repository: world.port.address, ref: "main" } }, tools);
  expect(currentSource()?.commit).toBe(first);
  expect(savedGameSource(JSON.parse(JSON.stringify(config.gameSource)), "colosseum", pin, null)).toEqual(
    config.gameSource,
  );
  await refreshGameSource(tools.toolEnv);
  expect(currentSource()?.commit).toBe(first);
  const second = branch("2");
  await refreshGameSource(tools.toolEnv);
  expect(currentSource()?.commit).toBe(second);
  expect(logged()).toContain(`Game source moved to custom ${second.slice(0, 7)}.`);

  const stored = config.gameSource;
  await expect(chooseGameSource({ port: { ref: "nowhere" } }, tools)).rejects.toThrow(
    `Could not find "nowhere" in ${pin.repository}.`,
  );
  expect(config.gameSource).toBe(stored);
  await chooseGameSource(null, tools);
  expect(currentSource()).toMatchObject({ commit: pin.commit });
  expect(logged().at(-1)).toBe("Game source: this launcher release (1.0). Update game to switch back.");
});

test("a login stays in the stored address and is shown nowhere", async () => {
  const ref = "d".repeat(40);
  const repository = "https://ann:secret@host.invalid/decomp";
  await chooseGameSource({ decomp: { repository, ref } }, tools);
  expect(logged().at(-1)).toContain(
    "decomp https://host.invalid/decomp at dddddddddddd. Update game to build it.",
  );
  // The page sends back the address as it was shown.
  await chooseGameSource(
    { decomp: { repository: "https://host.invalid/decomp", ref: "e".repeat(40) } },
    tools,
  );
  expect(currentSource()).toMatchObject({ decompRepository: repository, decomp: "e".repeat(40) });
  expect(logged().join("\n")).not.toContain("secret");
});

test.skipIf(process.platform !== "linux").each([
  ["ann:info-to-hide%21", "ann:info-to-hide!"],
  ["info-to-hide", "info-to-hide:"],
])("the login %s reaches the host, and no program's arguments", async (login, sent) => {
  const seen: unknown[] = [];
  const server = createServer(({ headers, url }, answer) => {
    const running = readdirSync("/proc").map((pid) => readText(`/proc/${pid}/cmdline`) ?? "");
    seen.push(
      headers.authorization,
      running.some((words) => words.includes("info-to-hide")),
    );
    answer.end(url?.includes("info/refs") ? `${pin.decomp}\trefs/heads/main\n` : "ref: refs/heads/main\n");
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const repository = `http://${login}@127.0.0.1:${port}/decomp`;
  const override = { port: null, decomp: { repository, ref: "main" } };
  const found = await resolve(override, { capture, env: process.env, release: pin });
  server.close();
  expect(found.decomp).toBe(pin.decomp);
  const header = `Basic ${Buffer.from(sent).toString("base64")}`;
  expect(seen.slice(0, 2)).toEqual([header, false]);
});

test("a repository that wants a login fails at once: no dialog of the desktop's asks for one", async () => {
  const server = createServer((_, answer) =>
    answer.writeHead(401, { "WWW-Authenticate": "Basic" }).end(),
  ).listen(0, "127.0.0.1");
  await once(server, "listening");
  const repository = `http://127.0.0.1:${(server.address() as AddressInfo).port}/gone`;
  const dialog = join(folder, "dialog");
  writeFileSync(dialog, `#!/bin/sh\necho asked >> "${dialog}.asked"\n`, { mode: 0o755 });
  const env = { ...process.env, SSH_ASKPASS: dialog };
  const override = { port: null, decomp: { repository, ref: "main" } };
  const login = /could not read Username/;
  await expect(resolve(override, { capture, env, release: pin })).rejects.toThrow(login);
  const source = { ...pin, repository };
  const download = { git: "git", run: launch, capture, env, source, watchStop: () => () => false };
  await expect(checkout(join(folder, "gone"), download)).rejects.toThrow(login);
  server.close();
  expect(existsSync(`${dialog}.asked`)).toBe(false);
});

test("a host that takes a request and never answers is given up, and asked again", async () => {
  let asked = 0;
  const server = createServer((_, answer) => {
    if (asked++) answer.end(`${pin.decomp}\trefs/heads/main\n`);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const repository = `http://127.0.0.1:${(server.address() as AddressInfo).port}/decomp`;
  const override = { port: null, decomp: { repository, ref: "main" } };
  const env = { ...process.env, GIT_HTTP_LOW_SPEED_TIME: "1" };
  const found = await resolve(override, { capture, env, release: pin, wait: async () => {} });
  server.close();
  expect(found.decomp).toBe(pin.decomp);
});

test("git goes through the system's proxy too", async () => {
  const asked: unknown[] = [];
  const proxy = createServer(({ url }, answer) => {
    asked.push(url);
    answer.end(`${pin.decomp}\trefs/heads/main\n`);
  }).listen(0, "127.0.0.1");
  await once(proxy, "listening");
  const { port } = proxy.address() as AddressInfo;
  const resolveProxy = vi.spyOn(session.defaultSession, "resolveProxy");
  resolveProxy.mockResolvedValue(`PROXY 127.0.0.1:${port}; DIRECT`);
  const override = { port: null, decomp: { repository: "http://host.invalid/decomp", ref: "main" } };
  const found = await resolve(override, { capture, env: { PATH: process.env.PATH }, release: pin });
  resolveProxy.mockRestore();
  proxy.close();
  expect(found.decomp).toBe(pin.decomp);
  expect(asked).toContain("http://host.invalid/decomp/info/refs?service=git-upload-pack");
});

test("git trusts whom the system trusts, such as an antivirus that looks into HTTPS", async () => {
  const inside = createHttpsServer({ key: OWN_CERTIFICATE, cert: OWN_CERTIFICATE }, (_, answer) =>
    answer.end(`${pin.decomp}\trefs/heads/main\n`),
  );
  const proxy = createServer().on("connect", (_, socket) => {
    socket.write("HTTP/1.1 200 OK\r\n\r\n");
    inside.emit("connection", socket);
  });
  await once(proxy.listen(0, "127.0.0.1"), "listening");
  const ALL_PROXY = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const override = { port: null, decomp: { repository: "https://rooms.invalid/decomp", ref: "main" } };
  const find = (env: NodeJS.ProcessEnv) =>
    resolve(override, {
      capture,
      env: { PATH: process.env.PATH, ALL_PROXY, ...env },
      release: pin,
      wait: async () => {},
    });

  // Nobody could tell whom the system trusts, for once.
  await expect(find({})).rejects.toThrow("certificate");
  const { system, restore } = systemCertificates();
  onTestFinished(() => {
    restore();
    proxy.close();
  });
  await expect(find({})).rejects.toThrow("certificate");
  writeFileSync(join(folder, "own.pem"), OWN_CERTIFICATE);
  // The player's own settings: git's for every address or for this one, and one for all programs.
  for (const [section, named, SSL_CERT_FILE] of [
    ["http", "own.pem"],
    ['http "https://rooms.invalid"', "own.pem"],
    ["http", "gone.pem", join(folder, "own.pem")],
  ]) {
    writeFileSync(join(folder, "gitconfig"), `[${section}]\nsslCAInfo = ~/${named}`);
    const env = { HOME: folder, GIT_CONFIG_GLOBAL: join(folder, "gitconfig"), SSL_CERT_FILE };
    expect((await find(env)).decomp).toBe(pin.decomp);
  }
  system.push(OWN_CERTIFICATE);
  expect((await find({})).decomp).toBe(pin.decomp);
  await expect(find({ GIT_SSL_CAINFO: "/dev/null" })).rejects.toThrow("certificate");
});

test("a stored source that isn't whole is dropped, and one that is holds what the player sees", () => {
  const override = { port: { repository: "https://ann:token@host.invalid/a", ref: "main" }, decomp: null };
  const saved = { override, resolved: { ...pin, game: "colosseum" } };
  expect(savedGameSource(saved, "xd", null, null)?.resolved).toMatchObject({
    game: "xd",
    custom: true,
    override,
  });
  expect(savedGameSource(saved, "colosseum", null, null)?.resolved).not.toHaveProperty("game");
  const other = {
    repository: "https://other.invalid/a",
    decompRepository: "/b",
    portPatch: "../../evil.patch",
  };
  const shown = savedGameSource(
    { override, resolved: { ...pin, ...other } },
    "colosseum",
    pin,
    null,
  )?.resolved;
  expect(shown).toMatchObject({
    repository: override.port.repository,
    decompRepository: pin.decompRepository,
    portPatch: pin.portPatch,
  });
  const commits = { commit: "a".repeat(40), decomp: "b".repeat(40) };
  const withRenderer = (changed: object) => {
    const renderer = { ...other, ...commits, ...changed };
    const from = { repository: "https://host.invalid/r", decompRepository: "https://host.invalid/h" };
    const stored = { override, resolved: { ...pin, renderer } };
    return savedGameSource(stored, "colosseum", pin, from)?.resolved.renderer;
  };
  expect(withRenderer({})).toMatchObject({
    ...commits,
    repository: "https://host.invalid/r",
    decompRepository: "https://host.invalid/h",
  });
  // Git would take it for an option, and run it.
  expect(withRenderer({ decomp: "--upload-pack=touch x" })).toBeUndefined();
  const broken = [null, {}, { override }, { ...saved, override: { port: { ref: "-" } } }];
  const moving = [{ ...saved, resolved: { ...pin, commit: "main" } }];
  for (const value of [...broken, ...moving])
    expect(savedGameSource(value, "colosseum", null, null)).toBeNull();
});
