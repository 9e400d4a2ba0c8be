import { join } from "node:path";
import type { Answers } from "../main/bridge.ts";
import { openFolder } from "../main/desktop.ts";
import type { StateRecord } from "../main/state-record.ts";
import { exclusive } from "../main/tasks/tasks.ts";
import { playFolder } from "../play/run.ts";
import { drawForPlays } from "./expansion/play-packs.ts";
import { makePokemonPack } from "./make-pack.ts";
import { chooseSource } from "./models/choose-source.ts";
import { installModelTextures, makeModels } from "./models/make-models.ts";
import { pokemonPacksDirectory } from "./pack-pokemon.ts";
import type { packsChannels } from "./packs-channels.ts";
import { SOURCE_NAMES, type SourceId } from "./source-names.ts";

export const packsRequests = ({ state }: { state: () => StateRecord }) => {
  const make = (id: SourceId) =>
    exclusive(`${id}Models`, `Make ${SOURCE_NAMES[id].assets}`, async () => {
      await makeModels(id);
      await drawForPlays(playFolder());
    }).then(state);
  return {
    "make-pbr-models": () => make("pbr"),
    "make-usum-models": () => make("usum"),
    "install-model-textures": () =>
      exclusive("textures", "Install HD textures", installModelTextures).then(state),
    "choose-pbr-disc": (sender) => chooseSource(sender, "pbr").then(state),
    "choose-usum-rom": (sender) => chooseSource(sender, "usum").then(state),
    "open-pokemon-packs": () => openFolder(pokemonPacksDirectory()),
    "pokedex-make-pack": async (_, national) => {
      const made = await makePokemonPack(national);
      await openFolder(join(pokemonPacksDirectory(), made.folder));
      return made;
    },
  } satisfies Answers<typeof packsChannels>;
};
