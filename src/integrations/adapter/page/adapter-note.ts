/*
 * Shows the adapter's state on the page and offers the steps that could make it readable. A status
 * comes over the bridge, either from a plain check or as part of the answer to allowing access,
 * and renderGcAdapter draws text, colour, buttons and help line from it. The click handlers are
 * attached when the module loads, so the elements must exist by then. Other parts of the page
 * start a check through adapterServices.
 */
import { teko } from "../../../page/bridge.ts";
import { button, element, onClick, setDisabled, setText, setVisible } from "../../../page/dom.ts";
import { errorText } from "../../../page/errors.ts";
import type { Services } from "../../../page/services.ts";
import type { AdapterAllowed } from "../adapter-check.ts";
import type { AdapterStatus, PresentAdapter } from "../gc-adapter.ts";

/** The Controls tab's note on a plugged-in GameCube adapter. */

const READY =
  "The game reads it directly: plug the controller into any port (the first plugged port is player 1). It plays as on a GameCube, so the controller buttons set here and the launcher's menus don't apply to it.";
const ZADIG =
  "Install WinUSB for it with Zadig, as Dolphin needs: in Zadig choose WUP-028 (tick Options → List All Devices if it isn't there), pick WinUSB and press Replace Driver, then unplug the adapter and plug it in again.";

/**
 * For a check that failed. It claims an adapter is present so that the note shows at all, and its
 * null fix picks the last text of noteText and hides the allow, copy and Zadig buttons.
 */
const UNCHECKED: PresentAdapter = { present: true, readable: false, fix: null };

/**
 * The HID case comes before the general readable one because it adds the Zadig steps as a second
 * resort. The switch is reached just by an adapter that can't be read.
 */
function noteText({ readable, fix, driver, status }: PresentAdapter): string {
  if (readable && driver === "HID") {
    return `Plugged in, with Windows' own driver. ${READY} If the controller does nothing in the game: ${ZADIG}`;
  }
  if (readable) return `Plugged in and ready. ${READY}`;
  switch (fix) {
    case "udev":
      return "Plugged in, but Linux doesn't let the game open it yet. Allow access adds a udev rule for it (as Dolphin needs), which asks for your password.";
    case "driver":
      return driver
        ? `Plugged in, but Windows hasn't started it (its status is ${status || "unknown"}), so the game can't read it. ${ZADIG}`
        : `Plugged in, but Windows has no working driver for it. ${ZADIG}`;
    case "libusb":
      return "Plugged in, but the game needs libusb to read it on a Mac. Install it with Homebrew: brew install libusb.";
    // The readers leave fix null when the adapter is readable, which has returned above, so this
    // is the text for UNCHECKED.
    case null:
      return "The launcher couldn't check whether the game can read an adapter.";
  }
}

const setHelp = (message: string): void => setText(element("gc-adapter-help"), message);

function renderGcAdapter(status: AdapterStatus, message = ""): void {
  setVisible(element("gc-adapter"), status.present);
  // With no adapter the whole note is hidden, and its old contents can stay as they are.
  if (!status.present) return;
  const { readable, fix } = status;
  const ownDriver = status.driver === "HID";
  setText(element("gc-adapter-text"), noteText(status));
  element("gc-adapter-text").className = `note ${readable ? "good" : "warning"}`;
  // A readable adapter needs no actions, except under Windows' own driver, where Zadig stays on
  // offer.
  setVisible(element("gc-adapter-actions"), !readable || ownDriver);
  setVisible(element("gc-adapter-allow"), fix === "udev");
  setVisible(element("gc-adapter-copy"), fix === "udev");
  setVisible(element("gc-adapter-zadig"), ownDriver || fix === "driver");
  // Without a message this empties the help line, so advice from an earlier step doesn't outlive a
  // new check.
  setHelp(message);
}

/**
 * The message is shown beside the new status; if the check itself fails, its error takes the
 * message's place.
 */
function loadGcAdapter(message?: string): void {
  teko.gcAdapterStatus().then(
    (status) => renderGcAdapter(status, message),
    (error) => renderGcAdapter(UNCHECKED, errorText(error)),
  );
}

/**
 * An installed rule may not have reached an adapter that was already plugged in, so success has
 * two texts, chosen by the status read afterwards.
 */
function allowedText({ ok, reason, status }: AdapterAllowed): string {
  if (!ok) return `Not changed: ${reason}. Copy the terminal command and run it in a terminal instead.`;
  return status.present && status.readable
    ? "Access allowed."
    : "The rule is installed. Unplug the adapter and plug it in again, then choose Check again.";
}

/**
 * The button stays disabled while the password prompt is open, so a second click can't start
 * another. It is enabled again after a failure too, and the error goes on to the click handler.
 */
async function allowAccess(): Promise<void> {
  setDisabled(button("gc-adapter-allow"), true);
  try {
    const answer = await teko.allowGcAdapter();
    renderGcAdapter(answer.status, allowedText(answer));
  } finally {
    setDisabled(button("gc-adapter-allow"), false);
  }
}

async function copyCommand(): Promise<void> {
  await teko.copyGcAdapterCommand();
  setHelp(
    "Copied. Paste it into a terminal, then unplug the adapter, plug it in again and choose Check again.",
  );
}

const helpWith = (error: unknown): void => setHelp(errorText(error));

onClick("gc-adapter-allow", () => void allowAccess().catch(helpWith));
onClick("gc-adapter-copy", () => void copyCommand().catch(helpWith));
// A failure here checks the adapter again and shows the error as the help text, where the two
// handlers above change nothing but the help line.
onClick("gc-adapter-zadig", () => void teko.openZadig().catch((error) => loadGcAdapter(errorText(error))));
onClick("gc-adapter-check", () => loadGcAdapter());
export const adapterServices = { loadGcAdapter } satisfies Partial<Services>;
