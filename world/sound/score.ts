/** Arranges a tune for the band: an opening, the tune, a break that builds up, the drop, and the tune again. */
import { CRASH, HAT, KICK, SNARE, type TunedName } from "./instruments.ts";
import type { Plan } from "./songbook.ts";

/** Times are beats from the first. */
type ScoreNote = { beat: number; length: number; key: number; velocity: number };
type Player = {
  instrument: TunedName | "drums";
  volume: number;
  pan: number;
  reverb: number;
  notes: ScoreNote[];
};
/**
 * A loopBeat of null marks a score that plays once.
 */
export type Score = { bpm: number; beats: number; loopBeat: number | null; players: Player[] };

type Section = "opening" | "tune" | "break" | "rise" | "drop";
/** Four bars each. */
const FORM: Section[] = ["opening", "tune", "tune", "break", "rise", "drop", "drop", "tune"];
/**
 * The first drop is section 5, so it starts at beat 80. The 16 holds for sections of four bars
 * with four beats.
 */
export const DROP_BEAT = FORM.indexOf("drop") * 16;

const SCALES = { major: [0, 2, 4, 5, 7, 9, 11], minor: [0, 2, 3, 5, 7, 8, 10] };
const QUAVERS = [0, 0.5, 1, 1.5, 2, 2.5, 3, 3.5];

/** The key of a step of the scale, counted from 1 at the tonic nearest middle C. */
function keyOf({ tonic, minor }: Plan, step: number): number {
  const scale = minor ? SCALES.minor : SCALES.major;
  // Tonics above G go below middle C: A (9) gives 57, but G (7) gives 67. Steps past 7 climb an
  // octave, so step 10 in A minor is 57 + 12 + 3 = 72. Steps below 1 have no place in the scale.
  return 60 + (tonic > 7 ? tonic - 12 : tonic) + 12 * Math.floor((step - 1) / 7) + scale[(step - 1) % 7]!;
}

type Hit = [beat: number, length: number, key: number, velocity: number];
const hits = (beats: number[], key: number, velocity: number): Hit[] =>
  beats.map((beat) => [beat, 0.25, key, velocity]);

const isCalm = (section: Section): boolean => section === "break" || section === "rise";

/**
 * Builds one bar of drums. Bar 3 closes a section: it gets the snare roll in the rise and two
 * extra snare hits in the tune and the drop.
 */
function drums(section: Section, bar: number): Hit[] {
  const fill = bar === 3;
  if (section === "opening")
    return [...hits([0], KICK, 112), ...hits([1, 2, 3], KICK, 92), ...hits([0.5, 1.5, 2.5, 3.5], HAT, 48)];
  if (isCalm(section)) {
    return fill && section === "rise"
      ? QUAVERS.map((beat): Hit => [beat, 0.25, SNARE, 30 + beat * 7])
      : hits([0, 1, 2, 3], HAT, 50);
  }
  const full = section === "drop";
  return [
    ...hits([0], KICK, 127),
    ...hits(full ? [1, 2, 3] : [2], KICK, full ? 108 : 96),
    ...hits([1, 3], SNARE, full ? 108 : 84),
    ...hits(fill ? [3.5, 3.75] : [], SNARE, 68),
    ...hits(QUAVERS, HAT, full ? 80 : 58),
    ...hits(full && bar === 0 ? [0] : [], CRASH, 100),
  ];
}

/**
 * Returns one list of hits for each player, in the order in which `arrange` sets up its players;
 * changing one order alone would give the parts to the wrong instruments.
 */
function barOf(plan: Plan, section: Section, bar: number): Hit[][] {
  // The rise stands still on the first chord and bar, and the drop lets go of it.
  const from = section === "rise" ? 0 : bar;
  const root = Number(plan.chords[from]);
  // Steps past 7 wrap round, so the chord stays within one octave: root 6 gives steps 6, 1 and 3.
  // The root remains first, which the bass relies on.
  const chord = [root, root + 2, root + 4].map((step) => keyOf(plan, ((step - 1) % 7) + 1));
  // A match is a step with the dashes that hold it, and its index in quavers gives the beat. In
  // "5--35-8-" the 5 starts at 0 and lasts 1.44 beats, and the 3 starts at 1.5. Dots match nothing
  // and so leave rests. Steps are read as hexadecimal, which makes a 10.
  const tune = (shift: number, velocity: number) =>
    [...plan.tune.split(" ")[from]!.matchAll(/(\w)-*/g)].map(
      ({ 0: held, 1: step, index }): Hit => [
        index / 2,
        held.length / 2 - 0.06,
        keyOf(plan, Number.parseInt(step!, 16)) + shift,
        velocity,
      ],
    );
  const full = section === "drop";
  const calm = isCalm(section);
  // The drop's bass plays quavers, with those between the beats an octave higher; in the break and
  // the rise it is silent.
  const bassBeats = full ? QUAVERS : calm ? [] : [0, 1, 2, 3];
  return [
    calm || section === "opening" ? [] : tune(0, full ? 122 : 104),
    calm || full ? tune(12, full ? 96 : 84) : [],
    chord.map((key): Hit => [0, 3.85, key - 12, calm ? 92 : 84]),
    calm ? [] : QUAVERS.map((beat, i): Hit => [beat, 0.4, chord[i % 3]!, (full ? 100 : 78) - (i % 2) * 22]),
    bassBeats.map(
      (beat): Hit => [
        beat,
        full ? 0.42 : 0.8,
        chord[0]! - (beat % 1 ? 12 : 24),
        beat % 1 ? 92 : full ? 124 : 108,
      ],
    ),
    drums(section, bar),
  ];
}

export function arrange(plan: Plan): Score {
  const bars = plan.chords.length;
  // A plan of fewer than four bars becomes a single drop without a loop. Longer plans need exactly
  // four bars, as the form, the fills and the loop at beat 16, just after the opening, count on
  // it.
  const form: Section[] = bars < 4 ? ["drop"] : FORM;
  const player = (instrument: Player["instrument"], volume: number, pan: number, reverb: number): Player => ({
    instrument,
    volume,
    pan,
    reverb,
    notes: [],
  });
  const players = [
    player(plan.lead, 80, 58, 34),
    player("bell", 62, 88, 46),
    player("pad", 56, 48, 36),
    player("pluck", 68, 96, 30),
    player("bass", 80, 64, 0),
    player("drums", 92, 64, 14),
  ];
  for (const [i, section] of form.entries()) {
    for (let bar = 0; bar < bars; bar++) {
      // `who` is the place in the list from `barOf` and in `players` alike. Beats in a bar become
      // beats of the score: bar 2 of section 5 starts at (5 * 4 + 2) * 4 = 88.
      for (const [who, played] of barOf(plan, section, bar).entries()) {
        players[who]!.notes.push(
          ...played.map(([beat, length, key, velocity]) => ({
            beat: (i * bars + bar) * 4 + beat,
            length,
            key,
            velocity,
          })),
        );
      }
    }
  }
  return { bpm: plan.bpm, beats: form.length * bars * 4, loopBeat: bars < 4 ? null : 16, players };
}
