/** The battle that the world's game plays (`world/game/battle.c`), played out at once. */

export type SmallBattle = {
  /** For each turn and side, the lines that its game says: its choice, then who is sent in after a faint. */
  turns: [string[], string[]][];
  winner: number;
};

export function smallBattle(seed: number, size: number): SmallBattle {
  const turns: SmallBattle["turns"] = [];
  const hits = [0, 0];
  let state = seed;
  const line = (verb: string, number: number) => `${verb} ${number} d=${state.toString(16).padStart(8, "0")}`;
  for (;;) {
    const [first, second] = [(state >>> 8) & 3, (state >>> 10) & 3];
    const said: [string[], string[]] = [[line("act", first)], [line("act", second)]];
    turns.push(said);
    state = Math.imul(state ^ (first * 4 + second + 1), 16777619) >>> 0;
    const hit = (state >>> 16) & 1;
    const taken = ++hits[hit]!;
    if (taken === 2 * size) return { turns, winner: 1 - hit };
    if (taken % 2 === 0) said[hit]!.push(line("irekae", taken / 2));
  }
}

/** Seeds whose battles go to these sides, one after the other. */
export function seedsWonBy(winners: readonly number[], size: number): number[] {
  let seed = 0x9e3779b9;
  return winners.map((winner) => {
    while (smallBattle(++seed, size).winner !== winner);
    return seed;
  });
}
