import { spawn } from "node:child_process";
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { standAlone, withHooks } from "../../../world/alone.ts";
import { eventually } from "../../../world/test-time.ts";
import { sendEventsTo } from "../events.ts";
import { useFolders } from "../folders.ts";
import type { ActivityEntry } from "../logs/activity-log.ts";
import { activityLog, sessionLog, startNewLog } from "../logs/log.ts";
import type { TaskError } from "../tasks/task-error.ts";
import type { TaskKind } from "../tasks/task-kinds.ts";
import { activityState, endTasksForQuit, slots, stopActive, watchStop } from "../tasks/task-slots.ts";
import { capture, launch } from "./child-runner.ts";

const folder = mkdtempSync(join(tmpdir(), "runner-"));
const program = (name: string, text: string): string => {
  const file = join(folder, name);
  writeFileSync(file, `#!/bin/sh\n${text}\n`);
  chmodSync(file, 0o755);
  return file;
};
const sh = (script: string, label = "Build game", kind: TaskKind = "build") =>
  launch("/bin/sh", ["-c", script], { cwd: folder }, kind, label);
/** A script's wait for the test, which lets it go on by making this file. */
const until = (file: string): string => `while [ ! -e ${file} ]; do sleep 0.02; done`;
const failure = (run: Promise<unknown>): Promise<TaskError> =>
  run.then(
    () => expect.unreachable(),
    (error) => error,
  );
const shown = () => activityLog.snapshot().map(({ stream, text }) => `${stream}: ${text}`);
const alive = (pid: number): boolean => {
  try {
    process.kill(pid, 0);
    // A process that has ended stays in the table until someone asks how.
    return !/^State:\s+Z/m.test(readFileSync(`/proc/${pid}/status`, "utf8"));
  } catch {
    return false;
  }
};

let pushed: [event: string, payload: unknown][] = [];
beforeAll(() => useFolders({ data: folder }));
afterAll(() => rmSync(folder, { recursive: true }));
beforeEach(() => {
  startNewLog();
  pushed = [];
  sendEventsTo((event, payload) => pushed.push([event, payload]));
  standAlone();
});

describe.skipIf(process.platform === "win32")("a program run for the player", () => {
  test("is told from start to end, in both logs and in its progress", async () => {
    const run = sh("echo '[1/4] Compiling a.c'; echo oops >&2", "Build game");
    expect(activityState()).toMatchObject({ label: "Build game", detail: "Starting…", canStop: true });
    await expect(sh("true")).rejects.toThrow("Wait for Build game to finish, or stop it first.");
    expect(await run).toEqual({ ok: true });
    expect(shown().toSorted()).toEqual([
      "launcher: ▶ Build game",
      "launcher: ✓ Build game finished",
      "stderr: oops",
      "stdout: [1/4] Compiling a.c",
    ]);
    expect(readFileSync(sessionLog().file(), "utf8")).toContain("[stdout] [1/4] Compiling a.c\n");
    expect(pushed).toContainEqual([
      "activity",
      expect.objectContaining({ detail: "Building your game", percent: 15 }),
    ]);
    expect(pushed).toContainEqual(["activity", null]);
    expect(slots.active).toBeNull();
  });

  test("shows a line that grows as one entry, and saves it once", async () => {
    const growing = () =>
      pushed
        .flatMap(([event, entry]) => (event === "log" ? [entry as ActivityEntry] : []))
        .filter(({ stream }) => stream === "stdout");
    const child = sh(
      `printf Unpack; ${until("shown-1")}; printf ing; ${until("shown-2")}; echo ' done'; ${until("shown-3")}`,
    );
    for (const count of [1, 2, 3]) {
      await eventually(() => expect(growing()).toHaveLength(count));
      writeFileSync(join(folder, `shown-${count}`), "");
    }
    await child;
    expect(growing().map(({ text }) => text)).toEqual(["Unpack", "Unpacking", "Unpacking done"]);
    expect(new Set(growing().map(({ id }) => id)).size).toBe(1);
    expect(readFileSync(sessionLog().file(), "utf8").match(/Unpack/g)).toHaveLength(1);
  });

  test("fails with its reason, its last 80 lines and where the compiler broke down", async () => {
    withHooks({ compilerCrashSite: (line) => /^site (\d+)/.exec(line)?.[1] });
    const error = await failure(
      sh(
        "i=0; while [ $i -lt 600 ]; do i=$((i+1)); echo site $i; done; echo 'error: no luck.'; exit 75",
        "Build game",
      ),
    );
    expect(error.message).toBe("Build game exited with code 75: error: no luck. See the activity log.");
    expect(error).toMatchObject({ exitCode: 75, activityLogged: true });
    expect([error.output?.length, error.output?.[0]]).toEqual([80, "site 522"]);
    expect([error.crashSites?.length, error.crashSites?.at(-1)]).toEqual([500, "500"]);
    expect(shown().at(-1)).toBe(`launcher: ✕ ${error.message}`);
  });

  test("that reached no server has not failed in a way the log tells more of", async () => {
    const said = "fatal: unable to access 'https://a.test/': Could not resolve host: a.test";
    const error = await failure(sh(`echo "${said}" >&2; exit 128`, "Download port source"));
    expect(shown().at(-1)).toBe(`launcher: ${error.message}`);
  });

  test("ends with everything it started when the player stops it", async () => {
    const wasStopped = watchStop();
    const run = failure(
      sh("sleep 60 & echo $! > inner; sh -c 'sleep 60 & echo $! > deeper; wait'", "Build game"),
    );
    await eventually(() => expect(readFileSync(join(folder, "deeper"), "utf8")).toMatch(/\n/));
    const pids = ["inner", "deeper"].map((name) => Number(readFileSync(join(folder, name), "utf8")));
    expect(pids.map(alive)).toEqual([true, true]);
    expect(stopActive()).toBe(true);
    expect((await run).message).toBe("Build game terminated by SIGTERM. See the activity log.");
    await eventually(() => expect(pids.map(alive)).toEqual([false, false]));
    expect([wasStopped(), watchStop()(), stopActive()]).toEqual([true, false, false]);
  });

  test("fails also when it had finished just as the player stopped it: nothing is to follow it", async () => {
    const run = sh(`trap "exit 0" TERM; touch ready; ${until("never")}`, "Install HD textures");
    await eventually(() => expect(existsSync(join(folder, "ready"))).toBe(true));
    stopActive();
    await expect(run).rejects.toThrow("Install HD textures was stopped.");
    expect(shown()).toContain("launcher: Install HD textures was stopped.");
  });

  test("is known as stopped though the computer's clock was set back meanwhile", async () => {
    const run = sh("echo running; sleep 60", "Play", "play");
    await eventually(() => expect(shown()).toContain("stdout: running"));
    const clock = vi.spyOn(Date, "now").mockReturnValue(Date.now() - 3_600_000);
    onTestFinished(() => clock.mockRestore());
    stopActive();
    expect(await run).toEqual({ ok: true });
  });

  test("is stopped though a program that left it holds its output open", async () => {
    const run = failure(sh("setsid sleep 60 & echo $! > runaway; wait", "Build game"));
    await eventually(() => expect(readFileSync(join(folder, "runaway"), "utf8")).toMatch(/\n/));
    stopActive();
    expect((await run).message).toContain("SIGTERM");
    process.kill(Number(readFileSync(join(folder, "runaway"), "utf8")));
  });

  test("leaves the way free when it can't start at all", async () => {
    const missing = await failure(launch(join(folder, "nowhere"), [], {}, "build", "Prepare"));
    expect(missing).toMatchObject({ code: "ENOENT", activityLogged: true });
    // A zero byte in an argument is refused at once, without any process.
    await expect(sh("a\0b")).rejects.toThrow();
    expect(slots.active).toBeNull();
    expect(await sh("true")).toEqual({ ok: true });
  });

  test("says that its folder has gone, with the drive it was on, and not that the program has", async () => {
    const cwd = join(folder, "unplugged");
    const error = await failure(launch("/bin/sh", ["-c", "true"], { cwd }, "build", "Build game"));
    expect(error).toMatchObject({
      message: `${cwd} isn't there any more. Connect its drive, then try again.`,
      noReport: true,
    });
  });

  test("leaves the way free when the computer has no files left to open", async () => {
    const script = join(folder, "crowded.mjs");
    const runner = (name: string) => JSON.stringify(new URL(name, import.meta.url).href);
    writeFileSync(
      script,
      `import { openSync } from "node:fs";
       import { launch } from ${runner("./child-runner.ts")};
       import { slots } from ${runner("../tasks/task-slots.ts")};
       const reason = (run) => run.catch((error) => error.code);
       const start = () => launch("/bin/true", [], {}, "build", "Build game");
       await start();
       try { for (;;) openSync("/dev/null"); } catch {}
       const code = await reason(start());
       console.log(code, slots.active);`,
    );
    const node = `exec ${process.execPath} --import tsx ${script}`;
    expect(await capture("/bin/sh", ["-c", `ulimit -n 64; ${node}`], process.cwd())).toBe("EMFILE null");
  });

  test("prints without end and never keeps the launcher waiting", async () => {
    // The launcher's own work between two turns, whatever else the computer does.
    const worked = () => process.cpuUsage().user / 1000;
    let longest = 0;
    let last = worked();
    const timer = setInterval(() => {
      longest = Math.max(longest, worked() - last);
      last = worked();
    }, 1);
    await sh("seq 1 100000 | sed 's/^/cc -O2 -c src\\/battle\\/part.c -o build\\/part.o /'", "Build game");
    clearInterval(timer);
    expect(readFileSync(sessionLog().file(), "utf8").match(/part\.o/g)).toHaveLength(100_000);
    expect(activityLog.snapshot()).toHaveLength(700);
    // The page gets what it can still show, not each of them.
    expect(pushed.length).toBeLessThan(20_000);
    expect(longest).toBeLessThan(500);
  });
});

describe.skipIf(process.platform === "win32")("the game", () => {
  test("says how it goes on Discord, not in the log", async () => {
    const presence: string[] = [];
    withHooks({ onPresence: (line) => presence.push(line) });
    const game = program(
      "talk",
      "printf '[pres'; sleep 0.05; echo 'ence] Agate Village'; echo '[pressure] high'; echo; exit 75",
    );
    expect(await launch(game, [], {}, "play", "Play")).toEqual({ ok: true, softReset: true });
    expect(presence).toEqual(["[presence] Agate Village"]);
    expect(shown()).toEqual([
      "launcher: ▶ Play",
      "stdout: [pressure] high",
      "stdout: ",
      "launcher: Soft reset (B+X+START): starting the game again.",
    ]);
  });

  test("stops with its own words", async () => {
    const game = program("fatal", "echo 'FATAL: The disc could not be read' >&2; kill -SEGV $$");
    const error = await failure(launch(game, [], {}, "play", "Play"));
    expect(error.message).toBe("The disc could not be read.");
  });

  test("that did not start says which file, and what to do", async () => {
    const file = (name: string, content: string | Buffer, mode: number) => {
      writeFileSync(join(folder, name), content);
      chmodSync(join(folder, name), mode);
    };
    file("plain", "#!/bin/sh", 0o644);
    // The system would run these as scripts, the first even successfully.
    file("emptied", "", 0o755);
    file("zeros", Buffer.alloc(5000), 0o755);
    const said: string[] = [];
    const starts = [["nowhere"], ["plain"], ["emptied"], ["zeros"], ["emptied", join(folder, "gone")]];
    for (const [name, cwd] of starts) {
      const error = await failure(launch(join(folder, name!), [], { cwd: cwd ?? folder }, "play", "Play"));
      expect(error.spawnFailed).toBe(true);
      said.push(error.message);
    }
    expect(said).toEqual([
      expect.stringMatching(/nowhere isn't there \(spawn ENOENT\)/),
      expect.stringMatching(/wouldn't run .*plain \(spawn EACCES\)/),
      expect.stringMatching(/emptied is damaged/),
      expect.stringMatching(/zeros is damaged/),
      expect.stringMatching(/its folder .*gone isn't there/),
    ]);
    expect(shown()[1]).toMatch(
      /^launcher: Couldn't start the program: code ENOENT, .*nowhere \(not there \(ENOENT\)\)/,
    );
  });

  test("plays on when the launcher ends, whatever it still prints", async () => {
    const game = program(
      "long",
      `echo $$ > pid; ${until("go")}; echo one; echo two; echo three; echo saved > saved`,
    );
    const launcher = join(folder, "launcher.mjs");
    const runner = new URL("./child-runner.ts", import.meta.url).href;
    writeFileSync(
      launcher,
      `import { launch } from ${JSON.stringify(runner)};
       void launch(${JSON.stringify(game)}, [], { cwd: ${JSON.stringify(folder)} }, "play", "Play");`,
    );
    const parent = spawn(process.execPath, ["--import", "tsx", launcher], { stdio: "ignore" });
    await eventually(() => expect(readFileSync(join(folder, "pid"), "utf8")).toMatch(/\n/));
    parent.kill("SIGKILL");
    await new Promise((ended) => parent.on("exit", ended));
    const pid = Number(readFileSync(join(folder, "pid"), "utf8"));
    expect(alive(pid)).toBe(true);
    writeFileSync(join(folder, "go"), "");
    await eventually(() => expect(existsSync(join(folder, "saved"))).toBe(true));
  });
});

describe.skipIf(process.platform === "win32")("a side command", () => {
  test("runs beside the child and answers what it printed", async () => {
    const child = sh(until("answered"));
    const answers = await Promise.all(["one", "two"].map((word) => capture("/bin/echo", [word], folder)));
    expect(answers).toEqual(["one", "two"]);
    expect(slots.active).not.toBeNull();
    writeFileSync(join(folder, "answered"), "");
    await child;
  });

  test("speaks English to the launcher, and loads nothing of Steam's", async () => {
    const env = { LANGUAGE: "de", LD_PRELOAD: "overlay.so" };
    expect(await capture("/bin/sh", ["-c", 'echo "$LANGUAGE $LD_PRELOAD"'], folder, env)).toBe("en");
  });

  test("fails with what it said, without any login", async () => {
    const address = "https://ann:secret@host.invalid/a";
    const error = await failure(capture("/bin/sh", ["-c", `echo "no access to ${address}" >&2; exit 1`]));
    expect(error.message).toBe("/bin/sh exited with code 1: no access to https://host.invalid/a");
    expect(readFileSync(sessionLog().file(), "utf8")).not.toContain("secret");
    const silent = await failure(capture("/bin/sh", ["-c", "exit 2"]));
    expect(silent.message).toBe("/bin/sh exited with code 2");
  });
});

// The last one: nothing starts after it.
test.skipIf(process.platform === "win32")("quitting ends a build with all it started", async () => {
  const run = failure(sh("sleep 60 & echo $! > quit; wait", "Build game"));
  await eventually(() => expect(readFileSync(join(folder, "quit"), "utf8")).toMatch(/\n/));
  endTasksForQuit();
  expect((await run).message).toContain("SIGTERM");
  const compiler = Number(readFileSync(join(folder, "quit"), "utf8"));
  await eventually(() => expect(alive(compiler)).toBe(false));
  await expect(sh("true", "Build game")).rejects.toThrow("The launcher is closing.");
  await expect(capture("/bin/true", [])).rejects.toThrow("The launcher is closing.");
});
