/** On the Randomizer tab: a new seed, what the save on the card is, its spoilers, and applying the settings to it. */
import type { StateRecord } from "../../main/state-record.ts";
import { teko } from "../../page/bridge.ts";
import { showDialog } from "../../page/dialogs.ts";
import { button, element, onClick, setDisabled, setText, setVisible } from "../../page/dom.ts";
import { onDraw, onGameChange, refresh } from "../../page/draw.ts";
import { messageText, setMessage, showError } from "../../page/message-bar.ts";
import { current } from "../../page/record.ts";
import { saveSettings } from "../../page/settings/settings-save.ts";
import { shadowList } from "../story-data.ts";

const dialog = element<HTMLDialogElement>("randomizer-dialog");
const seedField = element<HTMLInputElement>("randomizerSeed");

/**
 * Begins with a space because it follows the text that was typed. `readSeed` also knows its own
 * message by this ending, so the two must stay the same string.
 */
const NO_SEED =
  " is no seed, so there is a new one. A seed has eight of the digits 0 to 9 and the letters A to F.";

/**
 * A bit of the run's `options`. The 64 in `LATER` is tested against `generations`, so the two
 * don't clash.
 */
const PACKS = 64;
/** The latest first: the note names the first whose Pokémon are off. */
const LATER = [
  { bits: 64, key: "generation7Pokemon", run: "Gen 7", setting: "Generation 7" },
  { bits: 16 | 32, key: "generation6Pokemon", run: "Gen 5 or 6", setting: "Generation 5 and 6" },
  { bits: 8, key: "generation4Pokemon", run: "Gen 4", setting: "Generation 4" },
] as const;

/**
 * Each return rules out a case for the lines after it: no usable game, no save, a save without a
 * run, and last the kinds of randomized run.
 */
function saveNote({ randomizerReady, randomizerSave: save, binaryReady, config }: StateRecord): string {
  // Only a game that is there can be too old.
  if (binaryReady && !randomizerReady) {
    return "Update your game to use the randomizer. This version of the game plays every save as normal.";
  }
  if (!save.exists) return "No save yet. A New Game uses the settings above.";
  if (!save.run) return "The normal game. It stays that way: settings here start with your next New Game.";
  const { seed, options, generations } = save.run;
  // Checked before the generations, so a run with packs gets this note even if a later generation
  // is turned off too.
  if (options & PACKS) {
    return `A randomized run with your Pokémon packs' Pokémon, seed ${seed}. Keep the packs it started with to play it as it was made; a New Game uses the settings above.`;
  }
  // Names one setting at a time. Generations of 72, which is 64 + 8, with both settings off name
  // Generation 7 first; once that is on, the note goes on to Generation 4. For 16 | 32 either bit
  // is enough.
  const off = LATER.find(({ bits, key }) => generations & bits && !config.settings[key]);
  return off
    ? `A randomized run with ${off.run} Pokémon, seed ${seed}. Turn on ${off.setting} Pokémon, under Later generations, to play it as it was made.`
    : `A randomized run, seed ${seed}. It keeps this seed whatever is set here; a New Game uses the settings above.`;
}

// Runs with each new record, so texts, visibility and the disabled state are set both ways and
// nothing stays from the record before.
onDraw("randomizer", (record) => {
  const { randomizerApply: offer, randomizerSave: save } = record;
  setText(element("randomizer-save-note"), saveNote(record));
  setVisible(button("randomizer-spoilers"), Boolean(save.run));
  setVisible(button("randomizer-apply"), Boolean(offer));
  const applies = save.run ? "Update current save" : "Apply to current save";
  // An offer to revert outranks the other two labels, which differ by whether the save already
  // holds a run.
  setText(button("randomizer-apply"), offer?.revert ? "Remove from save" : applies);
  for (const id of ["randomizer-spoilers", "randomizer-apply", "randomizer-new-seed"])
    setDisabled(button(id), Boolean(record.active));
});

/**
 * Setting a field's value from code fires no "change" event, so the check and the save that typing
 * would start are called here. `readSeed` goes first, to clear a complaint about the old seed
 * before the settings are saved.
 */
async function takeNewSeed(): Promise<void> {
  seedField.value = await teko.randomizerNewSeed();
  readSeed();
  await saveSettings();
}

function askBeforeApplying(): void {
  const record = current();
  // Asked again at the press, on the current record, as the offer may be gone or `active` set
  // since the button was drawn.
  if (!record?.randomizerApply || record.active) return;
  // The dialog's texts come from this offer, and `revert` turns them all from applying to
  // removing.
  const { revert, from, to } = record.randomizerApply;
  const future = revert ? "will play as the normal game" : "will use these settings";
  setText(
    element("randomizer-dialog-title"),
    revert ? "Remove randomizer from your save?" : "Apply randomizer settings to your save?",
  );
  setText(element("randomizer-from"), from);
  setText(element("randomizer-to"), to);
  setText(
    element("randomizer-dialog-lead"),
    `Pokémon you already have stay as they are, and Shadow Pokémon you already snagged keep their names in the ${shadowList(record.currentGame.id)}. Future battles, unmet Shadow Pokémon and unclaimed gifts ${future}.`,
  );
  setText(button("randomizer-confirm"), revert ? "Remove from save" : "Apply to save");
  showDialog(dialog.id);
}

async function apply(): Promise<void> {
  // Keeps a second press from starting the same work again while the first is under way.
  setDisabled(button("randomizer-confirm"), true);
  try {
    const answer = await teko.randomizerApplyToSave();
    // Reached only when the call succeeded. After a failure the dialog stays open, the error goes
    // to `showError`, and `finally` makes the button usable for another try.
    dialog.close();
    refresh(answer);
    // Worded by what the answer says was done, not by what the dialog offered.
    const done = answer.randomizerApplied.revert
      ? "Removed randomizer settings from"
      : "Applied randomizer settings to";
    setMessage(`${done} your save. A backup was saved first.`);
  } finally {
    setDisabled(button("randomizer-confirm"), false);
  }
}

// It asks about one game's save, and its button changes the chosen one's.
onGameChange(() => dialog.close());
/** A friend's seed with a letter O for a zero would else become another run unseen. */
function readSeed(): void {
  // Finds eight hex digits that stand as a word of their own, so a seed can be pasted with text
  // around it: "seed 1A2B3C4D, try it" becomes 1A2B3C4D. With nine digits in a row nothing is
  // found, and the field stays as typed.
  const [pasted] = /\b[\dA-F]{8}\b/i.exec(seedField.value) ?? [];
  if (pasted) seedField.value = pasted;
  // An empty field is no pattern mismatch, so it gets no complaint. When the field is in order,
  // the message is cleared only if it is this one, and other messages stay.
  if (seedField.validity.patternMismatch) setMessage(`${seedField.value}${NO_SEED}`);
  else if (messageText().endsWith(NO_SEED)) setMessage("");
}
// Before the settings are saved.
seedField.addEventListener("change", readSeed, { capture: true });
// The handlers don't wait for the work, so each chain catches its own errors and shows them.
onClick("randomizer-new-seed", () => void takeNewSeed().catch(showError));
onClick("randomizer-spoilers", () => void teko.randomizerSpoilers().catch(showError));
onClick("randomizer-apply", askBeforeApplying);
onClick("randomizer-confirm", () => void apply().catch(showError));
