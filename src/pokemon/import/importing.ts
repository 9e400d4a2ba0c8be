/*
 * Keeps one handheld save open and copies Pokémon from it into the chosen game's save.
 * `importOpen` reads a file into the shared `importing`, and `importView` judges its Pokémon for
 * the window. `importPokemon` judges the wanted places afresh, gives those that pass to the
 * running game or the card, and returns the results with a new view. An open file belongs to the
 * game that was chosen when it was opened: under another one, `openNow` answers as if nothing were
 * open.
 */
import { basename } from "node:path";
import { laterSpeciesOf } from "../../generations/later-species.ts";
import type { Sender } from "../../main/bridge.ts";
import { choosePaths } from "../../main/dialogs.ts";
import { broadcast } from "../../main/events.ts";
import { attempt } from "../../main/files/files.ts";
import { log } from "../../main/logs/log.ts";
import { activeGame } from "../../main/preferences.ts";
import { givingWay } from "../../main/tasks/give-way.ts";
import { shortGameName } from "../../port/running/game-note.ts";
import { listOf } from "../../rules/values.ts";
import { type CommandResult, done, type SaveAccess } from "../../saves/access/save-access.ts";
import { everyPokemon } from "../../saves/model/save-model.ts";
import { identityOf, keyOf, type PokemonPlace, placeFrom } from "../../saves/pokemon/identity.ts";
import type { TradeReceiver } from "../../saves/pokemon/problems.ts";
import { write } from "../../saves/pokemon/record.ts";
import type { GameId } from "../../settings/games.ts";
import { summary } from "../../trades/summary.ts";
import { type Purpose, reachSave, saveNow, tradeReceiver } from "../../trades/trade-access.ts";
import { isInTrade } from "../../trades/trades.ts";
import type { ImportEntry } from "./entry.ts";
import { type ImportFile, mapStored, readFile } from "./import-file.ts";
import {
  ALREADY,
  type FileView,
  type Imported,
  type ImportKind,
  type ImportResult,
  type ImportWindowView,
} from "./import-view.ts";
import { type ImportJudgement, judge } from "./judge.ts";

/** The handheld save that is open for import, and the copying of its Pokémon into the chosen game's save. */

const IMPORT_KINDS: Record<ImportKind, { name: string; games: string; extensions: string[] }> = {
  gba: {
    name: "GBA save",
    games: "Ruby, Sapphire, Emerald, FireRed or LeafGreen",
    extensions: ["sav", "srm"],
  },
  ds: { name: "DS save", games: "Diamond, Pearl or Platinum", extensions: ["sav", "srm", "dsv"] },
  bw: { name: "DS save", games: "Black, White, Black 2 or White 2", extensions: ["sav", "srm", "dsv"] },
  "3ds": {
    name: "3DS save",
    games: 'X, Y, Omega Ruby, Alpha Sapphire, Sun, Moon, Ultra Sun or Ultra Moon: the decrypted "main" file',
    extensions: ["*"],
  },
};
/** A party and the 3DS games' 32 boxes. */
const MOST_PLACES = 6 + 32 * 30;
/** After these the next Pokémon would fare no better. */
const STOPPING = ["full", "timeout", "save", "unknown"];

type Open = { name: string; read: ImportFile; game: GameId };
/**
 * Replaced only after a new file has been read and accepted, so a cancelled or refused choice
 * leaves the former one open.
 */
let importing: Open | null = null;

const openNow = (): Open | null => (importing?.game === activeGame().id ? importing : null);
/**
 * `Object.hasOwn` matters here: a plain `in` would also let through inherited names such as
 * "constructor".
 */
const isKind = (kind: unknown): kind is ImportKind =>
  typeof kind === "string" && Object.hasOwn(IMPORT_KINDS, kind);

/**
 * Only a Generation 4 save depends on a setting as a whole; in the other kinds each Pokémon is
 * judged by itself. `lacking` goes before the advice, since turning on a setting doesn't help
 * while something else is missing.
 */
function importProblem(kind: ImportKind): string | null {
  const { laterPokemon, lacking } = tradeReceiver(activeGame().id);
  if (kind !== "ds" || laterPokemon) return null;
  return (
    lacking ??
    "Turn on Generation 4 Pokémon first, under Settings → Later generations: Pokémon from a DS save need it."
  );
}

/**
 * Asked before the dialog opens and again before copying, because the settings can change while a
 * file is open.
 */
function requireUsable(kind: ImportKind): void {
  const problem = importProblem(kind);
  if (problem) throw new Error(problem);
}

/** Of a Pokémon that a trade has, a fresh copy would pass for it when the trade is called off, and what it learned be lost. */
function judgeNow(entry: ImportEntry, receiver: TradeReceiver): ImportJudgement {
  const judged = judge(entry, receiver);
  const { game } = receiver;
  if (!judged.bytes || !isInTrade(game, identityOf(game, judged.bytes))) return judged;
  // Callers go by `bytes`, not by the problems, so it is the null that keeps the Pokémon out.
  return { ...judged, bytes: null, problems: ["Wait for its trade to finish first."] };
}

async function fileView({ name, read, game }: Open): Promise<FileView> {
  const receiver = tradeReceiver(game);
  const save = saveNow(game);
  // Collected once, so that each Pokémon of the file costs one lookup. Without a save the set is
  // empty and nothing counts as already there.
  const keys = new Set(save ? everyPokemon(save).map(({ key }) => key) : []);
  const laterSpecies: FileView["laterSpecies"] = {};
  const places = await mapStored(read, (entry, place) => {
    const { bytes, pokemon, problems, needsSetting, notes } = judgeNow(entry, receiver);
    const already = bytes !== null && keys.has(keyOf(identityOf(game, bytes)));
    // A refused Pokémon has no `bytes`, so a record is written just to draw its summary. If the
    // data is too damaged even for that, `attempt` leaves the summary empty and the rest of the
    // view stands.
    const shown =
      pokemon && attempt(() => ({ ...summary(game, bytes ?? write(game, pokemon)), evolvesInto: 0 }));
    const later = shown && pokemon && laterSpeciesOf(pokemon.species);
    // Looked up by the entry's species number but filed under the summary's, which is the chosen
    // game's own.
    if (later) laterSpecies[shown.species] = later;
    const canImport = bytes !== null && !already;
    return { ...place, summary: shown, problems, needsSetting, notes, already, canImport };
  });
  const { kind, gameName, trainer, trainerId } = read;
  return { name, kind, gameName, trainer, trainerId, ...places, laterSpecies };
}

export async function importView(): Promise<ImportWindowView> {
  const open = openNow();
  return {
    game: activeGame().id,
    problems: {
      gba: importProblem("gba"),
      ds: importProblem("ds"),
      bw: importProblem("bw"),
      "3ds": importProblem("3ds"),
    },
    file: open && (await fileView(open)),
  };
}

export async function importOpen(sender: Sender, kind: unknown): Promise<ImportWindowView> {
  if (!isKind(kind)) throw new Error("No such kind of save.");
  requireUsable(kind);
  const { name, games, extensions } = IMPORT_KINDS[kind];
  const [file] = await choosePaths(sender, {
    title: `Import from a ${name} (${games})`,
    properties: ["openFile"],
    filters: [
      { name: `${name}s`, extensions },
      { name: "All files", extensions: ["*"] },
    ],
  });
  // A cancelled dialog gives back the view as it was.
  if (!file) return importView();
  const read = await readFile(file);
  // The kind asked for only words the dialog and sets its filter. The file may be of another kind,
  // whose own condition has to hold before `importing` is replaced.
  const problem = importProblem(read.kind);
  if (problem) throw new Error(`That's a ${IMPORT_KINDS[read.kind].name}. ${problem}`);
  importing = { name: basename(file), read, game: activeGame().id };
  log(`Import: opened ${importing.name} (${read.gameName}, ${read.trainer}).`);
  return importView();
}

export function importClose(): Promise<ImportWindowView> {
  importing = null;
  return importView();
}

export const IMPORT: Purpose = {
  unloaded: (name) => `${name} is running: continue your save in it first, or close it.`,
  outdated: (name) =>
    `This version of ${name} can't take a Pokémon while it runs: update it, or close it and import.`,
  missing: (name) => `There's no ${name} save yet: play and save once, then import.`,
  backup: "before-import",
};

/**
 * Boxes count from 0 in the code and from 1 in the text, so box 0 reads "box 1". Without an area
 * it says "party".
 */
export const whereIn = ({ area, box = 0 }: Partial<PokemonPlace>): string =>
  area === "box" ? `box ${box + 1}` : "party";

type Judged = Pick<ImportResult, "place" | "nickname"> & Pick<ImportJudgement, "bytes" | "problems">;

/** A place without a Pokémon is passed over. */
async function judgedAt({ read, game }: Open, places: PokemonPlace[]): Promise<Judged[]> {
  const receiver = tradeReceiver(game);
  const giveWay = givingWay();
  const judged: Judged[] = [];
  for (const place of places) {
    // A box or slot outside the file gives undefined and an empty slot gives null; both are
    // skipped below and get no result.
    const entry = (place.area === "box" ? read.boxes[place.box]?.pokemon : read.party)?.[place.slot];
    if (!entry) continue;
    const { bytes, problems } = judgeNow(entry, receiver);
    // `||` and not `??`, so that an empty nickname also becomes "It".
    judged.push({ place, nickname: entry.pokemon?.nicknameText || "It", bytes, problems });
    await giveWay();
  }
  return judged;
}

type Give = (bytes: Uint8Array) => Promise<CommandResult>;

/** A running game takes each as its turn comes. A card takes all at once, and each is then told how it fared. */
async function giving(access: SaveAccess, pokemon: Uint8Array[]): Promise<Give> {
  const results = await access.tradeGiveAll?.(pokemon);
  // `indexOf` compares the arrays themselves and not their contents, so `bring` must hand over the
  // very array that was judged. Two Pokémon with equal bytes thus still get their own results.
  if (results) return async (bytes) => results[pokemon.indexOf(bytes)]!;
  return async (bytes) =>
    access.has(identityOf(access.game, bytes)) ? done({ already: true }) : access.tradeGive(bytes);
}

async function bring({ bytes, problems, ...who }: Judged, give: Give): Promise<ImportResult> {
  // Counts on at least one problem wherever `bytes` is null; without one the message would be
  // undefined.
  if (!bytes) return { ...who, ok: false, message: problems[0]! };
  const given = await give(bytes);
  // The access reports a Pokémon that is already there as a success. Here it becomes a failure
  // with a code outside `STOPPING`, so the run goes on to the next.
  if (given.ok && given.already) return { ...who, ok: false, code: "already", message: ALREADY };
  if (given.ok) return { ...who, ok: true, area: given.area, box: given.box, slot: given.slot };
  const { code } = given;
  const message =
    code === "full"
      ? "Your party and PC boxes are full."
      : code
        ? `The game couldn't take it (${code}).`
        : given.message;
  return { ...who, ok: false, code, message };
}

export async function importPokemon(places: unknown): Promise<Imported> {
  const open = openNow();
  if (!open) throw new Error("Open a GBA, DS or 3DS save first.");
  const { read, game } = open;
  requireUsable(read.kind);
  // The places come unchecked from the window, so they are made a list, cut to 966 and turned into
  // proper places before anything is looked up.
  const judged = await judgedAt(open, listOf(places).slice(0, MOST_PLACES).map(placeFrom));
  // With a card, all the Pokémon are given in this step. The loop below then only tells how each
  // fared, and leaving it early undoes nothing.
  const give = await giving(
    reachSave(game, IMPORT),
    judged.flatMap(({ bytes }) => (bytes ? [bytes] : [])),
  );
  const giveWay = givingWay();
  const results: ImportResult[] = [];
  for (const one of judged) {
    const result = await bring(one, give);
    results.push(result);
    if (result.ok) {
      log(
        `Import: ${result.nickname} from ${read.gameName} is in your ${shortGameName(game)} save (${whereIn(result)}).`,
      );
    } else if (STOPPING.includes(result.code ?? "")) break;
    await giveWay();
  }
  // Sent whatever the results were. The view is made afterwards, so it reads the save anew and
  // marks what has just come.
  broadcast("pokemon-changed", game);
  return { view: await importView(), results };
}
