import { join } from "node:path";
import { type StoredRecord, storedRecord } from "../main/files/stored-record.ts";
import { Queue } from "../main/tasks/queue.ts";
import { type AnyRecord, isRecord, recordOf } from "../rules/values.ts";
import { isGameId } from "../settings/games.ts";

/** Every kind of trade writes here what it is about to do to a save, and afterwards what it did. */

const STATE_VERSION = 1;
const HISTORY = 30;

/**
 * Writes all of a launcher's journals in the order in which they changed. While one can't be written none of a later
 * change is, and so no trade begins: what the disk still holds of the first would undo it at the next start.
 */
export class JournalWriter {
  private readonly queue = new Queue();
  private readonly due: { store(): Promise<void> }[] = [];

  /** Without a journal, whatever couldn't be written before. */
  write(journal?: { store(): Promise<void> }): Promise<void> {
    if (journal && !this.due.includes(journal)) this.due.push(journal);
    return this.queue.run(async () => {
      while (journal ? this.due.includes(journal) : this.due.length) {
        const first = this.due.shift()!;
        await first.store().catch((error) => {
          drop(this.due, first);
          this.due.unshift(first);
          throw error;
        });
      }
    });
  }
}

export type JournalPlace = {
  folder: string;
  writer: JournalWriter;
  /** After every change that was written down. */
  onChange(): void;
};

type Options<State> = JournalPlace & {
  /** What the player calls it. */
  name: string;
  empty(): State;
  /** Whether a file of this version has the form of this journal. One that hasn't is set aside. */
  accepts(saved: AnyRecord): boolean;
  /** Brings what an earlier launcher wrote up to date. */
  renew?(state: State): void;
};

export class Journal<State extends object> {
  private readonly options: Options<State>;
  private readonly file: StoredRecord;
  private held: State | null = null;

  constructor(options: Options<State>) {
    this.options = options;
    this.file = storedRecord({
      file: () => join(options.folder, "state.json"),
      name: options.name,
      accepts: (saved) => saved.version === STATE_VERSION && options.accepts(saved),
      journal: true,
    });
  }

  /** Read on first use. While the file is locked this fails, and with it whatever wanted to trade. */
  get state(): State {
    if (!this.held) {
      this.held = { ...this.options.empty(), ...this.file.read() };
      this.options.renew?.(this.held);
    }
    return this.held;
  }

  /** Where the file that couldn't be read is kept; null when all went well. */
  get unreadFile(): string | null {
    return this.file.unreadFile();
  }

  /** Nothing that relies on a change may happen before this has settled. */
  async write(): Promise<void> {
    await this.options.writer.write(this);
    this.options.onChange();
  }

  async store(): Promise<void> {
    await this.file.writePatiently({ version: STATE_VERSION, ...this.state });
  }

  /** What couldn't be written down hasn't begun, and mustn't be carried out by the next sync. */
  async begin<Entry>(list: Entry[], entry: Entry): Promise<void> {
    const isNew = !list.includes(entry);
    if (isNew) list.push(entry);
    try {
      await this.write();
    } catch (error) {
      if (isNew) drop(list, entry);
      throw error;
    }
  }
}

/** Whether a journal's list is missing, or holds only records that pass the test. */
export const holdsOnly = (list: unknown, test: (entry: AnyRecord) => boolean): boolean =>
  list === undefined || (Array.isArray(list) && list.every((entry) => isRecord(entry) && test(entry)));

const isIdentity = (identity: unknown): boolean =>
  isRecord(identity) && typeof identity.rnd === "number" && typeof identity.trainer === "number";

/** Whether the Pokémon that an entry stands for could be looked for, and those that it may have left in doubt. */
export const namesPokemon = ({ identity, doubt, placed }: AnyRecord): boolean =>
  [identity, ...[doubt, placed].flatMap((one) => recordOf(one).identity ?? [])].every(isIdentity);

/** Whether an entry names a Pokémon that was sent, and has the bytes of one that came, if one did. */
export const isTrade = ({ game, sent, received, ...entry }: AnyRecord): boolean =>
  isGameId(game) &&
  namesPokemon({ ...entry, identity: recordOf(sent).identity }) &&
  (!received || typeof recordOf(received).data === "string");

export function drop<Entry>(list: Entry[], entry: Entry): void {
  if (list.includes(entry)) list.splice(list.indexOf(entry), 1);
}

/** Puts a finished trade first, and lets the oldest go. */
export function remember<Item>(history: Item[], item: Item): void {
  history.unshift(item);
  history.splice(HISTORY);
}

export const toBase64 = (bytes: Uint8Array): string => Buffer.from(bytes).toString("base64");
export const fromBase64 = (text: string): Uint8Array => new Uint8Array(Buffer.from(text, "base64"));
