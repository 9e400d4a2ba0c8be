/*
 * Arranges each tune in the chosen game's songbook, then passes the scores on: to be recorded as
 * streams for XD, or turned into sequences that share one band for Colosseum.
 */
import type { OnDisc } from "../discs/disc-part.ts";
import { streamedMusic } from "./recorded.ts";
import { arrange } from "./score.ts";
import { bandFor, sequencedMusic, sequenceOf } from "./sequenced.ts";
import { SONGBOOK } from "./songbook.ts";

export const onDisc: OnDisc = (game) => {
  const songs = SONGBOOK[game].map((plan) => ({ name: plan.file, score: arrange(plan) }));
  if (game === "xd") return streamedMusic(songs);
  const sequences = songs.map(({ name, score }, i) => ({ name, song: sequenceOf(score), reverb: i }));
  return sequencedMusic(sequences, bandFor(songs.map(({ score }) => score)));
};
