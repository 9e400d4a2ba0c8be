/** A file that an import passed over, and a few words why. */
export type Skipped = { file: string; reason: string };

/**
 * Dolphin keeps every game's saves in one folder, so only those that may have been meant are named: another region's,
 * or one without progress.
 */
export function skippedWords(verb: "Skipping" | "Skipped", skipped: readonly Skipped[]): string {
  const named = skipped.filter(({ reason }) => !reason.startsWith("not a "));
  const others = skipped.length - named.length;
  const sentences: string[] = [];
  if (named.length)
    sentences.push(`${verb} ${named.map(({ file, reason }) => `${file} (${reason})`).join(", ")}.`);
  if (others)
    sentences.push(
      others === 1 ? "1 other game's save was left out." : `${others} other games' saves were left out.`,
    );
  return sentences.join(" ");
}
