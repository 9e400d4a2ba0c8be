import { createHash } from "node:crypto";
import { copy } from "../../formats/bytes.ts";
import { log } from "../../main/logs/log.ts";
import { refusedForNow } from "../../main/tasks/task-error.ts";
import { recordOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { backupRoot, backupSaves } from "../backups/backups.ts";
import { EDITED_FLAG } from "../layouts.ts";
import { editCard, newestCopy } from "../model/card.ts";
import type { SaveContext } from "../model/context.ts";
import { type FoundPokemon, findPokemon, placeOf } from "../model/places.ts";
import { modelOf } from "../model/read-model.ts";
import { pokemonAt } from "../model/save-model.ts";
import { isShadow } from "../model/shadows.ts";
import {
  identityFrom,
  identityOf,
  type PokemonIdentity,
  type PokemonPlace,
  placeFrom,
} from "../pokemon/identity.ts";
import { read } from "../pokemon/record.ts";
import { presenceOf } from "../presence.ts";
import { editPokemon, valuesOf } from "./edit-pokemon.ts";
import { checkedChanges, type EditTables, type EditValues, SHADOW_KEEPS } from "./edit-values.ts";

/** The editor's two steps on a card: opening one Pokémon, and saving its changes. */

/** All but the game, box name and `shadow` go back with the save. */
export type OpenedPokemon = {
  game: GameId;
  place: PokemonPlace;
  identity: PokemonIdentity;
  /** Tells whether it has changed since, as it may have in a play with the editor left open. */
  opened: string;
  /** Null in the party. */
  boxName: string | null;
  shadow: boolean;
  values: EditValues;
};

type Edited = PokemonPlace & {
  nickname: string;
  species: number;
  edited: boolean;
  identity: PokemonIdentity;
};

type SaveOptions = {
  backups?: string;
  /** Called with the Pokémon as it will be, before the card is written; its failure is the edit's. */
  beforeWrite?: (now: FoundPokemon) => Promise<void>;
};
export type EditSaved = { ok: true; result: Edited; backup: string | null };

function refuseWhileRunning(game: GameId): void {
  if (presenceOf(game) !== "closed") throw refusedForNow("Close the game to save changes to your save file.");
}

const fingerprint = (game: GameId, bytes: Uint8Array): string =>
  createHash("sha256")
    .update(JSON.stringify(read(game, bytes)))
    .digest("hex");

export function openForEdit(
  folder: string,
  game: GameId,
  place: PokemonPlace,
  tables: EditTables,
): OpenedPokemon {
  refuseWhileRunning(game);
  const newest = newestCopy(folder, game);
  if (!newest) throw new Error("There is no save to change yet.");
  const model = modelOf(newest.ctx, newest.count, "card");
  const pokemon = pokemonAt(model, place);
  const found = pokemon && findPokemon(newest.ctx, pokemon, place);
  if (!pokemon || !found) throw new Error("There is no Pokémon there.");
  if (pokemon.egg) throw new Error("Eggs can't be edited.");
  return {
    game,
    place: placeOf(found),
    identity: identityOf(game, found.bytes),
    opened: fingerprint(game, found.bytes),
    boxName: found.area === "box" ? (model.boxes[found.box]?.name ?? null) : null,
    shadow: pokemon.shadow,
    values: valuesOf(game, found.bytes, tables),
  };
}

function describe(game: GameId, found: FoundPokemon): Edited {
  const { nicknameText, flagAmari } = read(game, found.bytes);
  const identity = identityOf(game, found.bytes);
  const edited = (flagAmari & EDITED_FLAG) !== 0;
  return { ...placeOf(found), nickname: nicknameText, species: identity.species, edited, identity };
}

/** In an older copy the Pokémon may be an egg or a Shadow still, and then stays as it was. */
function takesChanges(ctx: SaveContext, bytes: Uint8Array, changes: Partial<EditValues>): boolean {
  return !read(ctx.game, bytes).egg && !(isShadow(ctx, bytes) && SHADOW_KEEPS.some((key) => key in changes));
}

/** Checks what the editor sent, backs the card up and changes every copy. An edit that changes nothing does neither. */
export async function saveEdit(
  folder: string,
  game: GameId,
  payload: unknown,
  tables: EditTables,
  { backups = backupRoot(), beforeWrite }: SaveOptions = {},
): Promise<EditSaved> {
  refuseWhileRunning(game);
  const sent = recordOf(payload);
  let changes: Partial<EditValues> | undefined;
  let backup: string | null = null;
  let now: FoundPokemon | undefined;

  function onEveryCopy(ctx: SaveContext): Edited | null {
    const found = findPokemon(ctx, identityFrom(sent.identity), placeFrom(sent.place));
    if (!changes) {
      if (!found || fingerprint(game, found.bytes) !== sent.opened) return null;
      const old = valuesOf(game, found.bytes, tables);
      changes = checkedChanges(old, sent.values, tables, isShadow(ctx, found.bytes));
    }
    if (!found || !takesChanges(ctx, found.bytes, changes)) return null;
    found.bytes.set(editPokemon(game, found.bytes, changes, tables));
    now ??= { ...found, bytes: copy(found.bytes) };
    return describe(game, found);
  }

  async function prepare(): Promise<void> {
    const made = backupSaves(folder, backups, "before-edit");
    if (!("empty" in made)) {
      backup = made.directory;
      log(`Saved ${made.count} memory card file(s) to ${made.directory}`);
    }
    if (now) await beforeWrite?.(now);
  }

  const result = await editCard(folder, game, onEveryCopy, { backUp: prepare });
  if (!result)
    throw new Error("That Pokémon has changed or left your save since you opened it: open it again.");
  return { ok: true, result, backup };
}
