/** Keeps a mix under full scale by turning it down just ahead of each peak. */

/** 5 ms. */
const AHEAD = 160;
/** The gain comes back up 60 dB in 0.12 s. */
const RECOVERY = 0.9982027224;
/** The rings hold what is ahead of and behind one sample, so a long song takes no more memory than a short one. */
const RING = 256;
const WRAP = RING - 1;

/** Limits in place; a mix that never passes the ceiling stays bit for bit the same. */
export function limit(left: Float32Array, right: Float32Array, ceiling = 0.97): void {
  const { length } = left;
  // The samples ahead that need a gain below 1, each needing less than all after it.
  const places = new Int32Array(RING);
  const needs = new Float64Array(RING);
  let head = 0;
  let tail = 0;
  // How far below 1 the lowest need was at the last samples.
  const dips = new Float64Array(RING);
  let dipSum = 0;
  let lastDip = -Infinity;
  let gain = 1;
  for (let i = -AHEAD; i < length; i++) {
    const coming = i + AHEAD;
    const peak = coming < length ? Math.max(Math.abs(left[coming]!), Math.abs(right[coming]!)) : 0;
    if (peak > ceiling) {
      const need = ceiling / peak;
      while (tail > head && needs[(tail - 1) & WRAP]! >= need) tail--;
      places[tail & WRAP] = coming;
      needs[tail++ & WRAP] = need;
    }
    if (i < 0) continue;
    if (tail > head && places[head & WRAP]! < i) head++;
    const dip = tail > head ? 1 - needs[head & WRAP]! : 0;
    if (i === 0) {
      // What lies before the song counts as its start: a peak in the first 5 ms is turned down in full too.
      dips.fill(dip);
      dipSum = dip * AHEAD;
    }
    if (dip) lastDip = i;
    dipSum = i - lastDip < AHEAD ? dipSum + dip - dips[(i - AHEAD) & WRAP]! : 0;
    dips[i & WRAP] = dip;
    if (gain === 1 && !dipSum) continue;
    gain = Math.min(1, 1 - dipSum / AHEAD, gain / RECOVERY);
    left[i]! *= gain;
    right[i]! *= gain;
  }
}
