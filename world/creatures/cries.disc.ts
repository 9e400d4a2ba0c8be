/*
 * Sings the base form's cry for each species of the game and packs them all in that game's way.
 * Colosseum's maker takes the list as it is, with each cry's group; XD's takes one-channel streams
 * keyed by sound number, and the group is dropped.
 */
import type { OnDisc } from "../discs/disc-part.ts";
import { colosseumCries } from "../sound/cries.ts";
import { type StreamParts, xdStreams } from "../sound/streams.ts";
import { kinOf } from "./art/kin.ts";
import { CRY_RATE, cryOf } from "./art/voice.ts";
import { crySound } from "./disc-names.ts";
import { speciesIn } from "./facts/facts.ts";

/** The rows before it are the songs'. */
const FIRST_XD_ROW = 150;

/**
 * National numbers up to 251 go to group 4 and later ones to group 9.
 */
export const onDisc: OnDisc = (game) => {
  const cries = speciesIn(game).map((species) => ({
    sound: crySound(species, game),
    wave: cryOf(kinOf(species.national)),
    rate: CRY_RATE,
    group: species.national <= 251 ? (4 as const) : (9 as const),
  }));
  if (game === "colosseum") return colosseumCries(cries);
  const stream = ({ wave, rate }: (typeof cries)[number]) => ({ channels: [wave], rate, blockSize: 0x2000 });
  const sounds = cries.map((cry) => [cry.sound, stream(cry)] as [number, StreamParts]);
  return xdStreams([{ file: "stm_se_nakigoe.fsys", number: 900, sounds }], { firstRow: FIRST_XD_ROW });
};
