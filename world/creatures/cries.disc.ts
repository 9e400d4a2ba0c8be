import { block } from "../bytes.ts";
import type { DiscPart, OnDisc } from "../discs/disc-part.ts";
import { archive } from "../discs/fsys.ts";
import { colosseumCries, stream } from "../sound/sound.ts";
import { kinOf } from "./art/kin.ts";
import { CRY_RATE, cryOf } from "./art/voice.ts";
import { crySound } from "./disc-looks.ts";
import { allSpecies } from "./facts/facts.ts";

const COLOSSEUM_SOUNDS = 0x13fe08;
const XD = { sounds: 0x45ff0, soundCount: 0xa63cc, files: 0x4a694, fileCount: 0xa63d0, archive: 900 };
/** The sound files before these are the songs'. */
const FILES_BEFORE = 149;
const STREAMED = 0x40;

const cries = allSpecies().map(({ national }) => ({ national, wave: cryOf(kinOf(national)) }));

function colosseum(): DiscPart {
  const { places, entries, files } = colosseumCries(
    cries.map(({ national, wave }) => ({
      national,
      sound: crySound(national, "colosseum"),
      nibbles: wave,
      rate: CRY_RATE,
      group: national <= 251 ? 4 : 9,
    })),
  );
  // The species' rows are another maker's.
  return {
    places: [...places].filter(([at]) => at === COLOSSEUM_SOUNDS),
    entries: { "common.fsys": entries },
    files,
  };
}

function xd(): DiscPart {
  const [soundCount, fileCount] = [crySound(cries.length, "xd") + 1, FILES_BEFORE + cries.length + 1];
  const [sounds, files] = [block(soundCount * 12), block(fileCount * 12)];
  const entries = cries.flatMap(({ national, wave }) => {
    const [sound, file, id] = [crySound(national, "xd"), FILES_BEFORE + national, 0x5000 + national * 2];
    const { head, data } = stream({ channels: [wave], rate: CRY_RATE, blockSize: 0x2000 });
    sounds.u8(sound * 12 + 2, STREAMED).u16(sound * 12 + 6, file);
    files.u32(file * 12, XD.archive, id, id + 1);
    return [
      { id, type: 0x14, data: head },
      { id: id + 1, type: 0x15, data },
    ];
  });
  return {
    places: [
      [XD.sounds, sounds.bytes],
      [XD.files, files.bytes],
    ],
    counts: [
      [XD.soundCount, soundCount],
      [XD.fileCount, fileCount],
    ],
    files: { "stm_se_nakigoe.fsys": archive(entries, { number: XD.archive }) },
  };
}

export const onDisc: OnDisc = (game) => (game === "xd" ? xd() : colosseum());
