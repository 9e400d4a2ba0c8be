/*
 * Drives the launcher's page with a simulated controller and checks where the focus lands, what
 * gets saved and which page or dialog is open afterwards. Each test opens its own page, either
 * through plugIn or directly, and leaves it in the shared `open`, which is closed after the test;
 * the window host behind them is started once for the whole run. Requests from the page are
 * answered by functions given on opening, and tests push events to it to imitate the main process.
 */
import { afterAll, afterEach, beforeAll, expect, it } from "vitest";
import { plugInController } from "../../../world/page/controller.ts";
import { stateRecord } from "../../../world/page/page-state.ts";
import { type PageWindow, pageWindows } from "../../../world/page/page-window.ts";
import { normalizeSettings } from "../../settings/settings.ts";
import { BUTTONS } from "./gamepad-input.ts";

let windows: Awaited<ReturnType<typeof pageWindows>>;
/**
 * Has to be set anew by each test, since afterEach closes whatever page it holds.
 */
let open: PageWindow;
beforeAll(async () => {
  windows = await pageWindows();
});
afterEach(() => open.page.close());
afterAll(() => windows.close());

/**
 * Answers the page from one `settings` object that lives as long as the test, so a later state
 * request sees what was saved before. `parts` is spread afresh on each state request: a test that
 * keeps the object can change it and have the next answer differ.
 */
async function plugIn(parts: Parameters<typeof stateRecord>[0] = {}) {
  let settings: Record<string, unknown> = {};
  const save = (payload: unknown) => {
    settings = normalizeSettings(payload as Record<string, unknown>, "linux", "x64");
    return stateRecord({ settings });
  };
  const state = () => stateRecord({ settings, ...parts });
  open = await windows.open({
    answers: { "save-settings": save, state, "backup-saves": () => ({ skipped: true }) },
  });
  const { page } = open;
  return {
    press: await plugInController(page),
    // Falls back to the text for controls without an id, which is why some tests expect "Gameplay"
    // or "More" and others an id.
    focused: () => page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent),
    saved: () => settings,
  };
}

it("goes from the first start to changed settings without a key touched", async () => {
  const pad = await plugIn();
  await pad.press("menu");
  expect(await pad.focused()).toBe("Gameplay");
  await pad.press("next", "right");
  expect(await pad.focused()).toBe("skipBattleAnimations");
  await pad.press("down", "right", "right");
  expect(await pad.focused()).toBe("battleSpeed");
  await pad.press("down", "confirm");
  // A save travels to the answering function and back, so its result is polled instead of read
  // right after the press.
  await expect.poll(() => pad.saved()).toMatchObject({ battleSpeed: 1.7, quickMoves: false });
  await pad.press("previous", "right", "down", "down");
  expect(await pad.focused()).toBe("textSpeed");
  await pad.press("confirm", "confirm", "alternate");
  await expect.poll(() => pad.saved()).toMatchObject({ textSpeed: "fast", battleSpeed: 1.7 });
  // Back leaves Settings altogether, whichever tab was open, and the focus lands on the button of
  // the page that is now shown.
  await pad.press("back");
  expect(await pad.focused()).toBe("nav-play");
});

it("steps through the pages as they stand in the bar", async () => {
  const pad = await plugIn();
  const bar = open.page.locator('#navigation [id^="nav-"]:visible');
  const [first, ...others] = await bar.evaluateAll((buttons) => buttons.map(({ id }) => id));
  // Of the registry's ten pages eight have a nav- button, hence one and seven others; the
  // changelog and Settings open from buttons with other ids. A further visible nav- button makes
  // this count change.
  expect([first, others.length]).toEqual(["nav-play", 7]);
  for (const button of others) {
    await pad.press("next");
    expect(await pad.focused()).toBe(button);
  }
});

it("climbs to the bars one by one, and comes to the window's buttons only from beside them", async () => {
  const pad = await plugIn();
  await pad.press("menu", "right");
  expect(await pad.focused()).toBe("open-guide");
  await pad.press("up");
  expect(await pad.focused()).toBe("settings-cog");
  await pad.press("up");
  expect(await pad.focused()).toBe("open-discord");
  await pad.press("right");
  expect(await pad.focused()).toBe("window-minimize");

  // A page that isn't there yet is waited for.
  await open.page.evaluate(() => document.querySelector("#page-settings")?.setAttribute("inert", ""));
  // Nothing within an inert page can take the focus, so three presses down from the window's
  // buttons must end on the cog and not jump elsewhere.
  await pad.press("down", "down", "down");
  expect(await pad.focused()).toBe("settings-cog");
});

it("leaves alone what was pressed in another window, and is still held when that one closes", async () => {
  const pad = await plugIn();
  await pad.press("menu");
  // Marks the button as already held in the simulated pad and only then reports the focus, as the
  // page would find it on coming to the front. The index is passed as an argument because the
  // callback runs in the page, where BUTTONS doesn't exist.
  await open.page.evaluate((back) => {
    Object.assign(navigator.getGamepads()[0]!.buttons, { [back]: { pressed: true } });
    window.dispatchEvent(new Event("focus"));
  }, BUTTONS.back);
  await pad.press("down");
  // Had the held button counted as a new press, it would have led from Settings to the play page
  // by now.
  expect(await open.page.locator("html").getAttribute("data-page")).toBe("settings");
  // Let go, and pressed again.
  await pad.press("back", "back");
  expect(await open.page.locator("html").getAttribute("data-page")).toBe("play");
});

it("comes back from the activity log to where it was", async () => {
  const pad = await plugIn();
  await pad.press("menu", "right");
  // Both ways of closing are tried in turn, and the second round also shows that the place to come
  // back to is noted anew at each opening.
  for (const closes of ["view", "back"] as const) {
    await pad.press("view");
    expect(await pad.focused()).toBe("console-output");
    await pad.press(closes);
    expect(await pad.focused()).toBe("open-guide");
  }
});

it("leaves a field it has reached to whoever types on a keyboard", async () => {
  const pad = await plugIn();
  await pad.press("menu", "up");
  // The same two presses leave the field read-only in the next test, so the first key has to open
  // it and still arrive as a letter.
  await open.page.keyboard.type("shiny");
  expect(await open.page.locator("#settings-search").inputValue()).toBe("shiny");
});

it("types only when asked, and keeps the directions for the on-screen keyboard meanwhile", async () => {
  const pad = await plugIn();
  const search = open.page.locator("#settings-search");
  // Having the focus isn't enough to tell whether the field takes text: it keeps the focus in both
  // states, and only readOnly differs.
  const writable = () => search.evaluate((field: HTMLInputElement) => !field.readOnly);
  await pad.press("menu", "up");
  expect([await pad.focused(), await writable()]).toEqual(["settings-search", false]);
  await pad.press("confirm");
  expect(await writable()).toBe(true);
  await open.page.keyboard.type("shiny");
  // While the field is writable a direction must not move the focus; after Back the same press
  // does, as checked below.
  await pad.press("down");
  expect(await pad.focused()).toBe("settings-search");
  await pad.press("back");
  // Back ends the typing but neither clears the text nor leaves the field.
  expect([await search.inputValue(), await writable()]).toEqual(["shiny", false]);
  await pad.press("down");
  expect(await pad.focused()).not.toBe("settings-search");
  // A click gives the field to the keyboard again.
  await search.click();
  expect(await writable()).toBe(true);
});

it("reaches a long description's More beside its switch, and stays within a dialog", async () => {
  const pad = await plugIn();
  await open.page.click("#settings-cog");
  await open.page.click('[data-tab="generations"]');
  await open.page.focus("#generation4Pokemon");
  await pad.press("left");
  expect(await pad.focused()).toBe("More");
  await pad.press("confirm");
  expect(await pad.focused()).toBe("Less");
  await pad.press("right");
  expect(await pad.focused()).toBe("generation4Pokemon");
  // Still the empty object that plugIn began with: unfolding the description has sent no save, so
  // the switch beside it was not touched.
  await expect.poll(() => pad.saved()).toEqual({});

  await open.page.evaluate(() => document.querySelector<HTMLDialogElement>("#report-dialog")?.showModal());
  await open.page.focus("#report-send");
  await pad.press("up");
  expect(await pad.focused()).toBe("report-never");
  // More presses down than it should take to run past the last control, then the other directions,
  // to try every edge of the dialog.
  await pad.press("down", "down", "down", "down", "down", "down", "down", "up", "left", "right");
  expect(await open.page.evaluate(() => document.activeElement?.closest("dialog")?.id)).toBe("report-dialog");
  await pad.press("back");
  expect(await open.page.locator("#report-dialog").isVisible()).toBe(false);
});

it("leaves a dialog that came over another, and keeps what the player was choosing under it", async () => {
  const pad = await plugIn();
  await open.page.click("#settings-cog");
  await open.page.click("#open-guide");
  await open.page.locator("#setup-guide .dialog-body :is(input, button)").first().click();
  const offer = { id: "r1", kind: "step", label: "Build", message: "No.", game: "", logSize: 1 } as const;
  // The offer arrives as an event from the main process while the guide is open, so two dialogs
  // lie over each other.
  await open.push("report-offer", { ...offer, crashReport: false });
  await pad.press("down");
  expect(await open.page.evaluate(() => document.activeElement?.closest("dialog")?.id)).toBe("report-dialog");
  await pad.press("back");
  // Only the upper dialog may go; the guide beneath stays open.
  expect(await open.page.locator("dialog[open]").evaluateAll((all) => all.map(({ id }) => id))).toEqual([
    "setup-guide",
  ]);
});

it("goes on from a button that its own press switched off, or took away", async () => {
  const slot = { active: false, hasSave: true, savedAt: null };
  const saves = { saveSlots: [1, 2, 3].map((number) => ({ ...slot, slot: number })), active: null };
  // A copy, so that `saves` keeps the first slots for later while show changes `parts`, the object
  // from which state requests are answered.
  const parts: Parameters<typeof stateRecord>[0] = { ...saves };
  const pad = await plugIn(parts);
  const { page, push } = open;
  // Changes the answer first, then tells the page of the activity, and waits until the backup
  // button has followed. Without the wait the focus would be checked before the page had drawn the
  // change.
  const show = async (change: typeof parts) => {
    Object.assign(parts, change);
    await push("activity", change.active ?? null);
    await page.locator(`#backup-saves:${change.active ? "disabled" : "enabled"}`).waitFor();
  };
  await page.click("#nav-saves");

  const active = { kind: "other" as const, label: "Back up saves", detail: "", percent: null, startedAt: 0 };
  // The focus must come back however the button was switched off: by work begun elsewhere, or by
  // its own press.
  for (const input of ["", "confirm"] as const) {
    await page.focus("#backup-saves");
    if (input) await pad.press(input);
    await show({ active });
    await show({ active: null });
    expect(await pad.focused()).toBe("backup-saves");
  }

  // A dialog came meanwhile.
  await show({ active });
  await page.evaluate(() => document.querySelector<HTMLDialogElement>("#report-dialog")?.showModal());
  await show({ active: null });
  // The work ended while the dialog covered the button, which could not take the focus then.
  // Closing the dialog changes its `open` attribute, which lost-focus.ts also watches, and the
  // button gets its turn.
  await pad.press("back");
  expect(await pad.focused()).toBe("backup-saves");

  await page.getByRole("button", { name: "Play this save" }).nth(2).focus();
  await pad.press("up", "down");
  await show({ active });
  // Index 2 is the third slot. Once it is the active save its "Play this save" button is gone, so
  // the focus can't be given back and has to go on to a neighbour, the same slot's delete button.
  await show({
    active: null,
    saveSlots: saves.saveSlots.toSpliced(2, 1, { ...slot, slot: 3, active: true }),
  });
  const focused = () => page.evaluate(() => document.activeElement?.ariaLabel);
  await expect.poll(focused).toBe("Delete save 3");

  // While the work lasts another one is in sight, and the button has the focus back after it.
  await page.focus("#backup-saves");
  await show({ active });
  await expect.poll(pad.focused).toBe("open-backups");
  await show({ active: null });
  expect(await pad.focused()).toBe("backup-saves");
});

it("scrolls to what it reaches so far that its ring shows, and no message lies over it", async () => {
  const saveSlots = [1, 2, 3].map((slot) => ({ active: slot === 1, hasSave: true, savedAt: null, slot }));
  const pad = await plugIn({ saveSlots });
  const { page } = open;
  await page.click("#nav-saves");
  await page.focus("#backup-saves");
  await pad.press("confirm");
  const message = (await page.locator("#message").boundingBox())!;
  // Puts the button at the upper edge, so that whatever lies above it has to be scrolled into
  // view, right where the message is.
  await page.evaluate(() => document.querySelector("#backup-saves")?.scrollIntoView({ block: "start" }));
  await pad.press("up");
  const { y } = (await page.locator(":focus").boundingBox())!;
  expect(y).toBeGreaterThan(message.y + message.height);

  // The log opens by itself on a failure, and takes its height from the page.
  const low = page.locator("#import-dolphin-save");
  // At the lower edge the button would be covered once the drawer opens.
  await low.evaluate((one) => one.scrollIntoView({ block: "end" }));
  await low.focus();
  // A launcher line beginning with ✕ counts as a failure in log-drawer.ts, which opens the drawer
  // and scrolls the focused control into what is left of the page.
  await open.push("log", { id: 1, sequence: 1, stream: "launcher", text: "✕ No." });
  const drawer = (await page.locator("#console").boundingBox())!;
  const box = (await low.boundingBox())!;
  expect(box.y + box.height).toBeLessThan(drawer.y);
});

it("shows what its buttons do on one line of the status bar", async () => {
  const pad = await plugIn();
  await pad.press("down");
  for (const width of [1280, 1080, 900]) {
    await open.page.setViewportSize({ width, height: 600 });
    const bar = await open.page.locator("#status").evaluate((status) => ({
      hints: Math.round(status.querySelector(".hints")!.getBoundingClientRect().height),
      isWhole: status.scrollWidth <= status.clientWidth,
    }));
    // The height is left open here and checked on its own below, where less than 30 pixels stands
    // for a single line. The width names the failing round.
    expect(bar, `${width}`).toEqual({ hints: expect.any(Number), isWhole: true });
    expect(bar.hints).toBeLessThan(30);
  }
});

it("brings the Jukebox back from its own window with B, once nothing else is open there", async () => {
  // Opened without plugIn, as this window needs its own query and answers; it still goes into
  // `open` to be closed afterwards.
  open = await windows.open({
    query: "?window=jukebox",
    answers: {
      "jukebox-window-close": () => true,
      "jukebox-window-take": () => null,
      "jukebox-tracks": () => [],
    },
  });
  const press = await plugInController(open.page);
  const closes = () => open.requests.filter(({ channel }) => channel === "jukebox-window-close").length;
  await open.page.evaluate(() => document.querySelector<HTMLDialogElement>("#report-dialog")?.showModal());
  await press("back");
  // The first press only closes the dialog, so no request to close the window has been made.
  expect(closes()).toBe(0);
  // Nor does View open a log there, which B would close first.
  await press("view", "back");
  expect(closes()).toBe(1);
});
