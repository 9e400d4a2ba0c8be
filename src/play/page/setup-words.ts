import type { StateRecord } from "../../main/state-record.ts";
import { chosenGame } from "../../page/record.ts";
import type { Step } from "./play-values.ts";

/** Which setup step is due, and what each of them says. */

/** The settings ask for HD visuals that aren't there yet. */
export const needsTextureDownload = ({ repoReady, hdVisualsReady }: StateRecord): boolean =>
  repoReady && !hdVisualsReady;

/** A Mac's own tools count as there until the launcher has looked at them, which takes a moment at its start. */
const toolsReady = ({ tools }: StateRecord): boolean =>
  tools.ready || (tools.checked === false && tools.privateInstalled === true);

export function requiredStep(record: StateRecord): Step {
  const { repoReady, repoError, romReady, romError, binaryReady, config } = record;
  if (repoError) return 0;
  // A finished game stays one while the drive that holds its disc is away.
  if (repoReady && (romReady || romError) && (config.completedSetup || binaryReady)) return 0;
  if (!repoReady || !toolsReady(record)) return 1;
  if (!romReady) return 2;
  return !binaryReady || needsTextureDownload(record) ? 3 : 0;
}

/** A step that the player went back to stays, until a step before it is due. */
export const stepToShow = (shown: Step | null, required: Step): Step =>
  required === 0 || !shown || shown > required ? required : shown;

/** A Mac that lacks Apple's own tools, which only the player can install. */
export const needsAppleTools = ({ platform, tools }: StateRecord): boolean =>
  platform.id === "macos" && tools.checked !== false && !tools.appleReady;

function downloadNote(record: StateRecord): string {
  if (record.portable)
    return "Setup files and tools download to the Teko-Launcher-Portable folder beside the launcher.";
  if (needsAppleTools(record))
    return "This Mac needs Apple’s tools first. Open Mac setup help to get started.";
  // Both games share them.
  if (toolsReady(record)) return `The build tools are in ${record.toolsFolder}.`;
  const elsewhere = record.repoReady ? "" : ", not to the install location";
  return `Build tools (a few GB) download to ${record.toolsFolder || "the launcher's own folder"}${elsewhere}.`;
}

export function downloadStep(record: StateRecord): { title: string; line: string; note: string } {
  const note = downloadNote(record);
  if (needsAppleTools(record)) {
    const line = "Check the tools needed before downloading and preparing your game.";
    return { title: "Prepare this Mac", line, note };
  }
  if (record.repoReady && toolsReady(record)) {
    const line = "The setup files and the tools needed to prepare your game are here.";
    return { title: "Setup files are ready", line, note };
  }
  if (record.repoReady) {
    const line = "The setup files are ready. Download the tools needed to prepare your game.";
    return { title: "Download build tools", line, note };
  }
  const line = "We'll get the files and tools needed to prepare your own disc. The game is not included.";
  return { title: "Download setup files", line, note };
}

export function discLine(record: StateRecord): string {
  const { name, discId } = chosenGame(record);
  return `Select a file from your own North American ${name} disc (${discId}). Use an .iso or .gcm file.`;
}

export function installLine({ config, texturesInstalled }: StateRecord): string {
  const textures = config.settings.textures && !texturesInstalled ? "download HD textures, then " : "";
  return `We'll ${textures}build a playable copy of the game on your computer. This can take a while.`;
}

export const discButton = (pending: boolean): string => (pending ? "Choosing…" : "Choose disc image");

/** What the Play button says while a setup step is shown. */
export function stepButton(record: StateRecord, step: 1 | 2 | 3, pending: boolean): string {
  const { repoReady, romReady } = record;
  if (step === 3) return pending ? "Setting up…" : "Begin setup";
  if (step === 2) return romReady && !pending ? "Continue" : discButton(pending);
  if (needsAppleTools(record)) return "Set up Mac tools";
  if (pending) return "Downloading…";
  if (repoReady && toolsReady(record)) return "Continue";
  return repoReady ? "Download build tools" : "Download setup files";
}
