/** What the page says of a source of models. */
import { COLOSSEUM_RULES } from "../../generations/numbering.ts";
import type { StateRecord, TaskRecord } from "../../main/state-record.ts";
import { chosenGame, gameHas, lacksTeamDisc } from "../../page/record.ts";
import { isUsable, modelFile } from "../../play/page/model-files.ts";
import { SOURCE_IDS, SOURCE_NAMES, type SourceId } from "../source-names.ts";

/**
 * Whole sentences, since rowNote shows them as they stand while neededFile fits them into a
 * sentence of its own.
 */
const NEEDED = {
  pbr: "A file of your own Wii disc: .rvz, .iso or .wbfs.",
  usum: "Your own Sun, Moon, Ultra Sun or Ultra Moon as a decrypted .3ds file. It gives the bag and shops their item pictures too.",
};
/**
 * Lowers the first letter alone: "A file of your own Wii disc" becomes "You need a file of your
 * own Wii disc", and later capitals stay.
 */
export const neededFile = (id: SourceId): string =>
  `You need ${NEEDED[id].replace(/^./, (first) => first.toLowerCase())}`;

/** Null for any other task. */
export function progressOf(id: SourceId, task: TaskRecord | null): string | null {
  // A task's kind is the source's id with "Models" behind it, such as pbrModels. No task at all
  // gives null too, which bannerOf takes to mean that nothing is being made for this source.
  if (task?.kind !== `${id}Models`) return null;
  // "Starting…" loses its ellipsis here because the next line adds one or a percentage. An empty
  // detail reads the same.
  const detail = task.detail && task.detail !== "Starting…" ? task.detail : "Starting";
  return task.percent === null ? `${detail}…` : `${detail} (${task.percent}%)`;
}

/** What its converter has still to do; empty for nothing. */
export function whatIsDue(record: StateRecord, id: SourceId): string {
  // Only the first shortfall is told: missing models, then outdated ones, then cries. With 12
  // wanted and 11 made it says that 1 Pokémon has no model yet, however many are outdated.
  const { wanted, made, outdated, noCry } = record[id];
  const old = outdated + (id === "usum" ? record.usum.outdatedForms : 0);
  const have = (count: number) => `${count} Pokémon ${count === 1 ? "has" : "have"}`;
  if (made < wanted) return `${have(wanted - made)} no ${SOURCE_NAMES[id].models} model yet.`;
  if (old) return `${have(old)} a newer ${SOURCE_NAMES[id].models} model to make.`;
  return noCry ? `${have(noCry)} no cry yet.` : "";
}

/**
 * The order matters: a missing file is told before the counts, so work that is due shows only once
 * there is a file and something wants it.
 */
export function rowNote(record: StateRecord, id: SourceId): string {
  const { supported, file, wanted, made } = modelFile(record, id);
  if (!supported) {
    const waits = id === "pbr" && !record.repoReady;
    return waits
      ? "Set up your game first: its setup files make the models."
      : `Models from a ${SOURCE_NAMES[id].file} are not available yet.`;
  }
  if (!file) return NEEDED[id];
  if (!wanted) return "No Pokémon takes its models from it with your choices above.";
  return whatIsDue(record, id) || `All ${made} Pokémon have their models from it.`;
}

type Banner = { title: string; detail: string; action: "Make now" | "Open Settings" | "Choose disc" };

/** Whether the settings give the game anything that is made from Colosseum's disc. */
function needsTeamDisc({ config: { settings }, pbr, usum }: StateRecord): boolean {
  const { battleRules, generationPokemon } = settings;
  return battleRules > COLOSSEUM_RULES || generationPokemon.length > 0 || pbr.wanted + usum.wanted > 0;
}

function discBanner(record: StateRecord): Banner | null {
  if (!record.binaryReady || !needsTeamDisc(record)) return null;
  return {
    title: "Pokémon Colosseum's disc is missing.",
    detail: `Without it ${chosenGame(record).shortName} has no later generations and no other models.`,
    action: "Choose disc",
  };
}

/**
 * While the team disc is lacking only the first of SOURCE_IDS answers, so asking for each source
 * gives the disc's banner once.
 */
export function bannerOf(record: StateRecord, id: SourceId): Banner | null {
  // Models that are made without it would never reach the game.
  if (lacksTeamDisc(record)) return id === SOURCE_IDS[0] ? discBanner(record) : null;
  const source = modelFile(record, id);
  const title = whatIsDue(record, id);
  if (!title || !source.supported || !record.binaryReady || progressOf(id, record.active)) return null;
  const { file } = SOURCE_NAMES[id];
  if (isUsable(source)) return { title, detail: `They are made from your ${file}.`, action: "Make now" };
  const why = source.problem ? "can't be used" : source.file ? "wasn't found" : "isn't chosen";
  return { title, detail: `Your ${file} ${why}.`, action: "Open Settings" };
}

/** The end of the note on HD textures. */
export function modelTexturesNote(record: StateRecord): string {
  // Each sentence brings its own leading space, so the result can stand straight behind another
  // text. It is empty when no source has anything to tell.
  return SOURCE_IDS.map((id) => {
    const { textures } = record[id];
    if (!textures.wanted || !gameHas(record, "pbrAssets")) return "";
    const models = `Your ${SOURCE_NAMES[id].models} models`;
    if (textures.installed) return ` ${models} have theirs.`;
    // Rounds up, in millions of bytes: 1200001 is told as 2 MB.
    return ` ${models} get theirs when you play: about ${Math.ceil(textures.size / 1e6)} MB to download.`;
  }).join("");
}
