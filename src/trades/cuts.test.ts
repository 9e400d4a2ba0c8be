/*
 * Interrupts trades at chosen points, restarts the launcher and checks that the journals bring
 * each trade to an end with the same Pokémon as before. A census taken before the trade is the
 * measure: a lost or doubled Pokémon changes it. Each entry of TRADES first prepares a trade and
 * returns a function that makes it, so a cut can be set between the two. The onCommand hook runs
 * ahead of a command to a save and can stop it by throwing. Later tests put older, locked or
 * damaged files in the journals' place.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test } from "vitest";
import { standsDamage } from "../../world/damage.ts";
import { putSave } from "../../world/saves/cards.ts";
import { savedPokemon } from "../../world/saves/pokemon.ts";
import { eventually } from "../../world/test-time.ts";
import {
  allEnded,
  census,
  settle,
  showAllArrivals,
  unfinished,
} from "../../world/trading/counted-players.ts";
import { TRADES } from "../../world/trading/kinds.ts";
import { told, twoPlayers, withRoomServer } from "../../world/trading/trade-tests.ts";
import type { TradingPlayer } from "../../world/trading/trading-player.ts";
import { cardFileName } from "../saves/files/card-files.ts";
import { editCard } from "../saves/model/card.ts";
import { allSlots, bytesAt } from "../saves/model/places.ts";
import { ids } from "../settings/games.ts";

/** Each kind of trade, with its launcher cut after its first step, then after its second, and so on to the end. */

const server = withRoomServer();
const nothing = async (): Promise<void> => {};
// Trades left in the pool by one test could otherwise meet the players of the next.
afterEach(() => server().trades.pool.trades.clear());

test.for(Object.entries(TRADES))(
  "%s: wherever the launcher is cut, every Pokémon ends up in one place",
  { timeout: 300_000 },
  async ([, trade]) => {
    const players = twoPlayers();
    const [own, other] = players;
    const before = census(players);
    // Cuts after step 1, then 2, and so on, until a trade gets through uncut, so the number of
    // steps needn't be known. The players are the same throughout, so anything a round leaves
    // behind also burdens the next.
    for (let steps = 1, wasCut = true; wasCut; steps++) {
      const make = await trade(own, other);
      // Set after the preparation, so that the steps counted are those of the trade itself.
      own.cutAfter(steps);
      await make().catch((error) => {
        // A cut launcher is expected to fail. An error while it is still alive is a real one and
        // must fail the test.
        if (own.alive) throw error;
      });
      wasCut = !own.alive;
      await settle(players, server());
      expect([players.flatMap(unfinished), census(players)], `cut after ${steps}`).toEqual([[], before]);
      // One that outlived its Pokémon would put it in a second time.
      for (const { game, identity } of own.desk.arrivals.pending()) {
        expect(own.access(game)?.has(identity), `arrival, cut after ${steps}`).toBe(true);
      }
    }
    // Showing can evolve a Pokémon or put a missing one back, so the census has to hold after it
    // too.
    await showAllArrivals(players);
    expect(census(players)).toEqual(before);
  },
);

test.each(["Shadowtrade", "online", "between the player's games"])(
  "%s: a take in doubt waits while another save is played, and is settled before one is chosen",
  async (kind) => {
    const players = twoPlayers();
    const [own, other] = players;
    const before = census(players);
    const make = await TRADES[kind]!(own, other);
    // Cuts at the first command for XD and throws, so the command isn't carried out and the
    // journal can't tell whether it was.
    own.onCommand = (_name, game) => {
      if (game !== "xd") return;
      own.cut();
      throw new Error("cut");
    };
    await make().catch(() => {});
    own.onCommand = null;
    own.restart();

    putSave(own.card("xd", 2), "xd");
    const second = own.pokemon("xd", 2);
    // With the second save played, looking for the Pokémon there would give a wrong answer about
    // the take. The trade has to stay unfinished and name save 1.
    own.slots.xd = 2;
    await own.syncAll();
    await own.desk.settle("xd", false, nothing);
    expect(unfinished(own)).toMatchObject([{ message: expect.stringContaining("began with XD's save 1") }]);

    own.slots.xd = 1;
    await own.desk.settle("xd", false, nothing);
    expect(unfinished(own)).toEqual([]);
    await settle(players, server());
    // The second save must be just as it was, which shows that nothing was settled against it.
    expect([census(players), own.pokemon("xd", 2)]).toEqual([before, second]);
  },
  120_000,
);

const SHEDINJA = 303;
const EVOLVED = 65;

/** Gives XD's save, for every Pokémon there is, one of another species with its personality and trainer. */
async function addRelatives(own: TradingPlayer, other: TradingPlayer): Promise<void> {
  // A relative shares personality and trainer with a real Pokémon but not the species, so a search
  // by those two alone finds both. That is what makes a doubt hard to settle.
  const all = [own, other].flatMap((player) => ids().flatMap((game) => player.pokemon(game)));
  await editCard(own.card("xd"), "xd", (ctx) => {
    // Fills from the end: the first relative goes into the last slot, the second into the one
    // before it, away from the Pokémon at the front.
    const free = allSlots(ctx).reverse();
    for (const [i, { rnd, trainer }] of all.entries())
      bytesAt(ctx, free[i]!).set(savedPokemon("xd", { species: SHEDINJA, rnd, otId: trainer }));
    return true;
  });
}

test.each(
  ["Shadowtrade", "online", "between the player's games"].flatMap((kind) =>
    ["take", "give"].flatMap((change) => ["made", "not made"].map((outcome) => [kind, change, outcome])),
  ),
)(
  "%s: a %s in doubt that was %s is settled rightly after an evolution, and beside a relative",
  async (kind, change, outcome) => {
    const players = twoPlayers();
    const [own, other] = players;
    // Comes before the census, so that the relatives are counted in it and must survive as well.
    await addRelatives(own, other);
    const before = census(players);
    const make = await TRADES[kind]!(own, other);
    own.onCommand = (name, game) => {
      // Matches by ending, as the kinds name their commands differently: "tradeGive" counts as a
      // give.
      if (game !== "xd" || !name.toLowerCase().endsWith(change)) return;
      // When made, this command goes through and the cut follows it. When not made, the throw
      // stops it first. The journal is left with the same doubt either way.
      if (outcome === "made") return own.cutAfter(1);
      own.cut();
      throw new Error("cut");
    };
    await make().catch(() => {});
    own.onCommand = null;
    own.restart();
    expect(unfinished(own)).toHaveLength(1);

    await own.play("xd");
    const party = own.pokemon("xd").filter(({ area }) => area === "party");
    // The whole party changes species while the trade is in doubt, so a search that insists on the
    // old species would miss a Pokémon that is still there.
    await told(own, ...party.map(({ slot }) => `become party 0 ${slot} ${EVOLVED}`), "save");
    // The launcher's view of the running game has to catch up before the sync, or the trade would
    // be settled on the party as it was.
    await eventually(() => expect(own.access("xd")?.read()?.model.party[1]?.species).toBe(EVOLVED));
    await own.syncAll();
    expect(await allEnded(players, server())).toEqual([[], before]);
  },
  120_000,
);

type OlderPart = { doubt?: { relatives: number } | null; relatives?: number; [word: string]: unknown };

/** What an earlier launcher wrote: the words for a doubt were each kind's own. */
function asWrittenBefore(player: TradingPlayer): void {
  for (const kind of ["shadowtrade", "online-trades", "local-trades"]) {
    const file = join(player.journals, kind, "state.json");
    if (!existsSync(file)) continue;
    const state = JSON.parse(readFileSync(file, "utf8"));
    for (const entry of state.journal) {
      // An entry with sides has a part for each of them; otherwise the entry itself is the one
      // part.
      for (const part of (entry.sides ?? [entry]) as OlderPart[]) {
        const { doubt } = part;
        delete part.doubt;
        if (doubt) part.relatives = doubt.relatives;
        // A doubt on a side already taken must be about the give: taken true yields giving true
        // and taking false. Before the take it is the other way round.
        if (entry.sides) Object.assign(part, { taking: doubt && !part.taken, giving: doubt && part.taken });
        else if (doubt && part.stage === "received") part.stage = "giving";
      }
    }
    writeFileSync(file, JSON.stringify(state));
  }
}

test.each(
  ["Shadowtrade", "online", "between the player's games"].flatMap((kind) => [
    [kind, "take"],
    [kind, "give"],
  ]),
)(
  "%s: a %s that an earlier launcher left in doubt is settled",
  async (kind, change) => {
    const players = twoPlayers();
    const [own, other] = players;
    await addRelatives(own, other);
    const before = census(players);
    const make = await TRADES[kind]!(own, other);
    own.onCommand = (name, game) => {
      if (game === "xd" && name.toLowerCase().endsWith(change)) own.cutAfter(1);
    };
    await make().catch(() => {});
    own.onCommand = null;
    // Has to come between the cut and the restart, since the restart reads the journals.
    asWrittenBefore(own);
    own.restart();
    expect(unfinished(own)).toHaveLength(1);
    expect(await allEnded(players, server())).toEqual([[], before]);
  },
  120_000,
);

test("a save that a trade can't settle with stays in its place, unless it is damaged", async () => {
  const [own, other] = twoPlayers();
  const make = await TRADES["between the player's games"]!(own, other);
  // The launcher lives on and the hook stays set, so a give tried again while settling fails too.
  own.onCommand = (name) => {
    if (name === "tradeGive") throw new Error("The disk is full.");
  };
  await expect(make()).rejects.toThrow("The disk is full.");
  await expect(own.desk.settle("colosseum", false, nothing)).rejects.toThrow(
    "A trade hasn't finished with this save yet.",
  );
  await own.desk.settle("xd", false, nothing);
  // Now the card can't be read as a save, and waiting for it would block its replacement for good,
  // so settle lets it go.
  writeFileSync(join(own.card("colosseum"), cardFileName("colosseum")), "damaged");
  await own.desk.settle("colosseum", false, nothing);
}, 120_000);

test("a save that couldn't be replaced, as a journal was locked, keeps no trade from ending", async () => {
  const [own, other] = twoPlayers();
  const locked = join(own.journals, "local-trades", "state.json");
  // A folder at the journal's path makes file access fail with EISDIR, which stands for a locked
  // file.
  mkdirSync(locked, { recursive: true });
  await expect(own.desk.settle("xd", true, nothing)).rejects.toThrow("EISDIR");
  rmSync(locked, { recursive: true });
  // The failed settle must not leave a hold behind: with the folder gone, a whole trade has to run
  // to its end.
  await (await TRADES.Shadowtrade!(own, other))();
  expect(unfinished(own)).toEqual([]);
});

test.each([
  ["Shadowtrade", "shadowtrade"],
  ["online", "online-trades"],
  ["between the player's games", "local-trades"],
  ["between the player's games", "arrivals"],
])("%s: a damaged journal in %s is shown or set aside", async (kind, folder) => {
  const [own, other] = twoPlayers();
  await (await TRADES[kind]!(own, other))();
  await settle([own, other], server());
  const make = await TRADES[kind]!(own, other);
  // Cuts at the first command, so the journals are damaged while a trade is unfinished, after
  // another has run its course.
  own.onCommand = () => own.cut();
  await make().catch(() => {});
  const file = join(own.journals, folder, "state.json");
  const asked = { game: "xd", identity: { species: 1, rnd: 1, trainer: 1 } } as const;
  function read(bytes: Uint8Array) {
    writeFileSync(file, bytes);
    own.restart();
    // Asks every part that reads a journal, as damage in one may surface just when its entries are
    // used.
    const { shadowtrade, online, local, arrivals, isClaimed } = own.desk;
    return [shadowtrade.view(), online.view(), local.view("xd"), arrivals.pending(), isClaimed(asked)];
  }
  await standsDamage({ bytes: readFileSync(file), read, runs: 60 }, /^$/);
});
