import type { ReportOffer } from "../main/state-record.ts";
import { TASK_WORDS } from "../main/tasks/task-kinds.ts";
import { type ActionMethod, action } from "./actions.ts";
import { inJukeboxWindow, teko } from "./bridge.ts";
import { showOver } from "./dialogs.ts";
import { button, element, onClick, setText, setVisible } from "./dom.ts";
import { onDraw, refresh, sync } from "./draw.ts";
import { errorText } from "./errors.ts";
import { setMessage, showError } from "./message-bar.ts";
import { openglOffer, setOpenglOffer, setReportMessage } from "./opengl-offer.ts";
import { current } from "./record.ts";

const HAPPENED = "What were you doing when it happened?";
const REPORT_NOTE = {
  crash: {
    label: HAPPENED,
    placeholder: "For example: I'd just beaten Miror B. and opened the PC, and the game closed.",
  },
  step: {
    label: HAPPENED,
    placeholder: "For example: I turned on HD textures and clicked Update & play.",
  },
  manual: {
    label: "What's wrong?",
    placeholder: "For example: the music stops after I leave the Pokémon Center in Phenac.",
  },
} as const;

const MIB = 1024 * 1024;
/** Logs above this are cut down before they are sent. */
const FITS = 9 * MIB;

let reportOffer: ReportOffer | null = null;
let reportSent = false;
let reportAsked = false;
/** What the player was writing, which B or Escape must not lose: Send logs in Settings brings it back. */
let draft = "";
const reportOffersShown = new Set<string>();

const dialog = () => element<HTMLDialogElement>("report-dialog");
const note = () => element<HTMLTextAreaElement>("report-note");
const setStatus = (text: string) => setText(element("report-status"), text);

function sizeWords(bytes: number): string {
  return bytes >= MIB ? `${(bytes / MIB).toFixed(1)} MB` : `${Math.max(1, Math.round(bytes / 1024))} KB`;
}

function sentWords(offer: ReportOffer): string {
  const cut = offer.logSize > FITS ? ", compressed and cut down to fit" : "";
  const size = offer.logSize > 0 ? ` (${sizeWords(offer.logSize)}${cut})` : "";
  const crash = offer.crashReport ? ", the game's crash report" : "";
  return (
    `Sends the activity log of this session${size}${crash}, your launcher settings, and your launcher, ` +
    "game and system versions to the developers on Discord. Your user folder is taken out of file paths."
  );
}

/** A game that ended is no longer running. */
const stepName = ({ task, label }: ReportOffer): string =>
  (task && task !== "play" && TASK_WORDS[task]) || label || "A step";

function titleOf(offer: ReportOffer): string {
  if (offer.kind === "crash") return `${offer.game || "The game"} crashed`;
  if (offer.kind === "step") return `${stepName(offer)} didn't finish`;
  return "Send logs to the developers";
}

/** Shows an offer to send the logs once, or withdraws the one shown when a new log has started. */
function showReportOffer(offer: ReportOffer | null): void {
  if (!offer) {
    if (reportOffer && !reportSent) closeReport();
    return;
  }
  if (inJukeboxWindow() || reportOffersShown.has(offer.id)) return;
  reportOffersShown.add(offer.id);
  // Escape has just closed the one before, and the page is yet to hear of it.
  if (reportOffer && !dialog().open) void dismissed().catch(showError);
  // Another failure must not take what the player is writing about the one before.
  if (!dialog().open || reportSent) note().value = offer.kind === "manual" ? draft : "";
  reportOffer = offer;
  reportSent = false;
  reportAsked = false;

  const manual = offer.kind === "manual";
  setText(element("report-title"), titleOf(offer));
  setText(
    element("report-lead"),
    manual
      ? "Something not right? The log of this session shows the developers what the launcher and game did."
      : "Sending the logs to the developers helps them find and fix it. Nothing is sent unless you choose Send logs.",
  );
  setText(element("report-error"), offer.message);
  setVisible(element("report-error"), offer.message !== "");
  setReportMessage(offer.message);

  const words = REPORT_NOTE[offer.kind] ?? REPORT_NOTE.step;
  setText(element("report-note-label"), words.label);
  note().placeholder = words.placeholder;
  note().removeAttribute("aria-invalid");
  setText(element("report-sent"), sentWords(offer));
  setVisible(element("report-never-row"), !manual);
  element<HTMLInputElement>("report-never").checked = false;
  setStatus("");
  const send = button("report-send");
  send.hidden = false;
  send.disabled = false;
  setText(element("report-close"), "Not now");
  showOver(dialog());
  note().focus();
}

async function sendReport(): Promise<void> {
  const offer = reportOffer;
  if (!offer || reportSent) return;
  const manual = offer.kind === "manual";
  if (!note().value.trim() && (manual || !reportAsked)) {
    reportAsked = true;
    note().setAttribute("aria-invalid", "true");
    setStatus(
      manual
        ? "Say what's wrong first, so the developers know what to look for in the log."
        : "A quick sentence about what you were doing helps a lot. Click Send logs again to send without one.",
    );
    note().focus();
    return;
  }
  note().removeAttribute("aria-invalid");
  const send = button("report-send");
  send.disabled = true;
  setStatus("Sending…");
  try {
    const contact = element<HTMLInputElement>("report-contact").value;
    const { id } = await teko.sendReport({ id: offer.id, note: note().value, contact });
    // The dialog may show another offer by now.
    if (reportOffer !== offer) return;
    reportSent = true;
    setStatus(`Sent. Thank you! If you ask about it on Discord, mention report ${id}.`);
    send.hidden = true;
    setText(element("report-close"), "Close");
  } catch (error) {
    if (reportOffer !== offer) return;
    setStatus(errorText(error));
    send.disabled = false;
  }
}

/** Closes the dialog and dismisses its offer at once: another one may follow before the page says "closed". */
function closeReport(): void {
  if (!dialog().open) return;
  dialog().close();
  void dismissed().catch(showError);
}

async function dismissed(): Promise<void> {
  const offer = reportOffer;
  reportOffer = null;
  // An offer that came by itself and went unanswered takes nothing from it.
  const written = reportSent ? "" : note().value;
  if (written || offer?.kind === "manual") draft = written;
  if (!offer || reportSent) return;
  const never = element<HTMLInputElement>("report-never").checked && offer.kind !== "manual";
  await teko.dismissReport({ id: offer.id, never });
  if (never) await sync();
}

/** "Send logs to the developers", at any time. */
export async function offerManualReport(): Promise<void> {
  showReportOffer(await teko.manualReportOffer());
}

/** Switches the game to OpenGL and, after a play that failed, plays again. */
async function useOpengl(): Promise<void> {
  const offer = openglOffer();
  if (!offer) return;
  setOpenglOffer(null);
  const record = current();
  if (record) record.openglOffer = null;
  closeReport();
  setMessage("");
  refresh(await teko.useOpengl(offer.id));
  if (offer.again) await action(offer.again satisfies ActionMethod);
  else setMessage("The game now draws with OpenGL.");
}

export function wireReports(): void {
  onClick("report-send", () => void sendReport());
  dialog().addEventListener("close", () => {
    if (!dialog().open) void dismissed().catch(showError);
  });
  for (const id of ["message-opengl", "report-opengl"]) {
    onClick(id, () => void useOpengl().catch(showError));
  }
  teko.onReportOffer(showReportOffer);
  teko.onOpenglOffer((offer) => {
    const record = current();
    if (record) record.openglOffer = offer;
    setOpenglOffer(offer);
  });
}

onDraw("offers", (record) => {
  if (inJukeboxWindow()) return;
  if (record.openglOffer) setOpenglOffer(record.openglOffer);
  if (record.reportOffer) showReportOffer(record.reportOffer);
});
