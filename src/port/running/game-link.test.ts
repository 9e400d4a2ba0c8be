/*
 * Checks the reader and writer of link messages on plain buffers first, then a listening
 * `GameLink` with TCP clients that play both the game and strangers. Each link test gets a fresh
 * link on its own port; its log lines gather in `logged`, and its clients in `sockets`, to be
 * destroyed afterwards. As sockets answer later, the tests wait for a visible result before they
 * take the next step that depends on it.
 */
import { connect, type Socket } from "node:net";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { eventually, soon } from "../../../world/test-time.ts";
import { GameLink } from "./game-link.ts";
import { createReader, DATA_MAX, formatLine, LINE_MAX, type LinkMessage, parseLine } from "./link-reader.ts";

/**
 * One byte a character, so the string lengths in these tests are also byte counts.
 */
const bytes = (text: string) => Buffer.from(text, "latin1");

describe("the messages of a stream", () => {
  // Feeds the text in pieces of `size` and lists what comes out: a line, a line with its data
  // after "|", or the reason for a break in parentheses. A broken reader repeats its reason at
  // each further push.
  function read(text: string, size = text.length): (string | null)[] {
    const heard: (string | null)[] = [];
    const push = createReader(({ line, data }) => heard.push(data.length ? `${line}|${data}` : line));
    for (let at = 0; at < text.length; at += size) {
      const broken = push(bytes(text.slice(at, at + size)));
      if (broken) heard.push(`(${broken})`);
    }
    return heard;
  }

  // Blank lines give no message and a CR before the line end is dropped. The five bytes after
  // "live" are "a\nb\nc", line ends included, and the next line follows them directly. "not yet"
  // has no line end, so it is never delivered.
  const STREAM = "hello link=1\r\n\n\r\nlive bytes=5 of=x\na\nb\ncempty bytes=0\nnone bytes=\nlast\nnot yet";

  test.each([1, 2, 7, STREAM.length])("come whole from pieces of %i bytes", (size) => {
    expect(read(STREAM, size)).toEqual([
      "hello link=1",
      "live bytes=5 of=x|a\nb\nc",
      "empty bytes=0",
      "none bytes=",
      "last",
    ]);
  });

  // A line must stay below 1024 bytes: 1023 pass, 1024 break the stream even before a line end
  // comes. After a break the following lines are not heard, though they arrived in the same push.
  test.each([
    [`${"x".repeat(LINE_MAX - 1)}\nnext\n`, ["x".repeat(LINE_MAX - 1), "next"]],
    [`${"x".repeat(LINE_MAX)}\nnext\n`, ["(line too long)"]],
    ["x".repeat(LINE_MAX), ["(line too long)"]],
    [`a\nb bytes=${DATA_MAX + 1}\nc\n`, ["a", "(bad bytes=)"]],
    ["b bytes=-1\nc\n", ["(bad bytes=)"]],
    ["b bytes=1.5\nc\n", ["(bad bytes=)"]],
  ])("end where the limits are broken (%#)", (text, heard) => {
    expect(read(text)).toEqual(heard);
  });

  test("stay broken, and large data costs no more than its size", () => {
    let size = 0;
    const push = createReader(({ data }) => {
      size = data.length;
    });
    push(bytes(`live bytes=${DATA_MAX}\n`));
    // 64 MiB in pieces of 1024 bytes makes 65,536 pushes for a single message.
    const piece = Buffer.alloc(1024);
    // Joined at each push it would take minutes.
    soon(() => {
      for (let at = 0; at < DATA_MAX; at += piece.length) push(piece);
    });
    expect(size).toBe(DATA_MAX);
    // The first bad line breaks the reader for good, so the well-formed line after it gets the
    // same answer.
    expect(push(bytes("b bytes=x\n"))).toBe("bad bytes=");
    expect(push(bytes("fine\n"))).toBe("bad bytes=");
  });

  test("are written as they are read", () => {
    expect(formatLine("take", { area: 1, at: "a=b" }, 3).toString()).toBe("take area=1 at=a=b bytes=3\n");
    // A word without "=" or with nothing before it is skipped. The second `at` replaces the value
    // of the first but keeps its place in the order.
    const { verb, fields } = parseLine("  take  at=a=b plain =x at=c none= ");
    expect([verb, ...fields]).toEqual(["take", ["at", "c"], ["none", ""]]);
    // U+010A would become a line end as one byte.
    for (const value of ["a\nexit", "a\r", "\u010aexit", "x".repeat(LINE_MAX)]) {
      expect(() => formatLine("say", { value })).toThrow("A launcher link line can't be sent like that.");
    }
  });
});

describe("the link with the game", () => {
  let link: GameLink;
  let logged: string[];
  let sockets: Socket[];
  // `listen` must have finished, since `port` is 0 until then and the clients connect to it.
  beforeEach(async () => {
    logged = [];
    sockets = [];
    link = new GameLink({ log: (line) => logged.push(line) });
    await link.listen();
  });
  afterEach(() => {
    link.close();
    for (const socket of sockets) socket.destroy();
  });

  // Gives a live state that later events fill in. Without the empty error listener, a connection
  // reset by the other end would throw.
  function connection() {
    const socket = connect(link.port, "127.0.0.1");
    sockets.push(socket);
    socket.on("error", () => {});
    const state = { socket, text: "", ended: false };
    socket.on("data", (data) => {
      state.text += data;
    });
    socket.on("close", () => {
      state.ended = true;
    });
    return state;
  }
  const hello = (more = "") => `hello link=1 token=${link.token}${more}\n`;

  test("welcomes the game, then sends what waited, then hears it", async () => {
    const heard: string[] = [];
    link.on("message", ({ verb }) => heard.push(verb));
    link.on("message:live", ({ data }: LinkMessage) => heard.push(data.toString()));
    link.send("first", { a: 1 });
    link.send("second", {}, bytes("data"));
    const game = connection();
    // The hello and two messages may arrive as one chunk. The hello links the socket while the
    // chunk is still being read, which lifts the data limit from 0 in time for "live bytes=3". The
    // empty word in `caps` is dropped.
    game.socket.write(`${hello(" game=xd caps=trade.1,,coop-host.1")}unknown\nlive bytes=3\nabc`);
    await eventually(() => expect(heard).toEqual(["unknown", "live", "abc"]));
    expect(link.hello).toMatchObject({ link: 1, game: "xd" });
    expect([link.has("trade.1"), link.has("trade"), link.has("")]).toEqual([true, false, false]);
    await eventually(() => expect(game.text).toBe("welcome link=1\nfirst a=1\nsecond bytes=4\ndata"));
    expect(link.environment()).toEqual({ TEKO_LINK: `${link.port}:${link.token}` });
    expect(link.token).toMatch(/^[0-9a-f]{32}$/);
  });

  test("only one connection links, and the game may come back", async () => {
    const closed = vi.fn();
    link.on("close", closed);
    // Both connect before either says hello.
    const [game, second] = [connection(), connection()];
    await eventually(() => expect([game, second].every(({ socket }) => !socket.connecting)).toBe(true));
    game.socket.write(hello());
    await eventually(() => expect(link.linked).toBe(true));
    // The second was accepted while nobody was linked, so it is turned away at its hello, valid
    // token or not. The third comes after the link and is dropped on arrival.
    second.socket.write(hello());
    const third = connection();
    await eventually(() => expect([second.ended, third.ended]).toEqual([true, true]));
    expect(link.linked).toBe(true);
    expect(closed).not.toHaveBeenCalled();

    game.socket.destroy();
    await eventually(() => expect(closed).toHaveBeenCalledOnce());
    expect([link.linked, link.hello, link.has("x")]).toEqual([false, null, false]);
    // With the game gone, messages wait again and follow the next welcome.
    link.send("meanwhile");
    const again = connection();
    again.socket.write(hello(" caps="));
    await eventually(() => expect(again.text).toBe("welcome link=1\nmeanwhile\n"));
    expect(link.hello).toEqual({ link: 1, game: null, caps: new Set() });
  });

  // Before the hello no data is allowed, so 9999999 bytes break the stream although a linked game
  // could send them. In the last row the hello succeeds, and it is the game's own connection that
  // breaks.
  test.each([
    ["hello link=1 token=0123\n", "a connection that isn't the game was refused."],
    ["hello link=0 token=TOKEN\n", "a connection that isn't the game was refused."],
    ["live token=TOKEN link=1\n", "a connection that isn't the game was refused."],
    ["x".repeat(LINE_MAX), "the game's messages broke off (line too long)."],
    ["hello link=1 token=TOKEN bytes=9999999\n", "the game's messages broke off (bad bytes=)."],
    ["hello link=1 token=TOKEN\nlive bytes=x\n", "the game's messages broke off (bad bytes=)."],
  ])("drops %j and goes on listening", async (text, reason) => {
    const stranger = connection();
    stranger.socket.write(text.replace("TOKEN", link.token));
    await eventually(() => expect(stranger.ended).toBe(true));
    expect(logged).toEqual([`Launcher link: ${reason}`]);
    const game = connection();
    game.socket.write(hello());
    await eventually(() => expect(link.linked).toBe(true));
  });

  test("tells of one stranger, however many knock", async () => {
    const strangers = [connection(), connection(), connection()];
    // The request line reads as a message with the verb "GET", which fails as a hello.
    for (const { socket } of strangers) socket.write("GET / HTTP/1.1\r\n\r\n");
    await eventually(() => expect(strangers.every(({ ended }) => ended)).toBe(true));
    expect(logged).toHaveLength(1);
  });

  test("a closed link sends what it had to say, ends the game's connection and drops the rest", async () => {
    const game = connection();
    const silent = connection();
    game.socket.write(hello());
    await eventually(() => expect(link.linked).toBe(true));
    // "bye" is already written to the socket when the link closes, and the socket ends only after
    // sending it; "late" finds the link closed. The silent client never said hello and is simply
    // destroyed.
    link.send("bye");
    link.close();
    link.send("late");
    await eventually(() => expect([game.ended, silent.ended]).toEqual([true, true]));
    expect(game.text).toBe("welcome link=1\nbye\n");
    expect(link.linked).toBe(false);
  });

  test("a link that can't listen says why", async () => {
    const taken = new GameLink({ log: (line) => logged.push(line) });
    // The error reaches two listeners: the lasting one logs it, and the one set by `listen`
    // rejects the promise.
    vi.spyOn(taken.server, "listen").mockImplementation(() => {
      taken.server.emit("error", new Error("no ports left"));
      return taken.server;
    });
    await expect(taken.listen()).rejects.toThrow("no ports left");
    expect(logged).toEqual(["Launcher link: no ports left"]);
  });
});
