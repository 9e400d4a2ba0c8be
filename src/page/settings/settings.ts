/*
 * Ties the parts of Settings together and offers them to the rest of the page as services. Loading
 * the module fills and names the controls, attaches their listeners and registers the drawing
 * steps. From then on a changed control is saved through saveSettings, and a drawn record is
 * written back to the controls between settings-start and settings-end, while saving is switched
 * off. The steps that would overwrite controls are skipped as long as a save is unanswered.
 */
import "./settings.css";
import { CHOICES, find as findPreset } from "../../settings/graphics-presets.ts";
import { element, setText } from "../dom.ts";
import { onDraw } from "../draw.ts";
import { showPage } from "../navigation.ts";
import { current } from "../record.ts";
import { type Services, services } from "../services.ts";
import { setTheme } from "../theme.ts";
import { renderChoices } from "./settings-choices.ts";
import {
  controlOf,
  fill,
  fillControls,
  fillFixedChoices,
  isOn,
  nameControls,
  noteOf,
  renderRanges,
} from "./settings-controls.ts";
import { lockControls, renderDependents } from "./settings-dependents.ts";
import { renderGameTexts } from "./settings-game-texts.ts";
import { SETTING_KEYS, type SettingKey } from "./settings-keys.ts";
import {
  renderCrashReports,
  renderManageGame,
  renderOffers,
  renderTextures,
  renderVersions,
  wireManageGame,
} from "./settings-manage.ts";
import { followRules, renderMechanics } from "./settings-mechanics.ts";
import { controlsAreAhead, saveSettings, setChanging } from "./settings-save.ts";
import { renderGameSource, revealGameSource, wireGameSource } from "./settings-source.ts";
import { currentTabButton, leaveMissingTab, showSettingsTab, stepTab, wireTabs } from "./settings-tabs.ts";

/**
 * Reads the control and not the record, so the note follows a choice before it is saved. A value
 * that no choice has empties the note.
 */
function renderPreset(): void {
  const chosen = CHOICES.find(({ id }) => id === controlOf("graphicsPreset").value);
  setText(noteOf("graphicsPreset"), chosen?.detail ?? "");
}

/** A preset sets its controls; saving them under its name keeps the name. */
function applyPreset(): void {
  const values = findPreset(controlOf("graphicsPreset").value)?.values ?? {};
  for (const [key, value] of Object.entries(values)) fill(key as SettingKey, value);
  renderRanges();
  renderDependents();
  renderPreset();
}

function wireControls(): void {
  for (const key of SETTING_KEYS) {
    const control = controlOf(key);
    // A choice may come without an input event: a controller steps through a list.
    for (const event of ["input", "change"]) control.addEventListener(event, () => renderDependents());
    // Has to be added before the saving listener below: listeners on one control run in the order
    // they were added, and the save must read the values that the preset filled in.
    if (key === "graphicsPreset") control.addEventListener("change", applyPreset);
    control.addEventListener("change", () => {
      // Taken before the save, whose answer is drawn as a new record. saveSettings catches a
      // refusal itself, so followSetting is called after a failed save as well.
      const before = current()?.config.settings[key];
      void saveSettings().then(() => services.followSetting(key, before));
    });
  }
  // After the save has read the controls.
  controlOf("battleRules").addEventListener("change", () => followRules(controlOf("battleRules").value));
  // Shows the theme at once; after a refused save the theme step below puts the record's back.
  controlOf("darkMode").addEventListener("input", () => setTheme(isOn("darkMode")));
  // Change events bubble up to the list, so the switches in it need no listeners of their own.
  element("mechanics-list").addEventListener("change", () => void saveSettings());
}

function registerDrawing(): void {
  onDraw("chosen-game", renderGameTexts);
  onDraw("manage-game", renderManageGame);
  onDraw("manage-game", renderTextures);
  onDraw("versions", renderVersions);
  onDraw("settings-start", () => {
    // This relies on the drawing running in one go: if it paused between steps, the microtask
    // would switch saving on halfway.
    setChanging(true);
    // Also when a drawing fails on its way: settings would never save again.
    queueMicrotask(() => setChanging(false));
  });
  onDraw("settings-start", leaveMissingTab);
  onDraw("settings-choices", renderGameSource);
  onDraw("settings-choices", (record) => {
    if (!controlsAreAhead()) renderChoices(record);
  });
  onDraw("settings-values", (record) => {
    if (controlsAreAhead()) return;
    // Must precede renderPreset, which reads the preset back from its control.
    fillControls(record.config);
    renderMechanics(record);
    renderPreset();
  });
  onDraw("offers", renderCrashReports);
  onDraw("setup-guide", renderOffers);
  // The Jukebox's own window never fills the switch.
  onDraw("theme", ({ config }) => setTheme(controlsAreAhead() ? isOn("darkMode") : config.settings.darkMode));
  onDraw("settings-locks", ({ active }) => lockControls(active !== null));
  onDraw("dependent-settings", ({ active }) => renderDependents(active !== null));
  // The regular end; the later microtask then sets the same value again.
  onDraw("settings-end", () => setChanging(false));
}

/** Opens Settings on a tab, at the row of the element named. */
export function openSettings(...where: Parameters<typeof showSettingsTab>): void {
  // The page comes first, since scrolling to a row and focusing a button do nothing while it is
  // hidden.
  showPage("settings");
  showSettingsTab(...where);
  currentTabButton()?.focus();
}

export function openGameSource(): void {
  openSettings("manage");
  // Comes last because showing the tab sets the scroll position to the top.
  revealGameSource();
}

// These calls run once, on import; wiring again would double the listeners and with them the
// saves.
fillFixedChoices();
nameControls();
wireControls();
wireTabs();
wireManageGame();
wireGameSource();
registerDrawing();
export const settingsServices = {
  tekoSettings: {
    show() {
      showSettingsTab();
      currentTabButton()?.focus();
    },
    hide: () => services.endCapture(),
    tabButton: currentTabButton,
    stepTab,
  },
  tekoOpenSplitSettings: () => openSettings("coop"),
} satisfies Partial<Services>;
