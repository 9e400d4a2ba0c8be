/** The looks that the converters have made, as far as they are there now. */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { formFile } from "../../generations/lookups.ts";
import { OWN_LAST } from "../../generations/numbering.ts";
import { attempt, namesIn } from "../../main/files/files.ts";
import { FILES, FORM_FEMALE, type Looks, type Pictures } from "../pack-pokemon.ts";
import { formFolder, madeForms } from "./form-looks.ts";
import {
  dollIconsFolder,
  type LooksOptions,
  type ModelSources,
  pbrModels,
  sourceModels,
  sourceOf,
  usumModels,
} from "./sources.ts";

export type LookFiles<As = string> = Partial<Record<keyof typeof FILES, As>>;

export const NO_LOOKS: Looks = { assets: {}, forms: [], pictures: {}, cry: null, doll: false };

export function filesIn(folder: string): LookFiles {
  const names = namesIn(folder);
  return Object.fromEntries(
    Object.entries(FILES)
      .filter(([, name]) => names.includes(name))
      .map(([key, name]) => [key, join(folder, name)]),
  );
}

export const isMade = (folder: string): boolean =>
  existsSync(join(folder, FILES.model)) && existsSync(join(folder, FILES.body));

export function looksOf(files: LookFiles): Looks {
  const { model, modelShiny, modelFemale, modelFemaleShiny, cry, ...pictures } = files;
  return {
    assets: { model, modelShiny },
    forms: modelFemale ? [{ form: FORM_FEMALE, model: modelFemale, modelShiny: modelFemaleShiny }] : [],
    pictures,
    cry: cry ? { file: cry } : null,
    doll: false,
  };
}

function folderOf(sources: ModelSources, national: number): string | null {
  const models = sourceModels(sourceOf(sources, national));
  return models && join(models, String(national));
}

/** Where a Pokémon's models lie, made or not. A form without models of its own has its base's. */
export function modelsFolder(sources: ModelSources, number: number): string | null {
  const { formOf, folder } = formFile(number)?.species[number] ?? {};
  if (!formOf || !folder) return folderOf(sources, number);
  if (sourceOf(sources, formOf) === "substitute") return null;
  const base = folderOf(sources, formOf);
  const own = [join(usumModels(), String(formOf)), base].flatMap((one) =>
    one ? formFolder(one, folder) : [],
  );
  return own.find((one) => existsSync(join(one, FILES.body))) ?? base;
}

/** Megas and the other looks that only the 3DS games have; a female one only goes with their own model. */
function formsFrom3ds(national: number, female: boolean): Looks["forms"] {
  const folder = join(usumModels(), String(national));
  if (!existsSync(join(folder, "forms"))) return [];
  return madeForms(folder)
    .filter(({ form }) => form && (female || form !== FORM_FEMALE))
    .map((one) => ({ form: one.form, ...looksOf(filesIn(formFolder(folder, one.folder))).assets }));
}

/** The made looks of any National or form number, or null. The game's own Pokémon may have forms alone. */
export function madeLooks(sources: ModelSources, number: number): Looks | null {
  const folder = modelsFolder(sources, number);
  const files = folder ? filesIn(folder) : {};
  const made = files.model && files.body ? looksOf(files) : null;
  if (!made && number > OWN_LAST) return null;
  const forms = formsFrom3ds(number, sourceOf(sources, number) === "3ds" && !made?.forms.length);
  if (!forms.length) return made;
  return { ...(made ?? NO_LOOKS), forms: [...(made?.forms ?? []), ...forms] };
}

export const dollPictures = (): Pictures => looksOf(filesIn(dollIconsFolder())).pictures;

export function dollIconsReady(): boolean {
  const { face, body } = dollPictures();
  return Boolean(face && body);
}

/** The names of the folders that either converter has begun. */
export const begunFolders = (): Set<string> => new Set([pbrModels(), usumModels()].flatMap(namesIn));

/**
 * A later Pokémon without a model is the doll, but a form of one of the game's own looks like that one. `begun` spares
 * whoever asks about hundreds a look at the drive for each.
 */
export function laterLooks(
  { sources }: LooksOptions,
  number: number,
  national: number,
  begun?: ReadonlySet<string>,
): Looks {
  if (!sources) return NO_LOOKS;
  const mayBeMade = !begun || begun.has(String(number)) || begun.has(String(national));
  const made = mayBeMade ? madeLooks(sources, number) : null;
  if (!made) return national <= OWN_LAST ? NO_LOOKS : { ...NO_LOOKS, doll: true };
  return made.cry || number === national ? made : { ...made, cry: madeLooks(sources, national)?.cry ?? null };
}

export function bodyImages({ body, bodyShiny }: Pictures): Pictures<Uint8Array> {
  const read = (file?: string) => (file && attempt(() => readFileSync(file))) || undefined;
  return { body: read(body), bodyShiny: read(bodyShiny) };
}
