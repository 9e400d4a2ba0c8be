/** What the page is told of the two sources of models. */
import { OWN_LAST } from "../../generations/numbering.ts";
import { config } from "../../main/preferences.ts";
import { megaEffectFile } from "../../port/probes.ts";
import type { SourceId } from "../source-names.ts";
import { CONVERTERS, isSupported, sourceFile, workOf } from "./converters.ts";
import { TEXTURES, texturesInstalled, texturesWanted } from "./model-textures.ts";
import { canTakeOwnModels, FIRST_3DS, modelSources, usumModels } from "./sources.ts";

type Choice = { ok: boolean; file: string; message: string; warning: string; at: number };

/** What came of the last file that was picked in this run. */
export const lastChoices: Record<SourceId, Choice | null> = { pbr: null, usum: null };

function sharedState(id: SourceId, { wanted, made, outdated, noCry }: ReturnType<typeof workOf>) {
  const { source, makesCries } = CONVERTERS[id];
  return {
    supported: isSupported(id),
    choice: lastChoices[id],
    wanted: wanted.length,
    made: made.length,
    outdated: outdated.length,
    noCry: noCry.length,
    /** Whether its converter makes them. */
    cries: makesCries(),
    textures: {
      installed: texturesInstalled(source),
      size: TEXTURES[source].pack()?.size ?? 0,
      wanted: texturesWanted(source, config.settings),
    },
  };
}

export function pbrState() {
  const { file, found, problem } = sourceFile("pbr");
  const work = workOf("pbr");
  const later = work.wanted.filter((number) => number > OWN_LAST);
  return {
    disc: file,
    discFound: found,
    discProblem: problem,
    ...sharedState("pbr", work),
    replaceAll: modelSources().own === "pbr",
    /** Whether the game can give its own Pokémon other models. */
    ownModels: canTakeOwnModels(),
    ownCount: OWN_LAST,
    /** The later Pokémon that want its models now, and all that it has. */
    generationCount: later.length,
    generation4Count: FIRST_3DS - OWN_LAST - 1,
  };
}

export function usumState() {
  const { file, found, problem } = sourceFile("usum");
  const work = workOf("usum");
  return {
    rom: file,
    romFound: found,
    romProblem: problem,
    ...sharedState("usum", work),
    outdatedForms: work.outdatedForms.length,
    megaEffect: megaEffectFile(usumModels()) !== null,
  };
}
