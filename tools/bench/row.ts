/** One measured goal: a ratio where smaller is better, so that the computer's own speed hardly matters. */
export type Row = { name: string; value: number; goal: number };
