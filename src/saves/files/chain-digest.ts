const SIZE = 20;

const words = new Int32Array(80);
const start = Int32Array.of(0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0);

/**
 * The SHA-1 digest of 20 bytes. A Colosseum save is masked with a chain of 6,141 of them, which Node's own
 * hashes, made for long input, take several times as long for.
 */
export function chainDigest(bytes: Uint8Array, at: number): Uint8Array {
  for (let i = 0; i < 5; i++) {
    const from = at + i * 4;
    words[i] = (bytes[from]! << 24) | (bytes[from + 1]! << 16) | (bytes[from + 2]! << 8) | bytes[from + 3]!;
  }
  // One byte 0x80 ends the text, and its length in bits the block.
  words[5] = 0x80000000;
  words[15] = SIZE * 8;
  for (let i = 16; i < 80; i++) {
    const mixed = words[i - 3]! ^ words[i - 8]! ^ words[i - 14]! ^ words[i - 16]!;
    words[i] = (mixed << 1) | (mixed >>> 31);
  }
  let a = start[0]!;
  let b = start[1]!;
  let c = start[2]!;
  let d = start[3]!;
  let e = start[4]!;
  for (let i = 0; i < 80; i++) {
    let round: number;
    // Every sum is cut to 32 bits at once: the engine then never leaves whole numbers.
    if (i < 20) round = (((b & c) | (~b & d)) + 0x5a827999) | 0;
    else if (i < 40) round = ((b ^ c ^ d) + 0x6ed9eba1) | 0;
    else if (i < 60) round = (((b & c) | (b & d) | (c & d)) - 0x70e44324) | 0;
    else round = ((b ^ c ^ d) - 0x359d3e2a) | 0;
    const next = (((((a << 5) | (a >>> 27)) + round) | 0) + ((e + words[i]!) | 0)) | 0;
    e = d;
    d = c;
    c = (b << 30) | (b >>> 2);
    b = a;
    a = next;
  }
  const ends = [a, b, c, d, e];
  const digest = new Uint8Array(SIZE);
  for (let i = 0; i < SIZE; i++) digest[i] = (ends[i >> 2]! + start[i >> 2]!) >>> (24 - (i & 3) * 8);
  return digest;
}
