import { copy, latin1 } from "../../formats/bytes.ts";
import { Queue } from "../../main/tasks/queue.ts";
import type { GameLink } from "../../port/running/game-link.ts";
import { LIVE_HEADER, type LivePicture, readPicture } from "./live-picture.ts";
import { type CommandResult, done, failed } from "./save-access.ts";

export type LiveChange = {
  /** The whole picture came, not its header alone. */
  whole: boolean;
  closed: boolean;
};

/** The second line of a result: "ok [already] <area> <box> <slot> [shown] [evolved <species>] [pc]", or a refusal. */
function readResult(line: string): CommandResult {
  const [first, ...words] = line.trim().split(/\s+/);
  if (first !== "ok") return failed(words[0] ?? "error", words.slice(1).join(" "));
  const after = (word: string, steps = 1): number =>
    (words.includes(word) && Number.parseInt(words[words.indexOf(word) + steps] ?? "", 10)) || 0;
  const area = words.find((word) => word === "party" || word === "box");
  return done({
    ...(area && { area, box: after(area), slot: after(area, 2) }),
    already: words.includes("already"),
    evolved: after("evolved") || (words.includes("evolved") ? true : 0),
    shown: words.includes("shown"),
    pc: words.includes("pc"),
  });
}

/** The running game's save and its answers to commands, kept up from its link. */
export class LiveGame {
  readonly link: GameLink;
  /** The connection has ended, and the game hasn't linked again. */
  closed = false;
  /** A command that was given up on without an answer: until one comes, or a whole picture, the last is too old. */
  unanswered: string | null = null;
  private bytes: Uint8Array | null = null;
  private picture: LivePicture | null = null;
  /** Only the commands that are waited for. */
  private readonly results = new Map<string, CommandResult | null>();
  private readonly sleepers = new Set<() => void>();
  private readonly commands = new Queue();

  constructor(link: GameLink, onChange: (change: LiveChange) => void = () => {}) {
    this.link = link;
    link.on("hello", () => {
      this.closed = false;
    });
    link.on("message:live", ({ data }) => {
      const whole = this.keep(data);
      if (whole) this.unanswered = null;
      onChange({ whole, closed: false });
    });
    link.on("message:result", ({ data }) => this.answer(latin1(data, 0, data.length)));
    link.on("close", () => {
      // The last picture may be older than a command that the game still carried out.
      this.closed = true;
      this.bytes = this.picture = null;
      this.wake();
      onChange({ whole: false, closed: true });
    });
  }

  get linked(): boolean {
    return this.link.linked && !this.link.closed;
  }

  /** Null before the first picture, after one that can't be read, and once the link has closed. */
  current(): LivePicture | null {
    return this.linked ? this.picture : null;
  }

  /** Runs one command at a time, whichever trade sends it. */
  exclusive<T>(work: () => Promise<T>): Promise<T> {
    return this.commands.run(work);
  }

  /** Keeps the game's answer to a command, until `forget`. */
  expect(id: string): void {
    this.results.set(id, null);
  }

  result(id: string): CommandResult | null {
    return this.results.get(id) ?? null;
  }

  forget(id: string): void {
    this.results.delete(id);
  }

  /** Waits that long, or until an answer comes or the link closes. */
  pause(milliseconds: number): Promise<void> {
    return new Promise((resolve) => {
      const end = (): void => {
        clearTimeout(timer);
        this.sleepers.delete(end);
        resolve();
      };
      const timer = setTimeout(end, milliseconds);
      this.sleepers.add(end);
    });
  }

  private wake(): void {
    for (const end of this.sleepers) end();
  }

  /** Whether the picture came whole. */
  private keep(data: Uint8Array): boolean {
    const came = copy(data);
    const alone = readPicture(came);
    const laidOver = !alone && data.length === LIVE_HEADER ? this.bytes : null;
    // Whoever still reads the old picture keeps it as it was.
    const bytes = laidOver ? copy(laidOver) : came;
    if (laidOver) bytes.set(data);
    this.picture = laidOver ? readPicture(bytes) : alone;
    this.bytes = this.picture && bytes;
    return alone !== null;
  }

  private answer(text: string): void {
    const [, id = "", line = ""] = /^id ([0-9a-f]{16})\r?\n(.*)/.exec(text) ?? [];
    if (id === this.unanswered) this.unanswered = null;
    if (!this.results.has(id)) return;
    this.results.set(id, readResult(line));
    this.wake();
  }
}

/** The running story's save, while it is linked. */
export const storySave: { live: LiveGame | null } = { live: null };
