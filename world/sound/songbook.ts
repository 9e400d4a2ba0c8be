/** The world's songs. The tunes are our own; the file names are the games', so that the list shows its titles. */
import type { GameId } from "../../src/settings/games.ts";
import type { TunedName } from "./instruments.ts";

export type Plan = {
  file: string;
  bpm: number;
  /** From 0 for C. */
  tonic: number;
  minor: boolean;
  lead: TunedName;
  /** A chord for each bar, by the step of the scale that it stands on. */
  chords: string;
  /** Bars of eight quavers: a step of the scale (a is the tenth), - holds it, . rests. */
  tune: string;
};

const [C, D, E_FLAT, E, F, G, A, B_FLAT, B] = [0, 2, 3, 4, 5, 7, 9, 10, 11];
const plan =
  (minor: boolean) =>
  (file: string, bpm: number, tonic: number, lead: TunedName, chords: string, tune: string): Plan => ({
    file,
    bpm,
    tonic,
    minor,
    lead,
    chords,
    tune,
  });
const [major, minor] = [plan(false), plan(true)];

/** A tune of fewer than four bars is a jingle. */
export const SONGBOOK: Record<GameId, Plan[]> = {
  colosseum: [
    minor("title", 112, D, "brass", "1641", "1--35-8- 8-6-3-1- 4-68--65 5-321---"),
    major("watercity", 104, F, "flute", "1451", "3-5-8-53 6-8-6-4- 5-797-52 3-1-1--."),
    minor("darkside", 96, E, "reed", "1141", "1.1345-3 5.8-7531 4.468-64 5-3-1--."),
    major("stand", 92, G, "reed", "1415", "5--35-8- 8-6-4-6- 5-3-1-35 5--32--."),
    major("pokecen", 120, C, "bell", "1541", "858a8-5- 7-52579- 864-468- 535-1--."),
    major("mirrorbo", 126, B_FLAT, "brass", "1141", "1.35-8-5 8.5-35-3 6.4-68-6 8.531---"),
    minor("battle8", 143, A, "brass", "1167", "11.15-35 88.85-31 6-8-a-86 7-5-4-2-"),
    minor("battle9plus", 146, C, "reed", "1461", "8585a-85 6464864- 68a-8-6- 5-531-1."),
    major("worldmap", 132, D, "flute", "1641", "1-358--5 6-8a8-6- 4-68-654 3-5-1--."),
    minor("saint", 84, B, "bell", "1411", "5---8-5- 6--54--- 3-5-8-a- 8-5-1---"),
    major("me_win", 140, C, "brass", "151", "1358-58- 9-7-579- 8-------"),
    major("level_up", 150, G, "bell", "11", "555-358- 8---...."),
  ],
  xd: [
    minor("open_roll", 116, E, "brass", "1641", "5--18-75 6--38-6- 4-6-8-64 5-3-1---"),
    major("pokelabo", 108, C, "pluck", "1451", "1353858- 6468a-8- 9-752-57 8-531--."),
    major("ioport", 124, F, "reed", "1415", "5-58-53- 6-68-64- 5-8-a-85 7-5-2-5."),
    major("pokecen", 100, E_FLAT, "bell", "1541", "3-5-8-a- 9-7-5--- 6-8-648- 5-3-1--."),
    minor("nikeldark", 104, D, "reed", "1141", "1--23-1- 5--65-3- 4--68-6- 5-3-1--."),
    major("mirrorbo", 132, G, "brass", "1451", "8.85.35. 6.64.68. 7.75.25. 1.358-.."),
    minor("b_mirrorbo", 148, A, "brass", "1461", "1.15.58. 8.64.46. 6.8a.86. 5.531-1."),
    minor("b_esaba", 170, C, "reed", "1141", "1151315- 8858a85- 4464864- 5-531-5."),
    major("relivehall", 120, D, "flute", "1451", "5-8-a-85 6-8-4--6 5-7-9-75 8---5-1-"),
    major("me_win", 136, F, "brass", "141", "5.558-5- 6.68a-8- 8-------"),
    major("me_fanfare00", 144, C, "bell", "11", "1358358a 8---...."),
  ],
};
