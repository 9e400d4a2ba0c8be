/** Tells a decrypted ROM of Pokémon Sun, Moon, Ultra Sun or Ultra Moon by its headers. */
import { marked, zeroEnded } from "../../formats/bytes.ts";
import { refused } from "../../main/tasks/task-error.ts";
import { requireSize, type Verdict, withSourceFile } from "./source-file.ts";

const UNIT = 0x200;
const MARK = 0x100;
const FIRST_PARTITION = 0x120;
const NCCH = { title: 0x118, product: 0x150, flags: 0x18f, romFs: 0x1b0 };
const NOT_ENCRYPTED = 0x04;
const CIA_HEADER = 0x2020;
const UPDATE = "0004000e";

const GAMES: Readonly<Record<string, string>> = {
  "0004000000164800": "Sun",
  "0004000000175e00": "Moon",
  "00040000001b5000": "Ultra Sun",
  "00040000001b5100": "Ultra Moon",
};
const NEEDED = "Choose your own Pokémon Ultra Sun, Ultra Moon, Sun or Moon as a decrypted .3ds file.";

function whatElse(head: Buffer): string {
  if (marked(head, "NCCH", MARK)) return "It is one part of a 3DS game (.cxi), not a whole game card.";
  if (head.readUInt32LE(0) === CIA_HEADER) return "It is a 3DS installer (.cia), not a game card's ROM.";
  return "It isn't a Nintendo 3DS ROM.";
}

/** Fails with what the file is and what is needed. */
export const checkUsumRom = (path: string): Verdict =>
  withSourceFile(path, ({ size, read }) => {
    const head = read(0, UNIT);
    if (!marked(head, "NCSD", MARK)) throw refused(`${whatElse(head)} ${NEEDED}`);
    const start = head.readUInt32LE(FIRST_PARTITION) * UNIT;
    requireSize(size, start + UNIT);
    const game = read(start, UNIT);
    if (!marked(game, "NCCH", MARK)) throw refused(`It is a damaged 3DS ROM, with no game in it. ${NEEDED}`);
    const title = game.readBigUInt64LE(NCCH.title).toString(16).padStart(16, "0");
    if (title.startsWith(UPDATE)) throw refused(`It is a game's update, not the game. ${NEEDED}`);
    const name = GAMES[title];
    const product = zeroEnded(game, NCCH.product, 16).replace(/[^\w-]/g, "");
    if (!name) throw refused(`It is another 3DS game's ROM (${product || title}). ${NEEDED}`);
    requireSize(size, start + head.readUInt32LE(FIRST_PARTITION + 4) * UNIT);
    // Older tools decrypt a ROM and leave its flag as it was.
    if (!marked(read(start + game.readUInt32LE(NCCH.romFs) * UNIT, 8), "IVFC\0\0\x01\0")) {
      throw refused(
        game[NCCH.flags]! & NOT_ENCRYPTED
          ? `It is Pokémon ${name}, but its files are damaged. Copy it from your game card again.`
          : `It is Pokémon ${name}, but still encrypted. Decrypt it on your 3DS, then choose the decrypted file.`,
      );
    }
    return {
      description: `Pokémon ${name}, decrypted`,
      warning: name.startsWith("Ultra")
        ? ""
        : `Pokémon ${name} lacks the five Pokémon and the forms that came with Ultra Sun and Ultra Moon, so those get no models.`,
    };
  });
