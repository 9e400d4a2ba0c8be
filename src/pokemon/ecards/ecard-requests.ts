/*
 * Keeps the folder of e-Reader cards and the pick for the next scan, and answers the page's
 * requests about them. The folder lives in the settings, while the pick is a small file holding a
 * card's full path, which the game takes as it scans. Each handler makes its change first and then
 * builds a new state from the settings, the folder, the save and that file, so the page never has
 * to work out the result itself.
 */
import { existsSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import type { Answers } from "../../main/bridge.ts";
import { choosePaths } from "../../main/dialogs.ts";
import { writeWhole } from "../../main/files/atomic-file.ts";
import { attempt, readText } from "../../main/files/files.ts";
import { dataFolder } from "../../main/folders.ts";
import { log } from "../../main/logs/log.ts";
import { changeConfig, config } from "../../main/preferences.ts";
import { ecardNextFile } from "../../play/game-environment.ts";
import { cardDirectory } from "../../saves/cards.ts";
import { newestCopy } from "../../saves/model/card.ts";
import { isRunning } from "../../saves/presence.ts";
import type { pokemonChannels } from "../pokemon-channels.ts";
import { type EcardListing, importCards, isDumpName, list } from "./card-folder.ts";

export type EcardState = {
  folder: string;
  cards: EcardListing[];
  /** The file that the next scan gives; the game forgets it as it scans. */
  next: string;
  running: boolean;
  /** After an import: how many came, null when it was cancelled, and the files that were no cards. */
  imported?: number | null;
  skipped?: string[];
  /** The player's own folder gave way to the launcher's. */
  moved?: boolean;
};

function ecardState(): EcardState {
  const folder = config.ecardFolder;
  // Without a readable save this is undefined, and the cards are still listed, with no level won.
  const plain = () => attempt(() => newestCopy(cardDirectory("colosseum"), "colosseum"))?.ctx.plain;
  return {
    folder,
    cards: folder ? list(folder, plain()) : [],
    next: basename(readText(ecardNextFile())?.trim() ?? ""),
    running: isRunning("colosseum"),
  };
}

/**
 * With `force`, a file that is already gone is no error, so this can be called at any time.
 */
const forgetNext = (): void => rmSync(ecardNextFile(), { force: true });

function useFolder(folder: string): void {
  // Choosing the same folder again keeps the pick.
  if (folder === config.ecardFolder) return;
  // The pick is a full path into the old folder, so it has to go when the folder changes.
  forgetNext();
  changeConfig({ ecardFolder: folder });
}

function chooseNext(file: unknown): void {
  const folder = config.ecardFolder;
  if (!folder) throw new Error("Choose your e-Reader card folder first.");
  // Null is what the page sends to undo a pick.
  if (file === null || file === undefined || file === "") {
    forgetNext();
    return;
  }
  // Only a bare name of a dump in the folder will do: `../cards/a.raw` differs from its own
  // basename and is refused even if that file exists.
  const isCard =
    typeof file === "string" && file === basename(file) && isDumpName(file) && existsSync(join(folder, file));
  if (!isCard) throw new Error("That card isn't in your e-Reader card folder.");
  writeWhole(ecardNextFile(), join(folder, file));
}

export const ecardRequests = {
  "ecard-state": ecardState,
  "ecard-next"(_sender, file) {
    chooseNext(file);
    return ecardState();
  },
  async "ecard-import"(sender) {
    const files = await choosePaths(sender, {
      title: "Import e-Reader card dumps (.raw)",
      properties: ["openFile", "multiSelections"],
      filters: [
        { name: "e-Reader card dumps", extensions: ["raw"] },
        { name: "All files", extensions: ["*"] },
      ],
    });
    // Null tells a cancelled dialog from an import of 0 cards, where every file was skipped.
    if (!files.length) return { ...ecardState(), imported: null };
    const own = join(dataFolder(), "ecards");
    const { imported, skipped } = importCards(files, own);
    // Read before `useFolder` changes it, for the comparison below.
    const before = config.ecardFolder;
    // When no card came in, the player stays with the folder in use.
    if (imported.length) useFolder(own);
    const others = skipped.length
      ? `, skipped ${skipped.length} that aren't Pokémon Colosseum-e card dumps`
      : "";
    log(`e-Reader cards: imported ${imported.length}${others}`);
    // True only if another folder was in use: a first import, from "", has nothing to give way,
    // and nor has one while the launcher's folder is already set.
    const moved = before !== "" && before !== config.ecardFolder;
    return { ...ecardState(), imported: imported.length, skipped, moved };
  },
  async "ecard-choose-folder"(sender) {
    const [folder] = await choosePaths(sender, {
      title: "Choose the folder of your e-Reader card dumps (.raw)",
      properties: ["openDirectory"],
    });
    if (!folder) return ecardState();
    useFolder(folder);
    const state = ecardState();
    log(`e-Reader cards: ${folder} (${state.cards.length} cards)`);
    return state;
  },
} satisfies Partial<Answers<typeof pokemonChannels>>;
