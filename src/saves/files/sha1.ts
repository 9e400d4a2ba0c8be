/**
 * SHA-1 over small runs of bytes. A Colosseum save is masked with a chain of 6,141 digests of 20 bytes, which
 * Node's own hashes, made for long input, take four times as long for.
 */
const words = new Int32Array(80);
const state = new Int32Array(5);

/** Adds one 64-byte block, already in `words` 0 to 15, to the state. */
function addBlock(): void {
  for (let i = 16; i < 80; i++) {
    const mixed = words[i - 3]! ^ words[i - 8]! ^ words[i - 14]! ^ words[i - 16]!;
    words[i] = (mixed << 1) | (mixed >>> 31);
  }
  let a = state[0]!;
  let b = state[1]!;
  let c = state[2]!;
  let d = state[3]!;
  let e = state[4]!;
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
  state[0] = (state[0]! + a) | 0;
  state[1] = (state[1]! + b) | 0;
  state[2] = (state[2]! + c) | 0;
  state[3] = (state[3]! + d) | 0;
  state[4] = (state[4]! + e) | 0;
}

/** The digest of `bytes` from `start` up to `end`. */
export function sha1(bytes: Uint8Array, start = 0, end = bytes.length): Uint8Array {
  state[0] = 0x67452301;
  state[1] = 0xefcdab89;
  state[2] = 0x98badcfe;
  state[3] = 0x10325476;
  state[4] = 0xc3d2e1f0;
  const length = end - start;
  // The text, one byte 0x80, zeros, and the length in bits as the last word.
  const blocks = Math.ceil((length + 9) / 64);
  for (let block = 0; block < blocks; block++) {
    const from = start + block * 64;
    for (let i = 0; i < 16; i++) {
      const at = from + i * 4;
      if (at + 4 <= end) {
        words[i] = (bytes[at]! << 24) | (bytes[at + 1]! << 16) | (bytes[at + 2]! << 8) | bytes[at + 3]!;
        continue;
      }
      let word = 0;
      for (let k = 0; k < 4; k++)
        word = (word << 8) | (at + k < end ? bytes[at + k]! : at + k === end ? 0x80 : 0);
      words[i] = word;
    }
    if (block === blocks - 1) words[15] = length * 8;
    addBlock();
  }
  const digest = new Uint8Array(20);
  for (let i = 0; i < 20; i++) digest[i] = state[i >> 2]! >>> (24 - (i & 3) * 8);
  return digest;
}
