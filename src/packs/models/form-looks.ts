/** The forms that the 3DS converter made of a Pokémon, as its forms/forms.json lists them. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { readRecord } from "../../main/files/files.ts";
import { listOf, recordOf, textOf, wholeWithin } from "../../rules/values.ts";
import { FILES, FORM_FEMALE } from "../pack-pokemon.ts";

/**
 * Starts the id of each look made here. The folder follows, then ":shiny" for the shiny one;
 * formModelFile takes the id apart again.
 */
export const FORM_LOOK = "form:";
export const FEMALE_LOOK = {
  title: "Female look",
  note: "How a female one looks. The game shows a female one with this model.",
} as const;

/**
 * Up to 48 lower-case letters, digits and hyphens, not starting with a hyphen. Names are joined to
 * paths and into ids, so a dot or slash mustn't get through, nor the colon that sets off the shiny
 * part.
 */
export const FORM_FOLDER = /^[a-z0-9][a-z0-9-]{0,47}$/;
const SHINY = "shiny";

type FormFacts = Partial<{
  types: string[];
  stats: number[];
  abilities: string[];
  height: string;
  weight: string;
}>;
export type FormLook = { id: string; label: string; title: string; note: string; info: FormFacts };
type MadeForm = Omit<FormLook, "id"> & { folder: string; form: number };

export const formFolder = (pokemonFolder: string, form: string): string => join(pokemonFolder, "forms", form);

function factsOf(given: unknown): FormFacts {
  const info = recordOf(given);
  const [types = [], abilities = []] = [info.types, info.abilities].map((names) =>
    listOf(names).map(textOf).filter(Boolean),
  );
  // What isn't a number goes before the count is taken, so six stats with one given as text leave
  // five, and the whole list is dropped. Facts that are empty get no key at all, as spreading 0,
  // false or "" adds nothing.
  const stats = listOf(info.stats).filter((stat) => typeof stat === "number");
  const [height, weight] = [textOf(info.height), textOf(info.weight)];
  return {
    ...(types.length && { types }),
    ...(abilities.length && { abilities }),
    ...(stats.length === 6 && { stats }),
    ...(height && { height }),
    ...(weight && { weight }),
  };
}

export function madeForms(pokemonFolder: string): MadeForm[] {
  return listOf(readRecord(formFolder(pokemonFolder, "forms.json"))?.forms)
    .map(recordOf)
    .map((given) => {
      // A female form gets FORM_FEMALE whatever number the list gives, and FEMALE_LOOK, spread
      // last, replaces its title and note but not its label. Other forms need a whole number from
      // 1 to 127, or get 0.
      const [folder, female] = [textOf(given.folder), given.female === true];
      const label = textOf(given.label) || folder;
      return {
        folder,
        form: female ? FORM_FEMALE : wholeWithin(given.form, 1, 0x7f, 0),
        label,
        title: textOf(given.title) || label,
        note: textOf(given.note),
        info: factsOf(given.info),
        ...(female && FEMALE_LOOK),
      };
    })
    .filter(
      ({ folder }) =>
        FORM_FOLDER.test(folder) && existsSync(join(formFolder(pokemonFolder, folder), FILES.model)),
    );
}

/** Each form, and after it its shiny look. */
export function formLooks(pokemonFolder: string, { female = false } = {}): FormLook[] {
  return madeForms(pokemonFolder)
    .filter(({ form }) => female || form !== FORM_FEMALE)
    .flatMap(({ folder, form: _, ...words }) => {
      // A folder "mega-x" gives the id "form:mega-x", and "form:mega-x:shiny" if the shiny model's
      // file is there.
      const look = { ...words, id: FORM_LOOK + folder };
      const shiny = { ...look, id: `${look.id}:${SHINY}`, label: `Shiny ${look.label}` };
      return existsSync(formModelFile(pokemonFolder, shiny.id)) ? [look, shiny] : [look];
    });
}

export function formModelFile(pokemonFolder: string, look: string): string {
  // Undoes the ids of formLooks: "form:mega-x:shiny" splits into the folder "mega-x" and the rest
  // "shiny". Any other rest is refused, even an empty one after a last colon. The path is returned
  // without a look at whether the file exists.
  const [folder = "", ...rest] = look.slice(FORM_LOOK.length).split(":");
  if (!look.startsWith(FORM_LOOK) || !FORM_FOLDER.test(folder) || (rest.length && rest.join(":") !== SHINY))
    throw new Error("That Pokémon has no such form.");
  return join(formFolder(pokemonFolder, folder), rest.length ? FILES.modelShiny : FILES.model);
}
