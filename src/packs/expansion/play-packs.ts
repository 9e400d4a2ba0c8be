/** The expansion file of one play: a story's, a room's, or the player's own models alone. */
import { join } from "node:path";
import { u16 } from "../../formats/bytes.ts";
import {
  COLOSSEUM_RULES,
  FIRST_LATER_ITEM,
  FIRST_LATER_ROW,
  isPackSpecies,
  speciesFromColosseum,
  speciesToColosseum,
} from "../../generations/numbering.ts";
import { confirmed } from "../../main/dialogs.ts";
import { attempt } from "../../main/files/files.ts";
import { writeTrouble } from "../../main/files/write-trouble.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame, config, supports } from "../../main/preferences.ts";
import { asError, refused, type TaskError } from "../../main/tasks/task-error.ts";
import { mainWindow } from "../../main/window/window.ts";
import { validateRom } from "../../port/disc-check.ts";
import { packsFileLimit } from "../../port/probes.ts";
import { type GenerationSettings, learnsetGeneration, normalize } from "../../rules/generations.ts";
import { roomSettings } from "../../rules/rooms/room-settings.ts";
import { itemGeneration, MOVE_LAST } from "../../rules/team-sets.ts";
import { currentSaveDirectory } from "../../saves/cards.ts";
import { newestCopy } from "../../saves/model/card.ts";
import { allPlaces, bytesAt, isOccupied } from "../../saves/model/places.ts";
import { type PokemonFields, read } from "../../saves/pokemon/record.ts";
import type { Settings } from "../../settings/settings.ts";
import { keepRows } from "../folder/kept-rows.ts";
import { hasPackEntries } from "../folder/read-packs.ts";
import { modelLooks, ownModelsOn } from "../models/sources.ts";
import { pokemonPacksDirectory, problemText } from "../pack-pokemon.ts";
import { withFairyType } from "../playable-settings.ts";
import { readPokemonPacks } from "../pokemon-packs.ts";
import { packsDisc } from "../tables.ts";
import { type Chunk, fileSize, writeChunks } from "./chunks.ts";
import { type Compiled, compile, keepSprites } from "./compile.ts";
import type { SpriteSet } from "./sprite-store.ts";

const MB = 1024 * 1024;
const RELEARNER: Chunk = { tag: "RELN", body: new Uint8Array() };

export type PlayPacks = {
  file: string | null;
  /** Which later generations the game has and plays by: none where they couldn't be made. */
  rules: GenerationSettings;
  /** How many Pokémon of the player's own packs it holds. */
  own: number;
  /** Whether it holds a later generation's. */
  later: boolean;
  sprites: SpriteSet[];
};

type Contents = Compiled &
  Pick<PlayPacks, "rules"> & {
    /** The species numbers of the Pokémon in it. */
    added: number[];
    /** The later moves that the game has with it. */
    moves: number[];
    /** What is wrong with the first of a pack that was left out. */
    fault: string;
  };

type Play = {
  disc: string;
  folder: string;
  battle?: { rules: unknown } | null;
  /** Others play along, in a battle or a co-op story. */
  shared?: boolean;
  /** It is a co-op host's save that is played. */
  guest?: boolean;
  settings: Settings;
  /** The checkout that plays. */
  root?: string;
  /** What the player has agreed to in this play still holds. */
  restarted?: boolean;
};

const NOTHING: Contents = {
  chunks: [],
  sprites: [],
  problems: [],
  rules: normalize({}),
  added: [],
  moves: [],
  fault: "",
};

/** Stands alone too, after Cancel. */
const AWAY =
  "To have all of your save's Pokémon in the game, turn their generations on under Settings → Later generations, and put their packs back into the packs folder.";

const RULES_AWAY =
  "To have them in the game, turn their generations and battle rules on under Settings → Later generations.";

/** What the player plays on without, until the next press of Play. */
const agreed = { species: new Set<number>(), carried: false };

/** One thing that the file may hold, and what the log calls it when it can't be read. */
type Plan = {
  what: string;
  rules: GenerationSettings;
  packs?: true;
  /** What happens without it: "played" goes on, "asked" does so unless the save has such Pokémon, "refused" never. */
  without: "played" | "asked" | "refused";
};

const isPlain = (rules: GenerationSettings): boolean =>
  rules.battleRules === COLOSSEUM_RULES &&
  learnsetGeneration(rules) === COLOSSEUM_RULES &&
  !rules.generationPokemon.length &&
  !rules.mechanics.length;

/** The fullest first. A save with later Pokémon should keep them when only its packs can't be read. */
function plansFor({ battle, shared, settings, root }: Omit<Play, "disc" | "folder">): Plan[] {
  const plain = normalize({});
  const asked = battle ? roomSettings(battle.rules) : withFairyType(settings, root);
  const rules = supports("generations") ? asked : plain;
  const plans: Plan[] = [];
  // Packs that can't be listed are tried all the same, so that the log says why they are missing.
  if (!battle && supports("pokemonPacks") && hasPackEntries(pokemonPacksDirectory(), { unreadable: true }))
    plans.push({ what: "Pokémon packs", rules, packs: true, without: "asked" });
  // Games that play together must compute every battle alike.
  if (!isPlain(rules))
    plans.push({ what: "Later generations", rules, without: shared ? "refused" : "asked" });
  else if (ownModelsOn(root))
    plans.push({ what: "Your models of the game's own Pokémon", rules, without: "played" });
  return plans;
}

/** Whether the player's packs and settings add anything to the chosen game's Pokémon. */
export const storyHasMore = (): boolean =>
  plansFor({ settings: config.settings }).some(({ without }) => without !== "played");

/** Fails with the sentence for a disc that a battle by these rules needs and hasn't got. */
export function requireBattleDiscs(rules: unknown): void {
  const disc = validateRom(config.rom, activeGame().id);
  const plans = plansFor({ battle: { rules }, shared: true, settings: config.settings });
  if (plans.some(({ without }) => without === "refused")) packsDisc(disc);
}

const spritesIn = (folder: string): string => join(folder, "sprites");

/** Draws the sprites of newly made models, for which the next play would wait. It still does where this fails. */
export async function drawForPlays(folder: string): Promise<void> {
  try {
    const disc = packsDisc(validateRom(config.rom, activeGame().id));
    const loaded = await readPokemonPacks(disc, config.settings);
    await keepSprites(loaded, { ...modelLooks(), spriteFolder: spritesIn(folder) });
  } catch (error) {
    log(`Your Pokémon's sprites are drawn when you play (${asError(error).message}).`);
  }
}

async function contentsOf({ rules, packs }: Plan, { disc, folder, root }: Play): Promise<Contents> {
  const loaded = await readPokemonPacks(packsDisc(disc), rules, {
    respectBinary: false,
    packs: packs === true,
    root,
  });
  const compiled = await compile(loaded, { ...modelLooks(root), spriteFolder: spritesIn(folder) });
  if (loaded.pokemon.length) keepRows(activeGame().id, loaded.rows);
  for (const problem of loaded.problems) log(`Not loaded: ${problemText(problem)}`);
  for (const problem of compiled.problems) log(`Left out: ${problemText(problem)}`);
  const counts = [
    loaded.pokemon.length && `${loaded.pokemon.length} from your packs`,
    loaded.generationPokemon.length && `${loaded.generationPokemon.length} from later generations`,
  ].filter(Boolean);
  if (counts.length) log(`Pokémon added to the game: ${counts.join(" and ")}.`);
  return {
    ...compiled,
    rules,
    added: [...loaded.pokemon, ...loaded.generationPokemon].map(({ id }) => id),
    moves: loaded.built.moves.map(({ id }) => id),
    fault: loaded.problems.map(problemText)[0] ?? "",
  };
}

const stopsPlay = (error: TaskError) => Object.assign(error, { stopsPlay: true });

async function write(file: string, chunks: readonly Chunk[], root: string): Promise<void> {
  const [size, limit] = [fileSize(chunks), packsFileLimit(root)];
  if (size > limit) {
    throw stopsPlay(
      refused(
        `The Pokémon for this game come to ${Math.ceil(size / MB)} MB, more than the ${limit / MB} MB the game can read, so it wasn't started: choose fewer generations or models under Settings → Later generations, or take a pack out of the packs folder.`,
      ),
    );
  }
  try {
    await writeChunks(file, chunks);
  } catch (error) {
    const trouble = writeTrouble(error, file);
    throw stopsPlay(
      trouble.noReport
        ? trouble
        : refused(
            `The file with this game's Pokémon couldn't be written (${trouble.message}), so it wasn't started. Check that the drive has free space, then play again.`,
          ),
    );
  }
}

/** Whether a Pokémon knows a move or holds an item that the game won't have. */
function carriesMore({ moves, rules }: Contents, pokemon: PokemonFields): boolean {
  const { item } = pokemon;
  return (
    pokemon.moves.some(({ id, shadow }) => !shadow && id > MOVE_LAST && !moves.includes(id)) ||
    (item >= FIRST_LATER_ITEM && itemGeneration(item) > rules.battleRules)
  );
}

/** What of the save the game won't know: the species, and how many of the others carry what it won't have. */
function unknownInSave(contents: Contents): { species: number[]; carrying: number } {
  const game = activeGame().id;
  const firstLater = speciesFromColosseum(game, FIRST_LATER_ROW);
  const save = attempt(() => newestCopy(currentSaveDirectory(), game));
  const unknown = { species: [] as number[], carrying: 0 };
  if (!save) return unknown;
  for (const spot of allPlaces(save.ctx).filter(isOccupied)) {
    const species = u16(spot.buffer, spot.at);
    const isLater = isPackSpecies(species) || species >= firstLater;
    if (isLater && !contents.added.includes(speciesToColosseum(game, species))) unknown.species.push(species);
    else if (carriesMore(contents, read(game, bytesAt(save.ctx, spot)))) unknown.carrying++;
  }
  return unknown;
}

/** Asks before a story whose save has what the game won't know; `missing` says what couldn't be read. */
async function askToGoWithout(contents: Contents, missing: string): Promise<void> {
  const unknown = unknownInSave(contents);
  const species = unknown.species.filter((one) => !agreed.species.has(one));
  const carrying = agreed.carried ? 0 : unknown.carrying;
  if (!species.length && !carrying) return;
  const why =
    missing || (species.some(isPackSpecies) && contents.fault) || (species.length ? AWAY : RULES_AWAY);
  const carried = carrying === 1 ? "knows a move or holds an item" : "know moves or hold items";
  const detail = [
    species.length && `Your save has ${species.length} of them, which the game won't know.`,
    carrying &&
      `${carrying} of your save's Pokémon ${carried} that the game doesn't have with these settings.`,
    why,
  ];
  const question = {
    message: species.length
      ? "Play without your packs' and later generations' Pokémon?"
      : "Play without later generations' moves and items?",
    detail: detail.filter(Boolean).join(" "),
    button: "Play without them",
  };
  if (!(await confirmed({ window: mainWindow() }, question))) throw stopsPlay(refused(why));
  for (const one of species) agreed.species.add(one);
  agreed.carried = true;
}

/** Fails when the game mustn't be started without what couldn't be made; all else that is missing is logged. */
export async function preparePlayPacks(play: Play): Promise<PlayPacks> {
  const { folder, battle, settings, root = config.repo } = play;
  let contents: Contents | null = null;
  let missing = "";
  for (const plan of plansFor(play)) {
    contents ??= await contentsOf(plan, play).catch((error) => {
      if (plan.without === "refused") throw error;
      const why = asError(error).message;
      if (plan.without === "asked") missing ||= why;
      log(`${plan.what} weren't loaded: ${why}`);
      return null;
    });
  }
  contents ??= NOTHING;
  const { chunks, sprites, rules, added } = contents;
  const own = added.filter(isPackSpecies).length;
  const later = added.length > own;
  if (!play.restarted) {
    agreed.species.clear();
    agreed.carried = false;
  }
  if (!battle && !play.guest) await askToGoWithout(contents, missing);
  const relearner = supports("moveRelearner") && settings.moveRelearner !== false;
  if (!chunks.length && (battle || !relearner)) return { file: null, rules, own, later, sprites };
  const file = join(folder, `pokemon-${battle ? "battle" : "packs"}-${activeGame().id}.bin`);
  await write(file, relearner ? [RELEARNER, ...chunks] : chunks, root);
  return { file, rules, own, later, sprites };
}
