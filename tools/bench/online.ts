/** What the launchers add to the way between two games, against relays that only pass bytes on. */
import { createSocket, type Socket } from "node:dgram";
import { once } from "node:events";
import { mkdtempSync } from "node:fs";
import { createServer } from "node:http";
import { createServer as createTcpServer, type Socket as TcpSocket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { WebSocket, WebSocketServer } from "ws";
import { PlayerSession } from "../../src/online/battle/player-session.ts";
import { BATCH_BYTES, BATCH_MS } from "../../src/online/coop/batches.ts";
import { CoopRelay } from "../../src/online/coop/relay.ts";
import { Recorder } from "../../src/online/replays/recorder.ts";
import { normalize } from "../../src/rules/formats.ts";
import { pokemonRules } from "../../src/settings/together.ts";
import { livedInWorld } from "../../world/index.ts";
import { openLauncher } from "../../world/launcher.ts";
import { lendDialogs, openBuilder } from "../../world/page/team-dialogs.ts";
import { connectGame } from "../../world/port/battle-game.ts";
import { startRoomServer } from "../../world/servers/room-server.ts";
import { openOnLoopback } from "../../world/servers/server.ts";
import { median, type Row } from "../measuring.ts";

const LOCAL = "127.0.0.1";
const HELLO = { name: "Ann", game: "xd", build: "b", version: "1", launcher: "1", party: [1, 4, 7] } as const;
const LINES = 3500;
const PACKETS = 100_000;
/** As a save is sent: so many packets at once. */
const BURST = 170;
const PACKET_BYTES = 500;

/** Two WebSockets whose server passes each message of the first to the second. */
async function bareSockets(): Promise<[WebSocket, WebSocket]> {
  const server = createServer();
  const peers: WebSocket[] = [];
  // `peers` is in the order of connecting and is looked up only when a message comes, by which
  // time the second peer is there. Traffic runs one way, from the first socket to the second.
  new WebSocketServer({ server }).on("connection", (peer) => {
    peers.push(peer.on("message", (data: Buffer) => peers[1]!.send(data)));
  });
  const { address } = await openOnLoopback(server);
  const open = async () => {
    const socket = new WebSocket(address.replace("http", "ws"));
    await once(socket, "open");
    return socket;
  };
  // Opened one after the other, not together, because the order decides which of them sends and
  // which receives.
  return [await open(), await open()];
}

async function bareGames() {
  const [up, down] = await bareSockets();
  // Gives a game a TCP server of its own to connect to, as a launcher would, and `wire` ties the
  // accepted socket to the relay. With noDelay a short line leaves at once and isn't held back to
  // be sent with the next.
  const game = async (wire: (socket: TcpSocket) => void) => {
    const server = createTcpServer({ noDelay: true }, wire).listen(0, LOCAL);
    await once(server, "listening");
    const address = server.address();
    return connectGame(typeof address === "object" && address ? address.port : 0);
  };
  // The first game can only speak and the second only hear, which is all that the timing of a line
  // needs.
  return [
    await game((socket) => socket.on("data", (data) => up.send(data))),
    await game((socket) => down.on("message", (data: Buffer) => socket.write(data))),
  ];
}

async function launchersGames() {
  const options = {
    rules: normalize({ size: 3 }),
    features: { rules: true, picks: false, crossplay: false },
  };
  const sessions = [new PlayerSession(options), new PlayerSession(options)] as const;
  // Recording is part of what a launcher does with each line, so both sessions get a recorder and
  // its cost counts in the comparison.
  for (const session of sessions) {
    const recorder = new Recorder({ ...HELLO, cross: false, role: "host" });
    session.on("record-start", (start) => recorder.start(start));
    session.on("record-line", (...line) => recorder.line(...line));
  }
  // HELLO is read-only, so the party is copied into a list that may be changed.
  const hello = { ...HELLO, party: [...HELLO.party] };
  const code = await sessions[0].host(hello, { bestOf: 1, listed: false });
  // `once` starts listening before `join` is called, as the entries are evaluated in order, so a
  // start that comes during the joining isn't missed.
  await Promise.all([once(sessions[0], "start"), sessions[1].join(code, hello)]);
  const run = async (session: PlayerSession) => {
    const port = await session.attachGame();
    await session.again();
    const game = await connectGame(port);
    // Waits for the lines that come before any of ours. One that arrived later would be taken for
    // the measured line and end its time too early.
    while (game.heard().length < 2) await sleep(1);
    return game;
  };
  return Promise.all(sessions.map(run));
}

async function lineRatio(): Promise<number> {
  const pairs = [await launchersGames(), await bareGames()];
  const times: number[][] = [[], []];
  for (let line = 0; line < LINES; line++) {
    // Each line goes through the launchers and then through the bare relay, so both medians come
    // from the same stretch of time.
    for (const [which, [from, to]] of pairs.entries()) {
      const start = performance.now();
      from!.say("act 3 d=0123abcd");
      // Listening after speaking is early enough, because data is delivered only once this code
      // gives way to the event loop. One line is under way at a time, so the next data is that
      // line.
      await once(to!.socket, "data");
      times[which]!.push(performance.now() - start);
    }
  }
  return median(times[0]!) / median(times[1]!);
}

/**
 * The receive buffer is asked to be 4 MiB, while a burst carries 85,000 bytes, so a whole burst
 * can wait there without packets being dropped.
 */
async function udp(port = 0): Promise<Socket> {
  const socket = createSocket({ type: "udp4", recvBufferSize: 2 ** 22 });
  await once(socket.bind(port, LOCAL), "listening");
  return socket;
}

/**
 * Packets leave `from` for `port` and come out at `to`. `delays` and `wrong` grow over all bursts,
 * and `batched` tells whether the wait for a batch is to be taken off.
 */
type Way = { from: Socket; port: number; to: Socket; delays: number[]; wrong: number; batched: boolean };

async function launchersWay(): Promise<Way> {
  const host = new CoopRelay();
  const { code, gamePort } = await host.host({ ...HELLO, listed: false, pokemon: pokemonRules({}) });
  // Takes the place of the host's game, on the very port where the relay expects it.
  const to = await udp(gamePort);
  host.setListed(true);
  await once(host, "listed");
  const { relayPort } = await new CoopRelay().join(code, HELLO);
  return { from: await udp(), port: relayPort, to, delays: [], wrong: 0, batched: true };
}

async function bareWay(): Promise<Way> {
  const [up, down] = await bareSockets();
  // A packet goes from UDP into a WebSocket, through the server, and out as UDP again: the same
  // kinds of steps as between two launchers, but with each packet passed on by itself.
  const [inward, outward, to] = [await udp(), await udp(), await udp()];
  const { port } = to.address();
  inward.on("message", (packet) => up.send(packet));
  down.on("message", (packet: Buffer) => outward.send(packet, port, LOCAL));
  return { from: await udp(), port: inward.address().port, to, delays: [], wrong: 0, batched: false };
}

/** Full batches go at once; only the burst's last one has to wait its time. */
const FIRST_WAITING = BURST - (BURST % Math.floor(BATCH_BYTES / (PACKET_BYTES + 2)));

async function sendBurst(way: Way): Promise<void> {
  const start = performance.now();
  let next = 0;
  const arrived = new Promise((done) => {
    way.to.on("message", (packet) => {
      // The first byte is the packet's place, which fits because a burst has fewer than 256.
      // `next` counts arrivals, so one loss puts all later ones out of step: without packet 5, the
      // 164 after it count as wrong, and the missing one makes 165.
      if (packet[0] !== next) way.wrong++;
      // Counted from the start of the burst. If a batch held 14 packets, 170 would leave two over,
      // and packets 168 and 169 would have BATCH_MS taken off.
      way.delays.push(performance.now() - start - (way.batched && next >= FIRST_WAITING ? BATCH_MS : 0));
      if (++next === BURST) done(null);
    });
  });
  for (let place = 0; place < BURST; place++)
    way.from.send(Buffer.alloc(PACKET_BYTES, place), way.port, LOCAL);
  // A lost packet would keep `arrived` from ever settling, so the burst is given up after two
  // seconds and what is missing is added to `wrong`.
  await Promise.race([arrived, sleep(2000)]);
  way.wrong += BURST - next;
  // Otherwise the next burst would be heard by this listener too, and its packets would be counted
  // twice.
  way.to.removeAllListeners("message");
}

/**
 * Sorts the list in place and by number, since a plain sort would compare the times as text. Of
 * 100 delays it takes the one at index 99, the largest.
 */
const worstOfHundred = ({ delays }: Way): number =>
  delays.sort((a, b) => a - b)[Math.floor(delays.length * 0.99)]!;

/** From the key's event until the list is drawn and laid out; words are typed and taken back letter by letter. */
async function pickerKey(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), "launcher-bench-"));
  const world = await livedInWorld(folder);
  const { page, close } = await openLauncher(world);
  try {
    await lendDialogs(page);
    await openBuilder(page, null, { generation: 7 });
    // The first listener catches the event on its way down, before the field's own handlers, and
    // the second on its way back up, after them. Reading offsetHeight makes the browser lay the
    // page out there and then, so that work falls within the time.
    await page.evaluate(`
      globalThis.keyTimes = [];
      addEventListener("input", () => (globalThis.keyStart = performance.now()), true);
      addEventListener("input", () => keyTimes.push((document.body.offsetHeight, performance.now() - keyStart)));`);
    for (const word of ["char", "ar", "water", "lev", "25", "in", "ma", "e", "st", "ro"]) {
      // As many Backspaces as letters leave the field empty for the next word. The ten words have
      // 25 letters, which makes 50 measured keys.
      for (const key of [...word, ...[...word].map(() => "Backspace")])
        await page.keyboard.press(key, { delay: 60 });
    }
    return median(await page.evaluate<number[]>("keyTimes"));
  } finally {
    await close();
    await world.close();
  }
}

export async function online(): Promise<Row[]> {
  // Set before any session, relay or launcher is made, so that they can find this server.
  process.env.TEKO_TELEMETRY_URL = (await startRoomServer()).url;
  const line = await lineRatio();
  const [ours, bare] = [await launchersWay(), await bareWay()];
  // 589 bursts of 170 are the first to reach 100,000, so 100,130 packets go each way. The ways
  // take turns, and a burst is over before the next begins.
  for (let sent = 0; sent < PACKETS; sent += BURST) for (const way of [ours, bare]) await sendBurst(way);
  return [
    { name: "A line from game to game, against a bare relay (median)", value: line, goal: 1.5 },
    { name: "Of 100,000 co-op packets, lost or out of order", value: ours.wrong, goal: 0 },
    {
      name: "Their delay beyond the batching, against a bare relay (99th percentile)",
      value: worstOfHundred(ours) / worstOfHundred(bare),
      goal: 2,
    },
    {
      name: "A key typed into the species picker with every generation on, ms (median)",
      value: await pickerKey(),
      goal: 8,
    },
  ];
}
