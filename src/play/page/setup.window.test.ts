/*
 * Takes a page through setup, the setup guide and their failures by keyboard and mouse, with
 * prepared answers to its requests. Each test opens the page with show, which gets the parts of
 * the record and an answer for each channel it needs; an answer changes the record, throws, or is
 * held open so that the time in between can be looked at. What depends on an answer is polled for,
 * while what a press does at once is read directly. The list of channels asked for shows what the
 * page sent and, just as often, what it must not send.
 */
import { describe, expect, it } from "vitest";
import { atRest } from "../../../world/launcher.ts";
import { NO_DISC } from "../../../world/page/page-state.ts";
import { building, held, newcomer, playPage } from "../../../world/page/play-page.ts";
import type { StateRecord } from "../../main/state-record.ts";
import { mayPass } from "../../main/tasks/task-error.ts";

/**
 * Shared by the tests in this file, so each begins with a show of its own record and answers.
 */
const launcher = playPage();
const { show, asked, text, button, buttonWords } = launcher;

describe("a newcomer's way to the game", () => {
  it("takes three steps, each of which leads to the next", async () => {
    // Makes an answer that puts the given parts into the record, as the finished work would.
    const got = (parts: Partial<StateRecord>) => () => launcher.change(parts);
    // Keeps setup-game waiting until build.answer(), so the checks between run while the build is
    // under way.
    const build = held();
    const page = await show(
      { ...newcomer, setupGuideDue: true },
      {
        answers: {
          "install-port": got({ repoReady: true, tools: { ready: true, mode: "private" } }),
          "choose-rom": got({ romReady: true }),
          "setup-game": build.request,
          "setup-guide-seen": () => undefined,
        },
      },
    );
    expect(await text("setup-count")).toBe("Step 1 of 3");
    expect(await buttonWords()).toBe("Download setup files");
    await button().press("Enter");
    // The step changes only after the answer has put the files and tools into the record, so this
    // has to be polled.
    await expect.poll(() => text("setup-count")).toBe("Step 2 of 3");
    expect(await text("setup-disc-line")).toContain("North American Pokémon Colosseum disc (GC6E01)");
    expect(await buttonWords()).toBe("Choose disc image");
    // The focus is where it was.
    await page.keyboard.press("Enter");
    await expect.poll(() => text("setup-count")).toBe("Step 3 of 3");

    // Two presses lead from step 3 over step 2 to step 1. Nothing has been undone, which is why
    // the title now says that the files are there.
    await page.press("#setup-back", "Enter");
    await page.press("#setup-back", "Enter");
    expect(await text("setup-files-title")).toBe("Setup files are ready");
    // Back has gone, and what goes on has the focus.
    await page.keyboard.press("Enter");
    // Read without polling: with files and tools in place, Continue moves on in the page itself
    // and sends no request.
    expect(await text("setup-count")).toBe("Step 2 of 3");
    expect(await buttonWords()).toBe("Continue");
    await button().click();
    // The one request is from the first time round. With a disc in the record, Continue goes to
    // step 3 and doesn't ask for it again.
    await expect.poll(() => asked().filter((channel) => channel === "choose-rom")).toHaveLength(1);

    // Begins the build and opens the guide over it, since the record says that the guide is due.
    await button().click();
    await expect.poll(() => asked()).toContain("setup-game");
    // The guide stands over the build and follows it.
    await launcher.startTask(building);
    await expect.poll(() => text("guide-build-words")).toBe("Setting up your game in the background · 42%");
    await page.click("#guide-skip");
    // Leaving the guide doesn't end the build: the task and the waiting request still lock Play
    // and Back.
    expect(await button().isDisabled()).toBe(true);
    expect(await page.isDisabled("#setup-back")).toBe(true);

    // The record changes before the request is answered, so that no step is due any more when the
    // button is released.
    launcher.change({ active: null, binaryReady: true, hdVisualsReady: true });
    build.answer();
    await expect.poll(buttonWords).toBe("Play");
    expect(await page.isVisible("#setup-panel")).toBe(false);
    // Setting up ends at a game that is ready; starting it takes another press.
    expect(asked()).not.toContain("launch-game");
  });

  it("tells in the guide that the build behind it has stopped", async () => {
    const build = held();
    const tools = { ready: true, mode: "private" } as const;
    // Waits first and throws afterwards, so the test decides when the build fails.
    const setUp = async () => {
      await build.request();
      throw new Error("The drive is full.");
    };
    const page = await show(
      { ...newcomer, repoReady: true, romReady: true, tools, setupGuideDue: true },
      { answers: { "setup-game": setUp } },
    );
    await button().click();
    await launcher.startTask(building);
    // Without a choice in it, the guide would make way for the failure.
    await page.check("[data-guide=generation4Pokemon]");
    // The task leaves the record and the activity before the request fails, so the guide is looked
    // at with no task left and the error still to come.
    launcher.change({ active: null });
    await launcher.push("activity", null);
    build.answer();
    // The guide only points to the Play page, where the error itself is shown.
    await page.getByText("Setup stopped. The Play page says why.").waitFor();
    expect(await page.isVisible("#guide-build-progress")).toBe(false);
  });

  it("announces no download of the build tools that the other game has brought", async () => {
    await show({ ...newcomer, tools: { ready: true, mode: "private" } });
    // The tools are there but the setup files aren't, so the button still offers a download, and
    // only the note speaks of the tools.
    expect(await buttonWords()).toBe("Download setup files");
    // Matches the beginning alone, because the folder that follows comes from the record.
    expect(await text("setup-files-note")).toMatch(/^The build tools are in /);
  });

  it("stands there at once when the player comes back to the page", async () => {
    // Switches motion on, since the entrance that must not be repeated would not be seen
    // otherwise.
    const page = await show(newcomer, { reducedMotion: false });
    // It has come in for the first time.
    await atRest(page);
    await page.click("#nav-saves");
    await page.click("#nav-play");
    // Read once and without polling: waiting would let a second fade-in finish and hide it.
    expect(await page.locator("#setup-panel").evaluate((panel) => getComputedStyle(panel).opacity)).toBe("1");
  });

  it("tries again from beside the failure, as often as it takes, without a mouse", async () => {
    let tries = 0;
    const last = held();
    const install = async () => {
      // Calls 1 and 2 throw, and call 3 waits for last.answer() before it succeeds. mayPass marks
      // an error that may go away by itself, which is what brings the button to try again.
      if (++tries < 3) throw mayPass(new Error("The connection broke."));
      await last.request();
      launcher.change({ repoReady: true, tools: { ready: true, mode: "private" } });
    };
    const page = await show(newcomer, { answers: { "install-port": install } });
    await button().click();
    await page.locator("#message-again").press("Enter");
    await expect.poll(() => tries).toBe(2);
    // The selector asks for the focus as well: after the second failure the new button must have
    // it, or a player without a mouse would have to look for it.
    await page.locator("#message-again:focus").press("Enter");
    // The third try is held open here, so the button shows the words for a download under way.
    await expect.poll(buttonWords).toBe("Downloading…");
    last.answer();
    await expect.poll(() => text("setup-count")).toBe("Step 2 of 3");
    // Success also takes away the message of the failure before it.
    expect(await page.isVisible("#message")).toBe(false);
  });

  it("keeps its step and its button in sight over the log that a failure has opened", async () => {
    const failing = held();
    const page = await show(newcomer, { answers: { "install-port": failing.request } });
    // Fixes the size of the window, since the measurements below depend on how much height the log
    // leaves.
    await page.setViewportSize({ width: 1080, height: 760 });
    await button().click();
    // Makes sure that the request is under way before the failure reaches the log.
    await page.locator("#setup-panel[data-busy]").waitFor();
    // The failure comes as a line in the log, and the console opens on it. The held request is
    // answered later without an error.
    await launcher.push("log", {
      id: 1,
      sequence: 1,
      stream: "launcher",
      text: "✕ Download port source: No.",
    });
    await page.locator("#console").waitFor();
    // Lets movements end, so that no position is measured halfway.
    await atRest(page);
    failing.answer();
    await page.locator("#setup-panel:not([data-busy])").waitFor();
    const order = () =>
      page.evaluate(() => {
        // The boxes come back in the order of the ids.
        const [step, play, home] = ["setup-panel", "play-button", "page-home"].map((id) =>
          document.getElementById(id)!.getBoundingClientRect(),
        );
        const { scrollHeight, clientHeight } = document.getElementById("page-home")!;
        const scrolls = scrollHeight > clientHeight;
        // `above` holds if the panel begins below the page's top edge, `below` if the button ends
        // above its bottom edge. With a page from 50 to 700, a panel starting at 60 and a button
        // ending at 690 give true for both.
        return { above: step!.top > home!.top, below: play!.bottom < home!.bottom, scrolls };
      });
    // Not scrolling is part of the check, since a page that scrolls could have the step or the
    // button out of sight.
    await expect.poll(order).toEqual({ above: true, below: true, scrolls: false });
  });

  it("says why a disc was refused and keeps the step", async () => {
    const refusal = "This disc image is not Pokémon Colosseum.";
    const refuse = () => {
      throw new Error(refusal);
    };
    const tools = { ready: true, mode: "private" } as const;
    // With files and tools there and no disc, the page opens at step 2.
    const page = await show({ ...newcomer, repoReady: true, tools }, { answers: { "choose-rom": refuse } });
    await button().click();
    await expect.poll(() => text("message-text")).toBe(refusal);
    // The error isn't marked with mayPass, so trying the same again isn't offered.
    expect(await page.isVisible("#message-again")).toBe(false);
    expect(await text("setup-count")).toBe("Step 2 of 3");
    // runWizardAction clears setupPending after a failure too, so another file can be chosen right
    // away.
    expect(await button().isEnabled()).toBe(true);
    // Changing a disc needs one that was accepted, and romReady is still false.
    expect(await page.isVisible("#setup-change-rom")).toBe(false);
  });

  it("shows a Mac its missing tools instead of downloading", async () => {
    // `checked: true` together with `appleReady: false` is what makes needsAppleTools hold on
    // macOS. While the tools are still unchecked, the page wouldn't claim that they are missing.
    const tools = {
      ready: false,
      mode: "missing",
      checked: true,
      managed: true,
      appleReady: false,
      requirements: [
        { id: "apple", label: "Apple's command line tools", ready: false },
        { id: "cmake", label: "CMake", ready: false, package: "cmake" },
      ],
      commands: "xcode-select --install\nsoftwareupdate --install-rosetta",
    } as const;
    const platform: StateRecord["platform"] = { name: "macOS", id: "macos", renderers: ["metal"] };
    const page = await show(
      { ...newcomer, platform, tools },
      { answers: { "copy-mac-command": () => undefined } },
    );
    expect(await buttonWords()).toBe("Set up Mac tools");
    await button().click();
    // CMake isn't listed by its name but as part of the launcher's build tools, which Step 1
    // downloads. The pattern allows any white space between name and state, since they are
    // separate elements.
    expect(await page.locator("#mac-requirements li").allInnerTexts()).toEqual([
      expect.stringMatching(/command line tools\s+Needed/),
      expect.stringMatching(/Launcher build tools\s+Download in Step 1/),
    ]);
    await page.locator("#mac-terminal button").click();
    await expect.poll(() => page.locator("#mac-terminal button").innerText()).toBe("Copied");
    // The page sends [1] and not the text of the command.
    await expect
      .poll(() => launcher.requests().find(({ channel }) => channel === "copy-mac-command")?.args)
      .toEqual([1]);
    // The press opened the help, and closing the gap is up to the player, so no download may have
    // begun.
    expect(asked()).not.toContain("install-port");

    // An update of macOS takes Apple's tools away, long after the setup.
    const message = "Install Apple Command Line Tools to continue. Open Mac setup help in Step 1.";
    const refused = () => Promise.reject(new Error(message));
    // This record isn't a newcomer's: its setup is finished and only the built game is missing. No
    // step is shown, so the press asks for launch-game, and the refusal has to open the help by
    // itself.
    const later = await show(
      { binaryReady: false, platform, tools: { ...tools, message } },
      { answers: { "launch-game": refused } },
    );
    await button().click();
    await later.locator("#mac-help").waitFor();
  });

  it("explains a folder that Windows can't build in, and sends nothing", async () => {
    // The folder has 7 characters and the limit is 6, so it is 1 too long and exactly one letter
    // gets marked.
    const problem = {
      folder: "C:\\aaaa",
      length: 7,
      limit: 6,
      deepest: 253,
      portable: false,
      message: "No.",
    };
    const page = await show({ binaryReady: false, pathProblem: problem });
    // The dialog is there before anything is pressed; the press further down must bring it back
    // after it was closed.
    expect(await text("path-problem-title")).toBe("Move the launcher to a shorter folder");
    expect(await text("path-problem-body")).toContain("1 character too long");
    expect(await page.locator(".marked-path mark").innerText()).toBe("a");
    await page.locator("#path-problem footer [data-close-modal]").click();
    await button().click();
    expect(await page.isVisible("#path-problem")).toBe(true);
    expect(asked()).not.toContain("launch-game");

    // A rebuild's folder lies deeper than an update's.
    await show({ binaryReady: false, pathProblem: { ...problem, rebuildOnly: true } });
    await page.keyboard.press("Escape");
    // With rebuildOnly the same folder no longer holds the press back, and launch-game is sent.
    await button().click();
    await expect.poll(asked).toContain("launch-game");
  });
});

it("shows the setup guide once, saves its choices and then plays", async () => {
  // Collects what each save sends, so that the end of the test can check both the values and their
  // number.
  const saved: Record<string, unknown>[] = [];
  const page = await show(
    { setupGuideDue: true },
    {
      answers: {
        "save-guide-settings": (values) => {
          saved.push(values as Record<string, unknown>);
          return launcher.record;
        },
        // Even when it can't be noted, the guide has been seen for this time.
        "setup-guide-seen": () => {
          throw new Error("No space left.");
        },
        "launch-game": () => ({ ok: true }),
      },
    },
  );
  await button().click();
  expect(await text("guide-kicker")).toBe("CHOOSE HOW YOU PLAY · 1 OF 5");
  // Escape closes the guide without marking it as seen, so the next press on Play opens it again.
  await page.keyboard.press("Escape");
  expect(asked()).not.toContain("setup-guide-seen");

  await button().click();
  await page.check("[data-guide=generation7Pokemon]");
  await page.getByText("X and Y", { exact: true }).click();
  // Only the randomizer brings later Pokémon into the story.
  for (const title of ["Choose your Pokémon models", "Randomize your adventure"]) {
    await page.click("#guide-next");
    expect(await text("guide-title")).toBe(title);
  }
  expect(await page.isChecked("[data-guide=randomizer]")).toBe(true);
  await page.click("#guide-next");
  // The starters can't be set here, where the randomizer is on.
  expect(await page.isDisabled("[data-guide=chooseStarters]")).toBe(true);
  await page.click("#guide-next");
  expect(await page.locator(".ticks li").allInnerTexts()).toContain("Generation 7 Pokémon");
  const finds = await page.locator(".finds strong").allInnerTexts();
  expect(finds).toContain("Controllers and keys");
  expect(finds).toContain("Your hero's colours");
  await page.click("#guide-next");
  await expect.poll(asked).toContain("launch-game");
  // The list must hold exactly one entry, so a second save would fail the test. objectContaining
  // leaves the guide's other settings open.
  await expect
    .poll(() => saved)
    .toEqual([expect.objectContaining({ generation7Pokemon: true, randomizerGen7: true, battleRules: 6 })]);
  await button().click();
  // Noting the guide as seen has failed and the record still calls it due, so the page itself has
  // to remember it.
  expect(await page.isVisible("#setup-guide")).toBe(false);
});

it("the setup guide's choices that can't be saved are there at the next Play, which doesn't start without them", async () => {
  // While this is true each save fails; the test clears it later to let the same choices through.
  let full = true;
  const save = () => {
    if (full) throw new Error("The drive is full.");
    return launcher.record;
  };
  const answers = {
    "save-guide-settings": save,
    "setup-guide-seen": () => undefined,
    "launch-game": () => ({ ok: true }),
  };
  const page = await show({ setupGuideDue: true }, { answers });
  const finish = async () => {
    // Four presses walk from page 1 to page 5, and the fifth one saves.
    for (let press = 0; press < 5; press++) await page.click("#guide-next");
  };
  await button().click();
  await page.check("[data-guide=generation7Pokemon]");
  await finish();
  await expect.poll(() => text("message-text")).toBe("The drive is full.");
  full = false;
  // After the failed save, Play opens the guide again with the earlier choice still ticked instead
  // of starting the game.
  await button().click();
  expect(await page.isChecked("[data-guide=generation7Pokemon]")).toBe(true);
  expect(asked()).not.toContain("launch-game");
  await finish();
  // Only now has a save succeeded, so the game may start.
  await expect.poll(asked).toContain("launch-game");
});

it("the setup guide sees a disc that is chosen in it, and keeps the choices over a failure and another dialog", async () => {
  // Changes the record while the guide is open, so the guide has to take in the new disc without
  // being opened again.
  const chosen = () => launcher.change({ pbr: { ...NO_DISC, disc: "/discs/pbr.iso", discFound: true } });
  const page = await show({ setupGuideDue: true }, { answers: { "choose-pbr-disc": chosen } });
  await button().click();
  await page.check("[data-guide=generation4Pokemon]");
  // The event is sent straight to the button, because the open guide covers it and a real click
  // would not get through. No answer is prepared for it, so an error message follows.
  await page.locator("#open-discord").dispatchEvent("click");
  await page.locator("#message.error").waitFor();
  await page.locator("#setup-mac-help").dispatchEvent("click");
  await page.locator("#mac-help").waitFor();
  // Closes the Mac help alone: the next click needs the guide to be still there underneath.
  await page.keyboard.press("Escape");
  await page.click("#guide-next");
  await page.getByRole("button", { name: "Choose disc" }).click();
  // Of the path /discs/pbr.iso only the file's name is shown.
  await page.getByText("✓ pbr.iso: their models are made from it when you finish.").waitFor();
});
