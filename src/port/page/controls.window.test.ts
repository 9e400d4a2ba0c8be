/*
 * Drives the controls tab of the settings page in one page window that all the tests share. The
 * variable `saved` plays the settings store: the page's "save-settings" requests replace it, and
 * its "state" requests read it back. A test may also set `saved` itself and call `redraw`, which
 * tells the page that the settings changed. Before each test the store is put back and the page is
 * brought to the keyboard bindings; after each, the fake controller is taken away and the window
 * must have gathered no faults.
 */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { stateRecord } from "../../../world/page/page-state.ts";
import { type PageWindow, pageWindows } from "../../../world/page/page-window.ts";
import { PAD_BUTTONS, type PadButton } from "../../settings/bindings.ts";
import { normalizeSettings, type Settings } from "../../settings/settings.ts";

let windows: Awaited<ReturnType<typeof pageWindows>>;
let open: PageWindow;
let saved: Partial<Settings>;
let refusesPictures: boolean;

/**
 * Built anew on each call, so an answer holds whatever `saved` is at that moment.
 */
const record = () => stateRecord({ settings: saved });
const answers = {
  state: record,
  "save-settings": (payload: unknown) => {
    // The payload replaces the whole store after being normalized for a fixed platform, so the
    // tests give the same result on every machine.
    saved = normalizeSettings(payload as Record<string, unknown>, "linux", "x64");
    return record();
  },
  "save-prompts": () => {
    if (refusesPictures) throw new Error("No space left.");
  },
};

beforeAll(async () => {
  saved = {};
  windows = await pageWindows();
  open = await windows.open({ answers });
  await open.page.click("#settings-cog");
});
beforeEach(async () => {
  // A whole new object without any bindings, so nothing a previous test bound lives on.
  saved = { textSpeed: "fast" };
  refusesPictures = false;
  await redraw();
  // The page may still show the last test's bindings when the push returns, so wait until no row
  // is marked as changed before clicking.
  await expect.poll(() => open.page.locator(".binding.changed").count()).toBe(0);
  await open.page.click('[data-tab="controls"]');
  await open.page.click('[data-mode="keyboard"]');
});
afterEach(async () => {
  // An own property on navigator hides the browser's method, so a controller plugged in by one
  // test isn't seen by the next.
  await open.page.evaluate(() => Object.assign(navigator, { getGamepads: () => [] }));
  expect(open.faults).toEqual([]);
});
afterAll(() => windows.close());

const redraw = () => open.push("settings-changed", undefined);
const act = (name: string) => open.page.click(`[aria-label="${name}"]`);
/**
 * Matches the whole label of the Change button, so a name must be given with its brackets, as in
 * "A button (confirm, talk)".
 */
const rowOf = (label: string) => open.page.locator(`.binding:has([aria-label="Change: ${label}"])`);
const boundTo = (label: string) => rowOf(label).locator("kbd").allTextContents();
const waiting = () => open.page.locator(".capturing").count();
const note = () => open.page.textContent(".capturing [role=status]");
/**
 * Counts refused requests too, and those of earlier tests, so a test compares it with a count
 * taken at its own start.
 */
const savedPrompts = () => open.requests.filter(({ channel }) => channel === "save-prompts").length;

type FakePad = {
  hold(button: number | null, ...more: number[]): Promise<void>;
  move(...axes: number[]): Promise<void>;
};
/**
 * The place in PAD_BUTTONS serves as the index in the controller's button array, so that list has
 * to keep the order of the standard mapping.
 */
const placeOf = (button: PadButton) => PAD_BUTTONS.findIndex(({ id }) => id === button);

/** Plugs in a controller that holds and moves what it is told to. */
async function plugIn(id = "Xbox 360 Controller") {
  // This function runs inside the page and can't reach the test's variables, which is why the id
  // is handed over as an argument.
  await open.page.evaluate((id) => {
    const buttons = Array.from({ length: 17 }, () => ({ pressed: false, value: 0 }));
    const pad = { connected: true, index: 0, id, mapping: "standard", axes: [0, 0, 0, 0], buttons };
    // The null stands for an empty slot, which the browser's own list can hold as well. The same
    // pad object is returned on every call, so later changes to it show at the next look.
    Object.assign(navigator, { getGamepads: () => [null, pad] });
    // Work the page does once per frame may come after the first callback, but by the second frame
    // it has run with the new state.
    const twoFrames = () =>
      new Promise<void>((done) => requestAnimationFrame(() => requestAnimationFrame(() => done())));
    const fake: FakePad = {
      hold(...held) {
        // Replaces the whole set of held buttons: one left out is let go, and an empty call lets
        // go of all.
        pad.buttons = buttons.map((_, place) => ({ pressed: held.includes(place), value: 0 }));
        return twoFrames();
      },
      move(...axes) {
        pad.axes = axes;
        return twoFrames();
      },
    };
    // Functions can't be handed back to the test, so the fake stays on the window, where later
    // calls find it by name.
    Object.assign(window, { fake });
    // Sent last, so a listener that asks for the controllers at once already finds this one.
    window.dispatchEvent(new Event("gamepadconnected"));
  }, id);
  // Only the method's name and its numbers cross into the page. The returned promise is awaited
  // there, so a call ends after the two frames.
  const run = (method: keyof FakePad, values: number[]) =>
    open.page.evaluate(
      ([name, args]) => {
        const { fake } = window as unknown as { fake: Record<string, (...a: number[]) => Promise<void>> };
        return fake[name]?.(...args);
      },
      [method, values] as const,
    );
  return {
    hold: (...held: PadButton[]) => run("hold", held.map(placeOf)),
    move: (...axes: number[]) => run("move", axes),
  };
}

describe("keys", () => {
  it("binds the next key, saves it, and draws the game's prompts with it", async () => {
    const { page } = open;
    const before = savedPrompts();
    await act("Change: X button");
    await page.keyboard.press("F11");
    await expect.poll(() => saved.keyBindings).toEqual({ X: ["F11"] });
    expect(await boundTo("X button")).toEqual(["F11"]);
    await expect.poll(savedPrompts).toBe(before + 1);

    await act("Add: A button (confirm, talk)");
    await page.keyboard.press("Space");
    expect(await boundTo("A button (confirm, talk)")).toEqual(["X", "SPACE"]);
    // A already has the X key. Adding it again leaves X alone without SPACE, which is A's default,
    // so A drops out of the saved bindings and only the X button's change remains.
    await act("Add: A button (confirm, talk)");
    await page.keyboard.press("x");
    // The game's own again.
    await expect.poll(() => saved.keyBindings).toEqual({ X: ["F11"] });

    await act("Reset: X button");
    await expect.poll(() => saved.keyBindings).toEqual({});
    // Focus must land on the row's Change button after a reset, so a player without a mouse can go
    // on from there.
    expect(await page.evaluate(() => document.activeElement?.ariaLabel)).toBe("Change: X button");
  });

  it("tells on the Game Boy Advance tab which key to press there", async () => {
    await act("Change: Game Boy Advance: use it (hold: on or off)");
    await open.page.keyboard.press("F9");
    await expect.poll(() => open.page.textContent("#gba-tip")).toContain("press F9 (Back on a controller)");
  });

  it("leaves the capture, not the page, on Escape, and binds Escape with Shift", async () => {
    const { page } = open;
    await act("Change: Start");
    // A key the game can't read leaves the capture open and explains itself; Escape then ends it.
    // The list still being visible shows that the same Escape did not also leave the page.
    await page.keyboard.press("CapsLock");
    expect(await note()).toBe("The game cannot read that key. Try another, or Esc to cancel.");
    await page.keyboard.press("Escape");
    expect([await waiting(), await page.isVisible("#binding-list")]).toEqual([0, true]);

    await act("Change: Start");
    // Shift goes down first here and yet ESCAPE is bound, so Shift can't be taken the moment it is
    // pressed. Pressed alone, as below, it is bound itself.
    await page.keyboard.press("Shift+Escape");
    expect(await boundTo("Start")).toEqual(["ESCAPE"]);
    await act("Change: Start");
    await page.keyboard.press("ShiftRight");
    expect(await boundTo("Start")).toEqual(["RSHIFT"]);
  });

  it("lets go of the keyboard when the player goes elsewhere", async () => {
    const { page } = open;
    await page.fill("#settings-search", "fast-forward");
    await act("Change: Fast-forward");
    // Leaves with the capture still open. The letters typed next must reach the search field and
    // bind nothing.
    await page.click('[data-tab="sound"]');
    await page.click("#settings-search");
    await page.keyboard.type("music");
    expect(await page.inputValue("#settings-search")).toBe("music");
    await expect.poll(() => saved.keyBindings ?? {}).toEqual({});
  });

  it("can be left with a controller alone", async () => {
    const pad = await plugIn();
    await act("Change: Start");
    // While a key is awaited, A on the controller does nothing and B cancels, without B also
    // leaving the page.
    await pad.hold("PAD_A");
    expect(await waiting()).toBe(1);
    await pad.hold("PAD_B");
    await pad.hold();
    expect([await waiting(), await open.page.isVisible("#binding-list")]).toEqual([0, true]);
  });
});

describe("controller buttons", () => {
  // Runs after the outer hook, which has just chosen the keyboard.
  beforeEach(() => open.page.click('[data-mode="controller"]'));

  it("binds one button once let go, or two held together", async () => {
    const pad = await plugIn();
    // X is down before the capture starts, so it must not count as the button pressed for it.
    await pad.hold("PAD_X");
    await act("Change: Z button");
    await pad.hold("PAD_X");
    expect(await note(), "held since before").toBe("");
    await pad.move(0, -1);
    expect(await note()).toContain("The sticks can't be changed");
    // Lets go of X and presses LT in one step. Nothing is bound yet, since a second button may
    // still join.
    await pad.hold("PAD_LT");
    expect(await note()).toBe("LT: let go, or press another button with it.");
    // LB joins while LT is held, and the pair is bound only once both are let go, written here in
    // the order they went down.
    await pad.hold("PAD_LT", "PAD_LB");
    await pad.hold();
    await expect.poll(() => saved.padBindings).toEqual({ Z: ["PAD_LT+PAD_LB"] });

    await act("Add: Z button");
    await pad.hold("PAD_GUIDE");
    await pad.hold();
    expect(await boundTo("Z button")).toEqual(["LT + LB", "Guide"]);
  });

  it("can be left by holding on to a button", async () => {
    const pad = await plugIn();
    await act("Change: Z button");
    await pad.hold("PAD_B");
    await expect.poll(note).toBe("B: keep holding to cancel, or let go to use it.");
    // B stays held all the while, so only the holding itself can end the capture; that takes a
    // longer wait than the other checks.
    await expect.poll(waiting, { timeout: 5000 }).toBe(0);
    await pad.hold();
    expect([saved.padBindings, await open.page.isVisible("#binding-list")]).toEqual([undefined, true]);
  });

  it("presses nothing on the page with the buttons it binds", async () => {
    const pad = await plugIn();
    await open.page.focus('[aria-label="Change: Y button"]');
    // A presses the focused Change button and so opens the capture. Letting go of that same A must
    // not bind it.
    await pad.hold("PAD_A");
    await pad.hold();
    expect(await waiting()).toBe(1);
    await pad.hold("PAD_LB");
    await pad.hold("PAD_LB", "PAD_A");
    // LB is let go before A. The pair has to survive that, and the last release must not press the
    // focused button again, which would reopen the capture.
    await pad.hold("PAD_A");
    await pad.hold();
    expect([await waiting(), await boundTo("Y button")]).toEqual([0, ["LB + A"]]);
    expect(await open.page.evaluate(() => document.activeElement?.ariaLabel)).toBe("Change: Y button");
  });

  it("goes by the letters on Nintendo's controllers, as the game does", async () => {
    // The button indices stay the same and only the id differs, so the letters have to be worked
    // out from the id.
    const pad = await plugIn("Pro Controller (STANDARD GAMEPAD Vendor: 057e Product: 2009)");
    await act("Change: Z button");
    // The button at the bottom: A on an Xbox controller, B on this one.
    await pad.hold("PAD_A");
    await pad.hold();
    expect(await boundTo("Z button")).toEqual(["B"]);
  });

  it("offers a list for a controller the page can't see", async () => {
    const { page } = open;
    await act("Change: Y button");
    expect(await rowOf("Y button").textContent()).toContain("No controller seen yet: press a button on it…");
    // Without a controller the list is worked by keyboard: the first arrow press must not choose
    // anything, and Enter takes the button reached.
    await page.keyboard.press("ArrowDown");
    expect(await waiting(), "the first button isn't taken unseen").toBe(1);
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("ArrowDown");
    await page.keyboard.press("Enter");
    await expect.poll(() => saved.padBindings).toEqual({ Y: ["PAD_B"] });
    await page.click("#reset-bindings");
    await expect.poll(() => saved.padBindings).toEqual({});
  });

  it("lights what the sticks do while they are pushed", async () => {
    const pad = await plugIn();
    const lit = () =>
      open.page.locator(".stick.lit").evaluateAll((labels) => labels.map((label) => label.dataset.stick));
    // A negative second axis is up on the left stick, and the third axis is sideways on the right
    // one. Both are far enough from the centre to light their labels.
    await pad.move(0, -0.8, 0.9);
    expect(await lit()).toEqual(["STICK_UP", "CSTICK_RIGHT"]);
    // The mode changes while the sticks are still pushed; once they are back at the centre, no
    // label may stay lit.
    await open.page.click('[data-mode="keyboard"]');
    await open.page.click('[data-mode="controller"]');
    await pad.move(0, 0);
    expect(await lit()).toEqual([]);
  });
});

describe("button prompts", () => {
  const shown = () => open.page.locator("#prompt-preview figcaption").allTextContents();

  it("shows what the game will show", async () => {
    const { page } = open;
    expect(await shown()).toHaveLength(5);
    await page.selectOption("#promptPad", "playstation");
    expect(await shown()).toEqual(["Keyboard", "Any controller"]);
    await page.selectOption("#buttonPrompts", "gamecube");
    expect(await shown()).toEqual(["GameCube"]);
  });

  it("sends the pictures once, and again after a failure", async () => {
    const { page, requests } = open;
    const [first] = requests.filter(({ channel }) => channel === "save-prompts");
    const size = await page.evaluate(
      async (strips) => {
        const picture = new Image();
        picture.src = strips.keyboard ?? "";
        // The picture's size is 0 until it has loaded, so wait for that. The expected 896 by 64 is
        // a row of 14 square cells.
        await picture.decode();
        return [picture.width, picture.height];
      },
      first?.args[0] as Record<string, string>,
    );
    expect(size).toEqual([896, 64]);

    const before = savedPrompts();
    // The text speed doesn't touch the pictures. The new value must show on the page before the
    // count means anything, or the check would pass too early.
    saved = { textSpeed: "instant" };
    await redraw();
    await expect.poll(() => page.inputValue("#textSpeed")).toBe("instant");
    expect(savedPrompts()).toBe(before);

    refusesPictures = true;
    // A new key changes the pictures, so they are sent and refused. The next redraw has the same
    // settings but must send them again: one refused and one accepted request make the two.
    saved = { keyBindings: { B: ["TAB"] } };
    await redraw();
    await expect.poll(() => page.textContent("#message-text")).toBe("No space left.");
    refusesPictures = false;
    await redraw();
    await expect.poll(savedPrompts).toBe(before + 2);
  });
});
