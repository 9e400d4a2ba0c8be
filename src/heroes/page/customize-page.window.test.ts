/*
 * Tests the Customize page in a browser window, with the launcher's side played by answers, one
 * function for each channel. A test gives its own answers where it needs a failure, a delay or a
 * changing store, and the others come from ANSWERS. It then works the page as a user would, and
 * checks the text shown, the recorded requests and that no faults were noted.
 */
import { afterAll, expect, onTestFinished, test } from "vitest";
import { heroBattle } from "../../../world/heroes/hero-files.ts";
import { plugInController, unreachedControls } from "../../../world/page/controller.ts";
import { barriers } from "../../../world/page/page-checks.ts";
import { stateRecord } from "../../../world/page/page-state.ts";
import { pageWindows } from "../../../world/page/page-window.ts";
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import { normalizeLooks } from "../looks/looks-record.ts";

const windows = await pageWindows();
afterAll(windows.close);

/**
 * One battle model serves as every hero's, so the tests tell heroes apart by the ids in the
 * requests and not by the picture.
 */
const pkx = heroBattle("may", "colosseum");
const record = stateRecord({ config: { rom: "/discs/colosseum.iso" } });
/**
 * Values that the page has to word with care. The label is markup, so it is found as text only
 * where the page shows it as plain text. The second clip has no name and appears as "Animation 2".
 * The two textures of 256×8 are listed once, and 1,572,864 bytes are 1.5 times 1024 × 1024, shown
 * as 1.5 MB.
 */
const MINE = {
  id: "import:mine-000000",
  label: "<img src=x onerror=alert(1)>",
  triangles: 1200,
  joints: 1,
  clips: [
    { name: "Pose", frames: 1 },
    { name: "", frames: 30 },
  ],
  materials: [256, 256, 8].map((width) => ({ width, height: 8 })),
  warnings: ["A texture couldn't be read."],
  bytes: 1_572_864,
};

/**
 * Puts the imported ids after the disc's two heroes as well as in their own list, so that a
 * character has both a record and a tab.
 */
const looksWith = (imported: { id: string }[]) => ({
  ...normalizeLooks({}),
  saveHero: "wes",
  game: "colosseum",
  imported,
  heroes: ["wes", "may", ...imported.map(({ id }) => id)],
  unreadFile: null,
});
/**
 * A single entry, so once the model is read only a hero's first region keeps its row: the coat for
 * Wes, the shirt and bandana for May.
 */
const refs = [{ color: "#0d4f78", lightness: 32 }];
const ANSWERS = {
  "hero-looks": () => looksWith([]),
  "hero-model": () => ({ kind: "stand", model: parseModel(pkx), hd: 0, refs, textures: [] }),
  "hero-clip": () => ({ clip: parseClip(pkx, 0), from: null }),
  "hero-close": () => {},
  "save-hero-looks": () => ({}),
};

/**
 * Opens the page with the test's answers spread over the usual ones, so that a test's own wins on
 * the same channel. Pause is sent as a bare event, which doesn't wait for the button to hold still
 * as a real click would.
 */
async function customize(answers: NonNullable<Parameters<typeof windows.open>[0]>["answers"]) {
  const open = await windows.open({ record, width: 900, height: 600, answers: { ...ANSWERS, ...answers } });
  onTestFinished(() => open.page.close());
  await open.page.locator("#nav-customize").click();
  // Without a graphics card a playing motion takes the time of everything else.
  await open.page.getByRole("button", { name: "Pause" }).dispatchEvent("click");
  return open;
}

test("colours that can't be read are told, with where they are kept", async () => {
  const { page } = await customize({
    "hero-looks": () => ({ ...looksWith([]), unreadFile: "/data/hero-looks.json" }),
  });
  await page.getByText("They are kept in /data/hero-looks.json.").waitFor();
});

// While `full` is true each save fails, and the test clears it before the second drag.
test("a dragged picker saves once, at the latest on leaving; a save that fails is told and tried again", async () => {
  let full = true;
  const { page, requests, faults } = await customize({
    "save-hero-looks": () => {
      if (full) throw new Error("The disk is full.");
    },
  });
  const saves = () => requests.filter(({ channel }) => channel === "save-hero-looks");
  // Sends every step from a single call inside the page, so no timer of the page can run between
  // them. The optional button is clicked in that same call, which leaves the page before the wait
  // for more changes is over.
  const drag = (colours: string[], then?: string) =>
    page.getByLabel("Coat colour").evaluate(
      (picker: HTMLInputElement, [steps, button]) => {
        // Setting a value by script fires no event, so the input event that the picker listens for
        // is sent by hand.
        for (const value of steps) Object.assign(picker, { value }).dispatchEvent(new Event("input"));
        document.getElementById(button ?? "")?.click();
      },
      [colours, then] as const,
    );
  await drag(["#100000", "#200000", "#300000"]);
  await page.getByText("The disk is full.").waitFor();
  // Three steps of one drag make one request.
  expect(saves()).toHaveLength(1);

  full = false;
  await drag(["#400000"], "nav-play");
  // Leaving flushes the saves before it closes the hero, so once the closing is seen the second
  // save must have been asked for already.
  await expect.poll(() => requests.map(({ channel }) => channel)).toContain("hero-close");
  expect(saves()[1]?.args).toMatchObject([{ colors: { wes: { coat: "#400000" } } }]);
  expect(faults).toEqual([]);
});

test("a controller reaches every control, and chooses, paints and moves a hero", async () => {
  const { page, requests, faults } = await customize({});
  const press = await plugInController(page);
  // Gives what was sent in the newest request on a channel, or undefined before there is one, so a
  // poll can wait for it.
  const last = (asked: string) => requests.findLast(({ channel }) => channel === asked)?.args;
  await page.getByRole("tab", { name: "Wes" }).focus();
  await press("down", "confirm");
  await page.getByRole("tab", { name: "May", selected: true }).waitFor();
  await page.getByRole("button", { name: "Copy", disabled: false }).waitFor();

  const picker = page.getByLabel("Shirt and bandana colour");
  await picker.focus();
  // Confirm opens the sliders instead of the system's picker, down goes to the hue, and each right
  // adds 6. The disc's colour #0d4f78 has a hue of about 203, and 203 + 6 + 6 = 215.
  await press("confirm", "down", "right", "right");
  expect(await page.getByLabel("Shirt and bandana: Hue").inputValue()).toBe("215");
  const shirt = await picker.inputValue();
  await expect
    .poll(() => last("save-hero-looks"))
    .toMatchObject([{ shown: "may", colors: { may: { shirt } } }]);
  expect(await unreachedControls(page, "#page-customize")).toEqual([]);

  await page.getByRole("button", { name: "Reset", exact: true }).focus();
  await press("confirm");
  // Reset goes back to the colour read from the model. The button then hides itself, so the focus
  // must have moved to the region's name, or a controller would have lost its place.
  expect(await picker.inputValue()).toBe(refs[0]!.color);
  expect(await page.locator(".hero-region-name:focus").count()).toBe(1);

  await page.getByLabel("Motion", { exact: true }).focus();
  await press("confirm", "left", "confirm");
  await expect.poll(() => last("hero-clip")).toEqual(["may", "walk", true]);
  expect(faults).toEqual([]);
});

test("a hero is read once for a double click, and not at all when passed over", async () => {
  // The model's answer waits for this promise. It starts out settled, so the first heroes are read
  // without delay.
  let isRead = Promise.resolve();
  const { page, requests } = await customize({
    "hero-looks": () => ({ ...looksWith([]), heroes: ["wes", "may", "brendan", "red"] }),
    "hero-model": () => isRead.then(ANSWERS["hero-model"]),
  });
  const stands = () => page.locator("#customize-stage.ready").waitFor();
  await stands();
  await page.getByRole("tab", { name: "May" }).dblclick();
  await stands();
  let finish = (): void => {};
  // From here a reading hangs until finish() is called. The promise runs its function at once, so
  // `finish` is set before any tab is clicked.
  isRead = new Promise((done) => {
    finish = done;
  });
  // Brendan's reading starts and hangs. Wes is chosen and left meanwhile, and Red is the last
  // choice.
  for (const name of ["Brendan", "Wes", "Red"]) await page.getByRole("tab", { name }).click();
  finish();
  await stands();
  const read = requests.flatMap(({ channel, args }) => (channel === "hero-model" ? args[0] : []));
  // The double click on May gives one reading, and the second visit to Wes gives none: he was left
  // again before Brendan's reading ended.
  expect(read).toEqual(["wes", "may", "brendan", "red"]);
});

test("the answer for a hero that was left draws nothing", async () => {
  // Set only when May's model is asked for. The test therefore waits for the text about reading
  // May before it leaves her and refuses.
  let refuseMay = (): void => {};
  const { page } = await customize({
    "hero-model": (id) =>
      id === "may"
        ? new Promise((_, reject) => {
            refuseMay = () => reject(new Error("Too late."));
          })
        : ANSWERS["hero-model"](),
  });
  await page.getByRole("tab", { name: "May" }).click();
  await page.getByText("Reading May from your disc…").waitFor();
  await page.getByRole("tab", { name: "Wes" }).click();
  refuseMay();
  await page.locator("#customize-stage.ready").waitFor();
  // May's error would appear as a message on the stage, over a hero it has nothing to do with.
  expect(await page.locator("#page-customize .stage-message").count()).toBe(0);
});

test("a character is imported, given its own walk, and removed even when it can't be shown", async () => {
  // Stands for the launcher's stored characters. The import, the roles and the removal replace it,
  // and the next reading of the looks shows the result.
  let store: (typeof MINE & { roles?: unknown })[] = [];
  // Settles the turn from outside, so that the test can look at the page while the turn is still
  // under way.
  let turned = () => {};
  const { page, requests, faults } = await customize({
    "hero-looks": () => looksWith(store),
    "hero-import-model": () => {
      store = [MINE];
      return MINE;
    },
    "hero-import-roles": (_, roles) => {
      store = [{ ...MINE, roles }];
    },
    "hero-import-turn": () =>
      new Promise<void>((resolve) => {
        turned = resolve;
      }),
    "hero-remove-model": () => {
      store = [];
    },
    "hero-clip": (_, motion) => {
      // Three outcomes: the snag motion fails, walking uses the character's own clip once roles
      // are stored, and anything else is borrowed from Wes. The pace of 0.8 is what the page words
      // as 80%.
      if (motion === "snag") throw new Error("It doesn't stand on two feet.");
      const own = motion === "walk" && store[0]?.roles;
      return { clip: parseClip(pkx, 0), ...(own ? { from: null, own: 1, pace: 0.8 } : { from: "wes" }) };
    },
  });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const motion = page.getByLabel("Motion", { exact: true });
  await press("Import model…");
  await page.getByText(`Imported ${MINE.label}.`).waitFor();
  await page
    .getByText("1,200 triangles, 1 joint, 2 animations, textures 256×8, 8×8. 1.5 MB in the game's")
    .waitFor();
  // The new character is put on the stage right after its import, standing idle.
  expect(requests.findLast(({ channel }) => channel === "hero-clip")?.args).toEqual([MINE.id, "idle", false]);
  await motion.selectOption("Walking");
  await page.getByText(`Wes's moves, on ${MINE.label}.`).waitFor();
  await page.getByLabel("Walking", { exact: true }).selectOption({ index: 1 });
  await page
    .getByText('Its own animation "Animation 2", as the story plays it, played at 80% to last as')
    .waitFor();
  // The clip is sent by its place counted from 0, so the nameless second one is 1 here and
  // "Animation 2" on the page. Roles that weren't given go along as null.
  expect(requests.find(({ channel }) => channel === "hero-import-roles")?.args).toEqual([
    MINE.id,
    { idle: null, walk: 1, run: null },
  ]);
  expect(await motion.locator(":checked").textContent()).toBe("Walking: Animation 2");
  await press("Turn round");
  // Both would write the character's description.
  await page.getByLabel("Walking", { exact: true }).and(page.locator(":disabled")).waitFor();
  // The list must still have been disabled just before this, while the turn was unanswered.
  turned();
  await page.getByText(`${MINE.label} faces the other way now.`).waitFor();
  expect(requests.findLast(({ channel }) => channel === "hero-import-turn")?.args).toEqual([MINE.id]);
  await press(`Play the story as ${MINE.label}`);
  await page.getByText("in Wes's place, whoever it was made with.").waitFor();
  expect(await barriers(page, "#page-customize")).toEqual([]);
  await plugInController(page);
  expect(await unreachedControls(page, "#page-customize")).toEqual([]);

  // This motion can't be made for the character. The stage says so and points to Remove, which has
  // to work even then.
  await motion.selectOption("Snag Ball throw");
  await page.getByText("two feet. Remove this one with Remove… below.").waitFor();
  // Neither to try again, nor to play what was shown before.
  expect(await page.locator("#page-customize .stage").getByRole("button").count()).toBe(0);
  await press("Remove…");
  await press("Cancel");
  // Cancel must leave the character stored; only the second round, with Remove, takes it away.
  expect(store).toHaveLength(1);
  await press("Remove…");
  await press("Remove");
  await page.getByText(`Removed ${MINE.label}.`).waitFor();
  // With the character gone, the page has to choose another hero by itself.
  await page.getByRole("tab", { name: "Wes", selected: true }).waitFor();
  await page.getByText("Each save plays as the hero it was made with (yours: Wes).").waitFor();
  expect(faults).toEqual([]);
});

test("a story isn't offered to a character who can't play it", async () => {
  // Without joints it has no skeleton. The looks below name it for the story all the same, so the
  // page must both ignore that choice and explain why it can't be made.
  const statue = { ...MINE, id: "import:statue-000000", label: "Statue", joints: 0 };
  const { page } = await customize({ "hero-looks": () => ({ ...looksWith([statue]), story: statue.id }) });
  await page.getByText("Each save plays as the hero it was made with").waitFor();
  await page.getByRole("tab", { name: "Statue" }).click();
  await page.getByText("Statue has no skeleton, so it can't play the story.").waitFor();
  // The explanation takes the place of the whole row, so the button is absent and not merely
  // disabled.
  expect(await page.getByRole("button", { name: "Play the story as Statue" }).count()).toBe(0);
});
