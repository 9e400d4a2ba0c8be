/** The numbers with which each version's added Shadow Pokémon were played, as the player's saves know them. */
import { join } from "node:path";
import { readText } from "../../main/files/files.ts";
import { storedRecord } from "../../main/files/stored-record.ts";
import { dataFolder } from "../../main/folders.ts";
import { storyEditsFile } from "../../play/run.ts";
import { type AnyRecord, isRecord, listOf, numberOf, recordOf, textOf } from "../../rules/values.ts";
import type { GameId } from "../../settings/games.ts";
import { colosseumRowMember, xdRowMember } from "../disc/rows.ts";
import type { StoryView } from "../story-data.ts";
import { normalizeAdded, normalizeVersion } from "../versions/normalize.ts";
import { teamChanges } from "./compile.ts";
import type { Given, Numbers, Played } from "./shadow-numbers.ts";

/** By the versions' ids. A deleted version's stay: a save may go on with another. */
type Lists = Record<string, Numbers>;

const store = storedRecord({
  file: () => join(dataFolder(), "story-shadows.json"),
  name: "The numbers of your story's added Shadow Pokémon",
  journal: true,
  compact: true,
});

function givenOf({ trainer, k, member }: AnyRecord, data: StoryView): Given | null {
  const valid = normalizeAdded(member, data);
  return valid && { trainer: textOf(trainer), k: numberOf(k), member: valid };
}

/** Null until they are first kept. */
export function playedLists(data: StoryView): Lists | null {
  const saved = store.read()?.[data.game];
  if (!isRecord(saved)) return null;
  return Object.fromEntries(
    Object.entries(saved).map(([id, numbers]) => [
      id,
      listOf(numbers).map((given) => givenOf(recordOf(given), data)),
    ]),
  );
}

export const keepPlayed = (game: GameId, lists: Lists): void =>
  store.write({ ...recordOf(store.read()), [game]: lists });

export const playedAs = (lists: Lists | null, version: string): Played => ({
  own: lists?.[version] ?? [],
  others: Object.entries(lists ?? {}).flatMap(([id, numbers]) => (id === version ? [] : [numbers])),
});

/** The added Shadow Pokémon in a file that a play was given. */
function givenIn(file: string, data: StoryView): Numbers {
  const lines = file.split("\n").map((line) => line.split(" "));
  const after = (...words: unknown[]): string | undefined =>
    lines.find((line) => words.every((word, i) => line[i] === String(word)))?.[words.length];
  return lines.flatMap(([verb, deck, index, k, _level, ...shadowMoves]) => {
    const trainer = data.trainers.find((one) => one.deck === Number(deck) && one.index === Number(index));
    if (verb !== "addshadow" || !trainer) return [];
    const place = Number(k);
    const [row, memberIn] =
      data.game === "xd"
        ? [after("team", deck, index, k) ?? trainer.team[place]?.row, xdRowMember]
        : [trainer.first + place, colosseumRowMember];
    const member = memberIn(Buffer.from(after("row", deck, row) ?? "", "hex"), 0);
    return givenOf({ trainer: trainer.key, k: place, member: { ...member, shadowMoves } }, data);
  });
}

/**
 * The numbers of versions that an older launcher played, which counted anew each time. `last` is the file that its
 * last play was given: the version may have been edited since.
 */
function countedAnew(data: StoryView, versions: readonly object[], last: string): Lists {
  const lastName = last.split("\n")[1];
  return Object.fromEntries(
    versions.map((stored) => {
      const version = normalizeVersion(stored, data);
      const own = lastName === `# ${version.name}` ? givenIn(last, data) : [];
      return [version.id, teamChanges({ data, version }, { own, others: [] }).given];
    }),
  );
}

/** Those of all the game's versions, which are first kept before a version is edited or played. */
export function keptLists(
  data: StoryView,
  versions: readonly object[],
  last = readText(storyEditsFile(data.game)) ?? "",
): Lists {
  const kept = playedLists(data);
  if (kept) return kept;
  const lists = countedAnew(data, versions, last);
  if (versions.length) keepPlayed(data.game, lists);
  return lists;
}
