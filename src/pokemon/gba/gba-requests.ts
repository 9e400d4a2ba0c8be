/*
 * Answers the page's requests to choose, use or clear the GBA files, to suggest saves and to open
 * the backups. A chosen file passes through `slotOf`, the check of its kind and `refuseTwice`
 * before `keep` changes the preferences, so a refusal on the way leaves them as they were. The
 * requests that change a file then answer with a fresh state record.
 */
import { dirname } from "node:path";
import { refuseWhileBusy } from "../../build/choose-files.ts";
import type { Answers } from "../../main/bridge.ts";
import { openFolder } from "../../main/desktop.ts";
import { choosePaths } from "../../main/dialogs.ts";
import { pathKey, realPath } from "../../main/files/files.ts";
import { changeConfig, config } from "../../main/preferences.ts";
import type { StateRecord } from "../../main/state-record.ts";
import { textOf } from "../../rules/values.ts";
import { normalize, SOCKETS, type Socket, socketOf } from "../../settings/gba.ts";
import { readGen3 } from "../handheld/gen3-save.ts";
import type { pokemonChannels } from "../pokemon-channels.ts";
import { readBios, readGamePak } from "./dumps.ts";
import { suggestions } from "./found-saves.ts";
import { gbaBackupFolder } from "./gba-link.ts";

/**
 * Each `check` throws for a file it refuses. What it returns is dropped here, so a dump with a
 * warning is still accepted.
 */
const KINDS = {
  bios: {
    title: "Choose a dump of your Game Boy Advance's BIOS",
    filter: { name: "GBA BIOS", extensions: ["bin", "rom", "gba"] },
    check: readBios,
  },
  save: {
    title: "Choose your Pokémon Ruby, Sapphire, Emerald, FireRed or LeafGreen save",
    filter: { name: "GBA saves", extensions: ["sav", "srm"] },
    check: readGen3,
  },
  rom: {
    title: "Choose a dump of the Game Pak this save belongs to",
    filter: { name: "GBA games", extensions: ["gba", "agb", "bin"] },
    check: readGamePak,
  },
};
export type GbaFileKind = keyof typeof KINDS;

type Slot = { kind: "bios" } | { kind: "save" | "rom"; socket: Socket };

/**
 * The arguments come untyped from the page and are narrowed here. The socket is judged before the
 * kind, and a BIOS needs no socket, so whatever was sent for one is ignored.
 */
function slotOf(kind: unknown, asked: unknown): Slot {
  refuseWhileBusy();
  if (kind === "bios") return { kind };
  const socket = socketOf(asked);
  if (!socket) throw new Error("No such controller socket.");
  if (kind !== "save" && kind !== "rom") throw new Error("Unknown file.");
  return { kind, socket };
}

/** An empty path clears the slot. A new save keeps its socket's Game Pak; none takes it along. */
function keep(slot: Slot, file: string): void {
  // Works on a copy, so the stored settings change only through `changeConfig`. With `{ save: a,
  // rom: b }` in the slot, a new save c gives `{ save: c, rom: b }`, because the later key wins.
  const gba = structuredClone(config.gba);
  if (slot.kind === "bios") gba.bios = file;
  else if (slot.kind === "save" && !file) delete gba.sockets[slot.socket];
  else gba.sockets[slot.socket] = { save: "", rom: "", ...gba.sockets[slot.socket], [slot.kind]: file };
  changeConfig({ gba: normalize(gba) });
}

/** Each GBA writes its save back as a whole, so one that two of them had would lose what the other's trades brought. */
function refuseTwice(slot: Slot, file: string): void {
  if (slot.kind !== "save") return;
  const { sockets } = config.gba;
  // Compares resolved paths by their key, so another spelling of the same file or a link to it
  // still counts as that file.
  const keyOf = (save = "") => pathKey(realPath(save));
  // The slot's own socket is passed over, so choosing the same save again is allowed.
  const other = SOCKETS.find(
    (socket) => socket !== slot.socket && keyOf(sockets[socket]?.save) === keyOf(file),
  );
  if (other) throw new Error(`That save is on socket ${other} already: each GBA needs its own.`);
}

function use(slot: Slot, file: string): void {
  // A task can have begun while a dialog was open.
  refuseWhileBusy();
  // Must come before `keep`: it throws for a wrong file while the old choice still stands.
  KINDS[slot.kind].check(file);
  refuseTwice(slot, file);
  keep(slot, file);
}

export const gbaRequests = ({ state }: { state(): StateRecord }) =>
  ({
    async "choose-gba-file"(sender, kind, socket) {
      const slot = slotOf(kind, socket);
      // Without this, `keep` would make a socket that has a Game Pak and an empty save path.
      if (slot.kind === "rom" && !config.gba.sockets[slot.socket]) throw new Error("Choose the save first.");
      const { title, filter } = KINDS[slot.kind];
      const filters = [filter, { name: "All files", extensions: ["*"] }];
      const [file] = await choosePaths(sender, { title, filters, properties: ["openFile"] });
      // When the dialog gives no path, the slot stays as it is and the page still gets its record.
      if (file) use(slot, file);
      return state();
    },
    "use-gba-save"(_sender, socket, file) {
      // `slotOf` runs before `textOf`, so a running task or a bad socket is reported ahead of an
      // unusable path.
      use(slotOf("save", socket), textOf(file));
      return state();
    },
    "clear-gba-file"(_sender, kind, socket) {
      // Goes straight to `keep`, as there is no file to check. `slotOf` still refuses it while a
      // task runs.
      keep(slotOf(kind, socket), "");
      return state();
    },
    "gba-suggestions": () => suggestions(config.rom ? [dirname(config.rom)] : []),
    "open-gba-backups": () => openFolder(gbaBackupFolder()),
  }) satisfies Partial<Answers<typeof pokemonChannels>>;
