/*
 * Answers the requests of the Pokédex's channel table by turning loose arguments into plain
 * strings and numbers and handing them to the modules that do the work. The getter for the
 * launcher's state is passed in, and is called only after doll icons are saved.
 */
import type { Answers } from "../main/bridge.ts";
import { requireFeature, supports } from "../main/preferences.ts";
import type { StateRecord } from "../main/state-record.ts";
import { teamDisc } from "../port/team-disc.ts";
import { chosenDisc } from "./chosen-disc.ts";
import { pokedexCry } from "./cries.ts";
import { dollModel, saveDollIcons } from "./doll-pictures.ts";
import { pokedexList } from "./list/pokedex-list.ts";
import { lookClip, lookFiles, lookModel } from "./look-models.ts";
import type { pokedexChannels } from "./pokedex-channels.ts";
import { saveModel } from "./save-model.ts";

/**
 * Anything but a string or a number becomes "", so 25 gives "25", while null gives an empty key
 * and not "null".
 */
const text = (value: unknown): string =>
  typeof value === "string" || typeof value === "number" ? String(value) : "";

export const pokedexRequests = ({ state }: { state: () => StateRecord }) =>
  ({
    pokedex: () => {
      // The team builder needs the list too, so it is enough by itself; the list then comes from
      // the team's disc and not the chosen one.
      if (!supports("teamBuilder")) requireFeature("pokedex", "The Pokédex");
      return pokedexList(supports("pokedex") ? chosenDisc() : teamDisc());
    },
    "pokedex-model": (_, key, look) => lookModel(text(key), text(look)),
    "pokedex-clip": (_, key, look, index) => lookClip(text(key), text(look), Number.parseFloat(text(index))),
    "pokedex-cry": (_, key) => pokedexCry(text(key)),
    "pokedex-save-model": async (sender, key, look, label) =>
      saveModel(sender, await lookFiles(text(key), text(look), text(label))),
    "doll-model": () => dollModel(),
    "save-doll-icons": (_, icons) => {
      saveDollIcons(icons);
      return state();
    },
  }) satisfies Answers<typeof pokedexChannels>;
