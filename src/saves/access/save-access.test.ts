/*
 * Checks that a save gives the same answers whether it is reached on its card or through its
 * running game, then what is peculiar to each way. The shared tests run for each game and each
 * way, and compare the answers with the card read back from its folder. The tests of the running
 * game steer it with `tell` and wait with `headIs` until its next picture shows the new state,
 * because pictures and answers come over a link in their own time.
 */
import { describe, expect, onTestFinished, test, vi } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { installedGames } from "../../../world/port/installed-game.ts";
import { GAMES } from "../../../world/saves/card-tests.ts";
import { fullSave, playedSave } from "../../../world/saves/played.ts";
import { savedPokemon, TRAINERS, xdShadowRecord } from "../../../world/saves/pokemon.ts";
import { firstCard, runningStory } from "../../../world/saves/running.ts";
import type { SaveContent } from "../../../world/saves/saves.ts";
import { eventually } from "../../../world/test-time.ts";
import { copy } from "../../formats/bytes.ts";
import type { GameId } from "../../settings/games.ts";
import { RETAIL } from "../files/card-files.ts";
import { cardCopies, newestCopy, readCard } from "../model/card.ts";
import { allPlaces, bytesAt, findPokemon, holds } from "../model/places.ts";
import { xdRecord } from "../model/shadows.ts";
import { FIRST_PLACE, identityOf } from "../pokemon/identity.ts";
import { cardAccess } from "./card-access.ts";
import { CANCEL_WAIT_MS, COMMAND_TIMEOUT_MS, liveAccess } from "./live-access.ts";

function player(game: GameId, content: SaveContent) {
  const place = installedGames();
  onTestFinished(place.remove);
  place.open(game);
  return { place, folder: place.save(firstCard(place, game), game, content) };
}

async function playing(game: GameId, content = playedSave(game), env = {}) {
  const { place, folder } = player(game, content);
  const story = await runningStory(place, game, env);
  onTestFinished(story.stop);
  const onWaiting = vi.fn();
  // The trainer ID is that of the fixture's save, so commands pass the check that the game is
  // playing the save on the card until a test starts a new game.
  const access = liveAccess({ game, live: story.live, cardTrainerId: TRAINERS[game].id, onWaiting });
  const headIs = (head: object) => eventually(() => expect(story.live.current()?.head).toMatchObject(head));
  return { ...story, access, folder, onWaiting, headIs, tell: place.tell, model: access.read()!.model };
}

/**
 * Both ways give at least `folder` and `access`, which is what the shared tests use: one to make a
 * change, the other to see what reached the card.
 */
const WAYS = {
  "its card": async (game: GameId, content: SaveContent) => {
    const { folder } = player(game, content);
    return { folder, access: cardAccess({ game, saveDir: folder }) };
  },
  "its running game": playing,
};
const EVERY_WAY = GAMES.flatMap((game) =>
  Object.entries(WAYS).map(([way, reach]) => [game, way, reach] as const),
);

describe.each(EVERY_WAY)("a save of %s through %s", (game, _way, reach) => {
  const stranger = savedPokemon(game, { species: 151, level: 50, otId: 7 });

  test("gives a Pokémon up and takes one in, in the party and in the extra boxes", async () => {
    const { access, folder } = await reach(game, playedSave(game));
    const { party, boxes } = access.read()!.model;
    const [second, banked] = [party[1]!, boxes[RETAIL[game]]!.pokemon[10]!];
    // FIRST_PLACE is also what a live command falls back on when no place is known. The Pokémon is
    // found by its identity, and the answer names the slot it really left.
    expect(await access.tradeTake(second, FIRST_PLACE)).toMatchObject({ ok: true, area: "party", slot: 1 });
    expect(await access.tradeTake(banked, banked)).toMatchObject({
      area: "box",
      box: RETAIL[game],
      slot: 10,
    });
    expect(await access.tradeTake(second, second)).toMatchObject({ ok: false, code: "missing" });
    // The party closes up behind the one that left: of six, five remain in slots 0 to 4, so the
    // newcomer gets slot 5. Giving the same one again answers with that slot and `already`, and
    // adds no second.
    expect(await access.tradeGive(stranger)).toMatchObject({ area: "party", slot: 5, already: false });
    expect(await access.tradeGive(stranger)).toMatchObject({ area: "party", slot: 5, already: true });
    expect([second, banked, identityOf(game, stranger)].map(access.has)).toEqual([false, false, true]);
    const saved = readCard(folder, game)!;
    expect(saved.party.map((one) => one?.species)).toEqual([
      ...party.toSpliced(1, 1).map((one) => one?.species),
      151,
    ]);
    expect([saved.party, saved.boxes]).toEqual([access.read()!.model.party, access.read()!.model.boxes]);
  });

  test("has its own Shadow back as it was, and a received one on an entry of its own", async () => {
    const { access, folder } = await reach(game, playedSave(game));
    const { model, ctx } = access.read()!;
    const own = model.boxes[0]!.pokemon[1]!;
    // Copied before the take, so that what goes back is the Pokémon as it was and not whatever the
    // save holds there later.
    const bytes = copy(findPokemon(ctx, own)!.bytes);
    expect(await access.take(own, own)).toMatchObject({ ok: true, area: "box", box: 0, slot: 1 });
    expect(await access.restore(bytes)).toMatchObject({ ok: true, area: "box", box: 0, slot: 1 });
    // It has the same Shadow ID as the save's own, so the two would clash if the received one kept
    // it: it gets 0x101 instead, and `storyId` remembers the ID it came with.
    const other = { species: 200, shadow: { id: own.shadowId, heart: 0.5 } };
    const record = game === "xd" ? xdShadowRecord(other) : null;
    expect(await access.give(savedPokemon(game, other), record)).toMatchObject({
      area: "box",
      box: 0,
      slot: 10,
    });
    const { pokemon } = readCard(folder, game)!.boxes[0]!;
    expect(pokemon[1]).toEqual(own);
    expect(pokemon[10]).toMatchObject({
      shadow: true,
      snagged: true,
      traded: true,
      shadowId: 0x101,
      storyId: own.shadowId,
    });
    // `ctx` was read before any change, so this proves that the received Shadow's record was not
    // written over that of the story's own.
    expect(xdRecord(newestCopy(folder, game)!.ctx, own.shadowId)).toEqual(xdRecord(ctx, own.shadowId));
  });

  test("takes nothing when full, nothing twice, and nothing that is no Pokémon", async () => {
    const { access, folder } = await reach(game, { ...fullSave(game), dayCare: { species: 132 } });
    const { model, ctx } = access.read()!;
    // Places run through the 6 party slots, then 30 for each of the retail boxes, so this index is
    // the first one after them: the day care.
    const inDayCare = bytesAt(ctx, allPlaces(ctx)[6 + 30 * RETAIL[game]]!);
    expect(await access.tradeGive(stranger)).toMatchObject({ ok: false, code: "full" });
    // Being there already counts before the lack of room: the save is full, and still this is a
    // success, since the Pokémon in the day care needs no new place.
    expect(await access.tradeGive(inDayCare)).toMatchObject({ ok: true, already: true });
    expect(await access.tradeGive(stranger.subarray(1))).toMatchObject({ ok: false, code: "invalid" });
    // The three gives must leave the card as it was read at the start. `source` is set because a
    // model from the running game says "live" there.
    expect(readCard(folder, game)).toEqual({ ...model, source: "card" });
  });
});

test("a card is backed up before each change, which reaches every copy that can take it", async () => {
  const [first, second] = [{ species: 1 }, { species: 4 }];
  const { folder } = player("colosseum", { party: [first, second], older: { party: [second] } });
  const backup = vi.fn();
  const access = cardAccess({ game: "colosseum", saveDir: folder, backup });
  const [one, two] = access.read()!.model.party;
  // Of these three, one take changes the card; the other finds the Pokémon gone, and the give
  // finds its own in the party already. So `backup` runs once for them, and once more for the
  // trade below.
  await Promise.all([
    access.take(two!, two),
    access.take(two!, two),
    access.tradeGive(savedPokemon("colosseum", first)),
  ]);
  await access.tradeTake(one!);
  expect(backup.mock.calls).toEqual([["before-shadowtrade"], ["before-trade"]]);
  // The older copy had this Pokémon in another slot and must lose it too, or it would still exist
  // in one of the copies after it was given away.
  expect(cardCopies(folder, "colosseum").copies.map(({ ctx }) => holds(ctx, two!))).toEqual([
    false,
    false,
    false,
  ]);
});

describe("the running game", () => {
  test("shows an arrival with its pictures and evolves it, as far as it can do so", async () => {
    const { access, model, output, folder } = await playing("xd");
    const [kadabra, machoke] = model.boxes[1]!.pokemon;
    // The null picture is skipped but keeps its index, so the one sent is slot 1: 2 by 1 pixels of
    // 4 bytes each make the 8 bytes expected below.
    const art = [null, { width: 2, height: 1, rgba: new Uint8Array(8).fill(10) }];
    const arrived = await access.arrive!(kadabra!, null, {
      evolve: true,
      partner: 25,
      lines: ["show from Zoë"],
      art,
    });
    expect(arrived).toMatchObject({ ok: true, area: "box", box: 1, shown: true, evolved: 65, pc: true });
    await expect.poll(output).toMatch(/art slot=1 w=2 h=1 bytes=8\n.*show from Zoë\n/s);
    // `evolved` is the species when the answer names one, as 65 above, and plain `true` when it
    // only says that it evolved.
    expect(await access.evolve!(machoke!, machoke)).toMatchObject({ evolved: true, shown: false });
    expect(readCard(folder, "xd")!.boxes[1]!.pokemon.slice(0, 2)).toMatchObject([
      { species: 65 },
      { species: 68 },
    ]);
    // A game that announces only "trade.1" leaves `arrive` out of the access altogether, so
    // callers can tell by the missing method that they can't use it.
    const older = await playing("xd", undefined, { WORLD_GAME_CAPS: "trade.1" });
    expect([access.laterSpecies, older.access.laterSpecies, older.access.arrive]).toEqual([
      true,
      false,
      undefined,
    ]);
  });

  test("is waited for while it is in a menu, one command at a time", async () => {
    const { access, model, tell, headIs, onWaiting } = await playing("colosseum");
    tell("menu", "next-command unsaved");
    await headIs({ safe: false, loaded: true });
    // Not awaited yet, since neither can finish before the game leaves its menu. The second isn't
    // sent until the first is answered, so only one has reported waiting; once back in the field,
    // the second needn't wait at all.
    const results = Promise.all([access.tradeTake(model.party[0]!), access.tradeTake(model.party[1]!)]);
    await expect.poll(() => onWaiting.mock.calls.length).toBe(1);
    tell("field");
    expect(await results).toMatchObject([
      { code: "save", message: "the card can't be written" },
      { ok: true },
    ]);
    expect([access.has(model.party[0]!), onWaiting.mock.calls.length]).toEqual([true, 1]);
  });

  test("is given up on after ten minutes, unless it has begun", async () => {
    const { access, model, tell, headIs } = await playing("colosseum");
    const now = performance.now.bind(performance);
    let passed = 0;
    // Only the clock that deadlines are measured by is moved; timers stay real, so the polling
    // goes on at its usual pace and notices the jump.
    const clock = vi.spyOn(performance, "now").mockImplementation(() => now() + passed);
    onTestFinished(() => clock.mockRestore());
    const pass = (time: number): void => {
      passed += time;
    };
    tell("menu");
    await headIs({ safe: false });
    const givenUp = access.tradeTake(model.party[0]!);
    // Lets the command start and set its deadline first. Were the clock moved before that, the
    // deadline would move along with it and the test would wait ten real minutes.
    await new Promise(setImmediate);
    pass(COMMAND_TIMEOUT_MS);
    expect(await givenUp).toMatchObject({ code: "timeout" });

    tell("next-command held", "field");
    const begun = access.tradeTake(model.party[0]!);
    await headIs({ busy: true });
    // Jumps 630 seconds, past both waits together. While the head says busy, each poll moves the
    // deadline to at least two seconds ahead, so the command is neither cancelled nor given up on.
    pass(COMMAND_TIMEOUT_MS + CANCEL_WAIT_MS);
    tell("wait 600", "next-command");
    expect(await begun).toMatchObject({ ok: true });
  });

  test("is not asked about a save that it hasn't loaded, hasn't saved, or last told of before its link ended", async () => {
    const { access, model, tell, headIs, folder, live } = await playing("xd");
    const who = model.party[0]!;
    tell("new-game");
    await headIs({ trainerId: model.trainerId + 1 });
    await expect(access.tradeTake(who)).rejects.toThrow("The game is playing a game that isn't saved yet.");
    tell("title");
    await headIs({ loaded: false });
    await expect(access.tradeTake(who)).rejects.toThrow("Load your save in the game first.");
    tell("next-command silent", "continue");
    await headIs({ loaded: true });

    // The link ended before an answer, yet the card shows that the game did carry the command out:
    // slot 5 is empty. Hence "unknown" and not a refusal, which would let the Pokémon exist twice.
    expect(await access.tradeTake(who)).toMatchObject({ code: "unknown" });
    expect(readCard(folder, "xd")!.party[5]).toBe(null);
    expect([live.closed, live.current(), access.read()]).toEqual([true, null, null]);
    expect(() => access.has(who)).toThrow("Load your save in the game first.");
    // With no link the command is turned down before the save is looked at, so this is an answer
    // where `has` throws.
    expect(await access.tradeTake(who)).toMatchObject({ code: "timeout" });
  });

  test("has no picture after one of the wrong size or version, and damaged ones do no harm", async () => {
    const { live, tell, headIs } = await playing("xd");
    const sent = new Promise<Buffer>((resolve) =>
      live.link.once("message:live", ({ data }) => resolve(data)),
    );
    tell("continue");
    const whole = await sent;
    await headIs({ loaded: true });
    // Feeds pictures to the link's listeners as if the game had sent them, all in one go, so that
    // no real picture can come in between.
    const shown = (...pictures: Uint8Array[]) => {
      for (const data of pictures)
        live.link.emit("message:live", {
          verb: "live",
          line: "",
          fields: new Map(),
          data: Buffer.from(data),
        });
      return live.current();
    };
    const header = whole.subarray(0, 0x40);
    // Byte 6 holds the flags, and 1 is "loaded" alone. A bare header is laid over the last whole
    // picture, so the head changes while the model stays.
    expect(shown(whole, header.with(6, 1))).toMatchObject({
      head: { safe: false },
      model: { source: "live" },
    });
    // In turn: a byte short, another version, a part size that no longer adds up to the length,
    // and less than a header. Each also drops the kept bytes, so the good header that follows has
    // nothing to be laid over.
    for (const wrong of [whole.subarray(0, -1), whole.with(4, 2), header.with(19, 0), header.subarray(1)]) {
      expect([shown(whole, wrong), shown(header)]).toEqual([null, null]);
    }
    await standsDamage({ bytes: whole, read: shown, runs: 60 }, /^$/);
  });
});
