/** The looks that come from the player's Battle Revolution disc and 3DS ROM. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { OWN_LAST } from "../generations/numbering.ts";
import { namesIn } from "../main/files/files.ts";
import { FEMALE_LOOK, FORM_LOOK, formLooks, formModelFile } from "../packs/models/form-looks.ts";
import { filesIn } from "../packs/models/made-looks.ts";
import {
  FIRST_3DS,
  modelSources,
  pbrModels,
  sourceOf,
  usumModels,
  usumWanted,
} from "../packs/models/sources.ts";
import { FILES } from "../packs/pack-pokemon.ts";
import type { DiscEntry, Look } from "./entries.ts";
import { PACK_MODELS, type PackModel } from "./pack-registry.ts";

type LookIds = Partial<Record<PackModel, string>>;
type OwnSource = { name: string; folder(): string; ids: LookIds };

const OWN_FORMS: Partial<Record<string, OwnSource>> = {
  pbr: {
    name: "Battle Revolution",
    folder: pbrModels,
    ids: {
      model: "battle-revolution",
      modelShiny: "battle-revolution-shiny",
      modelFemale: "battle-revolution-female",
      modelFemaleShiny: "battle-revolution-female-shiny",
    },
  },
  "3ds": { name: "3DS", folder: usumModels, ids: { model: "3ds-model", modelShiny: "3ds-model-shiny" } },
};
const LABELS = {
  model: "Normal",
  modelShiny: "Shiny",
  modelFemale: "Female",
  modelFemaleShiny: "Shiny Female",
};
const FORM_NOT_MADE =
  "That form's model isn't made yet: choose your 3DS ROM under Settings → Later generations, below Generation 5 and 6 Pokémon.";

/** A look for each model file, named by `ids` or else as the file's kind is. */
export function looksOfFiles(files: Partial<Record<PackModel, unknown>>, ids?: LookIds): Look[] {
  return PACK_MODELS.flatMap((kind) => {
    const id = ids ? ids[kind] : kind;
    const female = kind.startsWith("modelFemale");
    if (!id || !files[kind] || (female && !files.modelFemale)) return [];
    return [{ id, label: LABELS[kind], ...(female && { ...FEMALE_LOOK, info: {} }) }];
  });
}

/** A disc Pokémon's looks, the player's own model in place of the disc's where the game takes that. */
export function ownModelLooks(): (entry: DiscEntry) => Look[] {
  const source = OWN_FORMS[modelSources().own];
  return ({ national, forms }) => {
    const files = source && national <= OWN_LAST ? filesIn(join(source.folder(), String(national))) : {};
    if (!source || !files.model) return forms;
    const replaced = forms[0]?.label === "Normal" && forms[1]?.label === "Shiny";
    return [...looksOfFiles(files, source.ids), ...forms.slice(replaced ? 2 : 0)];
  };
}

/** Looks with the 3DS forms of a National number after them. */
export function usumFormLooks(): (looks: Look[], national: number) => Look[] {
  const folders = new Set(usumWanted().length ? namesIn(usumModels()) : []);
  const sources = modelSources();
  return (looks, national) => {
    if (!folders.has(String(national))) return looks;
    // A Pokémon with forms of its own on the disc shows what the game shows.
    if (looks.filter(({ title }) => title !== FEMALE_LOOK.title).length > 2) return looks;
    const female = national >= FIRST_3DS || sourceOf(sources, national) === "3ds";
    return [...looks, ...formLooks(join(usumModels(), String(national)), { female })];
  };
}

function made(file: string, sentence: string): string {
  if (!existsSync(file)) throw new Error(sentence);
  return file;
}

/** The model file of one of these looks; null for any other look. */
export function ownLookFile(national: number, look: string): string | null {
  if (look.startsWith(FORM_LOOK))
    return made(formModelFile(join(usumModels(), String(national)), look), FORM_NOT_MADE);
  for (const source of Object.values(OWN_FORMS)) {
    const kind = PACK_MODELS.find((one) => source?.ids[one] === look);
    if (!source || !kind) continue;
    const file = join(source.folder(), String(national), FILES[kind]);
    return made(file, `That Pokémon's ${source.name} model isn't made yet.`);
  }
  return null;
}
