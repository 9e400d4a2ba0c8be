import { chromium, type Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { beganAt } from "../../shell/processes.ts";
import type { AppImageWorld } from "./app-image.ts";

const PATIENT = { timeout: 30_000 };

/** The window of the launcher that the AppImage has started by itself. It is ended with the test. */
export async function restarted({ appImage }: AppImageWorld): Promise<Page> {
  await expect.poll(appImage.output, PATIENT).toMatch(/DevTools listening on \S+\n/);
  const pid = appImage.pid();
  onTestFinished(async () => {
    process.kill(pid);
    await expect.poll(() => beganAt(pid), PATIENT).toBeFalsy();
  });
  const browser = await chromium.connectOverCDP(/listening on (\S+)/.exec(appImage.output())![1]!);
  const shown = () =>
    browser
      .contexts()[0]
      ?.pages()
      .find((page) => page.url().startsWith("https:"));
  await expect.poll(shown, PATIENT).toBeDefined();
  return shown()!;
}
