/** The choices that make a creature. A family shares them, so it is known again as it grows; none looks at a real one. */
import { dice } from "../../bytes.ts";
import { hsl, type Vec } from "./space.ts";

/**
 * What genesOf needs to know of a creature. Equal values give equal genes, because the draws are
 * seeded from these numbers alone.
 */
export type Kin = {
  national: number;
  /**
   * Each step turns the coat's hue by 47 degrees and reseeds the draw of ears, crown, back and
   * collar.
   */
  form: number;
  /** The number of its line's first stage. */
  family: number;
  /** Which of several ways its line has taken; 0 for the first or only one. */
  branch: number;
  /**
   * The types of the line's first stage. They settle the body plan and the list of ears, so a
   * later stage that changes type keeps its build.
   */
  familyTypes: readonly string[];
  /**
   * This creature's own types, which settle its colours, crown and back.
   */
  types: readonly string[];
  /** 0 for the youngest of a line, 1 for the last, more for a legend. */
  growth: number;
};

export type Plan =
  "upright" | "fourLegged" | "winged" | "finned" | "coiled" | "round" | "crawling" | "floating";
export type Crown =
  | "sprout"
  | "flower"
  | "cap"
  | "flame"
  | "crystals"
  | "gem"
  | "tuft"
  | "crest"
  | "horn"
  | "lamp"
  | "drop"
  | "band";
export type Back =
  "spikes" | "shell" | "leaves" | "shards" | "feathers" | "sails" | "gauze" | "fin" | "wisps" | "wool";
export type Ears =
  "round" | "pointed" | "long" | "drooping" | "gills" | "feelers" | "horns" | "curled" | "antlers" | "none";
export type Tail = "puff" | "brush" | "leaf" | "club" | "fan" | "curl" | "thick";

/**
 * An entry that stands twice in a list is twice as likely to be drawn. Removing or reordering
 * entries changes creatures that already have a look, since both the draws and the plan pick by
 * index.
 */
type Nature = {
  colour: [hue: number, saturation: number, lightness: number];
  spread: number;
  plans: Plan[];
  crowns: Crown[];
  backs: Back[];
  ears: Ears[];
};

/**
 * "pointed" stands here twice, so it comes up two times in five where the list is used as it is.
 */
const FURRY: Ears[] = ["round", "pointed", "long", "drooping", "pointed"];
const HORNED: Ears[] = ["horns", "curled", "antlers", "round"];

/** How each type tends to look; `spread` is how far its hue strays. */
const NATURES: Record<string, Nature> = {
  Normal: {
    colour: [14, 0.6, 0.7],
    spread: 34,
    plans: ["fourLegged", "upright", "round", "fourLegged", "upright"],
    crowns: ["tuft"],
    backs: ["wool"],
    ears: [...FURRY, "curled"],
  },
  Fighting: {
    colour: [6, 0.62, 0.57],
    spread: 18,
    plans: ["upright", "upright", "fourLegged", "round"],
    crowns: ["band"],
    backs: ["spikes", "wool"],
    ears: ["round", "horns", "pointed", "drooping"],
  },
  Flying: {
    colour: [208, 0.7, 0.7],
    spread: 40,
    plans: ["winged"],
    crowns: ["crest", "tuft"],
    backs: ["feathers"],
    ears: ["gills", "none"],
  },
  Poison: {
    colour: [290, 0.5, 0.6],
    spread: 26,
    plans: ["coiled", "crawling", "round", "fourLegged", "floating"],
    crowns: ["cap", "horn", "cap"],
    backs: ["spikes", "sails"],
    ears: ["gills", "drooping", "feelers", "horns"],
  },
  Ground: {
    colour: [32, 0.58, 0.57],
    spread: 14,
    plans: ["fourLegged", "crawling", "upright", "coiled"],
    crowns: ["horn", "tuft"],
    backs: ["shell", "spikes"],
    ears: HORNED,
  },
  Rock: {
    colour: [28, 0.2, 0.58],
    spread: 30,
    plans: ["round", "fourLegged", "crawling", "upright"],
    crowns: ["crystals", "horn"],
    backs: ["shards", "shell"],
    ears: HORNED,
  },
  Bug: {
    colour: [74, 0.6, 0.54],
    spread: 36,
    plans: ["crawling", "crawling", "round", "upright", "floating"],
    crowns: ["horn", "tuft", "crest"],
    backs: ["gauze", "gauze", "shell"],
    ears: ["feelers"],
  },
  Ghost: {
    colour: [256, 0.5, 0.68],
    spread: 30,
    plans: ["floating"],
    crowns: ["flame", "cap"],
    backs: ["wisps"],
    ears: ["drooping", "horns", "long"],
  },
  Steel: {
    colour: [208, 0.22, 0.66],
    spread: 24,
    plans: ["crawling", "fourLegged", "upright", "round"],
    crowns: ["horn", "lamp"],
    backs: ["shell", "spikes"],
    ears: HORNED,
  },
  Fire: {
    colour: [14, 0.88, 0.6],
    spread: 16,
    plans: ["fourLegged", "winged", "coiled", "round", "upright"],
    crowns: ["flame"],
    backs: ["wool", "spikes"],
    ears: ["curled", "drooping", "round", "antlers"],
  },
  Water: {
    colour: [202, 0.74, 0.6],
    spread: 26,
    plans: ["finned", "fourLegged", "finned", "floating", "upright", "coiled", "crawling", "round"],
    crowns: ["drop", "crest", "drop", "lamp", "crest"],
    backs: ["fin", "shell", "fin"],
    ears: ["gills", "gills", "round", "drooping"],
  },
  Grass: {
    colour: [118, 0.48, 0.57],
    spread: 34,
    plans: ["upright", "round", "fourLegged", "coiled", "winged"],
    crowns: ["sprout", "flower", "flower"],
    backs: ["leaves"],
    ears: ["long", "drooping", "antlers", "round"],
  },
  Electric: {
    colour: [48, 0.92, 0.6],
    spread: 8,
    plans: ["fourLegged", "coiled", "floating", "crawling", "winged"],
    crowns: ["lamp"],
    backs: ["spikes", "wisps"],
    ears: ["curled", "gills", "drooping", "antlers"],
  },
  Psychic: {
    colour: [328, 0.7, 0.72],
    spread: 24,
    plans: ["floating", "upright", "fourLegged", "coiled", "round"],
    crowns: ["gem"],
    backs: ["wisps"],
    ears: ["long", "drooping", "curled", "antlers"],
  },
  Ice: {
    colour: [186, 0.62, 0.76],
    spread: 18,
    plans: ["fourLegged", "winged", "round", "upright"],
    crowns: ["crystals"],
    backs: ["shards", "wool"],
    ears: ["round", "antlers", "long"],
  },
  Dragon: {
    colour: [236, 0.58, 0.64],
    spread: 50,
    plans: ["upright", "fourLegged", "coiled"],
    crowns: ["crest", "horn"],
    backs: ["sails"],
    ears: ["horns", "antlers", "gills"],
  },
  Dark: {
    colour: [250, 0.24, 0.42],
    spread: 50,
    plans: ["fourLegged", "upright", "winged", "coiled"],
    crowns: ["tuft", "crest"],
    backs: ["sails", "wool"],
    ears: ["pointed", "horns", "curled"],
  },
  Fairy: {
    colour: [338, 0.8, 0.8],
    spread: 24,
    plans: ["round", "floating", "fourLegged", "upright"],
    crowns: ["flower", "gem"],
    backs: ["gauze", "wool"],
    ears: ["long", "drooping", "antlers"],
  },
};

/**
 * The default catches a missing type and the fallback a name that is not in the table; both end as
 * Normal.
 */
const natureOf = (type = "Normal"): Nature => NATURES[type] ?? NATURES.Normal!;

/**
 * A source of repeatable choices. Each draw moves the same roll on, so adding, removing or moving
 * a call changes what all later calls of that chooser give.
 */
function chooser(seed: number) {
  // Mixes the bits so that neighbouring seeds do not start alike. Math.imul keeps the product to
  // 32 bits, and the unsigned shift leaves a number that is not negative and fits in 25 bits.
  const roll = dice(Math.imul(seed ^ (seed << 13) ^ 0x5bd1e995, 0x9e3779b1) >>> 7);
  return {
    // Moves in thousandths of the range: for 0.88 to 1.2, a roll of 500 gives 1.04.
    between: (least: number, most: number) => least + (roll(1001) / 1000) * (most - least),
    // Needs at least one choice; with none there would be nothing to index, and the `!` would hide
    // that from the types.
    one: <Choice>(...choices: Choice[]): Choice => choices[roll(choices.length)]!,
  };
}

/** From -1 to 1, and far apart for numbers that are close. */
const scattered = (n: number): number => ((n * 0.381966) % 1) * 2 - 1;

/** Coral, orange, gold, teal, sky, indigo and rose: hues that go with any coat. */
const ACCENTS = [4, 24, 44, 44, 172, 202, 232, 340];

/**
 * Colours hang mainly on type and family, with small shifts for number and growth. The accent and
 * belly draws have choosers of their own, so changing them leaves the draws in genesOf as they
 * were.
 */
function paletteOf({ national, family, form, branch, types, growth }: Kin) {
  // Birds are coloured by their other type, or the sky would hold one colour only.
  const { colour, spread } = natureOf(types[0] === "Normal" && family % 3 ? types.at(-1) : types[0]);
  // The growth term runs one way for odd families and the other for even ones. For a youngest
  // Grass with family and number 1, this is 118 - 8.0 - 1.2 - 11, about 97.8; at full growth the
  // last term is +11 instead.
  const hue =
    colour[0] +
    scattered(family) * spread +
    scattered(national) * 5 +
    (growth - 0.5) * (family % 2 ? 1 : -1) * Math.min(spread, 22) +
    form * 47 +
    (branch % 2) * spread * -0.6;
  // Flying as a second type is passed over, so it gives no accent.
  const second = types[1] && types[1] !== "Flying" ? natureOf(types[1]).colour : undefined;
  // Keeps accents more than 45 degrees from the coat, measured around the circle: 900 is two whole
  // turns and the 180 taken off again. Accent 340 and hue 10 give 150 - 180, so 30 apart, and it
  // is dropped. Some accents always remain, because 340 to 44 and 172 to 232 lie too far apart for
  // one hue to rule out both groups.
  const apart = ACCENTS.filter((accent) => Math.abs(((accent - hue + 900) % 360) - 180) > 45);
  // Odd families take the second type's hue, even when it is near the coat's. Rock, Steel and Dark
  // fall under the 0.3 limit, as their hue would look wrong at an accent's strong saturation.
  const accentHue =
    second && second[1] > 0.3 && family % 2 ? second[0] : chooser(family + 5000).one(...apart);
  // Grown stages are darker: a Grass coat goes from 0.64 at growth 0 to 0.555 at growth 1, before
  // the family moves it by up to 0.05.
  const light = colour[2] + 0.07 - growth * 0.085 + scattered(family * 3) * 0.05;
  // The family scales saturation by 0.78 to 1.06, and growth then takes off up to a tenth or
  // slightly more.
  const vivid = colour[1] * (0.92 + scattered(family * 7) * 0.14 - growth * 0.1);
  return {
    coat: hsl(hue, vivid, light),
    shade: hsl(hue - 12, vivid * 0.8, light - 0.14),
    belly: chooser(family + 6000).one(hsl(44, 0.85, 0.9), hsl(hue + 12, 0.7, 0.9), hsl(40, 0.6, 0.94)),
    accent: hsl(
      accentHue,
      accentHue > 60 && accentHue < 320 ? 0.52 : 0.82,
      accentHue > 60 && accentHue < 190 ? 0.52 : 0.64,
    ),
    accentLight: hsl(accentHue + 8, 0.78, 0.83),
    iris: hsl(accentHue, 0.75, 0.45),
  } satisfies Record<string, Vec>;
}

/** The shiny look: which of red, green and blue each takes its value from, and how bright it is then (0x7F: as before). */
function shinyOf({ family, types }: Kin) {
  const { one } = chooser(family + 7000);
  // The seed is the family alone, so a whole line swaps its colours in the same way. The closing 3
  // leaves the fourth channel where it is.
  const route = [...one([2, 1, 0], [1, 2, 0], [2, 0, 1]), 3];
  // Swapping channels hardly shows on a coat whose channels are nearly equal. Such types get a
  // tint instead: red up by about a third, blue down by about as much.
  const grey = natureOf(types[0]).colour[1] < 0.3;
  return grey ? { route, red: 0xa8, green: 0x8c, blue: 0x58 } : { route, red: 0x86, green: 0x80, blue: 0x84 };
}

/**
 * Draws from two choosers. The one seeded by family gives what a line keeps through all its
 * stages, such as bulk, eyes and markings; `varied` also takes in form and branch, so that
 * relatives on different branches can differ in headwear and back.
 */
export function genesOf(kin: Kin) {
  const { family, form, types, familyTypes, growth } = kin;
  const { between, one } = chooser(family);
  // Flying counts even as the founder's second type and then gives the winged plan, but Bug and
  // Water founders keep the plans of their first type.
  const flies =
    familyTypes.includes("Flying") && !familyTypes.includes("Bug") && !familyTypes.includes("Water");
  const { plans, ears } = natureOf(flies ? "Flying" : familyTypes[0]);
  const varied = chooser(family * 31 + (form + kin.branch) * 977 + 11);
  // With a single type, both are the same nature.
  const [first, last] = [natureOf(types[0]), natureOf(types.at(-1))];
  // The entries are evaluated from top to bottom, which fixes the order of the draws. The collar
  // is drawn last from `varied` because only grown stages draw it; placed earlier, it would change
  // their other draws. The plan uses no roll: family 19 with five plans gives (19 + 1) % 5, the
  // first one.
  return {
    ...kin,
    ...paletteOf(kin),
    plan: plans[(family + Math.floor(family / 16)) % plans.length]!,
    bulk: between(0.88, 1.2),
    legs: between(0.7, 1.25),
    neck: between(0, 1),
    cheeks: between(0, 0.2),
    snout: one(0, 0.1, 0.2, 0.3) * (0.7 + growth * 0.6),
    tail: one<Tail>("puff", "brush", "leaf", "club", "fan", "curl", "thick", "brush"),
    pattern: one("stripes", "spots", "saddle", "stripes", "spots", "plain"),
    mask: one("muzzle", "heart", "blaze", "cap", "heart", "patches"),
    eyes: one("bead", "round", "tall", "tall", "round"),
    eyeGap: between(23, 30),
    mouth: one("smile", "cat", "open", "fang", "cat"),
    tempo: one(48, 54, 60, 72),
    ears: varied.one(...ears),
    crown: varied.one(...(types[0] === "Normal" ? last : first).crowns),
    back: varied.one(...last.backs),
    collar: growth > 0.7 ? varied.one("ruff", "petals", "scarf", undefined) : undefined,
    glossy: types.some((type) => ["Steel", "Ice", "Water", "Bug"].includes(type)),
    shiny: shinyOf(kin),
  } as const;
}

/**
 * Taken from genesOf itself, so a gene added there is known to the drawing code at once.
 */
export type Genes = ReturnType<typeof genesOf>;
