/** The two model files that the Jukebox's chamber asks for by name. */
import type { OnDisc } from "../discs/disc-part.ts";
import { battleModel } from "../heroes/people/person-files.ts";
import { colosseumModel, xdModel } from "../models/model.ts";
import { modelArchives } from "../models/model-archives.ts";
import { dancingCreature } from "./dancing-creature.ts";
import { SHOWMAN, SHOWMAN_SLOTS } from "./showman.ts";

export const onDisc: OnDisc = (game) => {
  const xd = game === "xd";
  // The creature's model maker is picked by game, while the showman's takes the game as an
  // argument. Only his file's name differs: mirrabo_0101 in XD, boss555_a1 in Colosseum.
  return modelArchives(
    { id: 0x0bf00000, number: 2990 },
    {
      runpappa: (xd ? xdModel : colosseumModel)(dancingCreature()),
      [xd ? "mirrabo_0101" : "boss555_a1"]: battleModel(SHOWMAN, game, { slots: SHOWMAN_SLOTS }),
    },
  );
};
