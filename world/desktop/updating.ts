import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished } from "vitest";
import { windowOf } from "../launcher.ts";
import { beganAt } from "../processes.ts";
import type { AppImageWorld } from "./app-image.ts";

/** The AppImage of launcher 0.2.0, which brings version 2.0 of both games. The installed one knows of neither. */
export function nextRelease(world: AppImageWorld): string {
  const pinFile = (name: string) => join(world.app, "data", `${name}-release.json`);
  const [colosseum, xd] = [pinFile("game"), pinFile("xd")];
  const [oldColosseum, oldXd] = [readFileSync(colosseum, "utf8"), readFileSync(xd, "utf8")];
  world.shipGame("2.0", { "game/version.h": '#define PORT_VERSION "2"\n' });
  const { commit } = JSON.parse(readFileSync(colosseum, "utf8"));
  writeFileSync(xd, JSON.stringify({ ...JSON.parse(oldXd), version: "2.0", commit }));
  const next = world.appImage.build("0.2.0");
  writeFileSync(colosseum, oldColosseum);
  writeFileSync(xd, oldXd);
  return next;
}

/** The window of the launcher that the AppImage has started by itself. It is ended with the test. */
export async function restarted({ appImage }: AppImageWorld): Promise<Page> {
  const page = await windowOf(appImage.output);
  const pid = appImage.pid();
  onTestFinished(async () => {
    process.kill(pid);
    await expect.poll(() => beganAt(pid), { timeout: 30_000 }).toBeFalsy();
  });
  return page;
}
