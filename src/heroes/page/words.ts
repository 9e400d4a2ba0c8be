/** The Customize page's sentences that depend on who is shown. */

import { listing } from "../../rules/listing.ts";
import type { GameId } from "../../settings/games.ts";
import { fieldHero, hero } from "../catalogue/catalogue.ts";
import type { Hero, ImportedHero } from "../catalogue/hero-record.ts";
import { MOTION_GROUP, type Motion } from "../catalogue/motions.ts";
import { ROLES } from "../catalogue/roles.ts";
import type { HeroLooks, HeroMotion } from "../customize/answers.ts";
import type { CharacterEntry } from "../import/character.ts";
import { storyHero } from "../looks/looks-record.ts";
import { onlineLook } from "../online/look.ts";

/** A pace nearer to 1 isn't worth a word. */
const NOTABLE_PACE = 0.005;

const labelOf = (id: string): string => hero(id)?.label ?? id;
export const fieldLabel = (game: GameId): string => labelOf(fieldHero(game));

export const animationName = ({ clips }: ImportedHero, index: number): string =>
  clips[index]?.name || `Animation ${index + 1}`;

export function motionLabel(shown: Hero, { id, label }: Motion): string {
  const role = ROLES.find((one) => one.id === id);
  const own = shown.imported && role ? shown.roles[role.id] : null;
  return shown.imported && own !== null ? `${label}: ${animationName(shown, own)}` : label;
}

export function groupLabel(shown: Hero, group: Motion["group"], game: GameId): string {
  if (!shown.imported || group === "own") return MOTION_GROUP[group];
  return group === "field" ? `${fieldLabel(game)}'s field moves` : "Wes's battle moves";
}

export function motionNote(
  shown: Hero,
  { from, own, pace = 1 }: Omit<HeroMotion, "clip">,
  { game, wesMoves }: { game: GameId; wesMoves: boolean },
): string {
  if (shown.imported && own !== undefined) {
    const paced = `, played at ${Math.round(pace * 100)}% to last as long as ${fieldLabel(game)}'s, so it moves at the usual speed`;
    return `Its own animation "${animationName(shown, own)}", as the story plays it${Math.abs(pace - 1) >= NOTABLE_PACE ? paced : ""}.`;
  }
  if (!from) return "";
  const moves = `${labelOf(from)}'s moves, on ${shown.label}.`;
  if (wesMoves || shown.imported) return moves;
  return `${shown.label}'s model has no motion of its own for this: these are ${moves}`;
}

/** A button that makes the shown hero someone, and the sentence under it. */
export type Casting = { button: string; isCast: boolean; note: string };

export function onlineCasting({ id, label }: Hero, looks: HeroLooks): Casting {
  const { hero: battler } = onlineLook(looks, looks.saveHero, looks.heroes);
  const isChosen = battler === looks.online;
  if (battler === id) {
    const note = `Other players see you as ${label}${isChosen ? "" : ", your save's hero,"} in these colours.`;
    return { button: `You battle online as ${label}`, isCast: true, note };
  }
  const who = `${labelOf(battler)}${isChosen ? "" : ", your save's hero"}`;
  const note = `Online, you battle as ${who}. Other players see you in your colours.`;
  return { button: `Battle online as ${label}`, isCast: false, note };
}

/** Why the story can't be played as a character, where that is known beforehand. */
export function storyObstacle({ id, label }: Hero, { imported }: HeroLooks): string | null {
  const entry = imported.find((one) => one.id === id);
  return entry && !entry.joints ? `${label} has no skeleton, so it can't play the story.` : null;
}

function storyNote(looks: HeroLooks): string {
  const player = hero(storyHero(looks, looks.game));
  if (!player || storyObstacle(player, looks)) {
    const saved = hero(looks.saveHero);
    return `Each save plays as the hero it was made with${saved ? ` (yours: ${saved.label})` : ""}.`;
  }
  const place = player.imported ? ` in ${fieldLabel(looks.game)}'s place` : "";
  return `Every save, new or old, plays as ${player.label}${place}, whoever it was made with. A New Game doesn't ask.`;
}

export function storyCasting({ id, label }: Hero, looks: HeroLooks): Casting {
  const isCast = storyHero(looks, looks.game) === id;
  return { button: `${isCast ? "You play" : "Play"} the story as ${label}`, isCast, note: storyNote(looks) };
}

export const appearanceNote = ({ vehicle }: Hero): string =>
  vehicle
    ? "The motorcycle's colours apply the next time you launch the game. Classic restores its original colours."
    : "Rui's colours apply the next time you launch the game. Classic restores her original colours.";

const names = (ids: string[]): string => listing(ids.map(labelOf));

/** Of a preset's heroes that this game has, and those it hasn't. */
export const presetNote = (here: string[], away: string[]): string =>
  [
    here.length && `${names(here)} now ${here.length > 1 ? "have" : "has"} the shared colours.`,
    away.length &&
      `${names(away)} ${away.length > 1 ? "aren't" : "isn't"} in this game: the colours are kept for the other one.`,
  ]
    .filter(Boolean)
    .join(" ");

const counted = (count: number, word: string): string =>
  `${count.toLocaleString()} ${word}${count === 1 ? "" : "s"}`;

export function figuresOf({ triangles, joints, clips, materials, bytes }: CharacterEntry): string {
  const counts = [
    counted(triangles, "triangle"),
    counted(joints, "joint"),
    counted(clips.length, "animation"),
  ];
  const sizes = [...new Set(materials.map(({ width, height }) => `${width}×${height}`))].join(", ");
  const textures = sizes && `, textures ${sizes}`;
  const size = bytes < 2 ** 20 ? `${Math.ceil(bytes / 1024)} KB` : `${(bytes / 2 ** 20).toFixed(1)} MB`;
  return `${counts.join(", ")}${textures}. ${size} in the game's format.`;
}
