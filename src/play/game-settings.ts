import { existsSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { broadcast } from "../main/events.ts";
import { textWhenFree } from "../main/files/busy-files.ts";
import { log } from "../main/logs/log.ts";
import { config, saveConfig } from "../main/preferences.ts";
import { isRecord } from "../rules/values.ts";
import { normalizeSettings, type Settings } from "../settings/settings.ts";
import { playFolder } from "./run.ts";

/**
 * The file in which the running game tells what the player changed on its own Settings screen: by setting, the
 * name of the value as that screen shows it.
 */

const POLL_MS = 500;

export const gameSettingsFile = (): string => join(playFolder(), "game-settings.json");

/** Gives the launcher's value for a name, or undefined for a name it doesn't know. */
type Reader<Value> = (name: string) => Value | undefined;

const choice =
  <Value>(values: Readonly<Record<string, Value>>): Reader<Value> =>
  (name) =>
    Object.hasOwn(values, name) ? values[name] : undefined;

const onOff = choice({ On: true, Off: false });

const whole =
  (low: number, high: number): Reader<number> =>
  (name) => {
    const number = /^\d+$/.test(name) ? Number(name) : Number.NaN;
    return number >= low && number <= high ? number : undefined;
  };

const times = (...counts: number[]): Reader<number> =>
  choice({ Off: 0, ...Object.fromEntries(counts.map((count) => [`${count}x`, count])) });

const FSR_MODES = ["native", "quality", "balanced", "performance", "ultraperformance"] as const;

function resolution(name: string): string | undefined {
  const size = /^(\d{3,5}) x (\d{3,5})$/.exec(name);
  return name === "Desktop" ? "desktop" : size ? `${size[1]}x${size[2]}` : undefined;
}

function display(name: string): string | undefined {
  const monitor = /^Monitor (\d+)( \(primary\))?$/.exec(name);
  return monitor ? (monitor[2] ? "primary" : `monitor${monitor[1]}`) : undefined;
}

const READERS: { readonly [Key in keyof Settings]?: Reader<Settings[Key]> } = {
  fullscreen: onOff,
  fullscreenMode: choice({ Borderless: "desktop", Exclusive: "exclusive" }),
  exclusiveResolution: resolution,
  display,
  aspect: choice({ Keep: "keep", Stretch: "stretch", "Whole Multiples": "integer" }),
  brightness: whole(50, 200),
  frameRate: choice({ "30 fps": 30, "60 fps": 60, "120 fps": 120 }),
  vsync: choice({ Off: "off", On: "on", Adaptive: "adaptive" }),
  overlay: onOff,
  resolution: choice({ Native: 1, "2x": 2, "3x": 3, "4x": 4, "5x": 5, "6x": 6 }),
  msaa: times(2, 4, 8),
  fxaa: onOff,
  anisotropic: times(2, 4, 8, 16),
  sharpen: (name) => (name === "Off" ? 0 : whole(0, 100)(name)),
  presentFilter: choice({
    Bilinear: "bilinear",
    Sharp: "sharp",
    Nearest: "nearest",
    "FSR 1": "fsr",
    NIS: "nis",
  }),
  fsrMode: (name) => FSR_MODES.find((mode) => mode === name.toLowerCase().replace(/\s/g, "")),
  textures: onOff,
  shaderWarmup: onOff,
  volumeMaster: whole(0, 100),
  volumeMusic: whole(0, 100),
  volumeEffects: whole(0, 100),
};

type SettingsChanges = Partial<Settings>;

/** The changes of a read file that are understood; what isn't keeps the value it had. */
export function translate(changes: unknown): SettingsChanges {
  if (!isRecord(changes)) return {};
  const understood = Object.entries(changes).flatMap(([key, name]) => {
    const reader = Object.hasOwn(READERS, key) ? READERS[key as keyof Settings] : undefined;
    const value = typeof name === "string" || typeof name === "number" ? reader?.(String(name)) : undefined;
    return value === undefined ? [] : [[key, value]];
  });
  return Object.fromEntries(understood);
}

/** Reads a file that was taken from the game and removes it; one that isn't whole yet stays for one more look. */
function readTaken(taken: string, lastLook: boolean): SettingsChanges {
  let changes: SettingsChanges = {};
  try {
    changes = translate(JSON.parse(textWhenFree(taken)));
  } catch {
    if (!lastLook) return {};
  }
  try {
    rmSync(taken);
  } catch {
    // Read again next time, it then differs from nothing.
  }
  return changes;
}

/**
 * Takes the changes in the game's file. The file is moved away before it is read: the game may write the next
 * change at any moment, and removing what it wrote since would lose that.
 */
export function take(file: string): SettingsChanges {
  const taken = `${file}.taken`;
  const earlier = existsSync(taken) ? readTaken(taken, true) : {};
  try {
    renameSync(file, taken);
  } catch {
    return earlier; // There is none, or Windows holds it while the game writes.
  }
  return { ...earlier, ...readTaken(taken, false) };
}

/** What the changes make different, for the log. */
export const describe = (settings: Settings, changes: SettingsChanges): string =>
  Object.entries(changes)
    .filter(([key, value]) => settings[key as keyof Settings] !== value)
    .map(([key, value]) => `${key} ${value}`)
    .join(", ");

/** Keeps what the player changed on the running game's Settings screen as the player's own settings. */
export function keepGameSettings(file: string = gameSettingsFile()): void {
  const changes = take(file);
  const changed = describe(config.settings, changes);
  if (!changed) return;
  // The game's file is gone: what can't be saved now is saved with the next change.
  config.settings = normalizeSettings({ ...config.settings, ...changes });
  try {
    saveConfig();
    log(`Kept the settings changed in the game: ${changed}.`);
  } catch (error) {
    log(`Could not keep the settings changed in the game: ${(error as Error).message}`);
  }
  broadcast("settings-changed");
}

/** Keeps them while the game runs; gives what ends that, with a last look. */
export function followGameSettings(): () => void {
  const poll = setInterval(() => keepGameSettings(), POLL_MS);
  return () => {
    clearInterval(poll);
    keepGameSettings();
  };
}
