import { textOf } from "./values.ts";

/** Texts that strangers wrote, made safe to stand in a sentence of the launcher's own. */

let letters: Intl.Segmenter | undefined;

/** Cuts between the letters that a reader sees, never within an emoji. */
export function cutText(text: string, most: number): string {
  if (text.length <= most) return text;
  // Made only where it is needed: the start would wait for it.
  letters ??= new Intl.Segmenter();
  return text.slice(0, letters.segment(text).containing(most)?.index);
}

/** The games take this unit for the start of a command, in names as in all their texts. */
export const COMMAND = "\uffff";

/** One short line, without the marks that would turn the direction of the text around it. */
export const shortText = (value: unknown, most = 64): string =>
  cutText(textOf(value), most)
    .replace(/\p{Bidi_Control}/gu, "")
    .replace(/[\p{Cc}\u2028\u2029]/gu, " ")
    .replaceAll(COMMAND, " ");
