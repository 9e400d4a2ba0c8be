/*
 * Fills and opens the one dialog that adds, offers, updates or fixes a shortcut, and carries out
 * the player's answer. Opening it notes in playAfterSteam whether the game is to start afterwards.
 * Confirming takes that flag over, writes the shortcut and then starts the game; closing the
 * dialog with the flag still set starts the game at once. Code that closes the dialog without
 * wanting a launch must clear the flag first.
 */
import { teko } from "../../../page/bridge.ts";
import { showDialog } from "../../../page/dialogs.ts";
import { element, onClick, setText } from "../../../page/dom.ts";
import { onGameChange, sync } from "../../../page/draw.ts";
import { messageText, setMessage, showError } from "../../../page/message-bar.ts";
import { chosenGame, current } from "../../../page/record.ts";
import { runWizardAction } from "../../../play/page/setup-actions.ts";
import type { SteamAdded } from "../add-to-steam.ts";
import { refreshSteamBanner, renderSteamBanner, steam } from "./steam-banner.ts";

/** One dialog for every way into Add to Steam. */

const STEAM_MODES = {
  add: {
    kicker: "Add to Steam",
    intro: (name: string) => `Adds ${name} to your Steam library, with artwork.`,
    cancel: "Cancel",
    confirm: "Add to Steam",
  },
  update: {
    kicker: "In your Steam library",
    intro: () =>
      "It's already in Steam. Update it to refresh its artwork, or to turn Skip Launcher on or off.",
    cancel: "Cancel",
    confirm: "Update in Steam",
  },
  offer: {
    kicker: "Play from Steam?",
    intro: (name: string) =>
      `Add ${name} to your Steam library and start it from Game Mode like your other games. We'll only ask once: the Add to Steam banner on the home screen does it any time.`,
    cancel: "Not now",
    confirm: "Add to Steam & play",
  },
  fix: {
    kicker: "Fix for Game Mode",
    // A space in `missing` means several options: "--no-sandbox --ozone-platform=x11" gives
    // "options", "--no-sandbox" alone gives "option".
    intro: (name: string, missing = "") =>
      `${name} is in your Steam library, but its shortcut is missing the ${missing} launch option${missing.includes(" ") ? "s" : ""}, so it won't open in Game Mode. Let the launcher fix it: it keeps the shortcut's play time, collections and controller layout, and adds the artwork.`,
    cancel: "Not now",
    confirm: "Fix shortcut",
  },
};

type SteamMode = keyof typeof STEAM_MODES;

const dialog = element<HTMLDialogElement>("steam-add");
const skipLauncher = element<HTMLInputElement>("steam-skip-launcher");

/** The dialog came from Play's offer, so Play follows it. */
let playAfterSteam = false;

export function openSteamDialog(mode: SteamMode): void {
  const name = steam().name ?? chosenGame(current()).name;
  const { kicker, intro, cancel, confirm } = STEAM_MODES[mode];
  setText(element("steam-add-kicker"), kicker);
  setText(element("steam-add-title"), name);
  setText(element("steam-add-intro"), intro(name, steam().missing));
  setText(element("steam-add-cancel"), cancel);
  setText(element("steam-add-confirm"), confirm);
  // Confirming sends this box as `play`, so for an existing shortcut it has to start from what the
  // shortcut does now, or an update would change Skip Launcher unasked.
  skipLauncher.checked = (mode === "update" || mode === "fix") && steam().skipLauncher === true;
  playAfterSteam = mode === "offer";
  // A dialog that is already open just gets the new mode's texts.
  if (!dialog.open) showDialog(dialog.id);
}

/**
 * The zero case has to come first: with 0 of 0 images, the next test would hold too and claim
 * artwork.
 */
function artworkWords({ artwork, total }: SteamAdded): string {
  if (total === 0) return " without artwork";
  if (artwork === total) return " with its artwork";
  return artwork > 0
    ? ` with ${artwork} of ${total} artwork images (SteamGridDB didn't send the rest)`
    : " without artwork (SteamGridDB couldn't be reached)";
}

function outcomeWords(answer: SteamAdded | { cancelled: true }, fixing: boolean): string {
  if ("cancelled" in answer) return "Not added. Steam needs to close for a moment to add the launcher.";
  const { name, added, reopened, play } = answer;
  const done = fixing
    ? `Fixed "${name}" in Steam${artworkWords(answer)}: it opens in Game Mode now.`
    : `${added ? "Added" : "Updated"} "${name}" in your Steam library${artworkWords(answer)}.`;
  const skip =
    " It starts the game straight away; open the launcher itself now and then for launcher updates.";
  return `${done} ${reopened ? "Steam is opening again." : "Open Steam to find it."}${play ? skip : ""}`;
}

async function confirmSteamDialog(): Promise<void> {
  // Read before the first wait, because a refresh that ends during the write replaces the status,
  // and the words must fit what was begun.
  const { needsFix = false, inSteam } = steam();
  let plays = playAfterSteam;
  // Must be down before the close event arrives, or its listener would start the game while the
  // shortcut is still being written.
  playAfterSteam = false;
  dialog.close();
  renderSteamBanner(needsFix ? "Fixing in Steam…" : inSteam ? "Updating in Steam…" : "Adding to Steam…");
  try {
    setMessage(outcomeWords(await teko.addToSteam({ play: skipLauncher.checked }), needsFix));
  } catch (error) {
    // A thrown error stops the launch. A cancelled write comes back as an ordinary answer, so the
    // game still starts after it.
    plays = false;
    showError(error);
  }
  // Also needed after an error: drawing without a `working` text is what ends the banner's busy
  // state.
  await refreshSteamBanner();
  await sync();
  if (!plays) return;
  // Play clears the message as it begins; this one stays in view while the game prepares.
  const message = messageText();
  // Not awaited yet, since the message has to go back right after the start and not when the
  // launch is over.
  const playing = runWizardAction("launchGame");
  setMessage(message);
  await playing;
}

onClick("steam-add-confirm", () => void confirmSteamDialog().catch(showError));
// It names one game, and would add and play the other.
onGameChange(() => {
  playAfterSteam = false;
  dialog.close();
});
// Turning the offer down ends here too, so the game the player asked for still starts.
dialog.addEventListener("close", () => {
  if (!playAfterSteam) return;
  playAfterSteam = false;
  void runWizardAction("launchGame");
});
