import type { ChildProcess } from "node:child_process";
import type { ActivityEntry, OutputStream } from "../logs/activity-log.ts";
import { logTogether } from "../logs/log.ts";
import { withoutBegunLogin } from "../logs/redact.ts";
import { cleanOutputLine } from "../tasks/progress.ts";
import { asError, type TaskError } from "../tasks/task-error.ts";
import { windowsCodePage } from "./code-page.ts";

/** Reads a child's output line by line, each line in the encoding it was written in. */

type Observation = {
  code: number | null;
  signal: NodeJS.Signals | null;
  /** Why the program could not start. */
  error: TaskError | null;
  stdout: string;
  stderr: string;
};

type Entry = ActivityEntry | undefined;
type ObserveOptions = {
  /** Shows a line so far, given the entry that shows it already; answers the one that shows it now. */
  output: (text: string, stream: OutputStream, entry: Entry) => Entry;
  /** Called once a line has ended. */
  line?: (text: string, stream: OutputStream, entry: Entry) => void;
  /** Whether to collect each stream's whole text. */
  capture?: boolean;
  /** For lines that aren't UTF-8; the Windows code page when not given. */
  codePage?: TextDecoder | null;
};

const strict = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
const loose = new TextDecoder("utf-8", { ignoreBOM: true });

const LINE_FEED = 0x0a;
const CARRIAGE_RETURN = 0x0d;

/** A line longer than this is shown once it has ended, so that one without end can't grow costly. */
const LONGEST_SHOWN_PARTIAL = 64 * 1024;

function createLineReader(stream: OutputStream, options: ObserveOptions) {
  const codePage = () => (options.codePage === undefined ? windowsCodePage() : options.codePage);
  const collected: string[] = [];
  let unended: Uint8Array[] = [];
  let unendedSize = 0;
  let entry: Entry;
  let afterReturn = false;

  function decode(bytes: Uint8Array): string {
    try {
      return strict.decode(bytes);
    } catch {
      return (codePage() ?? loose).decode(bytes);
    }
  }

  /** Line ends are single bytes in UTF-8 and in every Windows code page, so lines can be told apart first. */
  function decodeLines(bytes: Uint8Array): string {
    try {
      return strict.decode(bytes);
    } catch {
      let text = "";
      let start = 0;
      for (let at = 0; at <= bytes.length; at++) {
        const byte = bytes[at];
        if (byte !== undefined && byte !== LINE_FEED && byte !== CARRIAGE_RETURN) continue;
        text += decode(bytes.subarray(start, at));
        if (byte !== undefined) text += byte === LINE_FEED ? "\n" : "\r";
        start = at + 1;
      }
      return text;
    }
  }

  /** The line so far, without the beginning of a character whose rest is still to come. */
  function decodePartial(bytes: Uint8Array): string {
    const soFar = (encoding: string, fatal: boolean) =>
      new TextDecoder(encoding, { fatal, ignoreBOM: true }).decode(bytes, { stream: true });
    try {
      return soFar("utf-8", true);
    } catch {
      return soFar(codePage()?.encoding ?? "utf-8", false);
    }
  }

  function show(text: string): void {
    if (!entry || entry.text !== text) entry = options.output(text, stream, entry);
  }

  function endLine(raw: string): void {
    const text = cleanOutputLine(raw);
    show(text);
    options.line?.(text, stream, entry);
    entry = undefined;
  }

  function feed(text: string): void {
    if (options.capture) collected.push(text);
    // "\r\n" may come in two parts and is still one line end.
    const rest = afterReturn && text.startsWith("\n") ? text.slice(1) : text;
    afterReturn = rest.endsWith("\r");
    const lines = rest.split(/\r\n|[\r\n]/);
    const last = lines.pop();
    for (const line of lines) endLine(line);
    if (last) endLine(last);
  }

  function takeUnended(): Uint8Array {
    const bytes = unended.length === 1 ? unended[0]! : Buffer.concat(unended);
    unended = [];
    unendedSize = 0;
    return bytes;
  }

  return {
    read(chunk: Buffer): void {
      const end = Math.max(chunk.lastIndexOf(LINE_FEED), chunk.lastIndexOf(CARRIAGE_RETURN)) + 1;
      if (end) {
        unended.push(chunk.subarray(0, end));
        feed(decodeLines(takeUnended()));
      }
      if (end === chunk.length) return;
      unended.push(chunk.subarray(end));
      unendedSize += chunk.length - end;
      if (unendedSize > LONGEST_SHOWN_PARTIAL) return;
      const text = decodePartial(Buffer.concat(unended));
      if (text) show(withoutBegunLogin(cleanOutputLine(text)));
    },
    end(): string {
      if (unended.length) feed(decodeLines(takeUnended()));
      return collected.join("");
    },
  };
}

/** Watches a started process until it has ended and both its pipes have closed. Never fails. */
export function observeProcess(child: ChildProcess, options: ObserveOptions): Promise<Observation> {
  const readers = {
    stdout: createLineReader("stdout", options),
    stderr: createLineReader("stderr", options),
  };
  for (const name of ["stdout", "stderr"] as const) {
    // A program that could not start for want of open files has no pipes.
    const pipe = child[name];
    pipe?.on("data", (chunk: Buffer) => {
      logTogether(() => readers[name].read(chunk));
      // A program that prints without pause must not keep the window waiting.
      pipe.pause();
      setImmediate(() => pipe.resume());
    });
  }
  return new Promise((resolve) => {
    let error: TaskError | null = null;
    child.on("error", (reason) => {
      error ??= asError(reason);
    });
    child.on("close", (code, signal) => {
      resolve({ code, signal, error, stdout: readers.stdout.end(), stderr: readers.stderr.end() });
    });
  });
}
