import { type AnyRecord, oneOf } from "../rules/values.ts";

/** Where Pokémon models come from: the game, a Battle Revolution disc or a 3DS ROM. */
type ModelSources = {
  ownModels: "original" | "pbr" | "3ds";
  gen4Models: "auto" | "pbr" | "3ds" | "substitute";
  laterModels: "3ds" | "substitute";
};

export function normalize(input: AnyRecord): ModelSources {
  // Older launchers had one switch, for Battle Revolution's models everywhere.
  const own = input.pbrReplaceAll === true ? "pbr" : "original";
  return {
    ownModels: oneOf(["original", "pbr", "3ds"], input.ownModels, own),
    gen4Models: oneOf(["auto", "pbr", "3ds", "substitute"], input.gen4Models, "auto"),
    laterModels: oneOf(["3ds", "substitute"], input.laterModels, "3ds"),
  };
}

/** Generation 4's source; "auto" is Battle Revolution, unless only a 3DS ROM is chosen. */
export function gen4Source(
  choice: ModelSources["gen4Models"],
  files: { pbrDisc: string; usumRom: string },
): "pbr" | "3ds" | "substitute" {
  if (choice !== "auto") return choice;
  return !files.pbrDisc && files.usumRom ? "3ds" : "pbr";
}
