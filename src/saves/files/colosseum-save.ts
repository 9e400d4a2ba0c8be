import { createHash } from "node:crypto";
import { dataView } from "../../formats/bytes.ts";
import { COLOSSEUM } from "../layouts.ts";
import { chainDigest } from "./chain-digest.ts";
import { refusal } from "./refusal.ts";
import { readTeam, type Team } from "./team.ts";

/**
 * Colosseum's save file: a banner, then three copies that the game writes in turn. Each is masked with a
 * chain of SHA-1 digests that starts from the digest of its own plain bytes.
 */
export const SLOT_START = 0x6000;
export const SLOT_SIZE = 0x1e000;
export const SLOTS = 3;

const COUNT = 0x04;
const CHECK = 0x0c;
const HEADER_END = 0x20;
const MASKED_START = 0x18;
const MASKED_END = 0x1dfdc;
const HASHED_END = 0x1dfd8;
const DIGEST = 0x1dfec;
const DIGEST_SIZE = 20;

function headerSum(copy: Uint8Array): number {
  const view = dataView(copy);
  let sum = 0;
  for (let at = 0; at < HEADER_END; at += 4) sum = (sum + view.getInt32(at)) | 0;
  return sum;
}

/** Whether the game would open the file, as far as this copy goes: one bad header and it refuses them all. */
export const headerValid = (copy: Uint8Array): boolean =>
  copy[0] === 1 && copy[1] === 1 && headerSum(copy) === 0;

/** A copy's bytes and check word as they are hashed, and the first key of the chain. */
function prepared(copy: Uint8Array, digest: Uint8Array): { bytes: Uint8Array; key: Uint8Array } {
  const bytes = Uint8Array.from(copy);
  dataView(bytes).setUint32(CHECK, 0);
  return { bytes, key: digest.map((byte) => ~byte) };
}

const wholeDigest = (plain: Uint8Array): Buffer =>
  createHash("sha1").update(plain.subarray(0, HASHED_END)).digest();

/** The plain bytes of a copy, or null when its digest doesn't hold. */
export function unscramble(copy: Uint8Array): Uint8Array | null {
  const digest = copy.subarray(DIGEST, DIGEST + DIGEST_SIZE);
  let { bytes, key } = prepared(copy, digest);
  for (let at = MASKED_START; at < MASKED_END; at += DIGEST_SIZE) {
    const next = chainDigest(bytes, at);
    for (let i = 0; i < DIGEST_SIZE; i++) bytes[at + i]! ^= key[i]!;
    key = next;
  }
  return wholeDigest(bytes).equals(digest) ? bytes : null;
}

/** A plain copy as the game stores it. */
export function scramble(plain: Uint8Array): Uint8Array {
  const hashed = Uint8Array.from(plain);
  dataView(hashed).setUint32(CHECK, 0);
  const digest = wholeDigest(hashed);
  let { bytes, key } = prepared(hashed, digest);
  bytes.set(digest, DIGEST);
  for (let at = MASKED_START; at < MASKED_END; at += DIGEST_SIZE) {
    for (let i = 0; i < DIGEST_SIZE; i++) bytes[at + i]! ^= key[i]!;
    key = chainDigest(bytes, at);
  }
  dataView(bytes).setInt32(CHECK, -headerSum(bytes));
  return bytes;
}

/** A copy that the game could load, and how many newer ones come before it or are passed over as damaged. */
type PlainCopy = { plain: Uint8Array; count: number; slot: number; damaged: number };

const copyAt = (data: Uint8Array, slot: number): Uint8Array =>
  data.subarray(SLOT_START + slot * SLOT_SIZE, SLOT_START + (slot + 1) * SLOT_SIZE);

/** The copies that were ever written, the newest first; null for a file that the game would not open. */
function writtenCopies(data: Uint8Array) {
  const copies = Array.from({ length: SLOTS }, (_, slot) => copyAt(data, slot));
  if (!copies.every((copy) => copy.length === SLOT_SIZE && headerValid(copy))) return null;
  return copies
    .map((copy, slot) => ({ copy, slot, count: dataView(copy).getInt32(COUNT) }))
    .filter(({ count }) => count > 0)
    .sort((a, b) => b.count - a.count);
}

/** The copies that the game could load, newest first, each unscrambled only when it is asked for. */
export function* loadableCopies(data: Uint8Array): Generator<PlainCopy, void> {
  for (const [damaged, { copy, slot, count }] of (writtenCopies(data) ?? []).entries()) {
    const plain = unscramble(copy);
    if (plain) yield { plain, count, slot, damaged };
  }
}

export function newestPlain(data: Uint8Array, advice = "Export the save again from Dolphin."): PlainCopy {
  const written = writtenCopies(data);
  if (!written) throw new Error(`This save is damaged: the game would not open it. ${advice}`);
  if (!written.length) {
    throw refusal(
      "NO_PROGRESS",
      "Pokémon Colosseum save with no saved progress",
      "This Pokémon Colosseum save has no saved progress.",
    );
  }
  const [newest] = loadableCopies(data);
  if (!newest) throw new Error(`This save is damaged: none of its three copies can be read. ${advice}`);
  return newest;
}

/** Writes a changed copy back into its place in a save file. */
export function storeCopy(data: Uint8Array, slot: number, plain: Uint8Array): void {
  copyAt(data, slot).set(scramble(plain));
}

export const teamOf = (plain: Uint8Array): Team => readTeam("colosseum", plain, COLOSSEUM.save.hero);
