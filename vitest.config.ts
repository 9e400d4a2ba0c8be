import { fileURLToPath } from "node:url";
import { defineConfig } from "vitest/config";

const here = (path: string): string => fileURLToPath(new URL(path, import.meta.url));
const tests = ["src", "world", "tools"].map((folder) => `${folder}/**/*.test.ts`);
const inWindow = "**/*.window.test.ts";
const resolve = { alias: { electron: here("./world/electron.ts") } };
// What is waited for comes at once on a quiet machine, and may take a while on a busy one.
const expect = { poll: { timeout: 15_000 } };

export default defineConfig({
  test: {
    globalSetup: "world/scratch.ts",
    projects: [
      {
        resolve,
        test: {
          name: "modules",
          include: tests,
          exclude: [inWindow],
          // A process for each file would take a third longer for all.
          isolate: false,
          setupFiles: ["world/fresh.ts"],
          testTimeout: 60_000 * (Number(process.env.DAMAGE_ROUNDS) || 1),
          expect,
          hookTimeout: 60_000,
        },
      },
      // These open the built launcher, so they come after the build.
      {
        resolve,
        test: {
          name: "window",
          include: tests.map((pattern) => pattern.replace(".test.ts", ".window.test.ts")),
          // Only to end a hang: a busy machine draws without a graphics card, and takes several times as long.
          testTimeout: 240_000,
          hookTimeout: 240_000,
          expect,
          // A launcher with its browser keeps a little more than one core busy.
          maxWorkers: "75%",
          isolate: false,
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
});
