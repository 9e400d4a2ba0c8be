/*
 * Draws the same pictures through the workers and through the store alone, and expects both
 * folders to hold equal names and bytes. One of the files is no PNG, which the workers must
 * survive and the store must refuse. The last steps reuse the workers' folder, so they need it
 * filled first.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { useWorkers } from "../../../world/workers.ts";
import { png } from "../../formats/textures/png.ts";
import { drawAhead } from "./draw-ahead.ts";
import { spritesOf } from "./sprite-art.ts";
import { spriteStore } from "./sprite-store.ts";

test("workers keep the very files that the store would, and pass over a bad picture", async () => {
  const root = mkdtempSync(join(tmpdir(), "launcher-sprites-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  onTestFinished(await useWorkers(join(import.meta.dirname, "sprites.worker.ts")));
  const header = Uint8Array.of(0, 8, 0, 8);
  // Shade 0 is the bad one, hence first. All 90 are missing at the start, and 90 / 40 rounds down
  // to at most two shares of 45.
  const [bad, ...good] = Array.from({ length: 90 }, (_, shade) => {
    const body = join(root, `${shade}.png`);
    writeFileSync(body, shade ? png(1, 1, Uint8Array.of(shade, 0, 0, 255)) : "no picture");
    return spritesOf({ body }, { body: header, face: header });
  });
  const [ahead, inTurn] = [join(root, "ahead"), join(root, "in-turn")];
  const filesOf = (folder: string) =>
    readdirSync(folder).map((name) => [name, readFileSync(join(folder, name))]);

  await drawAhead(ahead, [bad!, ...good]);
  good.forEach(spriteStore(inTurn));
  expect(filesOf(ahead)).toEqual(filesOf(inTurn));

  // So a power cut leaves a file that hadn't reached the drive.
  const [[name, drawn]] = filesOf(ahead) as [[string, Buffer]];
  // The length still fits, so only the comparison of the first bytes can make the store draw it
  // again.
  writeFileSync(join(ahead, name), new Uint8Array(drawn.length));
  good.forEach(spriteStore(ahead));
  expect(filesOf(ahead)).toEqual(filesOf(inTurn));
  expect(() => spriteStore(ahead)(bad!)).toThrow("0.png isn't a PNG image.");
});
