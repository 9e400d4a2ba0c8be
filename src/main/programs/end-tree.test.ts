/*
 * Plays the Windows command generator against a small process table in memory, and the POSIX path
 * against a mocked `process.kill`, so no real process is touched. Each command the generator
 * yields goes to the fake `run`, and the text that prints goes back in through `next`. What
 * remains in the table at the end is the result.
 */
import { expect, test, vi } from "vitest";
import { endProcessTree, windowsCommands } from "./end-tree.ts";

type Process = { pid: number; parent: number; group: number; path: string };

const TOOLS = "C:\\Users\\Ann\\AppData\\Roaming\\quarn\\build-tools";

/** A Windows with MSYS2's way of starting a program: through another one that ends at once. */
function makeWindows(msys: string) {
  const at = (pid: number, parent: number, group: number, path: string): Process => {
    return { pid, parent, group, path: path.startsWith("C:") ? path : `${msys}\\${path}` };
  };
  // Nothing in the table has pid 110, so following parents from 100 never reaches 120. Group 0
  // marks a program that the fake `ps` doesn't list.
  let running = [
    at(100, 1, 7, "usr\\bin\\bash.exe"),
    // Process 110 has started this one and ended.
    at(120, 110, 7, "mingw64\\bin\\ninja.exe"),
    at(121, 120, 0, "mingw64\\bin\\gcc.exe"),
    at(130, 1, 9, "C:\\msys64\\usr\\bin\\vim.exe"),
    at(140, 1, 0, "C:\\Games\\colosseum.exe"),
  ];

  const endTree = (root: number): void => {
    const children = running.filter(({ parent }) => parent === root);
    running = running.filter(({ pid }) => pid !== root);
    for (const { pid } of children) endTree(pid);
  };
  // The first number is an MSYS2 pid, made to differ from the Windows one: 120 in group 7 is
  // listed as 1007. Reading the wrong column would then miss the child.
  const line = ({ pid, group, path }: Process) =>
    `${pid === 130 ? "I" : " "}    ${group + 1000}       1    ${group}      ${pid}  ?         197609 10:00:00 ${path}`;

  function run(program: string, args: string[], env: NodeJS.ProcessEnv = {}): string {
    if (program.endsWith("\\taskkill.exe")) {
      for (const arg of args) if (/^\d+$/.test(arg)) endTree(Number(arg));
    } else if (program.endsWith("\\powershell.exe")) {
      // Without the variable the prefix is empty and matches all paths, so a forgotten `env` fails
      // the test.
      running = running.filter(({ path }) => !path.startsWith(env.TEKO_END_IN ?? ""));
    } else if (program === `${msys}\\usr\\bin\\ps.exe`) {
      const title = "      PID    PPID    PGID     WINPID   TTY         UID    STIME COMMAND";
      return [title, ...running.filter(({ group }) => group).map(line)].join("\n");
    }
    return "";
  }
  return { run, names: () => running.map(({ path }) => path.split("\\").at(-1)) };
}

test.each([
  ["the launcher's own tools", `${TOOLS}\\win32-x64\\msys64`, undefined],
  ["the player's own MSYS2", "C:\\msys64", "C:\\msys64"],
])(
  "on Windows a stopped build leaves no compiler of %s running, and ends nothing else",
  (_, msys, ownMsys) => {
    const windows = makeWindows(msys);
    const commands = windowsCommands(100, { toolsFolder: TOOLS, ownMsys });
    // With the player's own MSYS2, `ps` gives group 7 for 100, `taskkill` ends 100, the next `ps`
    // still shows 120, and ending that takes 121 along. The last `ps` has nothing left of group 7.
    for (let step = commands.next(); !step.done; ) {
      const { program, args, env } = step.value;
      step = commands.next(windows.run(program, args, env));
    }
    expect(windows.names()).toEqual(["vim.exe", "colosseum.exe"]);
  },
);

test.skipIf(process.platform === "win32")(
  "stopping what has just ended is no failure, on a Mac too",
  async () => {
    const kill = vi.spyOn(process, "kill").mockImplementation(() => {
      throw Object.assign(new Error("kill EPERM"), { code: "EPERM" });
    });
    await expect(endProcessTree(4321)).resolves.toBeUndefined();
    // The minus sign addresses the whole process group that 4321 leads.
    expect(kill).toHaveBeenCalledWith(-4321, "SIGTERM");
    kill.mockRestore();
  },
);
