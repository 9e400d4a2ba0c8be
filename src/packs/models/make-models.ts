/** Runs the converters and the installer of their HD textures: asked for, or on the way to a play. */
import { existsSync, mkdirSync } from "node:fs";
import { installerEnv } from "../../build/hd-visuals.ts";
import { ensureBuildTools, toolEnv } from "../../build/tools/prepare-tools.ts";
import { imageStamp } from "../../formats/disc/image-file.ts";
import { log } from "../../main/logs/log.ts";
import { config, requireFeature, supports } from "../../main/preferences.ts";
import { launch } from "../../main/programs/child-runner.ts";
import { asError, refused } from "../../main/tasks/task-error.ts";
import type { TaskKind } from "../../main/tasks/task-kinds.ts";
import { watchStop } from "../../main/tasks/task-slots.ts";
import { itemIconsCommand, itemIconsScript, pbrTextureCommand } from "../../port/commands.ts";
import { itemIconsReady } from "../../port/probes.ts";
import { SOURCE_IDS, SOURCE_NAMES, type SourceId } from "../source-names.ts";
import { CONVERTERS, isSupported, sourceFile, workOf } from "./converters.ts";
import { TEXTURES, texturesInstalled, texturesWanted } from "./model-textures.ts";
import { itemIconsFolder } from "./sources.ts";

type Command = ReturnType<typeof itemIconsCommand>;

/** The command is made once the tools are there: its environment names them. */
async function run(
  kind: TaskKind,
  label: string,
  commandOf: () => Command | Promise<Command>,
): Promise<void> {
  await ensureBuildTools();
  const { command, args, cwd, env } = await commandOf();
  await launch(command, args, { cwd, env }, kind, label);
}

/**
 * Throws at the first thing that stands in the way. Support comes before the file, so nobody is
 * asked to choose a file that no converter could use.
 */
function requireSource(id: SourceId): void {
  const names = SOURCE_NAMES[id];
  requireFeature("pbrAssets", names.assets);
  if (!isSupported(id)) throw refused(`Models from a ${names.file} are not available yet.`);
  const { file, found, problem } = sourceFile(id);
  if (!file) throw refused(`Choose your ${names.file} under Settings → Later generations first.`);
  if (!found) throw refused(`Your ${names.file} is no longer at ${file}. Choose it again.`);
  if (problem) throw refused(`Your ${names.file} can't be used. ${problem}`);
}

export async function makeModels(id: SourceId): Promise<void> {
  const { assets, file } = SOURCE_NAMES[id];
  requireSource(id);
  const { due } = workOf(id);
  if (!due.length) return log(`There are no ${assets} left to make.`);
  mkdirSync(CONVERTERS[id].work(), { recursive: true });
  await run(`${id}Models`, `Make ${assets}`, () => CONVERTERS[id].command(due));
  // Counted anew from the folders, since the work found before the run no longer holds. Only a run
  // that leaves no models at all is an error; one that makes 106 of 107 is logged with those
  // numbers.
  const { wanted, made } = workOf(id);
  if (!made.length) throw new Error(`The converter finished, but made no models from your ${file}.`);
  log(`${assets} are ready for ${made.length} of ${wanted.length} Pokémon.`);
}

/** What failed would fail again before every play; it is tried anew when anything about it has changed. */
const tried = new Set<string>();

/**
 * Asks and notes in one step: adding a state that is already there leaves the size as it was, so
 * the second call with equal values gives false. Call it last in a condition, or a state counts as
 * tried without having been.
 */
function isNew(...state: unknown[]): boolean {
  const { size } = tried;
  return tried.add(JSON.stringify(state)).size > size;
}

/** Does what the game can be played without: a failure is logged, and only the player's Stop ends the way to a play. */
async function unlessStopped(work: () => Promise<void>, failed: (why: string) => string): Promise<void> {
  // Taken before the work begins, so that the catch can tell a Stop during it from a failure.
  const wasStopped = watchStop();
  try {
    await work();
  } catch (error) {
    if (wasStopped()) throw error;
    log(failed(asError(error).message));
  }
}

async function forEachSource(
  work: (id: SourceId) => Promise<void>,
  failed: (id: SourceId, why: string) => string,
): Promise<void> {
  // One source after the other: a failure of the first is logged and the second still has its
  // turn, but a Stop is thrown on and ends the loop. Without support for the feature the list is
  // empty.
  for (const id of supports("pbrAssets") ? SOURCE_IDS : []) {
    await unlessStopped(
      () => work(id),
      (why) => failed(id, why),
    );
  }
}

export const ensureModelAssets = (): Promise<void> =>
  forEachSource(
    async (id) => {
      const { file, usable } = sourceFile(id);
      // Also marks the state as tried, so it is called just before the run and once more after it.
      // If 400, 401 and 402 were due and 401 is left, the list with 401 alone is noted too, and
      // the next play doesn't try it. Another file, checkout or due list makes a new state.
      const isDue = () => {
        const { due } = workOf(id);
        return due.length > 0 && isNew(imageStamp(file), config.repo, due);
      };
      // What the converter leaves unmade is noted as tried too.
      if (usable && isSupported(id) && isDue()) await makeModels(id).finally(isDue);
    },
    (id, why) => `${SOURCE_NAMES[id].assets} couldn't be made (${why}); the game plays with those it has.`,
  );

async function installTextures(id: SourceId): Promise<void> {
  const { source } = CONVERTERS[id];
  if (texturesInstalled(source) || !texturesWanted(source, config.settings)) return;
  const { work, pack } = TEXTURES[source];
  const name = `${SOURCE_NAMES[id].models} HD textures`;
  const command = async () => pbrTextureCommand(work(), process.platform, await installerEnv(pack()), pack());
  await run(`${id}Textures`, `Install ${name}`, command);
  // An installer that ends without an error isn't taken at its word; the pack has to be found in
  // place.
  if (!texturesInstalled(source))
    throw new Error("Texture installer finished without a usable texture pack.");
  log(`${name} are ready for the next game launch.`);
}

export async function installModelTextures(): Promise<void> {
  // Unlike the way to a play, nothing is caught here: the first failure reaches the caller, and
  // the sources after it aren't tried.
  for (const id of SOURCE_IDS) await installTextures(id);
}

/** Asked for before every play, a download that the player stops would keep them from playing at all. */
let texturesStopped = false;

export async function ensureModelTextures(): Promise<void> {
  if (texturesStopped) return;
  const wasStopped = watchStop();
  await forEachSource(
    installTextures,
    (id, why) =>
      `${SOURCE_NAMES[id].models} HD textures couldn't be installed (${why}); the models draw their own.`,
  ).finally(() => {
    // Set whether the work ended well or not. Once it is true, later calls return at the top and
    // never get here, so it stays true while the program runs; installModelTextures doesn't ask
    // it.
    texturesStopped = wasStopped();
  });
}

export async function ensureItemIcons(): Promise<void> {
  const out = itemIconsFolder();
  if (!supports("pbrAssets") || itemIconsReady(out) || !existsSync(itemIconsScript())) return;
  const { file, usable } = sourceFile("usum");
  // isNew comes last, so the try is only noted when the ROM is usable and the converter is about
  // to run. This state has two parts and that of the models three, so the two can't be confused in
  // the shared set.
  if (!usable || !isNew(imageStamp(file), out)) return;
  await unlessStopped(
    async () => {
      const command = () => itemIconsCommand(file, out, process.platform, toolEnv());
      await run("other", "Make item pictures", command);
      // Thrown inside the work, so it ends up as the reason in the logged line and doesn't hold up
      // the play.
      if (!itemIconsReady(out)) throw new Error("the converter finished without them");
      log(
        "Item pictures are ready from your 3DS Pokémon ROM: the bag and shops show them in your next game.",
      );
    },
    (why) => `Item pictures couldn't be made from your 3DS Pokémon ROM (${why}); the bag shows none.`,
  );
}
