import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { speciesOf } from "../../../world/creatures/facts/facts.ts";
import { livedInWorld } from "../../../world/index.ts";
import { atRest, openLauncher } from "../../../world/launcher.ts";
import { plugInController, unreachedControls } from "../../../world/page/controller.ts";
import { allowLateAnswers, answerLate } from "../../../world/page/late-answers.ts";
import { barriers } from "../../../world/page/page-checks.ts";
import { putSave } from "../../../world/saves/cards.ts";
import { RIVAL_TRADE_CODE } from "../../../world/servers/rooms/trades.ts";
import { readCard } from "../../saves/model/card.ts";
import { everyPokemon } from "../../saves/model/save-model.ts";
import { GAMES, type GameId, ids } from "../../settings/games.ts";
import { otherGame } from "../../trades/local/entry.ts";

/**
 * Clean-up is registered as each thing comes into being and runs in reverse: first the check for
 * thrown errors, then the launcher closes, then the world, and the folder goes last, when nothing
 * uses it any more.
 */
async function opened(game: GameId, settings = {}) {
  const folder = mkdtempSync(join(tmpdir(), "pokemon-page-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const world = await livedInWorld(folder, { game, settings });
  onTestFinished(world.close);
  allowLateAnswers(world);
  const { page, main, close } = await openLauncher({ ...world, scale: 1 });
  onTestFinished(close);
  // Drawn without a graphics card, what moves takes the time of everything else.
  await page.emulateMedia({ reducedMotion: "reduce" });
  const thrown: Error[] = [];
  page.on("pageerror", (error) => thrown.push(error));
  onTestFinished(() => expect(thrown).toEqual([]));
  // Looks only inside `within`, because an open dialog can have a button of the same name as the
  // page. A string must be the whole name, while a pattern may match a part of it.
  const button = (name: string | RegExp, within = "#page-pokemon") =>
    page.locator(within).getByRole("button", { name, exact: true }).first();
  // Presses one after the other, each waiting until its button is there, so a later name may
  // belong to what an earlier press opened.
  async function press(...names: (string | RegExp)[]): Promise<void> {
    for (const name of names) await button(name).click();
  }
  // Runs of whitespace become one space, so that `.*` in a pattern can reach across what were line
  // breaks in the template.
  const text = async (part: string) => (await page.locator(part).textContent())?.replace(/\s+/g, " ");
  await page.locator("#nav-pokemon").click();
  // An image in the storage shows that the save has been read and drawn; before that there is
  // nothing to press.
  await page.locator("#pokemon-storage img").first().waitFor({ timeout: 60_000 });
  return {
    world,
    page,
    button,
    press,
    // Asks again until the words are there, so it can follow a press directly. A string need only
    // be contained in the text.
    says: (part: string, words: string | RegExp) => expect.poll(() => text(part)).toMatch(words),
    // Reads the card from disk at each call, so a list taken earlier stays as it was and can be
    // compared with a later one.
    saved: (of = game) => everyPokemon(readCard(world.cards[of], of)!),
    log: () => page.evaluate<string>("teko.state().then((state) => JSON.stringify(state.logs))"),
    other: GAMES[otherGame(game)].shortName,
    async play() {
      // `void` keeps the promise out of the evaluated result, so the test doesn't wait on the
      // launch itself but on the badge below.
      await page.evaluate("void teko.launchGame()");
      await page.getByText("Live from the game").waitFor();
    },
    withoutBrowser: () =>
      main.evaluate(({ shell }) => {
        // Replaced in the main process and not put back, so every later attempt to open a link in
        // this launcher fails as well.
        shell.openExternal = () => Promise.reject(new Error("There is no browser."));
      }),
    async send() {
      // The first press opens the question, the second confirms it with the button of the same
      // name in the dialog.
      await press("Send to Shadowtrade");
      await button("Send to Shadowtrade", "dialog[open]").click();
    },
  };
}

/** Neither scrolled away nor covered. */
const isInSight = (control: Locator) =>
  control.evaluate((one) => {
    // Tests the control's centre: a button at x 100, y 40, 80 wide and 20 high is looked for at
    // 140, 50. The topmost element there must be the control or something inside it. Outside the
    // window there is no element, and `contains(null)` is false.
    const { x, y, width, height } = one.getBoundingClientRect();
    return one.contains(document.elementFromPoint(x + width / 2, y + height / 2));
  });

const SIZES = [
  [900, 600],
  [1024, 700],
  [1280, 720],
  [1366, 768],
] as const;
/**
 * Leads from the party to the second box, since "Boxes" opens on the first one until another is
 * chosen.
 */
const SECOND_BOX = ["Boxes", "Next box"];
const PARTY_SHADOW = { colosseum: /Entei/, xd: /Magmar/ };

test.each(ids())("%s's card is shown, edited and traded from", async (game) => {
  const { world, page, button, press, says, saved, send, withoutBrowser } = await opened(game);
  await says("#page-pokemon .page-head", /(WES|MICHAEL)'s party and PC boxes.*From your save/);
  await press(PARTY_SHADOW[game]);
  await says("#pokemon-detail", /Party, slot 5.*Shadow Pokémon/);
  expect(await page.getByText("Heart gauge 62% closed").count()).toBe(game === "colosseum" ? 1 : 0);
  expect(await barriers(page, "#page-pokemon")).toEqual([]);

  // The same Pokémon is sent again after a cancel, while its first trade is the newest in the history.
  const { pool } = world.services.rooms.trades;
  // With an empty pool a sent Pokémon has to wait, which is the state that offers Cancel.
  pool.stocked = false;
  await press("Send to Shadowtrade");
  expect(await page.getByText("Ho-Oh needs all 48").count()).toBe(game === "colosseum" ? 1 : 0);
  await button("Keep it", "dialog[open]").click();
  for (const _ of ["first", "again"]) {
    await press(PARTY_SHADOW[game]);
    await send();
    await says("#message-text", "is in the Shadowtrade pool.");
    // `isInSight` doesn't scroll, so this holds only if the waiting trade's card stands high
    // enough in the side pane.
    await expect.poll(() => isInSight(button("Cancel"))).toBe(true);
    await press("Cancel");
    await says("#shadowtrade", /No trades on their way.*came back to you/);
  }
  pool.stocked = true;
  await press(PARTY_SHADOW[game]);
  await send();
  await says("#message-text", /^Traded! \w+ from .+ is in your save\.$/);

  // Going back from the first box wraps round to the last, number 32. The two steps forward below
  // therefore pass box 1 and end at box 2.
  await press("Boxes", "Previous box");
  await says("#pokemon-storage option:checked", "BOX 32 (0/30)");
  await says("#pokemon-storage", "This box is empty.");
  await press("Next box", "Next box", /Egg/);
  await says("#pokemon-detail", "Eggs can't be edited.");
  // Read by the time that the player has gone elsewhere, it isn't opened there.
  const leave = () => page.locator("#nav-saves").click();
  await answerLate(page, "pokemon-edit-open", () => button(/Kadabra/).dblclick(), leave);
  // Read once and not polled: an editor that opened on the Saves page would be counted here.
  expect(await page.locator("dialog[open]").count()).toBe(0);
  await page.locator("#nav-pokemon").click();
  await button(/Kadabra/).dblclick();
  // A name that looks like markup must be shown as plain text. Had it become an element, the
  // checks on the text below would not find it.
  await page.getByLabel("Nickname", { exact: true }).fill("<img src>");
  await page.keyboard.press("Tab");
  // What was asked for before can fail while the player edits.
  await withoutBrowser();
  // The event is sent directly, because an ordinary click would first wait for the link to be free
  // of the open editor.
  await page.locator("#open-discord").dispatchEvent("click");
  await says("#message-text", "There is no browser.");
  await button("Save to save file", "dialog[open]").click();
  await says(
    "#message-text",
    "Saved changes to <img src> in your save file. Your previous save was backed up.",
  );
  await says("#pokemon-detail", /<img src>.*FRIENDS, slot 1.*Edited/);

  // The arrow only moves the focus, and Enter chooses. The controller does the same with its own
  // buttons, one Pokémon further on.
  await button(/<img src>/).focus();
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  await says("#pokemon-detail", "Machoke");
  const pad = await plugInController(page);
  await pad("right", "confirm");
  await says("#pokemon-detail", "Haunter");
  await page.locator("#pokemon-detail").focus();
  await pad("down");
  await page.locator(":focus").getByText("Edit Pokémon").waitFor();

  await press("Make a trade code");
  await says("#trade-window", /\w{3}-\w{3}.*Waiting for someone to join/);
  // The browser is still refused, so this click brings up the message bar, and the room's buttons
  // must not lie under it.
  await page.locator("#open-discord").click();
  await page.locator("#message").waitFor();
  await atRest(page);
  for (const name of ["Copy", "Leave room"]) expect(await isInSight(button(name))).toBe(true);
  await page.locator("#message-close").click();
  await press("Copy", "Leave room");
  await page.getByLabel("Trade code").fill("nonsense");
  await press("Join");
  await says("#trade-start [role=alert]", /code/);
  // The returned function ends the failure. It is called only after the alert has been counted,
  // and the join that follows needs the connection.
  const reachRooms = world.services.rooms.fail(/trades/, "lose");
  await press("Make a trade code");
  await says("#trade-start [role=alert]", "The connection to the trade room was lost.");
  // The page is told of it twice: by the answer, and by the room's end.
  await page.waitForFunction("teko.onlineTrade('view').then(({ notice }) => notice)");
  await atRest(page);
  expect(await page.locator("#trade-start").getByText("was lost").count()).toBe(1);
  reachRooms();
  await page.getByLabel("Trade code").fill(RIVAL_TRADE_CODE);
  await page.keyboard.press("Enter");
  // Until the trade window is there, "Boxes" would be the page's own.
  await page.locator("#trade-picker").waitFor();
  // New connections are made to fail before the present one is cut. The other way round, the page
  // could reconnect before its "Reconnecting" text was seen.
  const reachAgain = world.services.rooms.fail(/key=/, "lose");
  world.services.rooms.cut(/trades/);
  await says("#trade-window", "Reconnecting to the trade room…");
  expect(await page.locator(".trade-cards .presence.away").count()).toBe(2);
  reachAgain();
  await press(...SECOND_BOX, /Egg/);
  await says("#trade-picker", "Eggs can't be traded.");
  await press(/Sparky/);
  await says(".trade-cards", /The other player sees this warning too.*Evolves into Golem on arrival/);
  expect(await barriers(page, "#page-pokemon")).toEqual([]);
  expect(await unreachedControls(page, "#trade-window")).toEqual([]);
  await button("Compare every stat").focus();
  await pad("confirm");
  await says("#every-stat", /You offer.*186\/186.*JUNIPER offers.*Evolves into Golem when it arrives/);
  await atRest(page);
  expect(await barriers(page, "#every-stat")).toEqual([]);
  await pad("back");
  await press(/^Ready/);
  await says("#trade-overlay", /It evolves into Golem the next time you play.*Sparky went to JUNIPER/);
  expect(await unreachedControls(page, "#trade-window")).toEqual([]);
  await press("Trade again", "Leave room");
  await says("#recent-online", "Sparky for Graveler from JUNIPER, evolves when you next play");
  // The page's word isn't enough: the Pokémon must also have left the card on disk.
  expect(saved().map(({ nickname }) => nickname)).not.toContain("Sparky");
});

test.each(ids())("the running %s is shown, and trades in all three ways", async (game) => {
  const { world, page, button, press, says, saved, play, send, other } = await opened(game);
  // Taken before the game starts, to be compared with the card after all three trades.
  const before = saved();
  await play();
  await press(PARTY_SHADOW[game]);
  await says("#pokemon-detail", "Close the game to edit Pokémon in your save.");

  // The party moves up under the open question, which must not go on to ask about the next Pokémon.
  await press("Send to Shadowtrade");
  // Removes a party member while the question is open and puts the game in a menu, which is no
  // moment for a trade. The question must close, and the notice must say what is waited for.
  world.tell("release party 0 3", "menu");
  await page.locator("#shadowtrade-confirm").waitFor({ state: "hidden" });
  await says("#pokemon-notice", "A trade happens once you are walking around");
  await press(PARTY_SHADOW[game]);
  await send();
  await says("#shadowtrade", "Waiting for the game: walk around in the field");
  world.tell("field");
  await says("#message-text", "Traded!");

  await page.getByLabel("Trade code").fill(RIVAL_TRADE_CODE);
  await press("Join");
  await page.locator("#trade-window").waitFor();
  await press(...SECOND_BOX, /Kadabra/, /^Ready/);
  // The running game shows the evolution at once; with the game closed, the same trade only
  // promised it for the next time you play.
  await says("#trade-overlay", "Graveler from JUNIPER evolved into Golem! It's in your save.");
  await press("Leave room", `Trade with your ${other} save`);
  await page.locator("#trade-window").waitFor();
  await press(...SECOND_BOX, /Machoke/);
  await says("#trade-picker h2", `${other} Pokémon`);
  await press(...SECOND_BOX, /Haunter/);
  await says(".trade-cards", `Evolves into Machamp in ${other}`);
  world.tell("menu");
  // Waits until the launcher has noticed the menu. Pressed any sooner, the trade could go through
  // without ever showing that it waits.
  await expect.poll(() => page.evaluate("teko.pokemonPage().then(({ live }) => live.safe)")).toBeFalsy();
  await press("Trade Machoke for Haunter");
  await says("#trade-overlay", /Trading between your games….*at a quiet moment in the field/);
  // The window can't be left while a trade is under way.
  expect(await button("Close").isDisabled()).toBe(true);
  world.tell("field");
  await says("#trade-overlay", /Gengar is in your.*It evolved from Haunter!.*Machamp the next time you play/);
  expect(await barriers(page, "#page-pokemon")).toEqual([]);
  await press("Close");
  // Each of the three trades gives one and takes one, so the total falls only by the Pokémon
  // released earlier.
  expect(saved()).toHaveLength(before.length - 1);

  world.tell("title");
  await says("#pokemon-notice", "Continue your save in the game");
  await press("Make a trade code");
  await says("#trade-start [role=alert]", "is running: continue your save in it");
  // Continuing changes where the page reads the save from, and with that the page drops the
  // refusal by itself.
  world.tell("continue");
  await says("#trade-start [role=alert]", /^$/);
  world.tell("exit 0");
  await page.locator("#pokemon-notice").waitFor({ state: "hidden" });
});

test("a controller goes to what comes next, and back to where it came from", async () => {
  const { page, button, press } = await opened("colosseum");
  await page.setViewportSize({ width: 1280, height: 800 });
  const pad = await plugInController(page);
  // Gives the id if the focused element has one, otherwise its text, so the answers below are a
  // mix of both.
  const focused = () =>
    page.evaluate(() => document.activeElement?.id || document.activeElement?.textContent?.trim());
  await button(/Cinder/).focus();
  await pad("confirm", "right");
  expect(await focused()).toBe("Edit Pokémon");

  await button("Trade with your XD save").focus();
  await pad("confirm");
  await page.locator("#trade-picker :focus").waitFor();
  await press(/Umbreon/, /Bolt/);
  await button("Change").focus();
  await pad("down");
  // Down from "Change" must leave the picker, not go on into its list.
  expect(await page.locator("#trade-picker :focus").count()).toBe(0);
  await button(/Altaria/).focus();
  await pad("down");
  expect(await focused()).toBe("Compare every stat");
  await button("Close").focus();
  await pad("confirm");
  // The pressed button is gone with the trade window, so the page puts the focus on the card from
  // which the trade began.
  await expect.poll(focused).toBe("Trade with your XD save");

  await pad("back");
  await page.locator("#choose-xd").focus();
  await pad("down");
  expect(await focused()).toBe("play-button");
});

test("in both games a new save, and one that can't be read, aren't taken for a first start", async () => {
  const { world, page, press, says } = await opened("colosseum");
  const openPage = (name: "play" | "saves" | "pokemon") => page.locator(`#nav-${name}`).click();
  for (const game of ids()) {
    await openPage("play");
    await page.locator(`#choose-${game}`).click();
    await openPage("saves");
    // The slot that plays next is now empty while another still holds a save, which is what brings
    // up the hint about other saves.
    await page.getByRole("button", { name: "Start a new save" }).click();
    await openPage("pokemon");
    await says("#page-pokemon", /No Pokémon to show yet.*Your other saves are still there/);
    await press("Go to Saves");
    await page.getByRole("button", { name: "Play this save" }).click();
    putSave(world.cards[game], game, { damaged: [0, 1, 2] });
    await openPage("pokemon");
    await says("#page-pokemon", /This save is damaged.*Restore a backup from the Saves tab.*can't be read/);
    // Matches only if neither phrase occurs anywhere in the page's text. It comes after the wait
    // for the damaged notice, as it would also pass on a page that is still reading.
    await says("#page-pokemon", /^(?!.*(save yet|No Pokémon))/);
  }
});

test.each(ids())("a Pokémon that came to %s changes its form, and is not given again", async (game) => {
  const { world, page, button, press, says, saved, play, log, other } = await opened(game, {
    generation6Pokemon: true,
  });
  // `rnd` marks the one Pokémon to follow. Its species changes with its form, so it couldn't be
  // found again by that.
  const party = [{ species: 25 }, { species: speciesOf(386).id, rnd: 386 }];
  putSave(world.cards[otherGame(game)], otherGame(game), { party });
  await press(`Trade with your ${other} save`);
  await page.locator("#trade-window").waitFor();
  // The height that has to be scrolled for: 0 means that the whole party fits, as it must at each
  // of the sizes.
  const below = () =>
    page.locator("#trade-picker .scrolls").evaluate((party) => party.scrollHeight - party.clientHeight);
  for (const [width, height] of SIZES) {
    await page.setViewportSize({ width, height });
    await expect.poll(below).toBe(0);
  }
  await press(...SECOND_BOX, /Gyarados/, /Deoxys/, "Trade Gyarados for Deoxys");
  await says("#trade-overlay", `Gyarados is in your ${other} save ${other} shows it the next time you play.`);
  await press("Close");
  const came = () => saved().filter(({ rnd }) => rnd === 386);
  // The default is evaluated only if the list is empty, so a Pokémon that never came fails the
  // test here.
  const [{ box, species } = expect.unreachable()] = came();
  await page.locator("#pokemon-overview").waitFor();
  await press("Boxes");
  await page.getByLabel("Box", { exact: true }).selectOption({ index: box });
  await press(/Deoxys/);
  await page.getByLabel("Form", { exact: true }).selectOption({ index: 1 });
  await press("Change form");
  await says("#message-text", "Deoxys is now Deoxys (Attack).");
  expect(await page.getByLabel("Form", { exact: true }).inputValue()).toBe("10748");
  expect(came()[0]?.species).not.toBe(species);
  // Enabled first, so that the disabled button below can be put down to the running game and not
  // to the change just made.
  await expect.poll(() => button("Change form").isEnabled()).toBe(true);

  await play();
  expect(await button("Change form").isDisabled()).toBe(true);
  // The count is taken only after the game has shown the trade, since a second copy could not be
  // ruled out before that.
  await expect.poll(log).toContain("Trades: the game showed");
  expect(came()).toHaveLength(1);
  world.tell("exit 0");
});
