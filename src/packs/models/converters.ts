/** The two converters, what they make their models from, and what is left for them to make. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { toolEnv } from "../../build/tools/prepare-tools.ts";
import { imageStamp } from "../../formats/disc/image-file.ts";
import { attempt, leadsSomewhere } from "../../main/files/files.ts";
import { isAsleep } from "../../main/files/sleeping-drives.ts";
import { activeGame, config, supports } from "../../main/preferences.ts";
import { asError, type TaskError } from "../../main/tasks/task-error.ts";
import {
  pbrModelsCommand,
  pbrModelsScript,
  usumModelsCommand,
  usumModelsScript,
} from "../../port/commands.ts";
import { validateRom } from "../../port/disc-check.ts";
import { launcherScript } from "../../port/launcher-scripts.ts";
import { pbrMakesCries, pbrOutdated, usumOutdated } from "../../port/probes.ts";
import { FILES } from "../pack-pokemon.ts";
import type { SourceId } from "../source-names.ts";
import { madeNumbers } from "./made-numbers.ts";
import { checkPbrDisc } from "./pbr-disc.ts";
import type { Verdict } from "./source-file.ts";
import { pbrModels, pbrWork, usumModels, usumWork, wantedFrom } from "./sources.ts";
import { checkUsumRom } from "./usum-rom.ts";

/**
 * The keys are the ids that the player's choices go by, while `source` is the name that models are
 * looked up under: "usum" goes with "3ds". Paths and scripts are functions, so each call reads the
 * config as it is then and not as it was when this module loaded. `as const` keeps each preference
 * a literal key, which sourceFile needs to index config.
 */
export const CONVERTERS = {
  pbr: {
    source: "pbr",
    preference: "pbrDisc",
    check: checkPbrDisc,
    work: pbrWork,
    models: pbrModels,
    script: () => pbrModelsScript(config.repo),
    makesCries: () => pbrMakesCries(config.repo),
    outdated: (numbers: number[]) => pbrOutdated(config.repo, pbrModels(), numbers),
    command(numbers: number[]) {
      // The GameCube ROM is an extra here: wrapped in attempt, a ROM that fails its check doesn't
      // keep the command from being built.
      const gamecube = attempt(() => validateRom(config.rom, activeGame().id));
      return pbrModelsCommand(
        config.repo,
        config.pbrDisc,
        pbrWork(),
        numbers,
        process.platform,
        toolEnv(),
        gamecube,
      );
    },
  },
  usum: {
    source: "3ds",
    preference: "usumRom",
    check: checkUsumRom,
    work: usumWork,
    models: usumModels,
    script: usumModelsScript,
    makesCries: () => existsSync(launcherScript("3ds2pkx/cries.py")),
    outdated: (numbers: number[]) => usumOutdated(usumModels(), numbers),
    command: (numbers: number[]) =>
      usumModelsCommand(config.usumRom, usumWork(), numbers, process.platform, toolEnv()),
  },
} as const;

export const isSupported = (id: SourceId): boolean =>
  supports("pbrAssets") && existsSync(CONVERTERS[id].script());

/** Either a verdict or a problem. */
export function judge(id: SourceId, file: string): Verdict & { problem: string } {
  try {
    return { ...CONVERTERS[id].check(file), problem: "" };
  } catch (thrown) {
    // Every throw becomes a problem, so callers needn't catch. An error with a code, such as
    // ENOENT, reads "The file can't be read (ENOENT)."; one without a code shows its own message,
    // which is how the refusals of the checks reach the player.
    const { code, message }: TaskError = asError(thrown);
    return { description: "", warning: "", problem: code ? `The file can't be read (${code}).` : message };
  }
}

/**
 * The stamp of the file that last passed, for each source, kept while the program runs. Failures
 * aren't kept, so a file with a problem is judged again at each call.
 */
const passed: Partial<Record<SourceId, string>> = {};

/** The file that the player chose. */
export function sourceFile(id: SourceId): { file: string; found: boolean; problem: string; usable: boolean } {
  const file = config[CONVERTERS[id].preference];
  // The order matters: a file on a drive that is asleep counts as not found before leadsSomewhere
  // is asked about it.
  if (!file || isAsleep(file) || !leadsSomewhere(file))
    return { file, found: false, problem: "", usable: false };
  const stamp = imageStamp(file);
  const problem = passed[id] === stamp ? "" : judge(id, file).problem;
  if (!problem) passed[id] = stamp;
  return { file, found: true, problem, usable: !problem };
}

/** National numbers, each list. */
export function workOf(id: SourceId) {
  const { source, models, outdated: outdatedOf, makesCries } = CONVERTERS[id];
  const wanted = wantedFrom(source);
  const made = madeNumbers(source, wanted);
  const has = (number: number, name: string) => existsSync(join(models(), String(number), name));
  const outdated = outdatedOf(made);
  // Without any made models, makesCries isn't even asked, since there is nothing that could lack a
  // cry.
  const noCry = made.length && makesCries() ? made.filter((number) => !has(number, FILES.cry)) : [];
  // The 3DS converter also makes the forms of Pokémon whose usual model comes from elsewhere.
  const others = id === "usum" && made.length ? [...wantedFrom("original"), ...wantedFrom("pbr")] : [];
  // Only those with a "forms" folder count, as the others have no forms that could be outdated.
  const outdatedForms = outdatedOf(others.filter((number) => has(number, "forms")));
  const done = new Set(made);
  const missing = wanted.filter((number) => !done.has(number));
  // The lists can overlap, as an outdated Pokémon may lack its cry too, so the Set keeps each
  // number once. The comparison is needed because a plain sort orders numbers as text, with 100
  // before 25. Missing 400, outdated 402 and no cry for 401 give 400, 401, 402.
  const due = [...new Set([...missing, ...outdated, ...noCry, ...outdatedForms])].sort((a, b) => a - b);
  return { wanted, made, outdated, noCry, outdatedForms, due };
}
