/** The two model files that the Jukebox's chamber asks for by name. */
import type { OnDisc } from "../discs/disc-part.ts";
import { archive } from "../discs/fsys.ts";
import { battleModel } from "../heroes/people/person-files.ts";
import { colosseumModel, xdModel } from "../models/model.ts";
import { dancingCreature } from "./creature.ts";
import { SHOWMAN, SHOWMAN_SLOTS } from "./showman.ts";

const FIRST_ID = 0x0bf00000;
const FIRST_NUMBER = 2990;

export const onDisc: OnDisc = (game) => {
  const xd = game === "xd";
  const archives = Object.entries({
    runpappa: (xd ? xdModel : colosseumModel)(dancingCreature()),
    [xd ? "mirrabo_0101" : "boss555_a1"]: battleModel(SHOWMAN, game, { slots: SHOWMAN_SLOTS }),
  }).map(([name, data], i) => {
    const number = FIRST_NUMBER + i;
    const entry = { id: FIRST_ID + (i << 16), name, data, packed: true };
    return { file: `pkx_${name}.fsys`, number, bytes: archive([entry], { number }) };
  });
  return {
    files: Object.fromEntries(archives.map(({ file, bytes }) => [file, bytes])),
    listed: archives.map(({ file, number }) => [file, number]),
  };
};
