/*
 * Turns one line of the game's output into the activity object for Discord. parseLine drops what
 * isn't a presence line and fills gaps with empty text or 0; activity then lets an online battle
 * go before the game's own line and picks texts and picture from the place tables. Nothing is kept
 * between calls, so the same line and options give the same result.
 */
import { recordOf, textOf } from "../../rules/values.ts";
import { AREA_IMAGES, lookUp, PLACE_IMAGES, PLACE_NAMES, XD_PLACE_IMAGES } from "./places.ts";

/** From what the game says the player is doing to the activity that Discord shows. */

const PREFIX = "[presence] ";
const MODES = ["boot", "movie", "field", "scene", "battle", "menu"] as const;

/** The lengths of text that Discord takes. */
const SHORTEST = 2;
const LONGEST = 128;

/** Names are in the game's capitals; what the line leaves out is empty or 0. */
export type PresenceLine = {
  mode: (typeof MODES)[number];
  place: string;
  area: number;
  /** False in Battle Mode. */
  story: boolean;
  lead: string;
  level: number;
  opponent: string;
};

/**
 * Told apart by whether the key watching exists, not by its value: an empty list still means
 * watching. A null opponent means that nobody has joined yet.
 */
export type OnlinePresence = { watching: readonly string[] } | { opponent: string | null };

type Options = {
  startedAt?: number;
  online?: OnlinePresence | null;
  gameName?: string;
  /** Whether area numbers are Colosseum's. */
  areaImages?: boolean;
  /** Whether the application is XD's own, with its own pictures. */
  xdArt?: boolean;
  launcherUrl?: string | null;
  discordUrl?: string | null;
};

/**
 * A missing field is fine here: activity leaves out the text, shows the logo for a missing picture
 * and captions it with the game's name.
 */
type Shown = { details?: string; state?: string; image?: string; caption?: string };

export function parseLine(line: string): PresenceLine | null {
  if (!line.startsWith(PREFIX)) return null;
  try {
    const told = recordOf(JSON.parse(line.slice(PREFIX.length)));
    // Finding the mode in the list, rather than testing for it, gives the narrowed type and also
    // turns down values that aren't text.
    const mode = MODES.find((known) => known === told.mode);
    if (!mode) return null;
    return {
      mode,
      place: textOf(told.place),
      area: Number(told.area) || 0,
      story: Boolean(told.story),
      lead: textOf(told.lead),
      level: Number(told.level) || 0,
      opponent: textOf(told.opponent),
    };
  } catch {
    // A line cut off in the middle of its JSON counts as no presence line, so the caller keeps the
    // last one it had.
    return null;
  }
}

/**
 * Lowers everything, then raises a letter at the start or after a blank, dot or hyphen. An
 * apostrophe isn't among them, so "KAMINKO'S HOUSE " becomes "Kaminko's House", and "S.S. LIBRA"
 * becomes "S.S. Libra".
 */
export const titleCase = (text = ""): string =>
  text
    .toLowerCase()
    .replace(/(?<=^|[\s.-])\p{L}/gu, (letter) => letter.toUpperCase())
    .trim();

const placeName = (place: string): string => lookUp(PLACE_NAMES, place) ?? titleCase(place);

function placeImage({ place, area }: PresenceLine, { areaImages = true, xdArt }: Options) {
  if (xdArt) return lookUp(XD_PLACE_IMAGES, place);
  return lookUp(PLACE_IMAGES, place) ?? (areaImages ? AREA_IMAGES[area] : undefined);
}

function onlineState(online: OnlinePresence): string {
  if (!("watching" in online)) {
    return online.opponent ? `Battling ${online.opponent}` : "Waiting for a challenger";
  }
  return online.watching.length === 2 ? `Watching ${online.watching.join(" vs ")}` : "Watching a battle";
}

function shownOf(game: PresenceLine, options: Options): Shown {
  const { mode, story, level, opponent } = game;
  if (mode === "movie") return { details: "Watching a cutscene" };
  if (mode === "menu") return { details: "In the menus" };
  if (mode === "boot") return { details: "Starting up" };
  const place = placeName(game.place);
  // Needs the story, a name and a level above 0; otherwise it is empty, and fitted drops it.
  const lead = story && game.lead && level ? `Lead: ${titleCase(game.lead)}, Lv. ${level}` : "";
  const image = placeImage(game, options);
  // Without a picture there is no caption either, so that the logo is captioned with the game's
  // name and not with a place.
  const caption = image && place;
  if (mode === "battle") {
    return {
      details: story ? place || "In a battle" : "Battle Mode",
      state: opponent ? `Battling ${titleCase(opponent)}` : "In a battle",
      image,
      caption: lead || caption,
    };
  }
  // In the field or a scene, an empty place means that the game hasn't named one yet. The area may
  // still have given a picture.
  if (!place) return { details: "Starting up", image };
  return { details: place, state: mode === "field" ? lead : "Watching a cutscene", image, caption };
}

/** A text field for Discord, which refuses the whole activity over one that is null or too short. */
const fitted = <Key extends string>(key: Key, text = "") =>
  text.length < SHORTEST ? {} : { [key]: text.slice(0, LONGEST) };

export function activity(game: PresenceLine | null, options: Options = {}) {
  const { startedAt, online, gameName = "Pokémon Colosseum", launcherUrl, discordUrl } = options;
  let shown: Shown = {};
  // Online goes first: the game's line may still say "menu" while a battle is being set up.
  if (online) shown = { details: "Online battle", state: onlineState(online), image: "quarn_colosseum" };
  else if (game) shown = shownOf(game, options);
  const buttons = [
    { label: "Play it on PC", url: launcherUrl },
    { label: "Join the Discord", url: discordUrl },
  ].filter(({ url }) => url);
  return {
    ...fitted("details", shown.details),
    ...fitted("state", shown.state),
    ...(startedAt !== undefined && { timestamps: { start: startedAt } }),
    assets: {
      large_image: shown.image ?? "logo",
      ...fitted("large_text", shown.caption || gameName),
      small_image: "launcher",
      small_text: "Played with Quarn Launcher",
    },
    ...(buttons.length > 0 && { buttons }),
  };
}
