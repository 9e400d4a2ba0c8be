/*
 * Draws the player's save, Game Pak and BIOS files, and the saves found for them, as rows with
 * buttons. Each kind of row turns its part of the status into a heading, a path, a remark and
 * buttons, and `row` gives them all one layout. A press goes through `run`, which sends the
 * request and redraws the page from the record that comes back. The rows hold no state of their
 * own: what they show comes from their arguments, and whether buttons are disabled from the
 * current record.
 */
import { html, nothing, type TemplateResult } from "lit-html";
import type { StateRecord } from "../../../main/state-record.ts";
import { teko } from "../../../page/bridge.ts";
import { refresh } from "../../../page/draw.ts";
import { setMessage, showError } from "../../../page/message-bar.ts";
import { current } from "../../../page/record.ts";
import type { Socket } from "../../../settings/gba.ts";
import type { Bios, Checked } from "../dumps.ts";
import type { FoundSave } from "../found-saves.ts";
import type { GbaStatus, SocketStatus } from "../gba-link.ts";
import { saveName } from "./gba-words.ts";

/** The rows of the Game Boy Advance tab that show the player's files. */

type Request = () => Promise<StateRecord & { message?: string }>;

/**
 * Clears the last message first, so that an old one doesn't stand beside a new result. The
 * answer's `message` is taken out before the rest goes to `refresh` as the record. Failures end
 * here as a shown error, since the click handler doesn't wait for the promise.
 */
async function run(request: Request): Promise<void> {
  setMessage("");
  try {
    const { message, ...record } = await request();
    refresh(record);
    if (message) setMessage(message);
  } catch (error) {
    showError(error);
  }
}

/** `spoken` names it where its label alone wouldn't. */
const button = (label: string, request: Request, spoken?: string) =>
  html`<button type="button" aria-label=${spoken ?? nothing} ?disabled=${Boolean(current()?.active)} @click=${() => run(request)}>${label}</button>`;

type Row = {
  heading: unknown;
  /** What stands under the heading in place of the path. */
  shown?: string;
  /**
   * Saves, dumps and found saves all fit this shape, so each can be handed over whole.
   */
  facts?: { path: string; error?: string; warning?: string; problem?: string } | null;
  note?: string;
  /**
   * Empty values are allowed, so that a row can write a button as `condition && button(…)`.
   */
  buttons: (TemplateResult | false | null | undefined)[];
};

function row({ heading, shown, facts, note, buttons }: Row): TemplateResult {
  // One remark at most, the gravest first: a German Game Pak that doesn't fit the save shows that
  // problem and not its language warning. An empty `problem` falls through to the next.
  const remark = facts?.error || facts?.problem || facts?.warning;
  return html`<div class="row">
    <span class="words">
      <span>${heading}</span>
      <small title=${facts?.path ?? nothing}>${shown ?? facts?.path}</small>
      ${remark ? html`<small class=${facts.error ? "error" : "notice"}>${remark}</small>` : nothing}
      ${note ? html`<small>${note}</small>` : nothing}
    </span>
    <span class="actions">${buttons.map((one) => one || nothing)}</span>
  </div>`;
}

const dumpName = (dump: Checked<Bios>): string => ("error" in dump ? "Not usable" : dump.name);

export function saveRow(socket: Socket, status: SocketStatus | undefined): TemplateResult {
  const save = status?.save;
  const label = socket === "2" ? "Your save" : `Save on socket ${socket}`;
  // Only a save that could be read has a party. One not made yet, or one with an error, has none,
  // and so gets neither the longer heading nor the Jirachi button.
  const reads = save && "party" in save;
  return row({
    heading: reads ? `${label}: ${saveName({ ...save, party: save.party.length })}` : label,
    facts: save,
    shown: save ? undefined : "None chosen",
    note:
      save && "unmade" in save ? "Not made yet: the Game Pak makes it the first time you save." : undefined,
    buttons: [
      reads && button("Receive Jirachi", () => teko.receiveJirachi(socket)),
      save && button("Remove", () => teko.clearGbaFile("save", socket)),
      button(save ? "Change save" : "Choose save", () => teko.chooseGbaFile("save", socket)),
    ],
  });
}

/**
 * No `status` means that the socket has no save, and a Game Pak would be refused. The row then
 * offers to choose a save instead, except on socket 2, where the text points to the save above.
 */
export function gamePakRow(socket: Socket, status: SocketStatus | undefined): TemplateResult {
  const rom = status?.rom;
  const heading = `Socket ${socket} Game Pak${rom ? `: ${dumpName(rom)}` : ""}`;
  const noSave = socket === "2" ? "Choose your save above first" : "Choose a save for this socket first";
  // The path wins where there is a Game Pak. Otherwise the text depends on whether the socket has
  // a save.
  return row({
    heading,
    facts: rom,
    shown: rom?.path ?? (status ? "None: the game answers from the save" : noSave),
    buttons: [
      rom && button("Remove", () => teko.clearGbaFile("rom", socket)),
      status
        ? button(rom ? "Change Game Pak" : "Choose Game Pak", () => teko.chooseGbaFile("rom", socket))
        : socket !== "2" && button("Choose save", () => teko.chooseGbaFile("save", socket)),
    ],
  });
}

/**
 * A file that can't be used is still shown, as "Not usable" and its path, with the reason below,
 * and can be removed or changed.
 */
export const biosRow = (bios: GbaStatus["bios"]): TemplateResult =>
  row({
    heading: html`GBA BIOS <span class="badge">Optional</span>`,
    facts: bios,
    shown: bios ? `${dumpName(bios)}: ${bios.path}` : "None: mGBA's own BIOS starts the GBA.",
    buttons: [
      bios && button("Remove", () => teko.clearGbaFile("bios")),
      button(bios ? "Change file" : "Choose file", () => teko.chooseGbaFile("bios")),
    ],
  });

/**
 * Always puts the save on socket 2. The spoken label adds the save's name, because several of
 * these rows would otherwise have buttons that sound the same.
 */
export const foundRow = (save: FoundSave): TemplateResult =>
  row({
    heading: saveName(save),
    facts: save,
    buttons: [
      button("Use this save", () => teko.useGbaSave("2", save.path), `Use this save: ${saveName(save)}`),
    ],
  });
