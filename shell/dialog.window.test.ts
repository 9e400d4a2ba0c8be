/*
 * Drives the dialogs as a player would, in one launcher that runs a small test app for all the
 * tests. Each test requests a dialog over the app's bridge, keeps the pending promise, works the
 * dialog's page with clicks and keys, and then compares what the promise gives.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, expect, it } from "vitest";
import { closeBy, type Launcher, openLauncher } from "./drive.ts";
import { buildTestApp } from "./test-app/build.ts";
import type { Bridge } from "./test-app/preload.ts";

const files = mkdtempSync(join(tmpdir(), "shell-"));
let launcher: Launcher;

declare const bridge: Bridge;

/**
 * Playwright passes a single argument into the page, so channel and arguments travel as a pair.
 * The promise settles only when the dialog is answered or closed, so a test must not await it
 * before working the dialog.
 */
const ask = (channel: string, ...args: unknown[]): Promise<unknown> =>
  launcher.page.evaluate(([name, rest]) => bridge.ask(name, ...rest), [channel, args] as const);

beforeAll(async () => {
  mkdirSync(join(files, "discs", "more"), { recursive: true });
  // One ending is in capitals to show that the filter ignores case; notes.txt is there to be
  // filtered out.
  for (const name of ["xd.iso", "Colosseum.GCM", "notes.txt"]) writeFileSync(join(files, "discs", name), "");
  await buildTestApp(join(files, "app"));
  launcher = await openLauncher({ app: join(files, "app") });
});

afterAll(async () => {
  // The launcher runs from a folder inside files, so it has to end before that is removed.
  await launcher.close();
  rmSync(files, { recursive: true });
});

/** Answers the dialog with one of its buttons, or with a key. */
const press = (dialog: Page, name: string) =>
  closeBy(dialog, () => dialog.getByRole("button", { name }).click());
const strike = (dialog: Page, key: string) => closeBy(dialog, () => dialog.keyboard.press(key));

const filters = [
  { name: "Game disc files", extensions: ["iso", "gcm"] },
  { name: "All files", extensions: ["*"] },
];

it("chooses several files of the right kind", async () => {
  const options = {
    title: "Discs",
    defaultPath: join(files, "discs"),
    filters,
    properties: ["multiSelections"],
  };
  const answer = ask("dialog", "showOpenDialog", options);
  const dialog = await launcher.dialog();
  const rows = dialog.getByRole("listbox", { name: "Files" }).getByRole("option");
  // The folder "more" and the two disc files make three; notes.txt doesn't pass the filter.
  await expect.poll(() => rows.count()).toBe(3);
  await rows.filter({ hasText: "xd.iso" }).click();
  await rows.filter({ hasText: "Colosseum.GCM" }).click({ modifiers: ["Control"] });
  await press(dialog, "Open");
  // The paths are expected in the order of the clicks. The listing itself sorts Colosseum.GCM
  // before xd.iso.
  const filePaths = ["xd.iso", "Colosseum.GCM"].map((name) => join(files, "discs", name));
  expect(await answer).toEqual({ canceled: false, filePaths });
});

it("chooses a folder", async () => {
  const answer = ask("dialog", "showOpenDialog", { defaultPath: files, properties: ["openDirectory"] });
  const dialog = await launcher.dialog();
  // A double click enters a folder, while the single click below only selects one for the button
  // to take.
  await dialog.getByRole("option", { name: "discs" }).dblclick();
  await dialog.getByRole("option", { name: "more" }).click();
  await press(dialog, "Choose folder");
  expect(await answer).toEqual({ canceled: false, filePaths: [join(files, "discs", "more")] });
});

it("saves under a new name, and over a file only when told to", async () => {
  const options = { defaultPath: join(files, "discs", "xd.iso"), filters: [filters[0]] };
  const answer = ask("dialog", "showSaveDialog", options);
  const dialog = await launcher.dialog();
  // A plain click instead of press, which would wait for the dialog to close: xd.iso exists, so
  // saving first asks whether to replace it, and "Keep it" leads back to the open dialog.
  await dialog.getByRole("button", { name: "Save" }).click();
  await dialog.getByRole("button", { name: "Keep it" }).click();
  // The label has to match exactly, since "File" would also find the list named "Files". The typed
  // "copy" comes back as copy.iso.
  await dialog.getByLabel("File", { exact: true }).fill("copy");
  await strike(dialog, "Enter");
  expect(await answer).toEqual({ canceled: false, filePath: join(files, "discs", "copy.iso") });
});

// An empty button name stands for the Escape key. The response is an index into the buttons, so
// "Cancel" is 0 and "Free up space" is 1.
it.each([
  ["a button", "Free up space", { response: 1, checkboxChecked: false }],
  ["Escape, which is the cancelling one", "", { response: 0, checkboxChecked: false }],
])("answers with %s", async (_how, button, answered) => {
  const buttons = ["Cancel", "Free up space"];
  const answer = ask("dialog", "showMessageBox", { type: "warning", message: "Remove files?", buttons });
  const dialog = await launcher.dialog();
  if (button) await press(dialog, button);
  else await strike(dialog, "Escape");
  expect(await answer).toEqual(answered);
});

it("is cancelled when it closes without an answer", async () => {
  const answer = ask("dialog", "showOpenDialog", {});
  // Closing the page sends no answer, so ask gives undefined and the result counts as cancelled.
  await (await launcher.dialog()).close();
  expect(await answer).toEqual({ canceled: true, filePaths: [] });
});
