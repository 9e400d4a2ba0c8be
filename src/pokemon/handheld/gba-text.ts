/** The GBA games' character codes, as Colosseum's own trade reads them into its 16-bit characters. */

const END = 0xff;
const JAPANESE_LANGUAGE = 1;
/** A sign that the game's table holds a place for, but no character. */
const SIGN = "\ufefe";

const HIRAGANA =
  "あいうえおかきくけこさしすせそたちつてとなにぬねのはひふへほまみむめもやゆよらりるれろわをん" +
  "ぁぃぅぇぉゃゅょがぎぐげござじずぜぞだぢづでどばびぶべぼぱぴぷぺぽっ";
const DIGITS = "0123456789";
const LETTERS = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz";
const KATAKANA_STEP = 0x60;
const FULLWIDTH_STEP = 0xfee0;

const moved = (text: string, step: number): string =>
  text.replace(/./g, (letter) => String.fromCharCode(letter.charCodeAt(0) + step));

/** Runs of characters by their first code; 0 where the game has none. */
function table(runs: [first: number, text: string][]): Uint16Array {
  const codes = new Uint16Array(256);
  for (const [first, text] of runs) {
    for (let i = 0; i < text.length; i++) codes[first + i] = text.charCodeAt(i);
  }
  return codes;
}

const WESTERN = table([
  [0x00, " ÀÁÂÇÈÉÊËÌ\0ÎÏÒÓÔŒÙÚÛÑßàá\0çèéêëì\0îïòóôœùúûñºª\ufefe&+"],
  [0x34, `${SIGN}=;`],
  [0x51, `¿¡${SIGN.repeat(7)}Í%()`],
  [0x68, "â"],
  [0x6f, "í"],
  [0x79, "↑↓←＋"],
  [0x84, `${SIGN}<>`],
  [0x90, `ゾダヂヅデドバビブベボパピプペポ${SIGN}${DIGITS}!?.-・‰“”‘'♂♀$,×/${LETTERS}`],
  [0xf0, ":ÄÖÜäöü"],
]);

const JAPANESE = table([
  [0x00, `\u3000${HIRAGANA}${moved(HIRAGANA, KATAKANA_STEP)}`],
  [0xa1, `${moved(DIGITS, FULLWIDTH_STEP)}！？。ー・‥『』「」♂♀円．×／${moved(LETTERS, FULLWIDTH_STEP)}`],
  [0xf0, "：ÄÖÜäöü↑↓←→＋"],
]);

/** Every character that the game has a GBA code for. */
export const KNOWN: ReadonlySet<number> = new Set(
  [...WESTERN, ...JAPANESE].filter((unit) => unit && unit !== SIGN.charCodeAt(0)),
);

function upToEnd(bytes: Uint8Array): number[] {
  const end = bytes.indexOf(END);
  return [...(end < 0 ? bytes : bytes.subarray(0, end))];
}

/** A name's field as the game's characters. */
export function fromGba(bytes: Uint8Array, count: number, language?: number): number[] {
  const codes = language === JAPANESE_LANGUAGE ? JAPANESE : WESTERN;
  return upToEnd(bytes.subarray(0, count)).map((code) => codes[code]!);
}

/** A name for the launcher's own lists: kana or plain letters and digits, "?" for all else. */
export function text(bytes: Uint8Array, language?: number): string {
  const others = language === JAPANESE_LANGUAGE ? /[\0\ufefe]/g : /[^A-Za-z0-9 .'-]/g;
  return String.fromCharCode(...fromGba(bytes, bytes.length, language))
    .replace(others, "?")
    .trim();
}
