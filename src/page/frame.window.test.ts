/*
 * Drives the launcher's page in a real window and checks the frame around its features:
 * navigation, window buttons, failure messages, the running task, the log drawer and the report
 * dialog. Each test opens a window through `show` with a record and canned answers, pushes events
 * as the main process would, and then reads the page or the requests it made. The helpers read the
 * shared `open`, so `show` has to run before them. Checks that depend on a request or a later
 * drawing poll instead of reading once.
 */
import { afterAll, afterEach, beforeAll, describe, expect, it } from "vitest";
import { barriers } from "../../world/page/page-checks.ts";
import { stateRecord } from "../../world/page/page-state.ts";
import { type PageWindow, pageWindows } from "../../world/page/page-window.ts";
import type { ReportOffer, TaskRecord } from "../main/state-record.ts";
import { refusedForNow } from "../main/tasks/task-error.ts";

/**
 * One set of windows serves the whole run, while `open` is replaced by each test's call of `show`.
 */
let windows: Awaited<ReturnType<typeof pageWindows>>;
let open: PageWindow;
beforeAll(async () => {
  windows = await pageWindows();
});
afterEach(() => {
  // Every test also fails on faults its window collected, even when its own expectations held.
  expect(open.faults).toEqual([]);
  open.release();
});
afterAll(() => windows.close());

const show = async (options?: Parameters<typeof windows.open>[0]) => {
  open = await windows.open(options);
  return open.page;
};
const visible = (id: string) => open.page.locator(`#${id}`).isVisible();
const text = (id: string) => open.page.locator(`#${id}`).innerText();
/**
 * A function rather than a list, so that expect.poll can call it again and see requests made
 * since.
 */
const channels = () => open.requests.map(({ channel }) => channel);

const building: TaskRecord = {
  kind: "build",
  label: "Build Pokémon Colosseum",
  detail: "Compiling the renderer",
  percent: 42,
  startedAt: Date.now(),
  canStop: true,
};
/**
 * Gives an answer that throws only when the page asks for it, so building the answers table does
 * not itself fail.
 */
const refuse = (words: string) => () => {
  throw new Error(words);
};

describe("pages", () => {
  it("shows one page at a time and says which to everyone", async () => {
    const page = await show();
    expect(await visible("page-home")).toBe(true);
    await page.click("#settings-cog");
    expect(await visible("page-settings")).toBe(true);
    expect(await visible("page-home")).toBe(false);
    expect(await page.getAttribute("#settings-cog", "aria-current")).toBe("page");
    // Counted over the whole document, so a button left marked from the page before would show up
    // as a second one.
    expect(await page.locator("[aria-current=page]").count()).toBe(1);
    // A letter with an accent, or in Japanese, is given up.
    await page.dispatchEvent("#settings-search", "keydown", { key: "Escape", isComposing: true });
    expect(await visible("page-settings")).toBe(true);
    await page.keyboard.press("Escape");
    expect(await visible("page-home")).toBe(true);

    // It first empties a page's search.
    await page.click("#nav-saves");
    // The search field is made here, so the check rests on the Escape handling and not on what the
    // Saves page happens to draw.
    await page.evaluate(() => {
      const search = Object.assign(document.createElement("input"), { type: "search", id: "search" });
      document.querySelector("#page-saves")?.append(search);
    });
    await page.fill("#search", "pika");
    await page.keyboard.press("Escape");
    // Both are compared together: the first Escape clears "pika" and must not also leave the page.
    // Only the second, with the field empty, goes home.
    expect([await page.inputValue("#search"), await visible("page-saves")]).toEqual(["", true]);
    await page.keyboard.press("Escape");
    expect(await visible("page-home")).toBe(true);
    // Focus has to land on the button of the page now shown, or a keyboard player would be left on
    // something hidden.
    expect(await page.evaluate(() => document.activeElement?.id)).toBe("nav-play");
  });

  it("has no button that leads to an empty page", async () => {
    const page = await show();
    for (const button of await page.locator("#navigation button:visible, #top-bar .chip:visible").all()) {
      await button.click();
      const shown = page.locator(".page:visible");
      expect(await shown.count()).toBe(1);
      // Content may arrive after the click, hence the poll; the button's label as the message
      // tells which page stayed empty.
      await expect
        .poll(() => shown.locator("*").count(), { message: await button.innerText() })
        .toBeGreaterThan(0);
    }
  });

  it("shows nothing of the frame in the Jukebox's own window, in the launcher's colours", async () => {
    const page = await show({
      query: "?window=jukebox",
      record: stateRecord({ settings: { darkMode: true } }),
    });
    // The theme comes from the record here, since the theme step is one of the few that are drawn
    // in this window.
    expect(await page.getAttribute("html", "data-theme")).toBe("dark");
    for (const id of ["top-bar", "navigation", "status", "console", "page-home"]) {
      expect(await visible(id)).toBe(false);
    }
    await page.keyboard.press("F11");
    await expect.poll(() => channels()).toContain("window-toggle-full-screen");
    // Opened without `show`, so that `open` and `channels` go on meaning the Jukebox's window.
    // That is also why this one is released by hand below.
    const launcher = await windows.open();
    await launcher.page.evaluate(() => {
      // A storage event reaches only the other windows of the same origin, never the one that
      // wrote. The launcher would get this class only if the Jukebox's window wrote something
      // back, and two windows answering each other could go on without end.
      addEventListener("storage", () => document.body.classList.add("answered"));
      for (const theme of ["light", "dark", "light"]) localStorage.setItem("theme", theme);
    });
    await expect.poll(() => page.getAttribute("html", "data-theme")).toBe("light");
    expect(await launcher.page.locator(".answered").count()).toBe(0);
    launcher.release();
  });
});

describe("the window's buttons", () => {
  it("draws the window's state and every change of it", async () => {
    const states = [{ fullscreen: true, maximized: true, minimized: false }];
    const page = await show({ answers: { "window-state": () => states[0] } });
    const button = page.locator("#window-maximize");
    // Full screen wins over maximized when both are true. The label is polled because this first
    // state comes as an answer to a request, while later ones are pushed.
    await expect.poll(() => button.getAttribute("aria-label")).toBe("Exit full screen");
    await open.push("window-state", { fullscreen: false, maximized: true, minimized: false });
    expect(await button.getAttribute("title")).toBe("Restore down (F11: full screen)");
    // Being minimized does not count for the button: with maximized false it offers to maximize,
    // whatever the third flag says.
    await open.push("window-state", { fullscreen: false, maximized: false, minimized: true });
    expect(await button.getAttribute("aria-label")).toBe("Maximize window");
  });
});

describe("failures", () => {
  const words = "Wait for the current task to finish, or stop it first.";

  it("are told in the main process's own words, and open the log only where it tells more", async () => {
    const record = stateRecord();
    // Maximizing stands for any request that can fail; it is at hand on every page and needs no
    // game.
    const page = await show({ record, answers: { "window-toggle-maximize": refuse(words) } });
    await page.click("#window-maximize");
    await expect.poll(() => text("message-text")).toBe(words);
    // A plain refusal is told in full by the message, so the log stays shut and no button to it is
    // offered.
    expect(await visible("console")).toBe(false);
    expect(await visible("message-activity")).toBe(false);
    // A launcher line that starts with ✕ is a failure the log knows more about, so it opens the
    // drawer and brings the button into the message.
    await open.push("log", { id: 1, sequence: 1, stream: "launcher", text: "✕ Build game: No." });
    expect(await visible("console")).toBe(true);
    expect(await visible("message-activity")).toBe(true);
    expect(await text("console-badge")).toBe("Error");
    await page.click("#message-close");
    expect(await visible("message")).toBe(false);

    // The record changes before the push because the push makes the page ask for the state; an
    // answer still without the task would draw it as over.
    record.active = building;
    await open.push("activity", building);
    expect(await text("console-badge")).toBe("Live");
  });

  it("go with what they were refused for, or with their page", async () => {
    const record = stateRecord({ active: building });
    // `fail` reads this variable when it is called, so assigning another error later changes the
    // next refusal without a new window.
    let failure: Error = refusedForNow(words);
    const fail = () => {
      throw failure;
    };
    const page = await show({ record, answers: { "window-toggle-maximize": fail } });
    // Runs one whole round: a task starts, the click fails with the current `failure`, and the
    // task ends. Waiting for "Idle" makes sure that the end has been drawn before the caller looks
    // at the message.
    async function failDuringTask(): Promise<void> {
      record.active = building;
      await open.push("activity", building);
      await page.click("#window-maximize");
      await expect.poll(() => text("message-text")).toBe(failure.message);
      record.active = null;
      await open.push("activity", null);
      await expect.poll(() => text("console-badge")).toBe("Idle");
    }
    await failDuringTask();
    // A refusal marked as being only for now has lost its point once the task is over, so it goes
    // with the task.
    expect(await visible("message")).toBe(false);
    failure = new Error("The disc's drive was unplugged.");
    await failDuringTask();
    // An ordinary failure is still true after the task, so it stays until the player turns to
    // another page.
    expect(await visible("message")).toBe(true);
    await page.click("#nav-saves");
    expect(await visible("message")).toBe(false);
  });

  it("offer OpenGL beside the very failure it was offered for", async () => {
    const failure = "The game lost the graphics card.";
    let message = failure;
    const page = await show({
      answers: {
        "window-toggle-maximize": () => refuse(message)(),
        "use-opengl": () => stateRecord({ settings: { renderer: "opengl" } }),
        play: () => ({ ok: true }),
      },
    });
    await open.push("opengl-offer", { id: "o1", message: failure, again: "play" });
    // The offer alone shows nothing. The button appears only beside a message with the same words
    // as the offer, whichever of the two came first.
    expect(await visible("message-opengl")).toBe(false);
    await page.click("#window-maximize");
    await page.waitForSelector("#message-opengl:visible");
    // With different words the button must go, or OpenGL would seem to be the cure for an
    // unrelated failure.
    message = "Something else.";
    await page.click("#window-maximize");
    await page.waitForSelector("#message-opengl", { state: "hidden" });
    message = failure;
    await page.click("#window-maximize");
    await page.click("#message-opengl");
    // The offer's `again` names what to repeat, so one click switches the renderer and then asks
    // for play.
    await expect.poll(channels).toContain("play");
    await expect
      .poll(() => open.requests.find(({ channel }) => channel === "use-opengl")?.args)
      .toEqual(["o1"]);
  });
});

describe("the running task", () => {
  it("locks the page at once, asks for the new state, and can be stopped", async () => {
    const record = stateRecord();
    const page = await show({ record, answers: { stop: () => true } });
    // Opening the page has already asked for the state, so only the difference is checked: exactly
    // one more request after the push.
    const asked = channels().filter((channel) => channel === "state").length;
    record.active = building;
    await open.push("activity", building);
    // Read without polling, because the pushed task must lock the page before the new state has
    // been answered.
    expect(await text("status-text")).toBe("Setting up your game");
    expect(await page.locator("#status-progress").evaluate((bar: HTMLProgressElement) => bar.value)).toBe(42);
    await expect.poll(() => channels().filter((channel) => channel === "state").length).toBe(asked + 1);

    await page.click("#console-toggle");
    expect(await text("console-stop")).toBe("Stop build");
    expect(await text("play-stop")).toBe("Stop build");
    await page.click("#play-stop");
    await expect.poll(channels).toContain("stop");

    // Stop asks for the state as well, whose answer may come after the push.
    record.active = { ...building, percent: null, canStop: false };
    await open.push("activity", record.active);
    await expect.poll(() => visible("status-progress")).toBe(false);
    await expect.poll(() => visible("console-stop")).toBe(false);
  });
});

describe("the log drawer", () => {
  // Id and sequence are the same number unless a test overrides one. The id tells which line is
  // meant, the sequence when it was written.
  const line = (id: number, words = `line ${id}`, stream: "stdout" | "stderr" | "launcher" = "stdout") => ({
    id,
    sequence: id,
    stream,
    text: words,
  });

  it("draws a burst of lines once a frame, and keeps the last 700", async () => {
    const page = await show();
    await page.click("#console-toggle");
    const drawings = await page.evaluate(async () => {
      const { pushEvent } = window as unknown as { pushEvent(name: string, payload: unknown): void };
      let seen = 0;
      // The observer's callback runs once for a batch of changes, not once for each node, so
      // `seen` counts batches.
      new MutationObserver(() => seen++).observe(document.querySelector("#console-output")!, {
        childList: true,
      });
      // The loop runs inside the page so that all 4000 lines arrive within one task, before any
      // frame can be drawn.
      for (let id = 1; id <= 4000; id++) {
        pushEvent("log", { id, sequence: id, stream: "stdout", text: `[${id}/4000] Building ${id}.o` });
      }
      // The first frame lets the waiting drawing run; the second would reveal one that had been
      // put off to a later frame.
      await new Promise(requestAnimationFrame);
      await new Promise(requestAnimationFrame);
      return seen;
    });
    expect(drawings).toBe(1);
    // Of 4000 lines, 3301 to 4000 are what a limit of 700 leaves.
    expect(await page.locator("#console-output > *").count()).toBe(700);
    expect(await text("console-count")).toBe("700 entries");
    const end = await page
      .locator("#console-output")
      .evaluate((box) => box.scrollHeight - box.scrollTop - box.clientHeight);
    // Scroll positions can be fractions while the heights are whole numbers, so the distance from
    // the end need not be exactly 0.
    expect(end).toBeLessThan(2);
  });

  it("lets the player read in peace, and follows again when asked", async () => {
    const logs = Array.from({ length: 200 }, (_, index) => line(index + 1));
    const page = await show({ record: stateRecord({ logs }) });
    await page.click("#console-toggle");
    const output = page.locator("#console-output");
    // Moving up by as little as 25 pixels counts as reading and ends the following.
    await output.evaluate((box) => box.scrollBy(0, -25));
    await expect.poll(() => text("console-follow")).toBe("Follow output");
    const place = await output.evaluate((box) => box.scrollTop);
    await open.push("log", line(201));
    await expect.poll(() => text("console-count")).toBe("201 entries");
    expect(await output.evaluate((box) => box.scrollTop)).toBe(place);
    await page.click("#console-follow");
    expect(await output.evaluate((box) => box.scrollTop)).toBeGreaterThan(place);
  });

  it("replaces a growing line, opens on the launcher's own failures, and starts anew with a play", async () => {
    const page = await show();
    await open.push("log", line(1, "✕ not the launcher's", "stderr"));
    // The mark alone is not enough: the game or a tool may print ✕ too, and only the launcher's
    // own stream opens the drawer.
    expect(await visible("console")).toBe(false);
    await open.push("log", line(2, "✕ Build Pokémon Colosseum: No space left.", "launcher"));
    expect(await visible("console")).toBe(true);
    await open.push("log", line(3, "Unpack"));
    await open.push("log", { ...line(3, "Unpacking"), sequence: 4 });
    await expect
      .poll(() => page.locator("#console-output > *").allInnerTexts())
      .toEqual([
        "[stderr] ✕ not the launcher's\n",
        "[launcher] ✕ Build Pokémon Colosseum: No space left.\n",
        "[stdout] Unpacking\n",
      ]);
    // The reset covers everything up to sequence 4. The line pushed next carries 4 as well, so it
    // belongs to the old log and is left out although it arrives later.
    await open.push("log-reset", 4);
    await open.push("log", line(4, "late"));
    await expect.poll(() => text("console-count")).toBe("0 entries");
    expect(await text("console-badge")).toBe("Idle");
    expect(await visible("console-empty")).toBe(true);
  });
});

describe("sending logs", () => {
  const offer: ReportOffer = {
    id: "r1",
    kind: "crash",
    label: "Play Pokémon Colosseum",
    message: "The game closed unexpectedly.",
    game: "Pokémon Colosseum",
    crashReport: true,
    logSize: 10 * 1024 * 1024,
  };

  it("asks once for a note, sends, and never dismisses what was sent", async () => {
    const page = await show({
      answers: { "send-report": () => ({ id: "A7" }), "dismiss-report": () => true },
    });
    await open.push("report-offer", offer);
    expect(await text("report-title")).toBe("Pokémon Colosseum crashed");
    // The offer's 10 * 1024 * 1024 bytes are shown as 10.0 MB, counting 1024 to the step.
    expect(await text("report-sent")).toContain(
      "(10.0 MB, compressed and cut down to fit), the game's crash report,",
    );
    // Without a note the first click only asks for one and sends nothing; the second click is
    // taken as the answer.
    await page.click("#report-send");
    expect(await text("report-status")).toContain("Click Send logs again to send without one.");
    await page.click("#report-send");
    await expect.poll(() => text("report-status")).toContain("mention report A7");
    await open.push("report-offer", null);
    // The offer is withdrawn after sending, but the dialog must stay, since it shows the report
    // number the player needs.
    expect(await visible("report-dialog")).toBe(true);
    await page.click("#report-close");
    await open.push("report-offer", offer);
    // Offer r1 has been sent, so hearing of it again opens nothing.
    expect(await visible("report-dialog")).toBe(false);
    expect(channels()).not.toContain("dismiss-report");
  });

  it("is left by a double click that presses nothing under it", async () => {
    const page = await show({ answers: { "dismiss-report": () => true } });
    await open.push("report-offer", offer);
    // Counts the clicks that reach the document, whatever they landed on.
    await page.evaluate(
      "document.addEventListener('click', () => (globalThis.presses = (globalThis.presses ?? 0) + 1))",
    );
    await page.locator("#report-close").hover();
    // The mouse stays in one place: the first press closes the dialog, and the second falls where
    // the page now lies bare. A count of 1 shows that the second never became a click there.
    for (const clickCount of [1, 2]) {
      await page.mouse.down({ clickCount });
      await page.mouse.up({ clickCount });
    }
    expect(await visible("report-dialog")).toBe(false);
    expect(await page.evaluate("globalThis.presses")).toBe(1);
  });

  it("leaves the window's own buttons alive, and gives them back", async () => {
    const page = await show({
      answers: { "window-minimize": () => ({ minimized: true }), "dismiss-report": () => true },
    });
    const place = await page.locator("#window-minimize").boundingBox();
    await open.push("report-offer", offer);
    // The buttons must not move when the dialog opens, or a player aiming at one would miss it.
    expect(await page.locator("#window-minimize").boundingBox()).toEqual(place);
    await page.click("#window-minimize");
    await expect.poll(channels).toContain("window-minimize");
    await page.keyboard.press("Escape");
    // Waits until the buttons are direct children of the top bar again, which is where closing the
    // dialog has to put them.
    await page.locator("#top-bar > #window-buttons").waitFor();
    await expect.poll(channels).toContain("dismiss-report");
    expect(await visible("report-dialog")).toBe(false);
  });

  it("survives the failure it belongs to, keeps what the player writes, and goes when a new log starts", async () => {
    const page = await show({
      answers: {
        "report-offer-manual": () => ({ ...offer, id: `m${open.requests.length}`, kind: "manual" }),
        "window-toggle-full-screen": refuse("No."),
        "dismiss-report": () => true,
      },
    });
    await page.click("#settings-cog");
    await page.click("[data-tab=launcher]");
    await open.push("report-offer", { ...offer, id: "c1", kind: "crash" });
    await page.fill("#report-note", "The music stops.");
    // Another offer can come before the page hears that Escape has closed this one.
    const next = JSON.stringify({ ...offer, id: "c2", kind: "crash" });
    // Closing and pushing happen in one script because a dialog's close event is sent later, as a
    // task of its own. Offer c2 is therefore there before the page hears that c1 was closed.
    await page.evaluate(
      `document.getElementById("report-dialog").close(); pushEvent("report-offer", ${next})`,
    );
    // The words were written about c1 and must not be sent with c2.
    expect(await page.inputValue("#report-note")).toBe("");
    await page.keyboard.press("Escape");
    await page.click("#send-logs");
    // The note was kept aside all the same, and comes back when the player opens the dialog from
    // Send logs.
    await expect.poll(() => page.inputValue("#report-note")).toBe("The music stops.");
    await page.keyboard.press("Escape");
    await page.click("#send-logs");
    await expect.poll(() => page.inputValue("#report-note")).toBe("The music stops.");
    await open.push("report-offer", { ...offer, kind: "step", logSize: 500 });
    // 500 bytes are less than half a KB, and are told as 1 KB rather than 0.
    expect(await text("report-sent")).toContain("(1 KB), ");
    expect(await page.inputValue("#report-note")).toBe("The music stops.");
    await page.keyboard.press("F11");
    await expect.poll(() => page.locator("#message-text").textContent()).toBe("No.");
    expect(await visible("report-dialog")).toBe(true);
    await page.check("#report-never");
    // Withdrawing the offer closes the dialog, yet the ticked box must still get through: the last
    // dismissal carries r1 and `never`.
    await open.push("report-offer", null);
    expect(await visible("report-dialog")).toBe(false);
    await expect
      .poll(() => open.requests.findLast(({ channel }) => channel === "dismiss-report")?.args)
      .toEqual([{ id: "r1", never: true }]);
  });
});

// The record fills the frame with as much as it can show at once: a running task and a line of
// each log stream. The message and then the dialog are added on the way, with a check after each.
it("has nothing that keeps anyone from using it, in either theme and either game's colours", async () => {
  const logs = (["stdout", "stderr", "launcher"] as const).map((stream, index) => ({
    id: index + 1,
    sequence: index + 1,
    stream,
    text: "✕ words",
  }));
  const record = stateRecord({ logs, active: building, settings: { darkMode: true } });
  const page = await show({
    record,
    answers: { "window-toggle-maximize": refuse("No."), "dismiss-report": () => true },
  });
  // Goes through two themes and two games, four looks in all. Setting the attributes on the root
  // element switches the colours without a new record, and only contrast is checked, since the
  // rest does not depend on colour.
  const everyLook = async () => {
    for (const theme of ["dark", "light"]) {
      for (const game of ["colosseum", "xd"]) {
        await page.evaluate((look) => Object.assign(document.documentElement.dataset, look), { theme, game });
        expect(await barriers(page, "html", ["color-contrast"]), `${theme}, ${game}`).toEqual([]);
      }
    }
  };

  await page.click("#window-maximize");
  await page.waitForSelector("#message:visible");
  expect(await barriers(page)).toEqual([]);
  await everyLook();
  await open.push("report-offer", {
    id: "r1",
    kind: "step",
    label: "Build",
    message: "No.",
    game: "",
    crashReport: false,
    logSize: 1,
  });
  expect(await barriers(page)).toEqual([]);
});
