/** What follows when a setting asks for models that aren't made. */
import { render } from "lit-html";
import type { StateRecord } from "../../main/state-record.ts";
import { action, runAction } from "../../page/actions.ts";
import { closeModal, openDialog, showDialog } from "../../page/dialogs.ts";
import { element, onClick, setText } from "../../page/dom.ts";
import { showError } from "../../page/message-bar.ts";
import { current, gameHas, lacksTeamDisc } from "../../page/record.ts";
import { fill } from "../../page/settings/settings-controls.ts";
import type { SettingKey } from "../../page/settings/settings-keys.ts";
import { saveSettings } from "../../page/settings/settings-save.ts";
import { isUsable, modelFile } from "../../play/page/model-files.ts";
import { textOf } from "../../rules/values.ts";
import { gen4Source } from "../../settings/model-sources.ts";
import { SOURCE_IDS, SOURCE_NAMES, type SourceId } from "../source-names.ts";
import { ACTIONS, checkNote } from "./model-sources.ts";
import { neededFile, whatIsDue } from "./model-words.ts";

/**
 * The value the question closes with when the player agrees. Any other value counts as a refusal.
 */
const REPLACE = "replace";
const OWN = "original";

/** The source that the offer asks for. */
let asked: SourceId = "pbr";
/** The models of the game's own Pokémon that the question would replace. */
let replaced = OWN;

/**
 * Starts the making at once if the chosen file is usable, and otherwise opens the dialog that asks
 * for one. It does nothing during another task, or when no models are lacking: 107 made of 107
 * wanted stops here, as does 0 of 0.
 */
export function offerModels(id: SourceId): void {
  const record = current();
  if (!record || record.active || !gameHas(record, "pbrAssets")) return;
  const source = modelFile(record, id);
  if (!source.supported || source.made >= source.wanted) return;
  if (isUsable(source)) {
    runAction(ACTIONS[id].make);
    return;
  }
  // Set before `renderOffer`, which reads it to pick whose check to show.
  asked = id;
  setText(element("model-offer-title"), `Make models from your ${SOURCE_NAMES[id].file}?`);
  setText(element("model-offer-lead"), whatIsDue(record, id));
  setText(element("model-offer-needed"), neededFile(id));
  setText(element("model-offer-choose"), ACTIONS[id].chooseLabel);
  renderOffer(record);
  showDialog("model-offer");
}

export const renderOffer = (record: StateRecord): void =>
  void render(checkNote(record, asked), element("model-offer-check"));

/** A file that is turned away leaves the offer open, with the reason. */
async function chooseAndMake(): Promise<void> {
  // `asked` decides the file picker, the check and the making, so all three concern the source
  // named in the dialog.
  await action(ACTIONS[asked].choose);
  const record = current();
  if (!record || !isUsable(modelFile(record, asked))) return;
  // With a usable file `offerModels` goes straight to making and leaves dialogs alone, so the
  // offer has to be closed here.
  closeModal();
  offerModels(asked);
}

/**
 * The settings say "3ds" where the sources say "usum". Other choices, such as "original", give
 * null and lead to no offer.
 */
const sourceOf = (choice: string): SourceId | null =>
  ({ pbr: "pbr" as const, "3ds": "usum" as const })[choice] ?? null;

function offerFor(choice: string): void {
  const id = sourceOf(choice);
  if (id) offerModels(id);
}

function offerGeneration4({ config }: StateRecord): void {
  if (config.settings.generation4Pokemon) offerFor(gen4Source(config.settings.gen4Models, config));
}

/**
 * Asks before the game's own models are replaced, though the new choice is already in the record.
 * No question comes up if that source has all its models made or another dialog is open.
 */
function warnOfReplacing(record: StateRecord, before: unknown): void {
  const id = sourceOf(record.config.settings.ownModels);
  if (!id) return;
  const source = modelFile(record, id);
  if (!source.supported || source.made >= source.wanted || openDialog()) return;
  // Remembered for the close handler, which puts it back on refusal. An empty earlier value counts
  // as "original", and the keep button's words follow from it.
  replaced = textOf(before) || OWN;
  setText(element("replace-models-source"), SOURCE_NAMES[id].file);
  setText(element("replace-models-keep"), replaced === OWN ? "Keep the game's own" : "Keep those it has");
  showDialog("replace-models");
}

/**
 * One action serves both sources, so a single source lacking wanted textures is enough to run it.
 */
function installTextures(record: StateRecord): void {
  const missing = SOURCE_IDS.some((id) => record[id].textures.wanted && !record[id].textures.installed);
  if (missing && !record.active) runAction("installModelTextures");
}

/**
 * Both generation switches share the `laterModels` choice. Turning one off offers nothing.
 */
const offerLater = (on: unknown, { config }: StateRecord) => on && offerFor(config.settings.laterModels);

/**
 * Handlers read the new value from the record, so `followSetting` has to be called once the record
 * holds it. Keys without an entry have no follow-up.
 */
const FOLLOW_UPS: Partial<Record<SettingKey, (record: StateRecord, before: unknown) => unknown>> = {
  generation4Pokemon: offerGeneration4,
  gen4Models: offerGeneration4,
  generation6Pokemon: (record) => offerLater(record.config.settings.generation6Pokemon, record),
  generation7Pokemon: (record) => offerLater(record.config.settings.generation7Pokemon, record),
  laterModels: (record) => offerLater(true, record),
  ownModels: warnOfReplacing,
  textures: installTextures,
};

export function followSetting(key: SettingKey, before: unknown): void {
  const record = current();
  // Models that are made without Colosseum's disc would never reach the game.
  if (record && !lacksTeamDisc(record)) FOLLOW_UPS[key]?.(record, before);
}

export function wireOffers(): void {
  onClick("model-offer-choose", () => void chooseAndMake().catch(showError));
  const question = element<HTMLDialogElement>("replace-models");
  onClick("replace-models-go", () => question.close(REPLACE));
  // The choice is saved already, so leaving by Escape or B must take it back too.
  question.addEventListener("close", () => {
    const agreed = question.returnValue === REPLACE;
    // A dialog keeps its return value, and Escape doesn't change it. Without this reset, one
    // agreement would make a later Escape count as agreement too.
    question.returnValue = "";
    if (agreed) return offerFor(current()?.config.settings.ownModels ?? "");
    // `saveSettings` is given no value, so the control must show the old choice first. Going from
    // "original" to "pbr" and pressing Escape ends at "original" again.
    fill("ownModels", replaced);
    void saveSettings();
  });
}
