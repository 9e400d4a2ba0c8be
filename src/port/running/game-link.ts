import { randomBytes } from "node:crypto";
import { EventEmitter } from "node:events";
import { createServer, type Server, type Socket } from "node:net";
import { createReader, DATA_MAX, formatLine, type LinkFields, type LinkMessage } from "./link-reader.ts";

const LINK_VERSION = 1;
/** How long a new connection may take to say who it is. */
const HELLO_WAIT_MS = 10_000;

/** What the game says of itself when it links. */
export type Hello = {
  link: number;
  /** The game id it names, if any. */
  game: string | null;
  /** What it can do over the link: words such as "trade.1". */
  caps: ReadonlySet<string>;
};

type LinkEvents = {
  hello: [Hello];
  message: [LinkMessage];
  close: [];
  [verb: `message:${string}`]: [LinkMessage];
};

function readHello({ verb, fields }: LinkMessage, token: string): Hello | null {
  const link = Number(fields.get("link"));
  if (verb !== "hello" || fields.get("token") !== token || !(link >= 1)) return null;
  const caps = new Set((fields.get("caps") ?? "").split(",").filter(Boolean));
  return { link, game: fields.get("game") || null, caps };
}

/**
 * The local connection with one running game. The game proves itself with the token it was started with; one
 * whose connection ended may link again. What is sent before it links waits for it.
 */
export class GameLink extends EventEmitter<LinkEvents> {
  readonly token: string;
  readonly server: Server = createServer();
  port = 0;
  socket: Socket | null = null;
  hello: Hello | null = null;
  closed = false;
  private waiting: Buffer[] = [];
  private readonly strangers = new Set<Socket>();
  private refusedOne = false;
  private readonly log: (line: string) => void;

  constructor({ token = randomBytes(16).toString("hex"), log = (_line: string): void => {} } = {}) {
    super();
    this.token = token;
    this.log = log;
    this.server.on("connection", (socket) => this.accept(socket));
    this.server.on("error", (error) => this.log(`Launcher link: ${error.message}`));
  }

  listen(): Promise<number> {
    return new Promise((resolve, reject) => {
      this.server.once("error", reject);
      this.server.listen(0, "127.0.0.1", () => {
        this.server.off("error", reject);
        const address = this.server.address();
        this.port = typeof address === "object" && address ? address.port : 0;
        resolve(this.port);
      });
    });
  }

  environment(): { TEKO_LINK: string } {
    return { TEKO_LINK: `${this.port}:${this.token}` };
  }

  get linked(): boolean {
    return this.socket !== null;
  }

  has(capability: string): boolean {
    return this.hello?.caps.has(capability) ?? false;
  }

  send(verb: string, fields: LinkFields = {}, data: Uint8Array = Buffer.alloc(0)): void {
    const block = Buffer.concat([formatLine(verb, fields, data.length), data]);
    if (this.closed) return;
    if (this.socket) this.socket.write(block);
    else this.waiting.push(block);
  }

  close(): void {
    this.closed = true;
    this.waiting = [];
    for (const stranger of this.strangers) stranger.destroy();
    // What was sent last still goes out.
    this.socket?.destroySoon();
    this.server.close();
  }

  /** Any page in a browser can knock here as often as it likes, so of strangers only the first is told of. */
  private refuse(socket: Socket, reason: string): void {
    const stranger = socket !== this.socket;
    if (!stranger || !this.refusedOne) this.log(`Launcher link: ${reason}`);
    this.refusedOne ||= stranger;
    socket.destroy();
  }

  private accept(socket: Socket): void {
    // Its end follows, which is all that matters.
    socket.on("error", () => {});
    if (this.closed || this.socket) {
      socket.destroy();
      return;
    }
    socket.setNoDelay(true);
    this.strangers.add(socket);
    const timer = setTimeout(() => socket.destroy(), HELLO_WAIT_MS);

    const welcome = (message: LinkMessage): void => {
      const hello = readHello(message, this.token);
      if (!hello) {
        this.refuse(socket, "a connection that isn't the game was refused.");
        return;
      }
      // Another connection may have linked while this one waited.
      if (this.closed || this.socket) {
        socket.destroy();
        return;
      }
      clearTimeout(timer);
      this.strangers.delete(socket);
      this.socket = socket;
      this.hello = hello;
      socket.write(formatLine("welcome", { link: LINK_VERSION }));
      for (const block of this.waiting) socket.write(block);
      this.waiting = [];
      this.emit("hello", hello);
    };

    const isGame = () => this.socket === socket;
    const read = createReader(
      (message) => {
        if (socket.destroyed || this.closed) return;
        if (!isGame()) {
          welcome(message);
          return;
        }
        this.emit("message", message);
        this.emit(`message:${message.verb}`, message);
      },
      () => (isGame() ? DATA_MAX : 0),
    );

    socket.on("data", (chunk) => {
      const broken = read(chunk);
      if (!broken || socket.destroyed) return;
      this.refuse(socket, `the game's messages broke off (${broken}).`);
    });
    socket.on("close", () => {
      clearTimeout(timer);
      this.strangers.delete(socket);
      if (!isGame()) return;
      this.socket = null;
      this.hello = null;
      this.emit("close");
    });
  }
}
