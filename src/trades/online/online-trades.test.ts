/*
 * Plays whole online trades between two launchers and a room server, and checks what the players
 * are shown and what ends up in their saves. A test pairs Wes and Michael, lets them offer and
 * press Ready, and often changes a save or breaks the connection at a chosen moment. Messages and
 * saves settle in their own time, so results are polled for, while direct checks cover what must
 * hold at once. Message filters are reset after each test; other faults are ended by the test that
 * set them or run out.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { putSave } from "../../../world/saves/cards.ts";
import { fullSave } from "../../../world/saves/played.ts";
import { firstCard } from "../../../world/saves/running.ts";
import type { SaveContent } from "../../../world/saves/saves.ts";
import { eventually } from "../../../world/test-time.ts";
import { inBox, playerWith, told, withRoomServer } from "../../../world/trading/trade-tests.ts";
import type { TradingPlayer } from "../../../world/trading/trading-player.ts";

const server = withRoomServer();
// A filter that returns true loses the message. This one loses nothing, so a test's filter can't
// reach into the next test.
afterEach(() => server().loseMessages(() => false));

/**
 * The order sets the slots: boxOf(64, 25) puts 64 where inBox(0) points and 25 where inBox(1)
 * does.
 */
const boxOf = (...species: number[]): SaveContent => ({
  boxes: { 0: species.map((one) => ({ species: one, level: 30 })) },
});
const room = ({ desk }: TradingPlayer) => desk.online.view().room;
const shows = (player: TradingPlayer, part: object) =>
  eventually(() => expect(room(player)).toMatchObject(part));
/**
 * Leaves out 196 and 197, so that the expected lists name only what a test put into the save. The
 * order is kept, which shows the slot a Pokémon came to.
 */
const speciesOf = (player: TradingPlayer, game: "colosseum" | "xd") =>
  player
    .pokemon(game)
    .map(({ species }) => species)
    .filter((species) => species !== 196 && species !== 197);

/** Wes hosts with Colosseum, Michael joins with XD. */
async function pair(colosseum = boxOf(64, 25), xd = boxOf(67, 133)) {
  // The code is typed in lower case on purpose: joining must not depend on its case.
  const [wes, michael] = [playerWith({ colosseum }), playerWith({ xd })];
  await wes.desk.online.open("colosseum", null);
  await michael.desk.online.open("xd", room(wes)!.code!.toLowerCase());
  return { wes, michael };
}

/**
 * All offers go out before the first wait, because nobody can press Ready until both sides have
 * offered. With one player given, the other must have offered already.
 */
async function agree(...players: TradingPlayer[]): Promise<void> {
  for (const { desk } of players) desk.online.offer(inBox(0));
  for (const player of players) await shows(player, { canReady: true });
}

test("two games swap, the room forgets the offers, and the evolution waits for the game", async () => {
  const { wes, michael } = await pair();
  expect(() => wes.desk.online.ready()).toThrow("Both of you need a Pokémon the other's game can take.");
  await agree(wes, michael);
  expect(room(wes)?.peer).toMatchObject({ name: "MICHAEL", offer: { fromGame: "xd", evolvesInto: 68 } });
  for (const { desk } of [wes, michael]) desk.online.ready();
  for (const one of [wes, michael]) await shows(one, { last: { outcome: "traded" }, you: { offer: null } });
  // What arrives takes the place of what left: 67 stands before 25, where 64 was. It is still 67
  // and not 68, as the evolution is left to the running game.
  expect([speciesOf(wes, "colosseum"), speciesOf(michael, "xd")]).toEqual([
    [67, 25],
    [64, 133],
  ]);
  // The history knows the evolution to come, but evolved stays false while the arrival waits to be
  // shown by the game.
  expect(wes.desk.online.view().history).toMatchObject([
    { from: "MICHAEL", evolvedInto: 68, evolved: false },
  ]);

  wes.desk.online.leave();
  await eventually(() =>
    expect(michael.desk.online.view()).toMatchObject({
      room: null,
      notice: "The other player closed the trade room.",
    }),
  );
});

test("a press for an offer that has just given way to another readies for neither", async () => {
  const { wes, michael } = await pair();
  await agree(wes, michael);
  const seen = room(wes)?.peer?.offer?.hash;
  michael.desk.online.offer(inBox(1));
  // Wes must have the new offer before he presses. Otherwise the old hash would still match and
  // nothing would be refused.
  await shows(wes, { canReady: true, peer: { offer: { summary: { species: 133 } } } });
  expect(() => wes.desk.online.ready(seen)).toThrow("has just changed their Pokémon");
  wes.desk.online.ready(room(wes)?.peer?.offer?.hash);
  await shows(wes, { you: { ready: true } });
});

test("the very Pokémon that was pressed is offered, wherever it lies by now", async () => {
  const { wes } = await pair();
  // The slice passes over the two Pokémon that come before the box's, and the pattern then skips
  // 64 to get 25.
  const [, pikachu] = wes.pokemon("colosseum").slice(2);
  // The place and the key disagree: slot 0 holds 64, but the key is that of 25 in slot 1. The key
  // wins, so the offer shows slot 1.
  wes.desk.online.offer({ ...inBox(0), key: pikachu!.key });
  await shows(wes, { you: { offer: { place: inBox(1), summary: { species: 25 } } } });
});

test("a pick that the room never got isn't shown as offered, and doesn't leave the save", async () => {
  const { wes, michael } = await pair();
  await agree(wes, michael);
  wes.desk.online.ready();
  await shows(michael, { peer: { ready: true } });
  // Wes's second offer never reaches the room, which therefore still holds his first one along
  // with his Ready. Michael's Ready then completes that old agreement, and it has to be called off
  // as changed.
  server().loseMessages(({ type }) => type === "offer");
  wes.desk.online.offer(inBox(1));
  // Checked without waiting: the view must drop the old offer as soon as another is picked, before
  // the room has said anything.
  expect(room(wes)).toMatchObject({ you: { offer: null }, canReady: false });
  michael.desk.online.ready();
  await shows(michael, { last: { outcome: "aborted", reason: "changed" } });
  await eventually(() => expect(speciesOf(michael, "xd")).toEqual([67, 133]));
  expect(speciesOf(wes, "colosseum")).toEqual([64, 25]);
  expect(wes.desk.online.view()).toMatchObject({
    journal: [],
    history: [],
    notice: expect.stringContaining("Offer it again."),
  });
});

test("a Pokémon that changed since it was offered stays", async () => {
  const { wes, michael } = await pair();
  await agree(wes, michael);
  const [kadabra] = wes.pokemon("colosseum").slice(2);
  // The same rnd with level 31 instead of 30 makes it the same Pokémon with other bytes than those
  // agreed on. The save is replaced after both agreed, so only the check at the taking can notice.
  putSave(firstCard(wes.place, "colosseum"), "colosseum", {
    boxes: { 0: [{ species: 64, level: 31, rnd: kadabra!.rnd }] },
  });
  for (const { desk } of [wes, michael]) desk.online.ready();
  await shows(wes, { last: { reason: "changed" } });
  expect(speciesOf(wes, "colosseum")).toEqual([64]);
});

test("a party's last Pokémon stays, also when the others left after it was offered", async () => {
  const kadabra = { species: 64, rnd: 1 };
  const { wes, michael } = await pair({ party: [kadabra, { species: 25 }] });
  wes.desk.online.offer({ area: "party", box: 0, slot: 0 });
  await agree(michael);
  await shows(wes, { canReady: true });
  // Kadabra was one of two when it was offered and is alone now. The check made at the offer has
  // passed, so the rule must be applied again when it is taken out.
  putSave(firstCard(wes.place, "colosseum"), "colosseum", { party: [kadabra] });
  for (const { desk } of [wes, michael]) desk.online.ready();
  await shows(wes, { last: { reason: expect.stringContaining("your last Pokémon") } });
  expect(speciesOf(wes, "colosseum")).toEqual([64]);
});

test("a Pokémon that the save has already is refused, as it would be gone", async () => {
  // Species, rnd and otId are the same in both saves, so Michael's game would get a second copy of
  // what it has.
  const save = { boxes: { 0: [{ species: 25, rnd: 1, otId: 5 }] } };
  const { wes } = await pair(save, save);
  wes.desk.online.offer(inBox(0));
  await shows(wes, { you: { refusedBecause: expect.stringContaining("this very Pokémon already") } });
});

// Each row gives a label for the title, the copy that turns up in Wes's save, and a part of the
// expected reason.
test.each([
  ["the one it offers", { species: 64, rnd: 1, otId: 5 }, "exact copy"],
  ["the one it would get", { species: 67, rnd: 2, otId: 5 }, "already"],
])("a trade is called off when a save has got a copy of %s since they agreed", async (_, copy, why) => {
  const kadabra = { species: 64, rnd: 1, otId: 5 };
  const machoke = { species: 67, rnd: 2, otId: 5 };
  const { wes, michael } = await pair({ boxes: { 0: [kadabra] } }, { boxes: { 0: [machoke] } });
  await agree(wes, michael);
  // The copy appears only after both agreed, so no earlier verdict could have known of it.
  putSave(firstCard(wes.place, "colosseum"), "colosseum", { boxes: { 0: [kadabra, copy] } });
  for (const { desk } of [wes, michael]) desk.online.ready();
  await shows(wes, { last: expect.anything() });
  expect(room(wes)?.last?.reason).toContain(why);
  // Wes's save stays as it was put: 64 and 64 in the first case, 64 and 67 in the second.
  expect(speciesOf(wes, "colosseum")).toEqual([64, copy.species]);
  await eventually(() => expect(speciesOf(michael, "xd")).toEqual([67]));
});

test("an offer, a verdict and Ready lost with the connection are sent again, and the key is never logged", async () => {
  const { wes, michael } = await pair();
  const lost: unknown[] = [];
  // Only the host's connection has "/new" in its path, so Michael's messages get through. push
  // returns the new length, which is at least 1, so each message is both noted and lost.
  const loseMessages = () =>
    server().loseMessages(({ type }, path) => path.includes("/new") && lost.push(type) > 0);
  loseMessages();
  for (const { desk } of [wes, michael]) desk.online.offer(inBox(0));
  await eventually(() => expect(lost).toEqual(["offer", "verdict"]));
  // The filter has to go before the cut, or what is sent again on the new connection would be lost
  // too.
  server().loseMessages(() => false);
  server().cut(/\/new/);
  for (const one of [wes, michael]) await shows(one, { canReady: true, connection: "connected" });
  loseMessages();
  wes.desk.online.ready();
  await eventually(() => expect(lost).toHaveLength(3));
  server().loseMessages(() => false);
  michael.desk.online.ready();
  // Wes pressed Ready, but his view says so only once the room has it.
  await shows(wes, { you: { ready: false }, peer: { ready: true } });
  server().cut(/\/new/);
  for (const one of [wes, michael]) await shows(one, { last: { outcome: "traded" } });
  expect(wes.log.join()).not.toContain("key=");
});

test("a connection that died without a word is noticed, and the trade goes through", async () => {
  // Only intervals are faked. Timeouts and immediates stay real, so polling and the server go on
  // as usual.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const { wes, michael } = await pair();
  await agree(wes, michael);
  // Michael drops off when his game gets its command, which leaves the trade half done: Wes's
  // Pokémon is deposited and gone from his save, and nothing has come for it.
  michael.onCommand = () => michael.cut();
  for (const { desk } of [wes, michael]) desk.online.ready();
  await eventually(() => expect(wes.desk.online.room?.session.state?.trade?.deposited).toBe(true));
  expect(speciesOf(wes, "colosseum")).toEqual([25]);

  // The host's connection goes quiet without closing, so Wes isn't told over it that Michael has
  // finished his half.
  server().silence(/new$/);
  michael.restart();
  await michael.syncAll();
  await wes.syncAll();
  // Moves the clock 30 seconds in three steps. The turn after each lets pending work run between
  // the ticks, which one jump of 30 seconds would not.
  for (const _ of [1, 2, 3]) {
    vi.advanceTimersByTime(10_000);
    await nextTurn();
  }
  await eventually(() => expect(speciesOf(wes, "colosseum")).toEqual([67, 25]));
});

test("Ready is for the offer that the window shows, not for one that came while the game was waited for", async () => {
  const { wes, michael } = await pair(boxOf(64, 25, 26), boxOf(67, 133, 134));
  await agree(wes, michael);
  // The first trade stays unfinished for Wes, and his next sync hangs on it.
  const end = server().fail(/ack$/, { status: 500, body: null });
  for (const { desk } of [wes, michael]) desk.online.ready();
  for (const one of [wes, michael])
    await eventually(() => expect(one.log.join()).toContain("couldn't tell the server"));
  await wes.desk.online.open("colosseum", null);
  await michael.desk.online.open("xd", room(wes)!.code);
  for (const { desk } of [wes, michael]) desk.online.offer(inBox(1));
  await shows(wes, { canReady: true });
  const seen = room(wes)?.peer?.offer?.hash;
  // Not a moment between the two, in which a late try could finish it.
  end();
  // From failing at once, the acknowledgement goes to never being answered, so the sync started
  // below stays pending on the first trade. What fail returns ends the fault, and is handed over
  // to run after the test.
  onTestFinished(server().fail(/ack$/, "hang"));
  expect(wes.desk.online.view().journal).toHaveLength(1);
  void wes.desk.online.sync();

  michael.desk.online.offer(inBox(2));
  await shows(michael, { you: { offer: { summary: { species: 134 } } } });
  const readyFor: unknown[] = [];
  // Used only to listen: it notes which offer each Ready names, and false lets the message
  // through.
  server().loseMessages(({ type, theirs }) => {
    if (type === "ready") readyFor.push(theirs);
    return false;
  });
  await nextTurn();
  wes.desk.online.ready();
  // Ready must name the offer seen before, 133, although Michael has moved on to 134.
  await eventually(() => expect(readyFor).toEqual([seen]));
});

test("a full save refuses an offer only until it offers one of its own", async () => {
  // Wes has no free place, so he can take Michael's Pokémon only into the one that his own leaves.
  const { wes, michael } = await pair(fullSave("colosseum"));
  michael.desk.online.offer(inBox(0));
  await shows(michael, {
    you: { accepted: false, refusedBecause: "The other player's party and boxes are full." },
  });
  wes.desk.online.offer(inBox(0));
  for (const one of [wes, michael]) await shows(one, { canReady: true });
});

test("what the game can't take is refused beforehand, and what isn't a Pokémon has no summary", async () => {
  const { wes, michael } = await pair({ boxes: { 0: [{ species: 413 }, { species: 25, item: 510 }] } });
  michael.takes.xd = { laterPokemon: false };
  expect(() => wes.desk.online.offer(inBox(1))).toThrow("This Pokémon holds a key item");
  wes.desk.online.offer(inBox(0));
  await shows(wes, { you: { refusedBecause: expect.stringContaining("Generation 4 Pokémon turned on") } });
  await shows(michael, { peer: { offer: { later: { name: "Turtwig" } } } });
  const verdicts: unknown[] = [];
  server().loseMessages(({ type, ok }) => {
    if (type === "verdict") verdicts.push(ok);
    return false;
  });
  // Looking again with nothing changed must not send another verdict. The two later changes send
  // one each, so the list is exactly true, then false.
  michael.desk.online.lookAgain();
  michael.takes.xd = {};
  michael.desk.online.lookAgain();
  await shows(wes, { you: { accepted: true } });
  michael.takes.xd = { laterPokemon: false };
  michael.desk.online.lookAgain();
  await shows(wes, { you: { accepted: false } });
  expect(verdicts).toEqual([true, false]);

  // The code is shown with a dash, but the server keeps its rooms without it. The first seat is
  // the host's, Wes.
  const [seat] = server().trades.rooms.get(room(wes)!.code!.replace("-", ""))!.seats;
  // Handed straight to the server in Wes's name, as his launcher wouldn't offer it. Michael's side
  // must still show a problem instead of failing.
  seat?.peer?.onMessage?.({ type: "offer", pokemon: { game: "gba", data: "AAAA" } });
  await shows(michael, { peer: { offer: { summary: null, problems: [{ code: "invalid" }] } } });
});

test("the card shows the ability that an offer comes with, not one that the game can't give it", async () => {
  const hidden = { boxes: { 0: [{ species: 25, level: 30, ability: 2, edited: true } as const] } };
  const { wes, michael } = await pair(hidden, hidden);
  // Both offer the same kind of Pokémon with ability 2, and only Wes's game has hidden abilities
  // off. So Michael sees slot 2 as offered, while Wes sees the slot 0 that he would get.
  wes.takes.colosseum = { hiddenAbilities: false };
  for (const { desk } of [wes, michael]) desk.online.offer(inBox(0));
  await shows(michael, { peer: { offer: { summary: { abilitySlot: 2 } } } });
  await shows(wes, { peer: { offer: { summary: { abilitySlot: 0 } } } });
});

test("a take that the closing link never answered is settled from the card, and the trade goes through", async () => {
  const { wes, michael } = await pair();
  await wes.play("colosseum", { TEKO_LINK_FILE: "" });
  // The game takes the next command without answering, so the launcher can't tell whether the
  // Pokémon has left the save.
  await told(wes, "next-command silent");
  await agree(wes, michael);
  for (const { desk } of [wes, michael]) desk.online.ready();
  await shows(wes, { trade: { mine: "taking", message: expect.stringContaining("didn't say") } });
  // While the game still runs, a sync can't settle this, and the entry must stay at taking instead
  // of being guessed either way.
  await wes.syncAll();
  expect(wes.desk.online.view().journal).toMatchObject([{ stage: "taking" }]);

  await wes.quit();
  wes.restart();
  // Fails a single deposit. The first sync after the restart finds the Pokémon taken but can't
  // hand it over; the second one finishes the trade.
  onTestFinished(server().fail(/deposit$/, "lose", 1));
  await wes.syncAll();
  expect(wes.desk.online.view().journal[0]?.message).toMatch(
    /^Not sent yet: Couldn't reach the room server\. It's kept/,
  );
  await wes.syncAll();
  expect(speciesOf(wes, "colosseum")).toEqual([67, 25]);
});

// The answer is what the server gives to deposits, with null for none tampered with; the last
// value is what Wes's box holds in the end. A proxy's page has no stage, so it doesn't count as a
// deposit.
test.each([
  ["before it had the Pokémon, which comes back", { status: 503, body: null }, [25, 64]],
  ["of which only a proxy's page spoke, and its Pokémon comes back", { body: "<html>" }, [25, 64]],
  ["whose Pokémon it had, and which the other may have by now", null, [25]],
])("a room forgets a trade %s", async (_, answer, left) => {
  const { wes, michael } = await pair();
  await agree(wes, michael);
  michael.onCommand = () => michael.cut();
  const end = answer ? server().fail(/deposit$/, answer) : () => {};
  for (const { desk } of [wes, michael]) desk.online.ready();
  await eventually(() =>
    expect(server().requests.join()).toContain(`${room(wes)?.code?.replace("-", "")}/deposit`),
  );
  await wes.syncAll();
  wes.restart();
  // With the room gone, deposit and status both answer that it isn't found. If no deposit was ever
  // confirmed, that counts as called off and 64 comes home; if one was, the entry stays with the
  // advice on backups.
  server().trades.rooms.clear();
  end();
  await wes.syncAll();
  // Sorted, so the slot that 64 comes back to doesn't matter.
  expect(speciesOf(wes, "colosseum").sort()).toEqual(left);
  const { journal } = wes.desk.online.view();
  expect(journal.map(({ message }) => message)).toEqual(
    answer ? [] : [expect.stringContaining("A backup from before the trade brings yours back.")],
  );
  // Once the save from before the trade is back, a new room and a new offer must work in every
  // case, also after the trade that was stuck.
  await wes.desk.settle("colosseum", true, async () =>
    putSave(firstCard(wes.place, "colosseum"), "colosseum", boxOf(64, 25)),
  );
  await wes.desk.online.open("colosseum", null);
  wes.desk.online.offer(inBox(0));
});

test("a room that can't be entered says why", async () => {
  const { wes, michael } = await pair();
  const third = playerWith({}).desk.online;
  await expect(third.open("xd", "hello")).rejects.toThrow("That isn't a trade code");
  // This code is well formed, but both seats are taken. The same sentence serves for an unknown
  // code and a full room.
  await expect(third.open("xd", room(wes)!.code)).rejects.toThrow(
    "No trade room has that code, or it's full.",
  );
  expect(third.view().room).toBeNull();

  // The rooms go before the connections are cut, so that reconnecting finds nothing. The other way
  // round, a player could get back in.
  server().trades.rooms.clear();
  server().cut(/trades/);
  for (const { desk } of [wes, michael])
    await eventually(() => expect(desk.online.view().notice).toBe("The trade room has closed."));
});
