/** The player picks the disc or the ROM. One that fails its check is not kept, only what was wrong with it. */
import type { Sender } from "../../main/bridge.ts";
import { choosePaths } from "../../main/dialogs.ts";
import { log } from "../../main/logs/log.ts";
import { changeConfig } from "../../main/preferences.ts";
import { refusedForNow } from "../../main/tasks/task-error.ts";
import { slots } from "../../main/tasks/task-slots.ts";
import { SOURCE_NAMES, type SourceId } from "../source-names.ts";
import { CONVERTERS, judge } from "./converters.ts";
import { lastChoices } from "./source-state.ts";

const DIALOGS = {
  pbr: {
    title: "Choose a file from your own Pokémon Battle Revolution disc",
    filter: { name: "Wii disc files", extensions: ["rvz", "iso", "wbfs", "ciso", "gcz", "wia"] },
  },
  usum: {
    title: "Choose your decrypted Pokémon Ultra Sun, Ultra Moon, Sun or Moon (.3ds) ROM",
    filter: { name: "Nintendo 3DS ROMs", extensions: ["3ds", "cci"] },
  },
};

/**
 * Compares with the kind that makeModels runs under, such as "pbrModels". An install of HD
 * textures runs as "pbrTextures" and so doesn't stand in the way of a new choice.
 */
function refuseWhileMaking(id: SourceId): void {
  if (slots.active?.kind !== `${id}Models`) return;
  throw refusedForNow(`Wait for the ${SOURCE_NAMES[id].assets} to be made, or stop it first.`);
}

export async function chooseSource(sender: Sender, id: SourceId): Promise<void> {
  const { file: what } = SOURCE_NAMES[id];
  refuseWhileMaking(id);
  const { title, filter } = DIALOGS[id];
  const filters = [filter, { name: "All files", extensions: ["*"] }];
  const [file] = await choosePaths(sender, { title, filters, properties: ["openFile"] });
  if (!file) return;
  // Asked a second time because the dialog may stay open for long, and making may have begun
  // meanwhile. Without this the preference would change under a running converter.
  refuseWhileMaking(id);
  const { problem, description, warning } = judge(id, file);
  // Only a file without a problem reaches the preference, so a refused one leaves the earlier
  // choice in force. lastChoices takes note of both outcomes, and its message falls back to the
  // description because judge gives an empty problem for a file that passed.
  if (!problem) changeConfig({ [CONVERTERS[id].preference]: file });
  lastChoices[id] = { ok: !problem, file, message: problem || description, warning, at: Date.now() };
  log(problem ? `${what} not used: ${file}: ${problem}` : `${what} chosen: ${file}: ${description}`);
}
