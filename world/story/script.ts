/** A game's story, before either disc's layout: its trainers, their teams and its battles in order. */
import type { GameId } from "../../src/settings/games.ts";
import { dice } from "../bytes.ts";
import { allSpecies, type Species, speciesOf } from "../creatures/facts/facts.ts";
import { CLASS, MODELS, personName, STORY_PLACES, shadowsOf } from "./cast.ts";

/** Without `traits` the game rolls its nature, gender and IVs. */
export type Pokemon = {
  species: Species;
  level: number;
  item: number;
  moves: number[];
  /**
   * The id from `shadowsOf`, or 0 for an ordinary Pokémon.
   */
  shadow: number;
  /**
   * One `iv` serves for all stats, while `evs` has one value for each. Gender 2 stands for
   * genderless.
   */
  traits: { nature: number; gender: number; iv: number; evs: number[] } | null;
};
/**
 * `kind` is an index into CLASSES, and `model` counts from 1.
 */
type Person = { name: string; kind: number; model: number };
/** `deck` is XD's. Trainers that hold one `team` share its rows. */
export type Trainer = Person & { deck: 1 | 2 | 6; team: Pokemon[] };
type Floor = { name: string; area: number };
/**
 * `kind` is one of KIND here, not a class, and `floor` is an index into the script's floors. The
 * trainers must be the very objects in the script's list, as the disc's writers look them up with
 * indexOf.
 */
type Battle = { kind: number; floor: number; trainers: Trainer[] };
export type Script = { trainers: Trainer[]; floors: Floor[]; battles: Battle[] };

const KIND = { story: 1, boss: 2, challenge: 3, mountain: 8 };
const HELD = [139, 142, 141, 183, 196, 198, 200, 219];
/**
 * The level of the first seat, and the one that the last seats come up to.
 */
const LEVELS = { colosseum: [24, 60], xd: [6, 52] } as const;
const GENDERLESS = 255;

const strength = ({ stats }: Species): number => stats.reduce((sum, stat) => sum + stat);

/**
 * People and teams draw from one dice and one count of names, so a roll or a person added anywhere
 * changes what comes after it.
 */
function casting(seed: number) {
  const roll = dice(seed);
  // Some species are on the disc without anybody bringing them.
  const byStrength = allSpecies()
    .filter(({ national }) => national % 10 !== 1)
    .sort((a, b) => strength(a) - strength(b));
  // A copy, because `six` takes species out of it while `fitting` needs the whole list.
  const unseen = [...byStrength];
  let people = 0;

  function pokemon(species: Species, level: number, trained = false, shadow = 0): Pokemon {
    const known = species.levelUp.filter((move) => move.level <= level).map(({ move }) => move);
    // The rate is compared with a roll below 254, so a rate of 0 gives gender 0 and one of 254
    // gives gender 1. Genderless species don't roll.
    const gender = species.gender === GENDERLESS ? 2 : Number(roll(254) < species.gender);
    // Stats that tie for the highest each get 80. With one highest among six that makes 80 + 5 *
    // 20 = 180.
    const evs = species.stats.map((stat) => (stat === Math.max(...species.stats) ? 80 : 20));
    const traits = trained ? { nature: roll(25), gender, iv: 10 + roll(22), evs } : null;
    return {
      species,
      level,
      item: trained ? HELD[roll(HELD.length)]! : 0,
      moves: [...new Set(known)].slice(-4),
      shadow,
      traits,
    };
  }
  // Level 30 picks from index 126 to 215. At high levels the cap takes over; it has a roll of its
  // own, so that teams still differ, and it leaves the 15 strongest out. The list needs at least
  // 75 species, or the index could fall below 0.
  const fitting = (level: number): Species =>
    byStrength[Math.min(Math.floor(level * 4.2) + roll(90), byStrength.length - 16 - roll(60))]!;
  return {
    roll,
    pokemon,
    // The name uses the count before it goes up and the model the count after: the first person is
    // name 0 with model 1 + 7 % 24 = 8. As 7 and 24 share no factor, any 24 people in a row have
    // 24 different models.
    person(kind = 1 + roll(CLASS.lastCommon)): Person {
      return { name: personName(people++), kind, model: 1 + ((people * 7) % MODELS) };
    },
    team: (size: number, level: number, trained = false): Pokemon[] =>
      Array.from({ length: size }, () => pokemon(fitting(level), level + roll(3), trained)),
    /** Six of one level, from the weakest species to the strongest, so that each is met somewhere. */
    six: (level: number): Pokemon[] =>
      Array.from({ length: 6 }, () => pokemon(unseen.shift() ?? fitting(level), level, true)),
  };
}

export function scriptOf(game: GameId): Script {
  const cast = casting(game === "xd" ? 2005 : 2003);
  const floors: Floor[] = STORY_PLACES[game].map(([name, area]) => ({ name, area }));
  const script: Script = { trainers: [], floors, battles: [] };
  // Gives back the stored object, which is what `fight` must be handed. The same person added
  // twice becomes two trainers with one name and model but different teams.
  const add = (person: Person, team: Pokemon[], deck: Trainer["deck"] = 1): Trainer => {
    script.trainers.push({ ...person, team, deck });
    return script.trainers.at(-1)!;
  };
  const fight = (kind: number, floor: number, ...trainers: Trainer[]) =>
    script.battles.push({ kind, floor, trainers });

  // One seat for each trainer of a place, the last of them its boss.
  const seats = STORY_PLACES[game].flatMap(([, , count], floor) =>
    Array.from({ length: count }, (_, i) => ({ floor, boss: i === count - 1 })),
  );
  const shadows = shadowsOf(game);
  // Spreads the Shadow Pokémon evenly and leaves seat 0 without one. There must be more seats than
  // Shadow Pokémon, or two would fall on one seat and the Map would keep only the later.
  // Colosseum's 48 on 126 seats stand at 1, 3, 6 and so on to 123.
  const shadowAt = new Map(
    shadows.map((shadow, i) => [1 + Math.floor((i * (seats.length - 1)) / shadows.length), shadow]),
  );
  const [lowest, highest] = LEVELS[game];
  // Kept back until the loop is done, so that rematches follow all first meetings.
  const rematches: (() => void)[] = [];
  for (const [seat, { floor, boss }] of seats.entries()) {
    const level = Math.round(lowest + ((highest - lowest) * seat) / seats.length);
    const shadow = shadowAt.get(seat);
    const person = cast.person(shadow && floor > 3 ? (boss ? CLASS.admin : CLASS.peon) : undefined);
    // Two to four Pokémon as the story goes on and one more for a boss: at most five, which leaves
    // room for the Shadow Pokémon in a team of six.
    const own = cast.team(2 + Number(boss) + Math.floor((seat * 2.5) / seats.length), level, boss);
    // The rematch below uses this same object again, by which XD's decks know it for one Pokémon.
    const dark = shadow ? [cast.pokemon(speciesOf(shadow.national), level + 2, false, shadow.id)] : [];
    // At seats 8, 27, 46 and so on a second trainer joins the battle.
    const beside = seat % 19 === 8 ? [add(cast.person(), cast.team(2, level))] : [];
    fight(boss ? KIND.boss : KIND.story, floor, add(person, [...own, ...dark]), ...beside);
    // Once it is snagged, another stands in its place.
    if (shadow && game === "colosseum")
      fight(KIND.story, floor, add(person, [...own, ...cast.team(1, level)]));
    if (seat % 8 === 0)
      rematches.push(() => fight(KIND.story, floor, add(person, cast.team(4, level + 18, true))));
    // Whoever got away with one is met again in the last place.
    if (shadow && shadow.id % 10 === 4)
      rematches.push(() =>
        fight(KIND.story, seats.at(-1)!.floor, add(person, [...cast.team(3, highest), ...dark])),
      );
  }
  for (const rematch of rematches) rematch();

  // `push` gives the new length, so one less is the new floor's index.
  const mountain = floors.push({ name: "MT.BTL", area: game === "xd" ? 4 : 7 }) - 1;
  for (let i = 1; i <= 100; i++) {
    // XD climbs from level 9 to 69. The hundred teams ask for 600 Pokémon; when `unseen` runs out,
    // `six` goes on with `fitting`.
    const team = game === "xd" ? cast.six(9 + Math.floor(i * 0.6)) : cast.six(50);
    fight(KIND.mountain, mountain, add(cast.person(i % 10 ? undefined : CLASS.keeper), team, 2));
  }
  const arena = floors.push(game === "xd" ? { name: "", area: 0 } : { name: "QUARN COLOSSEUM", area: 9 }) - 1;
  for (let i = 1; i <= 28; i++)
    fight(KIND.challenge, arena, add(cast.person(i % 4 ? undefined : CLASS.champion), cast.six(100), 6));

  // In no battle: two who share one team, and one whom nobody translated.
  const shared = cast.team(3, 30);
  // `shared` is passed on as the same array and not copied, for the disc's writers tell teams and
  // Pokémon apart by identity.
  for (const person of [cast.person(), cast.person(), { ...cast.person(), name: "テスト" }])
    add(person, shared);
  return script;
}
