import { existsSync } from "node:fs";
import { type AnyRecord, isRecord } from "../../rules/values.ts";
import { log } from "../logs/log.ts";
import { asError, refused, type TaskError } from "../tasks/task-error.ts";
import { writeWhole, writeWholePatiently } from "./atomic-file.ts";
import { renameOver, textWhenFree } from "./busy-files.ts";

/**
 * A record that the player would miss, in a JSON file of its own: written whole, flushed, renamed, owner-only.
 * Only a missing file is a first run. One that can't be read is never written over: it is set aside first.
 */

type Options = {
  file(): string;
  /** What the player calls it: "The preferences". */
  name: string;
  /** Whether a record is of the kind that belongs here, such as of a known version. */
  accepts?(saved: AnyRecord): boolean;
  /**
   * For a journal, which must not start afresh while its entries may still be there: a file that is locked
   * fails the read, and a write that was cut before its rename counts when the file is missing or broken.
   */
  journal?: boolean;
  /**
   * For a record of which the page edits a copy: after a failed read that copy lacks what the file holds, so the
   * file is set aside even when it can be read again by the time of the next write.
   */
  editedElsewhere?: boolean;
  /** Without indentation, for a record that grows large. */
  compact?: boolean;
  /** The log's line for a failed read, and the ending of the name under which that file is kept. */
  unreadLine?(why: string): string;
  asideEnding?(): string;
};

export type StoredRecord = {
  /** Null on a first run, and in place of a record that can't be read. */
  read(): AnyRecord | null;
  /** Where the file that couldn't be read is kept; null when all went well. */
  unreadFile(): string | null;
  /** Fails, with the file as it was, when it can't be written or an unreadable one can't be set aside. */
  write(record: object): void;
  /** Waits out a file that Windows keeps busy. One at a time: the next begins when this has ended. */
  writePatiently(record: object): Promise<void>;
};

const isLocked = ({ code }: TaskError): boolean => code !== undefined && code !== "ENOENT";

export function storedRecord(options: Options): StoredRecord {
  const {
    file,
    name,
    accepts = () => true,
    journal = false,
    editedElsewhere = false,
    compact = false,
  } = options;
  const { unreadLine = (why) => `${name} could not be read: ${why}`, asideEnding = () => "damaged" } =
    options;
  /** Files whose content nobody has seen: what is written next can't have been made from it. */
  const unread = new Set<string>();
  let kept: string | null = null;
  const textOf = (record: object): string => JSON.stringify(record, null, compact ? 0 : 2);

  function parse(path: string): AnyRecord {
    const saved: unknown = JSON.parse(textWhenFree(path));
    if (!isRecord(saved) || !accepts(saved)) throw new Error("it holds something else");
    return saved;
  }

  function setAside(path: string): void {
    if (unread.has(path) && existsSync(path)) {
      const first = `${path}.${asideEnding()}`;
      let aside = first;
      for (let count = 2; existsSync(aside); count++) aside = `${first}-${count}`;
      try {
        renameOver(path, aside);
        if (kept === path) kept = aside;
      } catch (error) {
        const why = asError(error).message;
        throw refused(`${name} can't be saved: ${path} could be neither read nor kept aside (${why}).`);
      }
      log(`The file that could not be read is kept as ${aside}.`);
    }
    unread.delete(path);
  }

  /** Puts a whole write that was cut before its rename in place; the next write would begin by removing it. */
  function finishCutWrite(path: string): AnyRecord | null {
    let saved: AnyRecord;
    try {
      saved = parse(`${path}.tmp`);
    } catch (error) {
      if (isLocked(asError(error))) throw error;
      return null;
    }
    setAside(path);
    renameOver(`${path}.tmp`, path);
    kept = null;
    return saved;
  }

  return {
    read() {
      const path = file();
      try {
        const saved = parse(path);
        if (!editedElsewhere) unread.delete(path);
        if (kept === path) kept = null;
        return saved;
      } catch (thrown) {
        const error: TaskError = asError(thrown);
        if (journal && isLocked(error)) throw error;
        if (error.code !== "ENOENT") {
          kept = path;
          if (!unread.has(path)) log(unreadLine(error.message));
          unread.add(path);
        }
        return journal ? finishCutWrite(path) : null;
      }
    },
    unreadFile: () => kept,
    write(record) {
      const path = file();
      setAside(path);
      writeWhole(path, textOf(record), { mode: 0o600 });
    },
    async writePatiently(record) {
      const path = file();
      setAside(path);
      await writeWholePatiently(path, textOf(record), { mode: 0o600 });
    },
  };
}
