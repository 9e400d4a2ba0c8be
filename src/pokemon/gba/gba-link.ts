import { existsSync } from "node:fs";
import { basename, join } from "node:path";
import { activeGame, config, supports } from "../../main/preferences.ts";
import type { RunStep } from "../../play/play-additions.ts";
import { backupRoot } from "../../saves/backups/backups.ts";
import { type GbaLinkFiles, SOCKETS, type Socket } from "../../settings/gba.ts";
import type { Settings } from "../../settings/settings.ts";
import { type Gen3SaveFacts, linkProblem, readGen3 } from "../handheld/gen3-save.ts";
import {
  type Bios,
  type Checked,
  checkBios,
  checked,
  checkGamePak,
  type GamePak,
  POKEMON_PAKS,
} from "./dumps.ts";

/** The Game Boy Advances on the controller sockets: how their files stand, and what the game is told of them. */

type At<Facts> = Checked<Facts> & { path: string };

export type SocketStatus = {
  /** `unmade`: there is a Game Pak, which makes its save when it first saves. */
  save: At<(Gen3SaveFacts & { problem: string }) | { unmade: true }>;
  rom: At<GamePak & { problem?: string }> | null;
};

export type GbaStatus = {
  bios: At<Bios> | null;
  sockets: Partial<Record<Socket, SocketStatus>>;
  /** The game will see a GBA. */
  ready: boolean;
  backupFolder: string;
};

export const gbaBackupFolder = (): string => join(backupRoot(), "GBA saves");

function saveStatus(path: string, hasGamePak: boolean): SocketStatus["save"] {
  if (!existsSync(path)) {
    return hasGamePak ? { path, unmade: true } : { path, error: `${basename(path)} isn't there any more.` };
  }
  const facts = checked(() => readGen3(path));
  return "error" in facts
    ? { path, ...facts }
    : { path, ...facts, problem: linkProblem(facts, activeGame().shortName) };
}

/** A Game Pak takes the save it is given for its own, and would write over another game's. An e-Reader is for its cards. */
function romStatus(path: string, save: SocketStatus["save"]): SocketStatus["rom"] {
  const pak = checkGamePak(path);
  if ("error" in pak || pak.ereader || !("game" in save)) return { path, ...pak };
  if (POKEMON_PAKS.get(pak.code.slice(0, 3))?.game === save.game) return { path, ...pak };
  const problem = `This is ${pak.name}, but the save is from ${save.gameName}: it could write over that save, so the GBA runs without it. Choose the save's own Game Pak.`;
  return { path, ...pak, problem };
}

/** The files may have moved since they were chosen, so they are looked at afresh. */
export function gbaStatus(gba: GbaLinkFiles = config.gba): GbaStatus {
  const sockets: GbaStatus["sockets"] = {};
  for (const socket of SOCKETS) {
    const { save: path, rom } = gba.sockets[socket] ?? {};
    if (!path) continue;
    const save = saveStatus(path, Boolean(rom));
    sockets[socket] = { save, rom: rom ? romStatus(rom, save) : null };
  }
  return {
    bios: gba.bios ? { path: gba.bios, ...checkBios(gba.bios) } : null,
    sockets,
    ready: Object.values(sockets).some(({ save, rom }) => !("error" in save || (rom && "error" in rom))),
    backupFolder: gbaBackupFolder(),
  };
}

/** Empty when no socket has a GBA: the game then sees none, as with no cable. */
export function gbaEnvironment(
  gba: GbaLinkFiles,
  { gbaAutoPower, gbaVolume }: Pick<Settings, "gbaAutoPower" | "gbaVolume">,
): Record<string, string> {
  const variables: Record<string, string> = {};
  const { bios, sockets, backupFolder } = gbaStatus(gba);
  for (const [socket, { save, rom }] of Object.entries(sockets)) {
    if (!rom && !existsSync(save.path)) continue;
    variables[`TEKO_GBA${socket}_SAVE`] = save.path;
    if (rom && !("error" in rom || rom.problem)) variables[`TEKO_GBA${socket}`] = rom.path;
  }
  if (!Object.keys(variables).length) return {};
  return {
    ...variables,
    ...(bios && !("error" in bios) && { TEKO_GBA_BIOS: bios.path }),
    TEKO_GBA_POWER: gbaAutoPower ? "auto" : "manual",
    TEKO_GBA_VOLUME: String(gbaVolume),
    TEKO_GBA_BACKUPS: backupFolder,
  };
}

export const gbaLink: RunStep = (run) => {
  if (supports("gbaLink")) Object.assign(run.variables, gbaEnvironment(config.gba, run.settings));
};
