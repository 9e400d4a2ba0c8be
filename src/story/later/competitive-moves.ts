/** The four moves that Difficulty's Competitive movesets give a trainer's Pokémon; the game has the same rule. */

type Choice = {
  /** Move, level, move, level…, most used first. */
  list: readonly number[] | undefined;
  level: number;
  /** Its level-up moves, the latest last. */
  own?: readonly number[];
  known?(move: number): boolean;
  attack: readonly number[];
  partner: readonly number[];
  /** Leaves out what could make its partner faint, such as a Shadow Pokémon that is still to be snagged. */
  careful?: boolean;
};

export const fourMoves = (moves: readonly number[]): number[] => [...moves, 0, 0, 0, 0].slice(0, 4);

/** Null when it can know none of the list's. */
export function pick({
  list = [],
  level,
  own = [],
  known = () => true,
  attack,
  partner,
  careful,
}: Choice): number[] | null {
  const safe = (move: number) => !careful || !partner.includes(move);
  const damages = (move: number) => attack.includes(move);
  const usable = list.filter(
    (move, i) => i % 2 === 0 && (list[i + 1] ?? 0) <= level && known(move) && safe(move),
  );
  if (!usable.length) return null;
  const first = usable.slice(0, 4);
  const others = own.filter((move) => move && safe(move) && !first.includes(move)).reverse();
  const choice = [...first, ...others].slice(0, 4);
  const spare = [...usable.slice(4), ...others].find(damages);
  if (spare && !choice.some(damages)) choice[Math.min(choice.length, 3)] = spare;
  return fourMoves(choice);
}
