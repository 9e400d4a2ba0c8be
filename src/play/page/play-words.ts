/*
 * Works out what the Play page says from a state record, without touching the page. The headline
 * goes through its reasons in order of weight and stops at the first that holds. The button and
 * the menu both start from the same four flags, in which a game that still has to be prepared
 * rules out an update and HD visuals. Their words are written down separately, though, so a change
 * to the button's words needs the same change in the menu's normal entry.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { chosenGame } from "../../page/record.ts";
import { taskName } from "../../page/task-status.ts";
import { discButton, needsTextureDownload } from "./setup-words.ts";

/** What the Play page says once the game is ready to play: its headline, the Play button and its menu. */

type Headline = { title: string; line: string };

/**
 * The order of the checks is the ranking: a running play beats an error, an error beats a task
 * under way, and what is still to do comes last. Moving a check changes which line wins when
 * several hold.
 */
export function readyHeadline(record: StateRecord): Headline {
  const title = chosenGame(record).name;
  const { active, binaryReady, game, gameFromBefore, repoError, romError } = record;
  if (active?.kind === "play") return { title, line: taskName(active) };
  // The button that chooses the disc stands right below.
  if (repoError || romError) {
    // The replacement cuts the hint up to the next full stop and touches the disc error alone:
    // "Choose it again under Settings → Disc." becomes "Choose it again."
    return { title, line: repoError || romError.replace(/,? under Settings → [^.]+/, "") };
  }
  if (gameFromBefore) return { title, line: gameFromBefore.detail };
  // `within` falls back to the task's own kind. Without a task both are undefined, and neither
  // comparison below holds.
  const { kind, within = kind } = active ?? {};
  // Tells a real update from the empty one at the start of a play. Without it, the line would
  // change briefly at each press on Play.
  const due = !binaryReady || needsTextureDownload(record) || game.needsUpdate;
  // Every play begins as an update, also one with nothing to do.
  if (within === "build" || (within === "update" && due)) return { title, line: "Your saves carry over." };
  // needsTextureDownload doesn't look at binaryReady. Without that check an unbuilt game would be
  // told of Play now, which its menu doesn't have.
  if (binaryReady && needsTextureDownload(record))
    return { title, line: "Set up HD visuals to finish setup. ▾ Play now starts the game without them." };
  if (!binaryReady) {
    const line =
      "This version of the game is not set up yet. Prepare & play gets it ready and starts it, or ▾ Prepare only gets it ready for later.";
    return { title, line };
  }
  if (game.needsUpdate) {
    // The space belongs to the version, so that the sentence closes up when there is none.
    const version = game.availableVersion ? ` ${game.availableVersion}` : "";
    return { title, line: `Game update${version} is ready. Your saves carry over.` };
  }
  return { title, line: "Ready when you are." };
}

export const SETUP_HEADLINE: Headline = {
  title: "Set up your game",
  line: "Three steps, then you're ready to play.",
};

/** What a press on Play does, and what can be put off. */
function kindOf(record: StateRecord) {
  // Preparing switches off update and hd, so at most one of the two sides holds and later branches
  // needn't ask again.
  const prepare = !record.binaryReady;
  return {
    prepare,
    update: record.game.needsUpdate && !prepare,
    hd: needsTextureDownload(record) && !prepare,
    auto: record.config.settings.autoUpdate,
  };
}

/**
 * Preparing has no icon of its own and borrows the one for updates.
 */
type PlayIcon = "play" | "update" | "hd";

/**
 * Errors come first, since the button then chooses a folder or a disc instead of playing.
 * `pending` changes the words for these two and for HD setup; the others stay as they are.
 */
export function readyButton(record: StateRecord, pending: boolean): { symbol: string; words: string } {
  if (record.repoError) return { symbol: "", words: pending ? "Choosing…" : "Choose game folder" };
  if (record.romError) return { symbol: "", words: discButton(pending) };
  const { prepare, update, hd, auto } = kindOf(record);
  if (hd) {
    // A textures task in the record counts too, so the words hold while it runs without a request
    // from this page.
    const working = pending || record.active?.kind === "textures";
    return { symbol: "", words: working ? "Setting up…" : "Finish HD setup" };
  }
  if (prepare) return { symbol: "▶", words: "Prepare & play" };
  // When the player decides on updates, the button stays at Play and the menu offers Update & play
  // instead.
  if (update && auto) return { symbol: "↻", words: "Update & play" };
  return { symbol: "▶", words: "Play" };
}

type Entry = { label: string; detail: string };
type PlayMenu = {
  /** What Play itself does. */
  normal: Entry & { icon: PlayIcon };
  /** The other ways to play; null for one that makes no sense now. */
  updateAndPlay: Entry | null;
  /**
   * Also carries Update only, when the game is built and an update waits.
   */
  prepareOnly: Entry | null;
  playNow: Entry | null;
  /** Whether the default depends on how updates are set. */
  followsUpdates: boolean;
};

export function playMenu(record: StateRecord): PlayMenu {
  const { prepare, update, hd, auto } = kindOf(record);
  const version = record.game.availableVersion ? ` ${record.game.availableVersion}` : "";

  const normal = (): PlayMenu["normal"] => {
    if (prepare) return { icon: "update", label: "Prepare & play", detail: "Set up the game, then start" };
    if (hd) {
      const detail = update && auto ? `Update to${version} and set up HD` : "Set up HD visuals";
      return { icon: "hd", label: "Finish HD setup", detail: `${detail}, then start` };
    }
    if (update && auto)
      return { icon: "update", label: "Update & play", detail: `Install${version}, then start` };
    // An update can still be waiting here only if automatic updates are off, hence the hint that
    // Play leaves it out.
    return { icon: "play", label: "Play", detail: update ? "Start without updating" : "Start the game" };
  };

  // Gives "Update", "HD visuals" or "Update and HD visuals". It is empty when nothing waits, but
  // playNow is null then.
  const later = [...(update ? ["Update"] : []), ...(hd ? ["HD visuals"] : [])].join(" and ");
  // With automatic updates off, plain Play already skips the update, so playNow appears only if HD
  // visuals are missing too.
  return {
    normal: normal(),
    updateAndPlay:
      update && !auto ? { label: "Update & play", detail: `Install${version}, then start` } : null,
    prepareOnly: prepare
      ? { label: "Prepare only", detail: "Set up the game, play later" }
      : update
        ? { label: "Update only", detail: `Install${version}, play later` }
        : null,
    playNow: (update && auto) || hd ? { label: "Play now", detail: `${later} later` } : null,
    followsUpdates: update,
  };
}

/** The menu's other ways to play, by name. */
export const otherWays = ({ updateAndPlay, prepareOnly, playNow }: PlayMenu): string[] =>
  [updateAndPlay, prepareOnly, playNow].flatMap((entry) => (entry ? [entry.label] : []));
