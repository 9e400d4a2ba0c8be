/**
 * Gives a save another run, or none. The run decides each story Shadow Pokémon's species, also in the Snag List,
 * so the records of those already snagged are frozen first.
 */
import { dataView, u16 } from "../../formats/bytes.ts";
import { gameSpecies, numberOf, speciesFromColosseum } from "../../generations/numbering.ts";
import { backupRoot, backupSaves } from "../../saves/backups/backups.ts";
import { layoutOf } from "../../saves/layouts.ts";
import { editCard } from "../../saves/model/card.ts";
import type { SaveContext } from "../../saves/model/context.ts";
import { allPlaces } from "../../saves/model/places.ts";
import {
  COLOSSEUM_STORY_IDS,
  colosseumFlag,
  colosseumRecordAt,
  shadowIdOf,
  XD_LAST_STORY_ID,
  XD_STATUS,
  xdRecord,
  xdStatus,
} from "../../saves/model/shadows.ts";
import { readSave, runOf, runStampAt, writeStamp } from "../../saves/stamps/run-stamp.ts";
import type { GameId } from "../../settings/games.ts";
import { type Run, runHas, runsEqual } from "../../settings/randomizer.ts";
import { from1 } from "../disc/tables.ts";
import { shadowList } from "../story-data.ts";
import { PACK_SPECIES, parseSpoilerShadows, spoilerMatches } from "./spoilers.ts";

/** The game leaves the species of a record with this mark alone. */
const FROZEN_MARK = 0xd2;

const cantTell = (game: GameId): string =>
  `The launcher can't tell which Pokémon some of your snagged Shadow Pokémon are, so changing the settings would put them back to the original ones in your ${shadowList(game)}. Open your save in the game once (Continue), close the game, then apply again.`;

type Options = {
  game: GameId;
  backups?: string;
  /** The spoiler log's text. */
  log?: string;
};

export type Applied = { previous: Run | null; run: Run | null; frozenCount: number; backup: string | null };

function ownedShadowSpecies(ctx: SaveContext): Map<number, number> {
  const held = allPlaces(ctx).map(
    ({ buffer, at }) => [shadowIdOf(ctx.game, buffer, at), u16(buffer, at)] as const,
  );
  return new Map(held.filter(([, species]) => species).reverse());
}

function snaggedRecords(ctx: SaveContext): { id: number; record: Uint8Array }[] {
  const { plain } = ctx;
  const { size } = layoutOf(ctx.game).record;
  const ifSnagged = (id: number): Uint8Array | null => {
    if (ctx.game === "xd") {
      const record = xdRecord(ctx, id);
      return record?.length === size && xdStatus(record) >= XD_STATUS.snagged ? record : null;
    }
    const snagged = colosseumFlag(plain, "snagged", id).set || colosseumFlag(plain, "purified", id).set;
    return snagged ? plain.subarray(colosseumRecordAt(id), colosseumRecordAt(id) + size) : null;
  };
  return (ctx.game === "xd" ? from1(XD_LAST_STORY_ID) : COLOSSEUM_STORY_IDS).flatMap((id) => {
    const record = ifSnagged(id);
    return record ? { id, record } : [];
  });
}

/** The game's species for a number in the log, also of a generation that is off by now. */
function loggedSpecies(game: GameId, number = 0): number {
  if (number >= PACK_SPECIES) return number - PACK_SPECIES;
  const species = gameSpecies(number);
  return numberOf(species) === number ? speciesFromColosseum(game, species) : 0;
}

/** One whose species can't be told stays unfrozen: frozen, it would be the disc's for good. */
function freezeSnagged(ctx: SaveContext, old: Run | null, { game, log = "" }: Options) {
  const at = layoutOf(ctx.game).record;
  const logged = spoilerMatches(log, old) ? parseSpoilerShadows(log) : new Map<number, number>();
  const owned = ownedShadowSpecies(ctx);
  const counts = { frozen: 0, untold: 0 };
  for (const { id, record } of snaggedRecords(ctx)) {
    if (record[at.mark] === FROZEN_MARK) continue;
    if (old && runHas(old, "randomizerShadow")) {
      const species = loggedSpecies(game, logged.get(id)) || owned.get(id);
      if (!species) {
        counts.untold++;
        continue;
      }
      dataView(record).setUint16(at.species, species);
    }
    record[at.mark] = FROZEN_MARK;
    counts.frozen++;
  }
  return counts;
}

/** Changes every copy that the game could load, each by its own old run, after a backup. A refusal changes nothing. */
export async function applyRunToSave(folder: string, run: Run | null, options: Options): Promise<Applied> {
  const { game, backups = backupRoot() } = options;
  let newest = true;
  let backup: string | null = null;
  const change = (ctx: SaveContext) => {
    const at = runStampAt(game, ctx.plain);
    const previous = runOf(ctx.plain, at);
    const { frozen, untold } = freezeSnagged(ctx, previous, options);
    if (untold && newest) throw new Error(cantTell(game));
    newest = false;
    writeStamp(ctx.plain, at, run);
    const written = runOf(ctx.plain, at);
    if (!runsEqual(written, run))
      throw new Error("These randomizer settings can't be kept in a save. Your save is as it was.");
    return { previous, run: written, frozenCount: frozen };
  };
  const backUp = (): void => {
    const made = backupSaves(folder, backups, "before-randomizer-apply");
    backup = "empty" in made ? null : made.directory;
  };
  const answer = readSave(folder, game).exists ? await editCard(folder, game, change, { backUp }) : null;
  if (!answer) throw new Error("There is no save to update yet.");
  return { ...answer, backup };
}
