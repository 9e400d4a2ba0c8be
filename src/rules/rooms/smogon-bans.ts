/** Smogon's other bans of Gen 3 OU, in the game's numbers. */
import type { Member, Naming } from "./members.ts";

const SPEED_BOOST = 3;
const STURDY = 5;
const SAND_VEIL = 8;
const STATIC = 9;
const COMPOUND_EYES = 14;
const SHADOW_TAG = 23;
const MAGNET_PULL = 42;
const SOUNDPROOF = 43;
const HYPER_CUTTER = 52;
const ARENA_TRAP = 71;

/** The first and second ability of every species that can have one these bans ask about. */
const ABILITIES: readonly [species: number[], abilities: number[]][] = [
  [[27, 28, 344, 345], [SAND_VEIL]], // Sandshrew, Cacnea
  [
    [50, 51],
    [SAND_VEIL, ARENA_TRAP],
  ], // Diglett
  [
    [81, 82],
    [MAGNET_PULL, STURDY],
  ], // Magnemite
  [
    [100, 101],
    [SOUNDPROOF, STATIC],
  ], // Voltorb
  [[122, 370, 371, 372], [SOUNDPROOF]], // Mr. Mime, Whismur
  [[193], [SPEED_BOOST, COMPOUND_EYES]], // Yanma
  [[202, 360], [SHADOW_TAG]], // Wobbuffet, Wynaut
  [[207], [HYPER_CUTTER, SAND_VEIL]], // Gligar
  [[302], [SPEED_BOOST]], // Ninjask
  [[320], [STURDY, MAGNET_PULL]], // Nosepass
  [[332], [HYPER_CUTTER, ARENA_TRAP]], // Trapinch
];

const SMEARGLE = 235;
const INGRAIN = 275;
const BATON_PASS = 226;
const QUICK_CLAW = 183;
/** Block, Mean Look, Spider Web. */
const TRAPPING_MOVES = [335, 212, 169];
const TRAPPING_ABILITIES = [ARENA_TRAP, MAGNET_PULL, SHADOW_TAG];
/** Sand-Attack, Smokescreen, Kinesis, Flash, Mud-Slap. */
const ACCURACY_DROPS = [28, 108, 134, 148, 189];

type Boosts = { moves: readonly number[]; items: readonly number[] };

/** Agility, Dragon Dance, AncientPower, Silver Wind; the Salac and Starf Berries. */
const SPEED_BOOSTS: Boosts = { moves: [97, 349, 246, 318], items: [170, 174] };
/** The status moves and Berries that raise their user's stats. */
const STAT_BOOSTS: Boosts = {
  moves: [151, 97, 133, 112, 187, 339, 347, 322, 174, 111, 349, 74, 106, 336, 334, 96, 159, 14, 294, 110],
  items: [172, 169, 168, 171, 170, 174],
};

/** 0 where no ban asks about it. A hidden ability is looked at as the first. */
function abilityOf({ species, wire }: Member): number {
  if (!wire) return 0;
  const [first = 0, second] = ABILITIES.find(([family]) => family.includes(species))?.[1] ?? [];
  return wire.abilitySlot === 1 && second ? second : first;
}

const waysTo = ({ moves, items }: Boosts, one: Member): number =>
  one.moves.filter((move) => moves.includes(move)).length +
  Number(items.includes(one.item)) +
  Number(abilityOf(one) === SPEED_BOOST);

export function* smogonProblems(party: readonly Member[], name: Naming): Generator<string> {
  let boostingPassers = 0;
  for (const one of party) {
    const { species, item, moves } = one;
    const who = name.species(species);
    const ability = abilityOf(one);
    if (ability === SAND_VEIL) yield `${who} has Sand Veil, which isn't allowed.`;
    if (ability === SOUNDPROOF) yield `${who} has Soundproof, which isn't allowed.`;
    if (item === QUICK_CLAW) yield `${who} holds ${name.item(item)}, which isn't allowed.`;
    if (species === SMEARGLE && moves.includes(INGRAIN)) yield `Smeargle can't have ${name.move(INGRAIN)}.`;

    const trap = moves.find((move) => TRAPPING_MOVES.includes(move));
    const drop = moves.find((move) => ACCURACY_DROPS.includes(move));
    if (drop && (trap || TRAPPING_ABILITIES.includes(ability))) {
      yield `${who} can trap and has ${name.move(drop)}: a trapping move or ability with a sure accuracy drop isn't allowed.`;
    }

    if (!moves.includes(BATON_PASS)) continue;
    if (trap) yield `${who} has Baton Pass with ${name.move(trap)}, which isn't allowed.`;
    if (waysTo(SPEED_BOOSTS, one))
      yield `${who} has Baton Pass and a way to boost its Speed, which isn't allowed.`;
    const boosts = waysTo(STAT_BOOSTS, one);
    if (boosts > 1)
      yield `${who} has Baton Pass and more than one way to boost its stats, which isn't allowed.`;
    if (boosts === 1 && ++boostingPassers > 1) {
      yield "More than one Pokémon has Baton Pass and a way to boost its stats, which isn't allowed.";
    }
  }
}
