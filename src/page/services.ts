import type { StateRecord, TaskRecord } from "../main/state-record.ts";
import type { SettingKey } from "./settings/settings-keys.ts";

/** A page that shows and hides with something to do, such as a model viewer. */
type PageModule = { show(): void; hide(): void };

/** What the page's frame, and a feature on a lower floor, use of the features; set before the page starts. */
export type Services = {
  // The feature pages
  tekoOnline: PageModule;
  tekoPokedex: PageModule & { reset(): void };
  tekoPokemon: PageModule & { resetDex(): void };
  tekoJukebox: PageModule & { reset(): void };
  tekoCustomize: PageModule & { reset(): void };
  tekoStoryEditor: PageModule;
  tekoChangelog: PageModule;
  tekoSettings: PageModule & {
    /** The button of the tab shown, where a controller starts. */
    tabButton(): HTMLElement | null;
    /** Goes to the tab before or after, without wrapping. */
    stepTab(step: -1 | 1): void;
  };
  /** Opens Settings on its Co-op tab. */
  tekoOpenSplitSettings(): void;

  // The Play page
  closePlayMenu(): boolean;
  /** Where a controller starts on the Play page. */
  playButton(): HTMLElement | null;
  /** Chooses the game that isn't chosen, as a press on its side of the Play page does. */
  chooseGame(): void;
  setupPending(): boolean;
  wizardStep(): number | null;
  setWizardStep(step: number): void;
  showPathProblem(): boolean;
  renderGuideBuild(task: TaskRecord | null): void;
  /** Asks about a waiting update, or offers Steam, before a play; true when that then plays by itself. */
  askBeforePlay(): boolean;
  offerSteam(): boolean;
  /** Makes a source's models, or asks for its disc or ROM first. */
  offerPbrModels(): void;
  offerUsumModels(): void;

  // The Controls tab
  capturing(): boolean;
  endCapture(): void;
  renderBindings(): void;
  loadGcAdapter(): void;

  // What Settings opens
  openGuide(): void;
  openMacHelp(): void;

  // Later generations' models: their rows' and banners' progress
  renderModelTask(task: TaskRecord | null): void;
  modelTexturesNote(record: StateRecord): string;
  /** Offers what a setting that was just saved asks for; `before` is what it was. */
  followSetting(key: SettingKey, before: unknown): void;

  // Updates and What's new
  advanceUpdate(): void;
  showWhatsNew(): void;
  renderAppUpdate(status: StateRecord["appUpdate"]): void;
};

export let services: Services;

export function useServices(given: Services): void {
  services = given;
}
