/*
 * Draws the Saves page from the launcher's state record and answers its controls. A record comes
 * in through the draw hooks or `show`; the slots go through lit-html, the backup lists through
 * `setChoices`. An action clears the old words, asks the launcher through `teko`, reports the
 * outcome and then calls `sync`, so that the page is drawn from a fresh record and not from a
 * guess. Two values outlive a drawing: the backup that was chosen, and a key that tells whether
 * the backup lists need filling again.
 */
import "./saves.css";
import { html, nothing, render, type TemplateResult } from "lit-html";
import type { StateRecord } from "../../main/state-record.ts";
import { runAction } from "../../page/actions.ts";
import { teko } from "../../page/bridge.ts";
import { counted } from "../../page/counted.ts";
import { readDex, shownName, spriteOf } from "../../page/dex.ts";
import { button, element, onClick, setAttribute, setDisabled, setText, setVisible } from "../../page/dom.ts";
import { onDraw, onGameChange, sync } from "../../page/draw.ts";
import { setMessage, showError } from "../../page/message-bar.ts";
import { currentPage, onPage } from "../../page/navigation.ts";
import { sprite } from "../../page/parts/sprite-tile.ts";
import { chosenGame, current, underWay } from "../../page/record.ts";
import { setChoices } from "../../page/settings/settings-controls.ts";
import type { Choice } from "../../page/settings/settings-lists.ts";
import type { SaveBackup } from "../backups/backup-list.ts";
import { backupReason, localDay, localTime } from "../backups/backup-words.ts";
import type { Member } from "../files/team.ts";
import type { SaveSlot } from "../slots/slot-summary.ts";
import { renderDolphin, wireDolphin } from "./dolphin-saves.ts";
import { clearWords } from "./notes.ts";
import { slotDetail, slotName } from "./save-words.ts";

/** The Saves tab: which save plays next, the backups, and the way from and to Dolphin. */

const days = element<HTMLSelectElement>("backup-day");
const list = element<HTMLSelectElement>("backup-list");

/**
 * Keeps the note in a variable until `sync` is done, because `renderSaveSlots` empties it in a
 * drawing where no empty save is in use. A failed request leaves it empty, and the page is still
 * synced to show where things stand.
 */
async function saveSlotAction(action: "use" | "delete" | "new", slot?: number): Promise<void> {
  clearWords();
  let note = "";
  try {
    const answer = await (slot === undefined ? teko.saveSlot(action) : teko.saveSlot(action, slot));
    if (action === "new" && "slot" in answer) note = `The next New Game starts save ${answer.slot}.`;
    if (action === "use") setMessage(`Save ${slot} plays next.`);
    // A `backup` property marks the answer to a delete, even when its value is empty; then the
    // message leaves out the hint about restoring.
    if ("backup" in answer) {
      // The newest is then the deleted save.
      chosenBackup = "";
      setMessage(`Save ${slot} is deleted.${answer.backup ? " Restore a backup brings it back." : ""}`);
    }
  } catch (error) {
    showError(error);
  }
  await sync().catch(showError);
  // A drawing of the saves as they were before empties it.
  setText(element("save-slot-note"), note);
}

/**
 * Click handlers drop the promise, which is fine because `saveSlotAction` shows a failed request
 * or sync itself.
 */
const act = (...request: Parameters<typeof saveSlotAction>) => void saveSlotAction(...request);

function memberItem(pokemon: Member): TemplateResult {
  const name = shownName(pokemon);
  return html`<li title=${name}>
    ${sprite({ src: spriteOf(pokemon), size: "small" })}<small aria-label="${name}, level ${pokemon.level}">Lv. ${pokemon.level}</small>
  </li>`;
}

/**
 * An empty save in use gets neither button: there is nothing to play or delete. One in use that
 * holds a save can be deleted but not chosen again. Names go in as text, so markup in a trainer's
 * name shows as plain characters.
 */
const slotRow = (slot: SaveSlot, busy: boolean) => html`
  <div role="listitem" class="item save-slot" ?data-active=${slot.active}>
    <span class="number figures">${slot.slot}</span>
    <span class="words">
      <span>${slotName(slot)}</span>${
        slot.active
          ? html`<span class="badge accent">${slot.hasSave ? "Plays next" : "Next New Game"}</span>`
          : nothing
      }
      <small>${slotDetail(slot)}</small>
    </span>
    ${slot.party?.length ? html`<ul class="slot-party" aria-label="Party">${slot.party.map(memberItem)}</ul>` : nothing}
    ${
      slot.hasSave && !slot.active
        ? html`<button type="button" class="small" ?disabled=${busy} @click=${() => act("use", slot.slot)}>
            Play this save
          </button>`
        : nothing
    }
    ${
      slot.hasSave
        ? html`<button
            type="button"
            class="small danger"
            aria-label="Delete save ${slot.slot}"
            ?disabled=${busy}
            @click=${() => act("delete", slot.slot)}
          >
            Delete
          </button>`
        : nothing
    }
  </div>
`;

/**
 * Rendering into the same element lets lit-html patch the rows in place, so a button keeps the
 * focus when an equal list is drawn again.
 */
function renderSaveSlots(slots: readonly SaveSlot[], busy: boolean): void {
  render(
    slots.map((slot) => slotRow(slot, busy)),
    element("save-slots"),
  );
  // With save 2 in use and still empty, a further new save is refused and the note stays. Once
  // save 2 holds a game, both are undone.
  const emptyInUse = slots.some(({ active, hasSave }) => active && !hasSave);
  // What it said of the next New Game came true.
  if (!emptyInUse) setText(element("save-slot-note"), "");
  setDisabled(button("new-save-slot"), busy || emptyInUse);
}

/** The backup that the player chose, or restored last. What nobody chose moves on to the newest. */
let chosenBackup = "";

/**
 * The local calendar day without the time, such as "Tue Dec 01 2026". It is both the value of a
 * day's option and what backups are compared by.
 */
const dayOf = ({ createdAt }: SaveBackup): string => new Date(createdAt).toDateString();

function backupChoice(
  { id, createdAt, reason, count, trainer, slot }: SaveBackup,
  { saveSlots, saveSlotsSupported }: StateRecord,
): Choice {
  // With saves 1 and 2 listed, a backup of save 4 is labelled "deleted save 4". Without support
  // for slots, no backup is called that.
  const isDeleted = saveSlotsSupported && !saveSlots.some((one) => one.slot === slot);
  const parts = [
    localTime(createdAt),
    backupReason(reason),
    counted(count, "file"),
    trainer,
    isDeleted && `deleted save ${slot}`,
  ];
  // Drops an empty trainer and a false last part, so that no separator stands beside a gap.
  return { value: id, label: parts.filter(Boolean).join(" · ") };
}

/** Players have thousands, a few for each day that they played. */
function drawChoices(record: StateRecord, shown?: SaveBackup): void {
  // A set keeps the order in which days first appear, so the days follow the order of the backups.
  const all = new Set(record.backups.map(dayOf));
  setChoices(
    days,
    [...all].map((day) => ({ value: day, label: localDay(day) })),
  );
  // Must come before the filter below, which reads the day back from the control.
  days.value = shown ? dayOf(shown) : "";
  const ofDay = record.backups.filter((backup) => dayOf(backup) === days.value);
  setChoices(
    list,
    ofDay.map((backup) => backupChoice(backup, record)),
  );
  list.value = shown?.id ?? "";
}

/** The backups, which never change, the one shown, and the saves: the same ones need no new drawing. */
let backupsKey = "";

function renderBackups(record: StateRecord): void {
  const { backups, saveSlots } = record;
  const busy = underWay(record) !== null;
  // An id that is no longer listed falls back to the first backup, as the empty one does.
  const shown = backups.find(({ id }) => id === chosenBackup) ?? backups[0];
  // The slots belong in the key because a label says whether its save was deleted: removing save 4
  // changes the words of its backups, though the backups stay the same.
  const key = [shown?.id, ...saveSlots.map(({ slot }) => slot), ...backups.map(({ id }) => id)].join("\n");
  // Filling the lists again for an equal record would be wasted work with thousands of options.
  // What depends on a running task is set below in any case.
  if (key !== backupsKey) drawChoices(record, shown);
  backupsKey = key;
  setVisible(days, days.options.length > 1);
  setDisabled(days, busy);
  setVisible(element("no-backups"), backups.length === 0);
  setDisabled(list, busy || backups.length === 0);
  setDisabled(button("restore-saves"), busy || backups.length === 0);
  // Stays usable without backups, as this is how the first one can be made.
  setDisabled(button("backup-saves"), busy);
}

function renderSaves(record: StateRecord): void {
  setVisible(element("save-slots-group"), record.saveSlotsSupported);
  renderSaveSlots(record.saveSlots, underWay(record) !== null);
  const path = `Saved games: ${record.saveDirectory}\nBackups: ${record.backupDirectory}`;
  setText(element("save-path"), path);
  setAttribute(element("save-path"), "title", path);
  renderDolphin(record);
}

/**
 * Draws at once from the record at hand, without asking the launcher. An empty id means the
 * newest.
 */
function choose(id: string): void {
  chosenBackup = id;
  const record = current();
  if (record) renderBackups(record);
}

async function backUpSaves(): Promise<void> {
  clearWords();
  try {
    const answer = await teko.backupSaves();
    // Has to come first: the check below reads the synced saves, and `choose("")` can pick the new
    // backup only when the record lists it.
    await sync();
    // The save in use may be a new one, beside others that were backed up.
    const none = "message" in answer && !current()?.saveSlots.some(({ hasSave }) => hasSave);
    setMessage(none ? answer.message : "Your saves are backed up.");
    if ("id" in answer) choose("");
  } catch (error) {
    showError(error);
    // A failed first sync ends up here too, and is tried once more.
    await sync().catch(showError);
  }
}

async function restoreSaves(): Promise<void> {
  clearWords();
  // Read before the wait, since a drawing in the meantime may change what the list shows.
  const { value } = list;
  try {
    const answer = await teko.restoreSaves(value);
    if ("restored" in answer) {
      // Holds on to the restored backup, even when the restore put a newer one on top of the list.
      chosenBackup = value;
      setMessage(
        `Backup restored.${answer.previous ? " Your saves from before it are backed up, too." : ""}`,
      );
    }
  } catch (error) {
    showError(error);
  }
  await sync().catch(showError);
}

/** The game may have saved since the last record. */
const askAgain = () => void sync().catch(showError);

// Only while it shows: the first date that is written costs the start a thirtieth of a second.
onDraw("saves", (record) => currentPage() === "saves" && renderSaves(record));
onDraw("backups", (record) => currentPage() === "saves" && renderBackups(record));
/**
 * Shows what is known at once, then asks for news. The saves are drawn again when the dex has been
 * read, because the party's names and sprites come from it.
 */
function show(): void {
  const record = current();
  if (!record || currentPage() !== "saves") return;
  renderSaves(record);
  renderBackups(record);
  askAgain();
  void readDex(chosenGame(record).id).then(() => renderSaves(current() ?? record));
}
onPage("saves", { show });
onGameChange(show);
// Nothing is asked while another page shows: `show` asks when the player comes back.
teko.onPokemonChanged(() => currentPage() === "saves" && askAgain());
onClick("new-save-slot", () => act("new"));
onClick("backup-saves", () => void backUpSaves());
onClick("open-backups", () => runAction("openBackups"));
onClick("restore-saves", () => void restoreSaves());
list.addEventListener("change", () => choose(list.value));
// Choosing a day chooses its first listed backup, and that counts as the player's choice from then
// on.
days.addEventListener("change", () =>
  choose(current()?.backups.find((backup) => dayOf(backup) === days.value)?.id ?? ""),
);
wireDolphin();
