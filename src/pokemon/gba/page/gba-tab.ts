import "./gba-tab.css";
import { html, render } from "lit-html";
import { teko } from "../../../page/bridge.ts";
import {
  button,
  element,
  onClick,
  setAttribute,
  setDisabled,
  setText,
  setVisible,
} from "../../../page/dom.ts";
import { onDraw, onGameChange } from "../../../page/draw.ts";
import { setMessage, showError } from "../../../page/message-bar.ts";
import { current } from "../../../page/record.ts";
import { keyLabel, keysFor, padLabel, padsFor } from "../../../settings/bindings.ts";
import type { FoundSave } from "../found-saves.ts";
import type { GbaStatus } from "../gba-link.ts";
import { biosRow, foundRow, gamePakRow, saveRow } from "./gba-rows.ts";
import { standing, TONES } from "./gba-words.ts";

/** The Game Boy Advance tab of Settings. */

const SOCKETS = ["2", "3", "4"] as const;
const MOST_FOUND = 5;

let found: FoundSave[] | null = null;
/** Each time that the player comes back: what stops a save from linking is mended in its own game. */
let isDue = true;
let isLooking = false;
let isInSight = false;

async function lookForSaves(): Promise<void> {
  isDue = false;
  isLooking = true;
  const answer = await teko.gbaSuggestions().catch(() => []);
  isLooking = false;
  // What is said of a save is about the game it would link with, which may have changed.
  if (!isDue) found = answer;
  draw();
}

function lookAgain(): void {
  isDue = true;
  draw();
}

function drawFound({ sockets }: GbaStatus): void {
  // Not before the tab is in sight: the search goes through the player's documents, which a Mac asks them about.
  if (isDue && !isLooking && !sockets[2] && isInSight) void lookForSaves();
  const chosen = Object.values(sockets).map(({ save }) => save.path);
  const offered = (found ?? []).filter(({ path }) => !chosen.includes(path)).slice(0, MOST_FOUND);
  const box = element("gba-found");
  // It holds the pressed button, and with it the keyboard's and the controller's place.
  if (sockets[2] && box.contains(document.activeElement)) {
    element("gba-saves").querySelector<HTMLElement>("button:last-of-type")?.focus();
  }
  const isFirstLook = isLooking && !found;
  setVisible(box, !sockets[2] && (isFirstLook || offered.length > 0));
  const heading = isFirstLook
    ? html`<span class="spinner"></span>Looking for saves on this computer…`
    : "Found on this computer:";
  render(html`<p class="gba-found-title">${heading}</p>${offered.map(foundRow)}`, box);
}

function draw(): void {
  const record = current();
  const gba = record?.gba;
  if (!gba) return;
  const { sentence, tone } = standing(gba);
  setText(element("gba-status"), sentence);
  for (const one of TONES) element("gba-status").classList.toggle(one, one === tone);
  const { sockets } = gba;
  const withSave = SOCKETS.filter((socket) => socket === "2" || sockets[socket]);
  render(
    withSave.map((socket) => saveRow(socket, sockets[socket])),
    element("gba-saves"),
  );
  drawFound(gba);
  render(
    [...SOCKETS.map((socket) => gamePakRow(socket, sockets[socket])), biosRow(gba.bios)],
    element("gba-dumps"),
  );
  const { keyBindings, padBindings } = record.config.settings;
  setText(element("gba-key"), keyLabel(keysFor(keyBindings, "GBA")[0] ?? "no key"));
  setText(element("gba-button"), padLabel(padsFor(padBindings, "GBA")[0] ?? "no button"));
  setText(element("gba-backups"), gba.backupFolder);
  setAttribute(element("gba-backups"), "title", gba.backupFolder);
  setDisabled(button("open-gba-backups"), record.active !== null);
}

onDraw("gba", draw);
onGameChange(() => {
  found = null;
  isDue = true;
});
new IntersectionObserver((changes) => {
  isInSight = changes.at(-1)!.isIntersecting;
  lookAgain();
}).observe(element("gba-saves"));
window.addEventListener("focus", lookAgain);
onClick("open-gba-backups", () => {
  setMessage("");
  teko.openGbaBackups().catch(showError);
});
