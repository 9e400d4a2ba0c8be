/** What packs and later generations add to a play. */
import { join } from "node:path";
import { writeWhole } from "../main/files/atomic-file.ts";
import { readRecord } from "../main/files/files.ts";
import { log } from "../main/logs/log.ts";
import { supports } from "../main/preferences.ts";
import { playFolder, type Run } from "../play/run.ts";
import { onlineFeatures } from "../port/capabilities.ts";
import { itemIconsReady, megaEffectFile } from "../port/probes.ts";
import { dropLeftOutPbrTextures } from "../port/textures/texture-packs.ts";
import { type GenerationSettings, normalize } from "../rules/generations.ts";
import { makeHdSprites } from "./expansion/hd-sprites.ts";
import { type PlayPacks, preparePlayPacks } from "./expansion/play-packs.ts";
import { ensureItemIcons, ensureModelAssets, ensureModelTextures } from "./models/make-models.ts";
import { pbrTextureFolder, pbrTexturesWanted, usumTextureFolder } from "./models/model-textures.ts";
import { itemIconsFolder, pbrWork, usumModels } from "./models/sources.ts";

/** What each run's expansion file holds. */
const given = new WeakMap<Run, PlayPacks>();

const storyRulesFile = (): string => join(playFolder(), "story-rules.json");

/**
 * The later generations that the last story was started with, also by an earlier launcher. Its settings may have asked
 * for them in vain, and may have changed since.
 */
export function storyRules(): GenerationSettings | null {
  // No record stays null instead of turning into normal settings. A record goes through normalize
  // because an earlier launcher may have written it.
  const started = readRecord(storyRulesFile());
  return started && normalize(started);
}

function modelTextures({ settings, options }: Run): void {
  // The folder is tidied before its path is handed to the run, and only when the settings want
  // these textures; otherwise the loop has an empty list and nothing is removed.
  for (const name of pbrTexturesWanted(settings) ? dropLeftOutPbrTextures(pbrWork()) : [])
    log(`Removed ${name} from the Battle Revolution HD textures: the model draws its own.`);
  options.pbrTextures = pbrTextureFolder(settings);
  options.usumTextures = usumTextureFolder(settings);
}

/**
 * Must finish before hdSprites for the same run, which reads the packs that this keeps in the
 * given map.
 */
async function expansion(run: Run): Promise<void> {
  const packs = await preparePlayPacks({ ...run, folder: playFolder() });
  const { file, own, later } = packs;
  given.set(run, packs);
  // A battle leaves the file alone, so storyRules goes on telling what the last story had.
  if (!run.battle) writeWhole(storyRulesFile(), JSON.stringify(packs.rules));
  if (file) run.variables.TEKO_POKEMON_PACKS = file;
  run.options.packPokemon = own > 0 && onlineFeatures(run.root, run.game.id).randomizerPacks;
  // The randomizer must not choose Pokémon that the game wasn't given.
  if (!later)
    Object.assign(run.options, { laterGenerations: false, gen6Randomizer: false, gen7Randomizer: false });
}

async function hdSprites(run: Run): Promise<void> {
  if (!run.settings.textures || !supports("hdTextures")) return;
  // A run for which expansion has kept no packs gets an empty list of sprites. The folder bears
  // the game's id, so two games don't share one.
  const folder = await makeHdSprites(
    given.get(run)?.sprites ?? [],
    join(playFolder(), `hd-sprites-${run.game.id}`),
  );
  if (folder) run.texturesLast.push(folder);
}

/**
 * Each variable is set only when its file or folder is ready; otherwise it is left as the run had
 * it.
 */
function pictures({ variables }: Run): void {
  if (!supports("pbrAssets")) return;
  const megaEffect = megaEffectFile(usumModels());
  if (megaEffect) variables.TEKO_MEGA_EFFECT = megaEffect;
  if (itemIconsReady(itemIconsFolder())) variables.TEKO_ITEM_SPRITES = itemIconsFolder();
}

export const packAdditions = {
  modelTextures,
  expansion,
  hdSprites,
  pictures,
  ensureModelAssets,
  ensureModelTextures,
  itemPictures: ensureItemIcons,
};
