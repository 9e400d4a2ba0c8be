import { expect } from "vitest";
import { dice } from "./bytes.ts";
import { JUNK } from "./junk.ts";

/** The trial that every reader of an outside file stands. `DAMAGE_ROUNDS=50 npm test` lets it run long. */

export type Trial = {
  /** A sound file. */
  bytes: Uint8Array;
  read(bytes: Uint8Array): unknown;
  runs?: number;
  /** The memory one reading may take. */
  most?: number;
};

const ROUNDS = Number(process.env.DAMAGE_ROUNDS) || 1;

/** Copies of a file, some cut short, each with a few bytes changed. */
function* damagedCopies(bytes: Uint8Array, count: number): Generator<Uint8Array> {
  const roll = dice(bytes.length);
  // Files are mostly zeros and sound data; what steers a reader are the other bytes and those beside them.
  const telling = [...bytes.keys()].filter((at) => bytes[at] || bytes[at + 1]);
  const place = () => telling[roll(Math.min(telling.length, roll(3) ? 400 : telling.length))]!;
  for (let run = 0; run < count; run++) {
    const damaged = Uint8Array.from(bytes.subarray(0, run % 9 ? bytes.length : roll(bytes.length)));
    for (let changes = 1 + roll(8); changes; changes--) {
      const at = place();
      const word = place() & ~3;
      if (roll(2)) damaged[at] = roll(3) ? roll(256) : 255;
      else damaged.copyWithin(at, word, word + 4);
    }
    yield damaged;
  }
}

type Holder = Record<string, unknown>;

const placesIn = (value: unknown): [Holder, string][] =>
  typeof value === "object" && value !== null
    ? Object.entries(value).flatMap(([key, inner]) => [[value as Holder, key], ...placesIn(inner)])
    : [];

/** Changed bytes seldom leave JSON readable, so a JSON file also gets copies with wrong values in a sound form. */
function* wrongValues(bytes: Uint8Array, count: number): Generator<Uint8Array> {
  if (!/^\{\s*"/.test(Buffer.from(bytes.subarray(0, 16)).toString())) return;
  const text = Buffer.from(bytes).toString();
  const roll = dice(bytes.length);
  for (let run = 0; run < count; run++) {
    const record: unknown = JSON.parse(text);
    const places = placesIn(record);
    // The few fields at the top would be lost among the many far down.
    const top = places.filter(([holder]) => holder === record);
    for (let changes = 1 + roll(3); changes; changes--) {
      const among = roll(4) ? places : top;
      const [holder, key] = among[roll(among.length)]!;
      holder[key] = JUNK[roll(JUNK.length)];
    }
    yield Buffer.from(JSON.stringify(record));
  }
}

function* trialCopies(bytes: Uint8Array, count: number): Generator<Uint8Array> {
  yield* damagedCopies(bytes, count);
  yield* wrongValues(bytes, count);
}

/** Damaged bytes are read, or refused with one of the sentences, soon and in little memory. Gives those said. */
export async function standsDamage(
  { bytes, read, runs = 250, most = 2 ** 26 + bytes.length * 16 }: Trial,
  sentences: RegExp,
): Promise<Set<string>> {
  const said = new Set<string>();
  await read(Uint8Array.from(bytes));
  for (const damaged of trialCopies(bytes, runs * ROUNDS)) {
    const memory = process.memoryUsage().arrayBuffers;
    const start = performance.now();
    try {
      await read(damaged);
    } catch (error) {
      expect((error as Error).message).toMatch(sentences);
      said.add((error as Error).message);
    }
    expect(performance.now() - start).toBeLessThan(2000);
    expect(process.memoryUsage().arrayBuffers - memory).toBeLessThan(most);
  }
  return said;
}
