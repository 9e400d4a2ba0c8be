import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from "vitest";
import { closeBy } from "../../shell/drive.ts";
import { type OnlinePlayer, onlinePlayer } from "../../world/page/online-player.ts";
import { type RoomServer, startRoomServer } from "../../world/servers/room-server.ts";
import { seedsWonBy } from "../../world/servers/rooms/small-battle.ts";
import type { OnlineSetup } from "../settings/online-setup.ts";

/** Three launchers and their games, through one room server. Bob plays XD. */

let server: RoomServer;
let ann: OnlinePlayer;
let bob: OnlinePlayer;
let cat: OnlinePlayer;

beforeAll(async () => {
  server = await startRoomServer();
  const { env } = server;
  [ann, bob, cat] = await Promise.all([
    onlinePlayer({ name: "Ann Lee", env, settings: { generation4Pokemon: true } }),
    onlinePlayer({ name: "Bob", game: "xd", env }),
    onlinePlayer({ name: "Cat", env }),
  ]);
}, 240_000);

afterEach(async () => {
  for (const player of [ann, bob, cat]) {
    player.holdAt();
    await player.ask("onlineLeave");
    await player.ask("stop");
    await expect.poll(async () => (await player.ask("state")).active, { timeout: 20_000 }).toBeNull();
  }
});

afterAll(async () => {
  await Promise.all([ann, bob, cat].map((player) => player.close()));
  await server.close();
});

const choose = async (player: OnlinePlayer, options: Partial<OnlineSetup>) =>
  player.ask("onlineSave", { ...(await player.state()).setup, ...options });

test("a best of three between the two games, watched, through a lost connection, and then as a replay", async () => {
  server.battles.seeds = seedsWonBy([0, 1, 0], 3);
  await choose(ann, { format: "hoenn", bestOf: 3 });
  const { code } = await ann.ask("onlineCreate");
  await ann.reads(new RegExp(`battle: config 0 100 3 [0-5] ${code}`));
  const [room] = await bob.ask("onlineRooms");
  expect(room).toMatchObject({ name: "Ann Lee", status: "waiting", build: "cross-battle-3", bestOf: 3 });
  await cat.ask("onlineWatch", code.toLowerCase());
  await cat.sees({ battle: { status: "watch-waiting" } });

  const presses = await Promise.allSettled([bob.ask("onlineJoin", room!.code), bob.ask("onlineJoin", code)]);
  expect(presses).toMatchObject([
    { value: { code } },
    { reason: { message: expect.stringContaining("Finish what the launcher is doing first.") } },
  ]);

  // The spectator stays in the first game until the set is over.
  cat.holdAt(2);
  bob.holdAt(3);
  for (const game of [1, 2, 3]) {
    await ann.sees({
      battle: { status: "picking", game, opponent: "Bob", watchers: 1, preview: { size: 3 } },
    });
    await bob.sees({ battle: { status: "picking", game, side: 1 } });
    await expect(ann.ask("onlinePick", [0, 0, 1])).rejects.toThrow("Choose 3 Pokémon.");
    await ann.ask("onlinePick", [3, 0, 1]);
    await bob.ask("onlinePick", [5, 4, 2]);
    if (game > 1) continue;

    await bob.reads(
      /crossplay=1[\s\S]*battle: start \d+ Ann_Lee Bob 25 1 4 0 0 0 74 66 7 0 0 0[\s\S]*turn 2:/,
    );
    const mend = server.fail(/key=/, "lose");
    server.cut(/join/);
    await ann.sees({ battle: { peerLost: true } });
    await cat.sees({ battle: { peerLost: 1 } });
    bob.holdAt();
    mend();
  }
  await ann.sees({ battle: null, result: { message: "You won the set 2–1!", won: true, opponent: "Bob" } });
  await bob.sees({ battle: null, result: { message: "You lost the set 1–2." } });
  await cat.sees({ battle: { status: "watching", game: 1 } });
  cat.holdAt();
  await cat.sees({ battle: null, result: { message: "Ann Lee won the set 2–1." } });

  const rows = await Promise.all([ann, bob, cat].map(async (one) => (await one.ask("replaysList")).replays));
  const games = [0, 1, 0].map((winner) => ({ result: { reason: "over", winner } }));
  expect(rows).toMatchObject(
    ["host", "joiner", "watcher"].map((role) => [{ role, games, set: { wins: [2, 1] } }]),
  );

  // XD's replay, sent to a friend with Colosseum.
  const { files } = await cat.ask("replaysImport", [rows[1]![0]!.file]);
  const sees = (replay: object) => cat.sees({ battle: { replay } });
  cat.holdAt(2);
  await cat.ask("replaysWatch", files[0]!);
  await sees({ turn: 2, sameBuild: true });
  await cat.ask("replaysControl", { action: "speed", value: 40 });
  await cat.ask("replaysControl", { action: "pause", value: true });
  await cat.reads("battle: pause 1");
  await cat.ask("replaysControl", { action: "seek", turn: 5 });
  await sees({ turn: 5, seekTo: 0, paused: false });
  await cat.ask("replaysControl", { action: "seek", turn: 3, index: 1 });
  await sees({ index: 1, turn: 3, speed: 40, restarting: false });
  await cat.reads("battle: seek 3\nbattle: speed 40");
  cat.holdAt();
  await cat.sees({ battle: null, result: { message: "Ann Lee won game 3." } });
});

test("the Story party battles whole; who leaves keeps the battle as far as it went", async () => {
  const { story } = await choose(bob, { selected: "story", size: 6 });
  expect(story).toMatchObject({ trainer: "MICHAEL", leftOut: 2, members: { length: 4 } });
  await expect(bob.ask("onlineCreate")).rejects.toThrow(
    "Your Story party has 4 Pokémon that can battle, so it can only take 3 each. Shadow Pokémon stay home",
  );
  const twins = { id: "twins", name: "Twins", generation: 3, members: [25, 25, 1, 4, 7, 66], sets: [] };
  await choose(cat, { parties: [twins], format: "hoenn" });
  await expect(cat.ask("onlineCreate")).rejects.toThrow(/Your party can't play Hoenn Stadium: .*Pikachu/);

  await choose(bob, { size: 3, listed: false });
  bob.holdAt(4);
  const { code } = await bob.ask("onlineCreate");
  expect(await ann.ask("onlineRooms")).toEqual([]);
  await ann.ask("onlineJoin", code);
  await ann.reads(`battle: member 0 0 ${story.members[0]!.species} `);
  await bob.reads("turn 3:");
  await bob.ask("onlineLeave");
  await ann.sees({ battle: null, result: { message: "The other player left the battle." } });
  await bob.sees({ battle: null, result: null });
  const [partway] = (await bob.ask("replaysList")).replays;
  expect(partway).toMatchObject({ turns: 3, result: null });

  // One line changed, and the game no longer agrees.
  const changed = join(bob.world.downloads, "changed.replay");
  writeFileSync(changed, readFileSync(partway!.file, "utf8").replace(/"seed":\d+/, '"seed":1'));
  await bob.ask("replaysWatch", changed);
  await bob.sees({
    battle: null,
    result: { message: expect.stringContaining("The replay stopped at turn 1:") },
  });
});

test("Leave lets a story run that was started while waiting to watch", async () => {
  const { code } = await ann.ask("onlineCreate");
  await cat.ask("onlineWatch", code);
  const story = cat.ask("play");
  await cat.reads("The game is linked to the launcher");
  await cat.ask("onlineLeave");
  cat.world.tell("say still here", "exit 0");
  await story;
  expect(await cat.log()).toMatch("still here");
  expect((await cat.state()).battle).toBeNull();
});

const together = (player: OnlinePlayer) =>
  expect.poll(() => player.ask("togetherState"), { timeout: 20_000 });

test("a story hosted and joined, with the host's Pokémon", async () => {
  const hosting = ann.ask("playTogether", { mode: "host", name: "Ann", listed: true });
  await together(ann).toMatchObject({ active: { hosting: true, listed: true, playing: false } });
  await expect.poll(() => cat.ask("togetherRooms")).toMatchObject([{ host: "Ann", status: "waiting" }]);
  const { code } = (await ann.ask("togetherState")).active!;
  await expect(bob.ask("playTogether", { mode: "join", name: "Bob", code })).rejects.toThrow(
    "on the other game",
  );

  const joining = cat.ask("playTogether", { mode: "join", name: "Cat", code });
  await cat.reads(
    /Ann is playing with you\.\nJoining Ann's co-op game\.[\s\S]*\(Generation 4 Pokémon, the game's own/,
  );
  await cat.reads("co-op: welcome Ann");
  ann.world.tell("coop-say this way");
  await cat.reads("co-op: says this way");
  expect(await ann.ask("togetherListed", false)).toMatchObject({ active: { listed: false, peer: "Cat" } });
  await ann.reads("launcher: coop-listed listed=0");

  // The room goes, and the games play on.
  await ann.ask("togetherStop");
  await together(cat).toMatchObject({ active: null, code: code.replace("-", "") });
  for (const player of [ann, cat]) player.world.tell("exit 0");
  expect(await Promise.all([hosting, joining])).toEqual([{ ok: true }, { ok: true }]);
});

test("a running story is opened to co-op by its game, and by the page", async () => {
  const story = ann.ask("play");
  await together(ann).toMatchObject({ liveGame: "colosseum", active: null });
  ann.world.tell("send coop-host listed=1", "send coop-host listed=1");
  await together(ann).toMatchObject({ listed: true, active: { live: true, listed: true } });
  const { code } = (await ann.ask("togetherState")).active!;
  expect(await ann.ask("playTogether", { mode: "host", name: "Ann", listed: true })).toMatchObject({ code });

  const joining = cat.ask("playTogether", { mode: "join", name: "Cat", code });
  await cat.reads("co-op: welcome Ann Lee");
  await together(ann).toMatchObject({ active: { playing: true, peer: "Cat" } });
  cat.world.tell("exit 0");
  await joining;
  await ann.reads("The other player has left.");

  server.cut(/coop\/new/);
  await ann.reads(/The room server closed the room\.[\s\S]*launcher: coop-closed/);
  server.coop.refuseHosts = "launcher";
  ann.world.tell("send coop-host");
  await ann.reads("That host's launcher plays co-op another way.");
  await together(ann).toMatchObject({ active: null });
  server.coop.refuseHosts = null;
  ann.world.tell("exit 0");
  await story;
  await together(ann).toMatchObject({ liveGame: null });
});

test("someone alone finds rivals to battle and to watch, and a replay that a friend sent", async () => {
  const player = await onlinePlayer({ name: "Dee" });
  onTestFinished(player.close);
  const rooms = await player.ask("onlineRooms");
  expect(rooms.map(({ name, status }) => `${name} ${status}`).sort()).toEqual([
    "Corvin battling",
    "Juniper waiting",
    "Marlowe waiting",
  ]);
  const codeOf = (host: string) => rooms.find(({ name }) => name === host)!.code;
  await player.ask("onlineJoin", codeOf("Juniper"));
  await player.sees({ battle: null, result: { opponent: "Juniper", draw: false } });
  await player.ask("onlineWatch", codeOf("Corvin"));
  await player.reads(/start \d+ Corvin Juniper[\s\S]*turn 2:/);
  await player.ask("onlineLeave");
  await player.sees({ battle: null });

  const importing = player.ask("replaysImport");
  const dialog = await player.launcher.dialog();
  await dialog
    .getByLabel("File", { exact: true })
    .fill(join(player.world.downloads, "Corvin vs Marlowe.replay"));
  await closeBy(dialog, () => dialog.getByRole("button", { name: "Open" }).click());
  await player.ask("replaysWatch", (await importing).files[0]!);
  await player.sees({ battle: null, result: { message: "Corvin won the battle." } });
});
