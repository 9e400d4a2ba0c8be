/*
 * Runs the Pokédex page in real browser windows, with the answers to its requests supplied by each
 * test. Most of what is checked is timing: answers are held back until the player has moved on,
 * and then must not show, play or replace anything. The recorded requests prove what was asked for
 * and how often. The last test bundles the trainers' portraits into a window of their own, where
 * it counts requests and drawn pictures.
 */
import { join } from "node:path";
import { build } from "esbuild";
import { afterAll, expect, test } from "vitest";
import { discEntry, packEntry } from "../../../world/creatures/pokedex-entries.ts";
import { largeModel } from "../../../world/models/bodies.ts";
import { stateRecord } from "../../../world/page/page-state.ts";
import { pageWindows } from "../../../world/page/page-window.ts";
import { parseClip, parseModel } from "../../formats/models/hsd-model.ts";
import { wav } from "../../formats/sound/wav.ts";
import type { PokedexList } from "../entries.ts";

/**
 * One set of windows serves all the tests here; each test opens its own from it.
 */
const windows = await pageWindows();
afterAll(windows.close);

const pkx = largeModel({ joints: 2, vertices: 1000, clips: 1 });
const record = stateRecord({ config: { rom: "/discs/colosseum.iso" } });
/**
 * Ivysaur has no forms and so no model to show. The pack's name looks like markup, and the page
 * has to show it letter for letter.
 */
const LIST: PokedexList = {
  species: [discEntry(1, "Bulbasaur"), discEntry(2, "Ivysaur", { forms: [] })],
  packs: [packEntry(1, "<img src=x onerror=alert(1)>", { kind: "pack" })],
  problems: ["mine/broken: No such base."],
  canMakePacks: true,
};

/** Requests that wait until the test answers them. */
function held() {
  // Answered oldest first, so a test has to answer the requests in the order in which the page
  // made them.
  const waiting: ((answer: unknown) => void)[] = [];
  return {
    ask: () => new Promise((resolve) => waiting.push(resolve)),
    async answer(value: unknown) {
      // The page may not have asked yet when the test gets here.
      await expect.poll(() => waiting.length).toBeGreaterThan(0);
      waiting.shift()?.(value);
    },
  };
}

test("a model that arrives after Refresh isn't shown, and a filter that is gone falls back", async () => {
  const [lists, models] = [held(), held()];
  const { page, requests, faults, release } = await windows.open({
    record,
    answers: { pokedex: lists.ask, "pokedex-model": models.ask, "pokedex-clip": () => parseClip(pkx, 0) },
  });
  await page.locator("#nav-pokedex").click();
  await lists.answer(LIST);
  await page.getByText("mine/broken: No such base.").waitFor();
  await page.getByRole("button", { name: "Packs 1" }).click();
  await page.getByText("<img src=x onerror=alert(1)>").waitFor();
  // The first model is still unanswered, so its answer below comes after `player.release()` has
  // dropped it.
  await page.getByRole("button", { name: "Refresh" }).click();
  await models.answer(parseModel(pkx));
  // A round trip through the bridge, which gives the late model time to be handled. Had it been
  // taken, a request for its clip would have followed.
  await page.evaluate("teko.state()");
  expect(requests.map(({ channel }) => channel)).not.toContain("pokedex-clip");
  await page.getByText("Reading your disc…").waitFor();

  // Without packs there is no Packs filter to offer, so the one pressed above gives way to All,
  // with the two species.
  await lists.answer({ ...LIST, packs: [], problems: [] });
  await page.getByRole("button", { name: "All 2", pressed: true }).waitFor();
  await models.answer(parseModel(pkx));
  await page.locator("#pokedex-stage.ready").waitFor();
  // Losing the context puts the failure and its button on the stage. The list is still good, so
  // the retry asks for the model alone, and no further list is answered.
  await page.evaluate(
    `document.getElementById("pokedex-stage").getContext("webgl2").getExtension("WEBGL_lose_context").loseContext()`,
  );
  await page.getByRole("button", { name: "Try again" }).click();
  await models.answer(parseModel(pkx));
  await page.locator("#pokedex-stage.ready").waitFor();
  await page.getByRole("button", { name: "#002 Ivysaur" }).click();
  await page.getByText("Ivysaur has no model on this disc.").waitFor();
  expect(faults).toEqual([]);
  release();
});

test("walking along the list reads the model it ends on next, and the chosen Pokémon stays in sight", async () => {
  const models = held();
  // Sixty entries, so that the one chosen later is far down the list.
  const species = Array.from({ length: 60 }, (_, at) => discEntry(at + 1, `Number ${at + 1}`));
  const { page, requests, release } = await windows.open({
    record,
    answers: {
      pokedex: () => ({ ...LIST, species, packs: [] }),
      "pokedex-model": models.ask,
      "pokedex-clip": () => parseClip(pkx, 0),
    },
  });
  const dex = page.locator("#page-pokedex");
  const read = () => requests.flatMap(({ channel, args }) => (channel === "pokedex-model" ? [args[0]] : []));
  await page.setViewportSize({ width: 1024, height: 700 });
  await page.locator("#nav-pokedex").click();
  await dex.locator('[data-key="1"]').focus();
  // Scrolled down first, so that the zero below shows that choosing another Pokémon brought the
  // pane back to its top.
  await dex.locator(".dex-shown").evaluate((pane) => pane.scrollTo(0, 999));
  // Forty steps from number 1 end on 41.
  for (let step = 0; step < 40; step++) await page.keyboard.press("ArrowDown");
  await dex.getByRole("heading", { name: "Number 41" }).waitFor();
  expect(await dex.locator(".dex-shown").evaluate(({ scrollTop }) => scrollTop)).toBe(0);
  // The first model is still unanswered, so none of the forty choices has led to a request. Its
  // answer lets the newest one through, and the 39 between are skipped.
  expect(read()).toEqual(["1"]);
  await models.answer(parseModel(pkx));
  await models.answer(parseModel(pkx));
  await dex.locator("#pokedex-stage.ready").waitFor();
  expect(read()).toEqual(["1", "41"]);

  const search = dex.getByRole("searchbox");
  await search.fill("number 1");
  await dex.locator('[data-key="1"]').waitFor();
  await search.clear();
  const below = (selector: string) => page.locator(selector).evaluate((box) => box.getBoundingClientRect().y);
  // Clearing the search brings all sixty back, and number 41 has to lie between the top of the
  // list and the status element below it.
  await expect.poll(() => below('[data-key="41"]')).toBeGreaterThan(await below("#pokedex-list"));
  expect(await below('[data-key="41"]')).toBeLessThan(await below("#status"));
  release();
});

test("a pack just made is still told of after the list is read again for it", async () => {
  // A copy, since its `pokedexKey` changes during the test and the shared record must stay as it
  // is.
  const own = { ...record, pokedexKey: "without packs" };
  const { page, requests, push, release } = await windows.open({
    record: own,
    answers: {
      pokedex: () => LIST,
      "pokedex-make-pack": () => ({ key: LIST.packs[0]!.key, name: "Bulbasaur", folder: "mine/bulbasaur" }),
      "pokedex-model": () => parseModel(pkx),
      "pokedex-clip": () => parseClip(pkx, 0),
    },
  });
  const lists = () => requests.filter(({ channel }) => channel === "pokedex").length;
  const told = page.getByText("Bulbasaur is now a pack of your own");
  await page.locator("#nav-pokedex").click();
  await page.getByRole("button", { name: "Make a pack" }).click();
  await told.waitFor();
  // The randomizer may draw from packs, and there is one now.
  own.pokedexKey = "with packs";
  await push("settings-changed", undefined);
  // Once on opening, once for the new pack and once after the settings changed.
  await expect.poll(lists).toBe(3);
  await page.locator("#pokedex-stage.ready").waitFor();
  expect(await told.isVisible()).toBe(true);
  // Choosing another Pokémon is what ends the note.
  await page.getByRole("button", { name: "#002 Ivysaur" }).click();
  await told.waitFor({ state: "hidden" });
  release();
});

test("a pack that came after another page had read the list is there when the Pokédex opens", async () => {
  // The first answer goes to the other page. The chip for packs can appear only if the Pokédex
  // asks again and gets the second.
  const lists = [{ ...LIST, packs: [] }, LIST];
  const { page, requests, release } = await windows.open({
    record,
    answers: { pokedex: () => lists.shift(), "pokedex-model": () => parseModel(pkx) },
  });
  await page.locator("#nav-pokemon").click();
  await expect.poll(() => requests.map(({ channel }) => channel)).toContain("pokedex");
  await page.locator("#nav-pokedex").click();
  await page.getByRole("button", { name: "Packs 1" }).waitFor();
  release();
});

test("a list read while away is there on return, and without a 3D view the page still tells", async () => {
  const lists = held();
  const { page } = await windows.open({
    record,
    answers: {
      pokedex: lists.ask,
      "pokedex-model": () => parseModel(pkx),
      "pokedex-clip": () => parseClip(pkx, 0),
    },
  });
  // No canvas gives out a context from here on, so the viewer can't start.
  await page.evaluate("HTMLCanvasElement.prototype.getContext = () => null");
  await page.locator("#nav-pokedex").click();
  await page.getByText("Reading your disc…").waitFor();
  await page.locator("#nav-play").click();
  // Answered once, while the page is hidden. If the return asked again, that request would stay
  // open and the page would go on waiting.
  await lists.answer(LIST);
  // Attached and not visible, because the page itself is hidden.
  await page.locator("#pokedex-list button").first().waitFor({ state: "attached" });
  await page.locator("#nav-pokedex").click();
  await page.getByText(/^The 3D view couldn't start/).waitFor();
  await page.getByText("Bulbasaur doesn't evolve.").waitFor();
  // Enter must not send the field's form off, which would load the whole page again.
  await page.getByRole("searchbox").fill("nobody");
  await page.getByRole("searchbox").press("Enter");
  await page.getByText("No Pokémon match that search.").waitFor();
  await page.getByRole("button", { name: "Try again" }).waitFor();
});

test("a cry that comes after the player has left the page isn't heard, also once they are back", async () => {
  const cries = held();
  const { page, release } = await windows.open({
    record,
    answers: {
      pokedex: () => ({ ...LIST, species: [discEntry(1, "Bulbasaur", { hasCry: true })], packs: [] }),
      "pokedex-model": () => parseModel(pkx),
      "pokedex-clip": () => parseClip(pkx, 0),
      "pokedex-cry": cries.ask,
    },
  });
  // Counts the sounds that are started, and still starts them.
  await page.evaluate(`window.heard = 0;
    const { start } = AudioBufferSourceNode.prototype;
    AudioBufferSourceNode.prototype.start = function () { window.heard++; start.call(this); }`);
  const cry = page.getByRole("button", { name: "Cry" });
  // 800 samples at 8000 a second: a tenth of a second of silence.
  const sound = wav(new Int16Array(800), 8000);
  await page.locator("#nav-pokedex").click();
  await cry.click();
  await page.locator("#nav-play").click();
  // The same Pokémon is chosen again, but as a new object, so the cry asked for before no longer
  // belongs to it. It isn't kept either, which is why the second click makes a request that needs
  // its own answer.
  await page.locator("#nav-pokedex").click();
  await cries.answer(sound);
  await cry.click();
  await cries.answer(sound);
  await expect.poll(() => page.evaluate("heard")).toBe(1);
  release();
});

test("a trainer's model is drawn once for all its cards, and one that fails is left empty", async () => {
  const contents = `
    import { html, render } from "lit-html";
    import { fillPortraits, portraitHtml } from "./trainer-portraits.ts";
    const cards = document.body.appendChild(document.createElement("div"));
    window.drawCards = (game, models) => {
      render(models.map((model) => html\`\${portraitHtml(game, model)}\`), cards);
      fillPortraits(cards, game);
    };`;
  // Bundled as if it stood in this folder, so that its relative import is found, and kept in
  // memory.
  const stdin = { contents, resolveDir: join(import.meta.dirname) };
  const [script] = (await build({ stdin, bundle: true, write: false })).outputFiles;
  const { page, requests } = await windows.open({
    answers: {
      "story-trainer-model": (model) => {
        if (model === 9) throw new Error("Damaged.");
        return { model: parseModel(pkx), clip: null };
      },
    },
  });
  const asked = () =>
    requests.flatMap(({ channel, args }) => (channel === "story-trainer-model" ? args.join(" of ") : []));
  const ready = (within = "") => page.locator(`.se-portrait.ready ${within}`).count();
  await page.evaluate(script!.text);
  // The 0 gets no card. Both cards of model 5 share one request, and 9 fails but counts as ready,
  // which makes three.
  await page.evaluate(`drawCards("colosseum", [5, 9, 0, 5])`);
  await expect.poll(ready).toBe(3);
  // All is known by now, so the cards are complete as they are drawn: four ready, three with a
  // picture, and no new request.
  await page.evaluate(`drawCards("colosseum", [9, 5, 5, 5])`);
  expect([await ready(), await ready("img"), asked()]).toEqual([4, 3, ["5 of colosseum", "9 of colosseum"]]);

  // The game changes while 6 is being read. Its picture is dropped, 7 is taken off the queue
  // before it is asked for, and 6 is read anew for the other game.
  await page.evaluate(`drawCards("colosseum", [6, 7]), drawCards("xd", [6])`);
  await expect.poll(() => ready("img")).toBe(1);
  expect(asked().slice(2)).toEqual(["6 of colosseum", "6 of xd"]);
  // Going back to the first game has forgotten the failure of 9, so it is asked for again, while
  // the picture of 5 is still known.
  await page.evaluate(`drawCards("colosseum", [9, 5])`);
  // The canvas goes three seconds after the last drawing, and the failures are forgotten with it,
  // so the next draw asks for 9 once more.
  await page.locator("body > div > canvas").waitFor({ state: "detached" });
  // Its drive may only have been away, or its game not the chosen one.
  await page.evaluate(`drawCards("colosseum", [9, 5])`);
  await expect.poll(() => asked().slice(4)).toEqual(["9 of colosseum", "9 of colosseum"]);
});
