/*
 * Drives the Saves page in a real window with a launcher made of canned answers. Before each test
 * a fresh window opens on that page with two saves and two backups. A test changes `record` or
 * puts a handler into `answers`, acts as the player or pushes an event, and then checks the page's
 * text and the requests it sent. Because the page draws after asynchronous answers, many checks
 * poll. After each test the window must have reported no faults.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { barriers } from "../../../world/page/page-checks.ts";
import { stateRecord } from "../../../world/page/page-state.ts";
import { type PageWindow, pageWindows } from "../../../world/page/page-window.ts";
import type { Channel } from "../../app/channels.ts";
import type { StateRecord, TaskRecord } from "../../main/state-record.ts";
import type { SaveBackup } from "../backups/backup-list.ts";
import type { SaveSlot } from "../slots/slot-summary.ts";

let windows: Awaited<ReturnType<typeof pageWindows>>;
let open: PageWindow;
let record: StateRecord;
/**
 * Looked up when a request comes in, so a test can set or replace a handler after the window has
 * opened.
 */
let answers: Partial<Record<Channel, (...args: unknown[]) => unknown>>;
beforeAll(async () => {
  windows = await pageWindows();
});
beforeEach(async () => {
  answers = {};
  record = stateRecord({ saveSlots, backups });
  // A channel without a handler answers with an empty object, which the page takes as an answer
  // that reports nothing.
  const answer =
    (channel: Channel) =>
    (...args: unknown[]) =>
      answers[channel]?.(...args) ?? {};
  const asked = ["save-slot", "restore-saves", "backup-saves", "import-dolphin-save", "export-gci-save"];
  open = await windows.open({
    answers: {
      // Reads `record` anew at each request; replacing the variable is enough to change what the
      // page hears next.
      state: () => answers.state?.() ?? record,
      pokedex: () => ({ packs: [], species: [{ id: 196, name: "Espeon", types: [] }] }),
      ...Object.fromEntries(asked.map((channel) => [channel, answer(channel as Channel)])),
    },
  });
  await open.page.click("#nav-saves");
});
// Fails a test whose own checks passed if something went wrong in the page meanwhile.
afterEach(() => {
  expect(open.faults).toEqual([]);
  open.release();
});
afterAll(() => windows.close());

/**
 * The species number matches the one entry of the canned pokedex, which is where the name "Espeon"
 * comes from.
 */
const party = [{ species: 196, nickname: "ESPEON", level: 54 }];
/**
 * Slot 4 covers the odd cases: a gap in the numbers, no time of saving, no party, and a trainer's
 * name with markup that must show as text.
 */
const saveSlots: SaveSlot[] = [
  { slot: 1, active: true, hasSave: true, savedAt: 1_700_000_000_000, trainer: "Wes", party },
  { slot: 4, active: false, hasSave: true, savedAt: null, trainer: "<b>Rui</b>" },
];
/**
 * Backups share one moment unless a test gives another, so they fall on one day and are listed
 * together.
 */
const backup = (
  id: string,
  reason: string,
  slot = 1,
  createdAt = "2026-12-01T10:00:00.000Z",
): SaveBackup => ({
  id,
  reason,
  createdAt,
  trainer: "",
  count: 2,
  source: "",
  slot,
});
/**
 * Newest first, as the page expects: it offers the first one when nobody has chosen.
 */
const backups = [backup("b2", "after-play"), backup("b1", "before-delete")];

/** The launcher has something new to say. */
async function tell(parts: Partial<StateRecord>): Promise<void> {
  // Merges into a new object, so the parts that aren't named stay as the test left them.
  record = { ...record, ...parts };
  // Counted before the push, so that a request which the push causes is sure to end the wait.
  const drawn = open.requests.length;
  await open.push("settings-changed", undefined);
  await expect.poll(() => open.requests.length).toBeGreaterThan(drawn);
}
const task: TaskRecord = {
  kind: "other",
  label: "Back up saves",
  detail: "Copying",
  percent: null,
  startedAt: Date.now(),
};
/**
 * One entry for each request, in the order sent: a single click on "Play this save" gives
 * `[["use", 4]]`.
 */
const argumentsOf = (channel: Channel) =>
  open.requests.filter((request) => request.channel === channel).map(({ args }) => args);
const text = (id: string) => open.page.locator(`#${id}`).innerText();
const rows = () => open.page.locator("#save-slots [role=listitem]");

describe("save slots", () => {
  it("show each save and what plays next, and keep the focus when nothing changed", async () => {
    const { page } = open;
    expect(await rows().allInnerTexts()).toEqual([
      expect.stringMatching(/^1\s+Wes\s*Plays next\s+Save 1 · saved .+\s+Lv\. 54\s+Delete$/),
      expect.stringMatching(/^4\s+<b>Rui<\/b>\s+Save 4\s+Play this save\s+Delete$/),
    ]);
    // The title appears once the pokedex was read and the saves were drawn a second time.
    await page.getByTitle("Espeon", { exact: true }).waitFor();
    await page.getByRole("button", { name: "Play this save" }).focus();
    // Equal saves in new objects: a drawing that replaced the rows would lose the focused button.
    await tell({ saveSlots: structuredClone(saveSlots) });
    expect(await page.evaluate(() => document.activeElement?.textContent?.trim())).toBe("Play this save");
    // Pressing the key, not clicking, shows that the focused button is still the live one.
    await page.keyboard.press("Enter");
    await expect.poll(() => argumentsOf("save-slot")).toEqual([["use", 4]]);
    await expect.poll(() => text("message-text")).toBe("Save 4 plays next.");
  });

  it("start a new save, but no second one beside an empty one", async () => {
    answers["save-slot"] = () => {
      const added = { slot: 2, active: true, hasSave: false, savedAt: null };
      record = { ...record, saveSlots: [{ ...saveSlots[0]!, active: false }, added] };
      // Another task begins before the page has heard of the new save, and has it draw the old ones.
      answers.state = async () => {
        // Cleared first, so that later requests for the state get the plain record.
        answers.state = undefined;
        // These pushes arrive while the page still waits for its state. It then draws the old
        // saves, where the one in use isn't empty, and that would wipe a note written too early.
        await open.push("activity", task);
        await open.push("activity", null);
        return record;
      };
      return { slot: 2 };
    };
    await open.page.click("#new-save-slot");
    await expect.poll(() => text("save-slot-note")).toBe("The next New Game starts save 2.");
    expect(await rows().last().innerText()).toMatch(
      /^2\s+New save\s*Next New Game\s+Save 2 · empty: the next New Game saves here$/,
    );
    // Save 2 is in use and empty, so a second new one is refused.
    expect(await open.page.isDisabled("#new-save-slot")).toBe(true);
    // The new game was started and saved: what the note said has come true.
    await tell({ saveSlots: record.saveSlots!.map((slot) => ({ ...slot, hasSave: true })) });
    await expect.poll(() => text("save-slot-note")).toBe("");
    // Without slots their group goes, but backups can still be made.
    await tell({ saveSlotsSupported: false });
    expect(await open.page.isVisible("#save-slots-group")).toBe(false);
    expect(await open.page.isVisible("#backup-saves")).toBe(true);
  });

  it("are read again when the game has saved, and when the player comes back to them", async () => {
    // Changes what the launcher would answer without telling the page, so the new name shows only
    // if the page asks by itself.
    const savedBy = (trainer: string) => {
      record = { ...record, saveSlots: [{ ...saveSlots[0]!, trainer }] };
    };
    savedBy("Michael");
    // The first way to hear of it: an event while the page is open. The second, below, is leaving
    // the page and coming back.
    await open.push("pokemon-changed", "colosseum");
    await expect.poll(() => rows().first().innerText()).toContain("Michael");
    await open.page.click("#nav-play");
    savedBy("Seth");
    await open.page.click("#nav-saves");
    await expect.poll(() => rows().first().innerText()).toContain("Seth");
  });

  it("say that a save was deleted, and how it comes back", async () => {
    answers["save-slot"] = () => {
      record = { ...record, backups: [backup("b3", "before-delete", 4), ...backups] };
      return { backup: "/backups/b3" };
    };
    // An older backup is chosen first, so that ending on `b3` proves that the delete dropped the
    // choice.
    await open.page.locator("#backup-list").selectOption("b1");
    await open.page.getByRole("button", { name: "Delete save 4" }).click();
    await expect.poll(() => text("message-text")).toBe("Save 4 is deleted. Restore a backup brings it back.");
    await expect.poll(() => open.page.locator("#backup-list").inputValue()).toBe("b3");
  });

  it("say why a save wasn't deleted", async () => {
    answers["save-slot"] = () => {
      throw new Error("Close the game first: it chooses its saves itself while it runs.");
    };
    await open.page.getByRole("button", { name: "Delete save 4" }).click();
    await expect.poll(() => text("message-text")).toMatch(/^Close the game first/);
    // One request and no more: a refused delete isn't tried again.
    await expect.poll(() => argumentsOf("save-slot")).toEqual([["delete", 4]]);
  });
});

describe("backups", () => {
  const list = () => open.page.locator("#backup-list");

  it("restore the one chosen, which stays chosen while it is listed", async () => {
    // The trainer is empty in these backups, and the labels show no gap for it.
    expect(await list().locator("option").allInnerTexts()).toEqual([
      expect.stringMatching(/ · After playing · 2 files$/),
      expect.stringMatching(/ · Backup · 2 files$/),
    ]);
    await list().selectOption("b1");
    answers["restore-saves"] = () => {
      record = { ...record, backups: [backup("b3", "before-restore"), ...backups] };
      // Without `restored` in the answer the page doesn't set the choice itself, so `b1` stays
      // because the player picked it.
      return {};
    };
    await open.page.click("#restore-saves");
    await expect.poll(() => list().locator("option").count()).toBe(3);
    await expect.poll(() => argumentsOf("restore-saves")).toEqual([["b1"]]);
    expect(await list().inputValue()).toBe("b1");
    // Save 2 isn't among saves 1 and 4, so the label of `b4` calls it deleted. The backup of save
    // 1 below it gets no such words.
    await tell({ backups: [backup("b4", "before-delete", 2), ...backups] });
    const labels = () => list().locator("option").allInnerTexts();
    await expect.poll(async () => (await labels())[0]).toMatch(/ · Backup · 2 files · deleted save 2$/);
    expect((await labels())[1]).toMatch(/ · After playing · 2 files$/);
  });

  it("offer the newest until the player chooses another, day by day", async () => {
    // Lies 34 hours after the others, so it falls on another local day in whatever time zone the
    // test runs.
    const played = backup("b3", "after-play", 1, "2026-12-02T20:00:00.000Z");
    await tell({ backups: [played, ...backups] });
    await expect.poll(() => list().inputValue()).toBe("b3");
    // The list holds the backups of the shown day and no others: `b3` alone here, `b2` and `b1`
    // after the older day is picked.
    expect(await list().locator("option").count()).toBe(1);
    const days = open.page.getByLabel("Day", { exact: true });
    expect(await days.locator("option").count()).toBe(2);
    await days.selectOption({ index: 1 });
    expect(await list().locator("option").count()).toBe(2);
    expect(await list().inputValue()).toBe("b2");
    // A newer backup on a third day must not move the list, because picking a day already chose
    // `b2`.
    await tell({ backups: [backup("b4", "after-play", 1, "2026-12-03T20:00:00.000Z"), played, ...backups] });
    await expect.poll(() => days.locator("option").count()).toBe(3);
    expect(await list().inputValue()).toBe("b2");
  });

  it("say that one was made, and choose it", async () => {
    // Chosen so that the jump to the new backup can be seen.
    await list().selectOption("b1");
    answers["backup-saves"] = () => {
      record = { ...record, backups: [backup("b3", "manual"), ...backups] };
      return { id: "b3", directory: "/backups/b3", count: 2 };
    };
    await open.page.click("#backup-saves");
    await expect.poll(() => text("message-text")).toBe("Your saves are backed up.");
    // Needs no polling: the page sets the message and the choice in one go, after the sync.
    expect(await list().inputValue()).toBe("b3");
  });

  it("say why none was made", async () => {
    const message = "Nothing to back up yet: the game makes its memory card the first time it saves.";
    // An answer with a message and no id: nothing was backed up for the save in use.
    answers["backup-saves"] = () => ({ empty: true, message });
    // Only the save in use is new: the other one was backed up.
    const added = { slot: 2, active: true, hasSave: false, savedAt: null };
    // Save 1 still holds a game, so the page reports success in spite of the message. When the
    // empty save is the only one left, the message itself is shown.
    await tell({ saveSlots: [{ ...saveSlots[0]!, active: false }, added] });
    await open.page.click("#backup-saves");
    await expect.poll(() => text("message-text")).toBe("Your saves are backed up.");
    await tell({ saveSlots: [added] });
    await open.page.click("#backup-saves");
    await expect.poll(() => text("message-text")).toBe(message);
  });
});

describe("Dolphin saves", () => {
  // Builds the files inside the page, since a `DataTransfer` can't be handed over from the test. A
  // `dragover` goes before the `drop`, as in a real drag, and both can be cancelled by the page's
  // handlers.
  const drop = (...names: string[]) =>
    open.page.evaluate((files) => {
      const data = new DataTransfer();
      for (const name of files) data.items.add(new File(["save"], name));
      const place = document.getElementById("dolphin-save-drop");
      for (const kind of ["dragover", "drop"]) {
        place?.dispatchEvent(new DragEvent(kind, { dataTransfer: data, bubbles: true, cancelable: true }));
      }
    }, names);

  it("come in by being dropped, and say who came", async () => {
    answers["import-dolphin-save"] = () => ({
      trainer: "Wes",
      file: "<img src=x onerror=alert(1)>.gci",
      skipped: [],
    });
    // A drop without files must send nothing: the check below finds one request, the one with both
    // files.
    await drop();
    await drop("a.gci", "b.gci");
    await expect
      .poll(() => text("dolphin-import-result"))
      .toBe("Imported Wes's save from <img src=x onerror=alert(1)>.gci. Start the game to play it.");
    await expect
      .poll(() => argumentsOf("import-dolphin-save"))
      .toEqual([[["/dropped/a.gci", "/dropped/b.gci"]]]);
    // The button sends null in place of a list of paths.
    await open.page.click("#import-dolphin-save");
    await expect.poll(() => argumentsOf("import-dolphin-save").at(-1)).toEqual([null]);
  });

  it("wait for the running task, as all that changes a save does", async () => {
    // A running task in the record is what locks the controls.
    await tell({ active: task });
    const { page } = open;
    await expect.poll(() => page.isDisabled("#import-dolphin-save")).toBe(true);
    // A drop can't be disabled as a button can, so the page has to ignore it by itself; the last
    // check looks for its request.
    await drop("a.gci");
    const locked = ["new-save-slot", "backup-saves", "restore-saves", "backup-list", "autoBackups"];
    for (const id of [...locked, "export-gci-save"]) expect(await page.isDisabled(`#${id}`), id).toBe(true);
    expect(await page.locator("#save-slots button:enabled").count()).toBe(0);
    // Opening the backups changes no save, so it doesn't have to wait.
    expect(await page.isEnabled("#open-backups")).toBe(true);
    await expect.poll(() => argumentsOf("import-dolphin-save")).toEqual([]);
  });

  it("leave nothing standing that was said of the saves before", async () => {
    answers["import-dolphin-save"] = () => ({ trainer: "Wes", file: "a.gci", skipped: [] });
    await open.page.click("#import-dolphin-save");
    await expect.poll(() => text("dolphin-import-result")).toMatch(/^Imported Wes's save/);
    // A restore clears what the import said, and the second import in turn clears the message bar.
    // Each action wipes old words wherever they stand.
    answers["restore-saves"] = () => ({ restored: true });
    await open.page.click("#restore-saves");
    await expect.poll(() => text("message-text")).toBe("Backup restored.");
    expect(await text("dolphin-import-result")).toBe("");
    await open.page.click("#import-dolphin-save");
    await expect.poll(() => text("dolphin-import-result")).toMatch(/^Imported/);
    expect(await open.page.isVisible("#message")).toBe(false);
  });

  it("say in their own place why an export failed", async () => {
    // The reason belongs beside the export button, so the message bar must stay hidden.
    answers["export-gci-save"] = () => {
      throw new Error("There is no save yet.");
    };
    await open.page.click("#export-gci-save");
    await expect.poll(() => text("gci-export-result")).toBe("There is no save yet.");
    expect(await open.page.isVisible("#message")).toBe(false);
  });
});

it("has nothing that keeps anyone from using it, in either theme", async () => {
  for (const theme of ["dark", "light"]) {
    // Sets `data-theme` on the root element, which changes the look without opening the window
    // again.
    await open.page.evaluate((look) => Object.assign(document.documentElement.dataset, look), { theme });
    // The theme is passed along so that a failure says which look it was found in.
    expect(await barriers(open.page, "#page-saves"), theme).toEqual([]);
  }
});
