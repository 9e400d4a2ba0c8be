/*
 * Runs real relays against a local room server, with small UDP sockets in the place of the games.
 * Most tests open a host's room, wait until the server knows it and then join, because host()
 * resolves once its greeting is sent and not once it is taken. Packets sent by one socket are then
 * looked for at the other, while the server is told to cut, refuse or hang. The batches, the live
 * host and the shared Pokémon settings are tested without a joiner.
 */
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { isAwake } from "../../../world/electron.ts";
import { type RoomServer, startRoomServer } from "../../../world/servers/room-server.ts";
import type { Peer } from "../../../world/servers/rooms/frame.ts";
import { GameLink } from "../../port/running/game-link.ts";
import { normalizeSettings } from "../../settings/settings.ts";
import { pokemonRules, pokemonText, withHostPokemon } from "../../settings/together.ts";
import { BATCH_MS, createBatcher, MOST_PACKETS, packetsOf } from "./batches.ts";
import { wireLiveHost } from "./live-host.ts";
import { CoopRelay, HEARTBEAT_EVERY } from "./relay.ts";

const HELLO = { name: "Ann", game: "xd", build: "xd-1", version: "1", launcher: "1" };
const HOST = { ...HELLO, listed: false, pokemon: pokemonRules({}) };

let server: RoomServer;
// Each test has a server of its own. The returned function runs after the test, and gives the real
// timers back before it waits for the server to close.
beforeEach(async () => {
  server = await startRoomServer();
  vi.stubEnv("TEKO_TELEMETRY_URL", server.url);
  return async () => {
    vi.useRealTimers();
    await server.close();
  };
});

function relay(): CoopRelay {
  const made = new CoopRelay();
  onTestFinished(() => made.close());
  return made;
}

/**
 * Port 0 lets the system choose, as for a joiner's game; a host's game binds the port that its
 * relay gave. `from` is the sender of the last packet, so send answers the relay by default.
 */
async function game(port = 0) {
  const socket = createSocket("udp4");
  const heard: string[] = [];
  let from = 0;
  socket.on("message", (packet, sender) => {
    heard.push(String(packet));
    from = sender.port;
  });
  await once(socket.bind(port, "127.0.0.1"), "listening");
  onTestFinished(() => void socket.close());
  return { heard, from: () => from, send: (text: string, to = from) => socket.send(text, to, "127.0.0.1") };
}

test("packets wait for their batch, which never passes its size", () => {
  vi.useFakeTimers();
  const sent: Buffer[] = [];
  const { queue } = createBatcher((batch) => sent.push(batch));
  // 11,998 bytes and 2 for the length make exactly 12,000, which still fits. The next packet
  // flushes that batch, and the other three make 102 + 2 + 302 = 406.
  for (const size of [11_998, 100, 0, 300]) queue(Buffer.alloc(size, 1));
  vi.advanceTimersByTime(BATCH_MS);
  expect(sent.map(({ length }) => length)).toEqual([12_000, 406]);
  const sizes = (batch: Buffer) => [...packetsOf(batch)].map(({ length }) => length);
  // The first packet ends at 102 and the empty one at 104. With 105 bytes the third length is cut
  // off, and with 405 its packet lacks one byte, so both give only two packets.
  expect([sizes(sent[1]!), sizes(sent[1]!.subarray(0, 105)), sizes(sent[1]!.subarray(0, 405))]).toEqual([
    [100, 0, 300],
    [100, 0],
    [100, 0],
  ]);
  // Zeros read as 30,000 empty packets, of which only the first 500 are given.
  expect(sizes(Buffer.alloc(60_000))).toHaveLength(MOST_PACKETS);
});

test("a host hears only its game, and a joiner follows its game to a new port once the old is silent", async () => {
  const { code, gamePort } = await relay().host(HOST);
  const hosts = await game(gamePort);
  await expect.poll(() => server.coop.rooms.size).toBe(1);
  // Lower case shows that a code is parsed before it is used.
  const { relayPort, host } = await relay().join(code.toLowerCase(), HELLO);
  expect(host).toBe("Ann");
  const [first, moved] = [await game(), await game()];
  first.send("one", relayPort);
  await expect.poll(() => hosts.heard).toEqual(["one"]);
  moved.send("too early", relayPort);
  // Sent after the early packet as a marker: once it has arrived alone, the other is known to have
  // been dropped and not merely late.
  first.send("still here", relayPort);
  await expect.poll(() => hosts.heard).toEqual(["one", "still here"]);
  // Puts the clock 1500 ms ahead, past the second of silence after which a joiner's relay accepts
  // a new port.
  const clock = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 1500);
  moved.send("two", relayPort);
  await expect.poll(() => hosts.heard).toEqual(["one", "still here", "two"]);
  clock.mockRestore();
  // A host's relay never follows another port. If it had taken this packet, the moved game would
  // have heard it, and "three" would have gone to the wrong socket.
  first.send("a stranger", hosts.from());
  hosts.send("three");
  await expect.poll(() => moved.heard).toEqual(["three"]);

  await expect(relay().join(code, HELLO)).rejects.toThrow("Ann is playing with someone already.");
  // The room still counts as playing, but this failure isn't the room's own word, so the joiner
  // must not be told that the place is taken.
  server.fail(/join/, "page", 1);
  await expect(relay().join(code, HELLO)).rejects.toThrow("Couldn't reach the room server.");
  // The build is compared before the room is entered, so this reason wins over the taken place.
  await expect(relay().join(code, { ...HELLO, build: "xd-2" })).rejects.toThrow("another build");
  await expect(relay().join("000 000", HELLO)).rejects.toThrow("There's no co-op game 000-000.");
});

test.each([
  ["gives a dropped guest's place back", {}],
  ["keeps everybody from it for a while", { placeHeld: 1000, knowsGuests: false }],
  ["frees it at once", { placeHeld: 0 }],
])(
  "a guest comes back into a room that %s, and its game only misses packets",
  async (_, conduct) => {
    // Sets how the test server treats the place of a guest who dropped; the expected events are
    // the same in all three cases.
    Object.assign(server.coop, conduct);
    const { code, gamePort } = await relay().host(HOST);
    const hosts = await game(gamePort);
    await expect.poll(() => server.coop.rooms.size).toBe(1);
    const guest = relay();
    const told: string[] = [];
    for (const event of ["lost", "peer", "closed"] as const) guest.on(event, () => told.push(event));
    const { relayPort } = await guest.join(code, { ...HELLO, name: "Cat" });
    const own = await game();
    own.send("one", relayPort);
    await expect.poll(() => hosts.heard).toEqual(["one"]);
    const before = hosts.from();

    server.cut(/join/);
    // The first peer comes from the join and the second from the return. A "closed" in the list
    // would mean that the relay had given up.
    await expect.poll(() => told, { timeout: 10_000 }).toEqual(["peer", "lost", "peer"]);
    own.send("two", relayPort);
    await expect.poll(() => hosts.heard).toEqual(["one", "two"]);
    hosts.send("three");
    await expect.poll(() => own.heard).toEqual(["three"]);
    // The host's relay keeps its socket through the guest's loss, so the host's game sees the same
    // sender as before.
    expect(hosts.from()).toBe(before);
  },
  20_000,
);

test("a guest whose connection dropped can close the game and join again", async () => {
  const { code } = await relay().host(HOST);
  await expect.poll(() => server.coop.rooms.size).toBe(1);
  const guest = relay();
  await guest.join(code, HELLO);
  server.cut(/join/);
  // Waits for the loss, so that close comes while the relay is trying to return and not while it
  // is connected.
  await once(guest, "lost");
  guest.close();
  expect(await relay().join(code, HELLO)).toMatchObject({ host: "Ann" });
});

test("a room goes with its host's connection, and both hear it", async () => {
  const [host, guest] = [relay(), relay()];
  const { code } = await host.host(HOST);
  await expect.poll(() => server.coop.rooms.size).toBe(1);
  await guest.join(code, HELLO);
  // Listens before the cut, since once only catches events that come later.
  const told = Promise.all([host, guest].map((one) => once(one, "closed")));
  // The pattern matches the paths of both host and guest, so both connections drop together.
  server.cut(/coop/);
  // The guest finds no room to come back to, long before the tries run out.
  expect(await told).toEqual([
    ["The connection to the co-op room was lost."],
    [expect.stringMatching(/^(That room is gone|The connection to the co-op room was lost)\.$/)],
  ]);
});

test("a refusal right after the hello is heard, and a stop while opening leaves no room", async () => {
  // No sentence belongs to this reason, so the general one is expected. host() itself still
  // resolves, and the refusal arrives as an event.
  server.coop.refuseHosts = "busy";
  const refused = relay();
  await refused.host(HOST);
  expect(await once(refused, "refused")).toEqual(["The room server didn't take this game."]);

  server.fail(/new/, "hang", 1);
  const stopped = relay();
  const opening = stopped.host(HOST);
  // The first request was the refused host's. The second shows that the hanging one has reached
  // the server, so the close falls in the middle of the opening.
  await expect.poll(() => server.requests).toHaveLength(2);
  stopped.close();
  await expect(opening).rejects.toThrow("You left the room.");
});

test("only a listed host sends heartbeats, and it leaves once", async () => {
  // Only intervals are faked: the heartbeat can be moved on by hand while other timers run as
  // usual.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const host = relay();
  const { code } = await host.host(HOST);
  await expect.poll(() => server.coop.rooms.size).toBe(1);
  const peer: Peer = server.coop.rooms.get(code)!.host;
  const got: unknown[] = [];
  // Set once the room exists, so the greeting isn't among the messages noted.
  peer.onMessage = ({ type }) => got.push(type);
  // The host is still unlisted, so this interval must add nothing to the list.
  vi.advanceTimersByTime(HEARTBEAT_EVERY);
  expect(isAwake()).toBe(true);
  host.setListed(true);
  vi.advanceTimersByTime(HEARTBEAT_EVERY);
  host.close();
  host.close();
  await expect.poll(() => server.coop.rooms.size).toBe(0);
  expect(got).toEqual(["listed", "heartbeat", "leave"]);
  expect(isAwake()).toBe(false);
});

test("a running story's room is listed as was chosen while it opened", async () => {
  const chosen: boolean[] = [];
  const ignore = (): void => {};
  const live = wireLiveHost(new GameLink(), {
    game: "xd",
    // The hello says unlisted, so a listed room can only come from the setListed call made during
    // the opening.
    getHello: () => HOST,
    copy: ignore,
    onState: ignore,
    onExternalStop: ignore,
    onGone: ignore,
    onListed: (listed) => chosen.push(listed),
  });
  onTestFinished(() => live.stop());
  const opening = live.host();
  live.setListed(true);
  // The live host gives the code with a dash for showing, while the server's map uses the bare
  // one.
  const code = (await opening)!.code.replace("-", "");
  await expect.poll(() => server.coop.rooms.get(code)?.hello.listed).toBe(true);
  expect([live.state()?.listed, chosen.at(-1)]).toEqual([true, true]);
});

test("a joining game has the host's Pokémon, as far as they can be", () => {
  const own = normalizeSettings({ generation7Pokemon: true, battleRules: 7 });
  // A host that sends no rules changes nothing: the very same object comes back.
  expect(withHostPokemon(own, {})).toBe(own);
  // The host's battle rules 4 replace the player's own 7. Of the generations, 9 is left out, and
  // the text names 4 before 6 although they came the other way round.
  const joined = withHostPokemon(own, { generationPokemon: [6, 4, 9], battleRules: 4, fairyType: true });
  // Normalizing again changes nothing, so the joined settings are already in their valid form.
  expect(normalizeSettings(joined)).toEqual(joined);
  expect(pokemonText(joined)).toBe(
    "Generations 4 and 6 Pokémon, generation 4 battle rules and the Fairy type",
  );
});
