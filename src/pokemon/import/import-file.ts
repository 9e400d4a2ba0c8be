/*
 * Recognises a handheld save by its length and by which parser accepts it, then turns its party
 * and boxes into import entries. `readFile` passes the bytes to `parse`, which goes on to
 * `gbaFile`, or to `laterFile` for what the DS and 3DS parsers return. Both end in `mapStored`,
 * which keeps the order of boxes and slots. An unreadable Pokémon becomes an entry without data,
 * while a file that is refused as a whole throws a message for the player.
 */
import { basename } from "node:path";
import { setImmediate } from "node:timers/promises";
import { load } from "../../generations/data-files.ts";
import { attempt } from "../../main/files/files.ts";
import { givingWay } from "../../main/tasks/give-way.ts";
import { LATER_GENERATIONS } from "../../rules/generations.ts";
import type { PokemonPlace } from "../../saves/pokemon/identity.ts";
import { parse3ds } from "../handheld/3ds-save.ts";
import { readSmallFile } from "../handheld/chosen-file.ts";
import { blocks, boxesOf, factsOf, isGen3Size, partyOf } from "../handheld/gen3-save.ts";
import { DS_SAVE_SIZE, parseGen4 } from "../handheld/gen4-save.ts";
import { parseGen5 } from "../handheld/gen5-save.ts";
import type { HandheldSave } from "../handheld/handheld-save.ts";
import type { ImportEntry } from "./entry.ts";
import { fromDs, fromLater } from "./from-ds.ts";
import { fromGba } from "./from-gba.ts";
import type { FileFacts, Stored } from "./import-view.ts";
import { dsTitle, unicodeTitle } from "./names.ts";

/** Tells which kind of handheld save a file is, and reads its Pokémon. */

export type ImportFile = FileFacts & Stored<ImportEntry> & { game: string };

/** DeSmuME adds a footer. No other kind is as long. */
const LONGEST = DS_SAVE_SIZE + 0x1000;

/** Works through a save's thousand Pokémon without holding the window. */
export async function mapStored<From, To>(
  { party, boxes }: Stored<From>,
  work: (pokemon: From, place: PokemonPlace) => To,
): Promise<Stored<To>> {
  const giveWay = givingWay();
  // The party is worked through in one stretch, without giving way. Its places carry box 0 just to
  // fill the field.
  const result: Stored<To> = {
    party: party.map((one, slot) => work(one, { area: "party", box: 0, slot })),
    boxes: [],
  };
  for (const [box, { name, pokemon }] of boxes.entries()) {
    const worked: (To | null)[] = [];
    for (const [slot, one] of pokemon.entries()) {
      // Only a filled slot costs work, so only that gives way. An empty one still adds null below,
      // which keeps an index in the list equal to the slot number.
      if (one) await giveWay();
      worked.push(one ? work(one, { area: "box", box, slot }) : null);
    }
    result.boxes.push({ name, pokemon: worked });
  }
  return result;
}

/** One Pokémon that can't be read never stops a file. */
const entriesOf = <Raw>(stored: Stored<Raw>, read: (raw: Raw) => ImportEntry) =>
  mapStored(stored, (raw): ImportEntry => attempt(() => read(raw)) ?? { pokemon: null, form: 0 });

async function gbaFile(bytes: Uint8Array): Promise<ImportFile> {
  // The blocks are sorted out once and shared by the readers below. What these throw rejects the
  // whole file, since `entriesOf` guards only the reading of single Pokémon.
  const save = blocks(bytes);
  const { game, gameName, trainer, trainerId } = factsOf(save);
  const entries = await entriesOf({ party: partyOf(save), boxes: boxesOf(save) }, fromGba);
  return { kind: "gba", game, gameName, trainer, trainerId, ...entries };
}

async function laterFile(save: HandheldSave, generation: 4 | 5 | 6 | 7): Promise<ImportFile> {
  // The first Pokémon would else read all three data files at one stretch.
  for (const file of generation === 4 ? [4] : LATER_GENERATIONS) {
    // Waiting before each load, and once more after the last, lets other work have its turn
    // between them.
    await setImmediate();
    load(file);
  }
  await setImmediate();
  const title = generation === 4 ? dsTitle : unicodeTitle;
  const boxes = save.boxes.map(({ name, pokemon }) => ({ name: title(name), pokemon }));
  // Generations 6 and 7 share the kind "3ds", so `fromLater` is told the generation itself.
  return {
    kind: ({ 4: "ds", 5: "bw", 6: "3ds", 7: "3ds" } as const)[generation],
    game: save.game,
    gameName: save.gameName,
    trainer: title(save.trainer),
    trainerId: save.trainerId,
    ...(await entriesOf({ party: save.party, boxes }, (mon) =>
      generation === 4 ? fromDs(mon) : fromLater(mon, generation),
    )),
  };
}

/**
 * Length can't tell the two DS generations apart, so their parsers decide, Generation 5 first. The
 * throw below is a plain one, not a rejected promise; it becomes a rejection because `parse` is
 * async.
 */
function dsFile(bytes: Uint8Array): Promise<ImportFile> {
  const fifth = parseGen5(bytes);
  if (fifth) return laterFile(fifth, 5);
  const fourth = parseGen4(bytes);
  if (fourth) return laterFile(fourth, 4);
  throw new Error(
    "This isn't a Pokémon Diamond, Pearl, Platinum, Black, White, Black 2 or White 2 save, or it's damaged. (HeartGold and SoulSilver saves can't be read yet.)",
  );
}

const wrongSize = (name: string) =>
  new Error(
    `${name} isn't a GBA save (Ruby, Sapphire, Emerald, FireRed, LeafGreen), a DS save (Diamond, Pearl, Platinum, Black, White, Black 2, White 2) or a decrypted 3DS save (X, Y, Omega Ruby, Alpha Sapphire, Sun, Moon, Ultra Sun, Ultra Moon): it's the wrong size.`,
  );

export async function parse(bytes: Uint8Array, name = "That file"): Promise<ImportFile> {
  // A length that fits a GBA or DS save settles the matter: if the contents then fail, that path's
  // own error is thrown and no 3DS parser is tried. Any other length is offered to the 3DS parser,
  // as Generation 6 and then as 7.
  if (isGen3Size(bytes.length)) return gbaFile(bytes);
  if (bytes.length >= DS_SAVE_SIZE && bytes.length <= LONGEST) return dsFile(bytes);
  for (const generation of [6, 7] as const) {
    const save = parse3ds(bytes, generation);
    if (save) return laterFile(save, generation);
  }
  throw wrongSize(name);
}

export async function readFile(path: string): Promise<ImportFile> {
  // The limit keeps a disc image picked by mistake from being read whole. The error gives the
  // file's name without its folder.
  const bytes = readSmallFile(path, LONGEST);
  if (!bytes) throw wrongSize(basename(path));
  return parse(bytes, basename(path));
}
