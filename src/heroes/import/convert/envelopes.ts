/** The game skins by envelopes, each a blend of joints, and holds few of them: so weights are made coarse and shared. */

/** How finely a vertex's weight is shared, and among how many joints at most. */
export type Weights = { steps: number; joints: number };

/** Joint -1 is the one that owns the meshes. */
export type Part = { joint: number; weight: number };
/** By rising joint; the weights add up to 1. */
export type Envelope = readonly Part[];

export function addPart(parts: Part[], joint: number, weight: number): void {
  const known = parts.find((part) => part.joint === joint);
  if (known) known.weight += weight;
  else parts.push({ joint, weight });
}

/** The steps that rounding down leaves over go to the parts that lost most by it. */
export function quantize(parts: readonly Part[], { steps, joints }: Weights): Envelope {
  const kept = parts.toSorted((a, b) => b.weight - a.weight).slice(0, joints);
  if (kept.length < 2) return [{ joint: kept[0]?.joint ?? -1, weight: 1 }];
  const total = kept.reduce((sum, { weight }) => sum + weight, 0) || 1;
  const shares = kept.map(({ joint, weight }) => {
    const share = (weight / total) * steps;
    return { joint, whole: Math.floor(share), lost: share % 1 };
  });
  const missing = shares.reduce((left, { whole }) => left - whole, steps);
  for (const share of shares.sort((a, b) => b.lost - a.lost).slice(0, missing)) share.whole++;
  return shares
    .filter(({ whole }) => whole)
    .map(({ joint, whole }) => ({ joint, weight: whole / steps }))
    .sort((a, b) => a.joint - b.joint);
}

/** Numbers the envelopes of a model, each once. */
export class Envelopes {
  readonly list: Envelope[] = [];
  readonly #numbers = new Map<string, number>();

  constructor(readonly weights: Weights) {}

  numberOf(parts: readonly Part[]): number {
    const envelope = quantize(parts, this.weights);
    let key = "";
    for (const { joint, weight } of envelope) key += `${joint}:${Math.round(weight * this.weights.steps)} `;
    let number = this.#numbers.get(key);
    if (number === undefined) {
      number = this.list.push(envelope) - 1;
      this.#numbers.set(key, number);
    }
    return number;
  }
}
