/*
 * Joins the features' request groups into one table of channels and answers, and connects that
 * table to ipcMain. A request first has its frame checked by senderOf, then its window and channel
 * by mayAsk; only then does the answer run, with the sender put before the page's own arguments.
 * Groups that are given `state` can answer with the same record as the `state` channel. As the
 * groups are spread into one object, a channel named in two of them would silently keep the later
 * answer.
 */
import { BrowserWindow, type IpcMainInvokeEvent, ipcMain } from "electron";
import { buildRequests } from "../build/build-requests.ts";
import { checkTools } from "../build/tools/prepare-tools.ts";
import { toolRequests } from "../build/tools/tool-requests.ts";
import { customizeRequests } from "../heroes/customize/customize-requests.ts";
import { characterRequests } from "../heroes/import/character-requests.ts";
import { integrationRequests } from "../integrations/integration-requests.ts";
import { jukeboxRequests } from "../jukebox/jukebox-requests.ts";
import type { Sender } from "../main/bridge.ts";
import { broadcast } from "../main/events.ts";
import { wakeDrives } from "../main/files/sleeping-drives.ts";
import { writeTrouble } from "../main/files/write-trouble.ts";
import { log } from "../main/logs/log.ts";
import { config } from "../main/preferences.ts";
import { PAGE_ORIGIN } from "../main/window/page-origin.ts";
import { mayAsk } from "../main/window/window.ts";
import { windowRequests } from "../main/window/window-requests.ts";
import { onlineRequests } from "../online/online-requests.ts";
import { packsRequests } from "../packs/packs-requests.ts";
import { playRequests } from "../play/play-requests.ts";
import { setupRequests } from "../play/setup-requests.ts";
import { pokedexRequests } from "../pokedex/pokedex-requests.ts";
import { ecardRequests } from "../pokemon/ecards/ecard-requests.ts";
import { editorRequests } from "../pokemon/editor/editor-requests.ts";
import { gbaRequests } from "../pokemon/gba/gba-requests.ts";
import { importRequests } from "../pokemon/import/import-requests.ts";
import { jirachiRequests } from "../pokemon/jirachi/jirachi-requests.ts";
import { pokemonPageRequests } from "../pokemon/model/page-requests.ts";
import { portRequests } from "../port/port-requests.ts";
import { readBackupsAhead } from "../saves/backups/backup-list.ts";
import { savesRequests } from "../saves/saves-requests.ts";
import { allFields } from "../settings/game-fields.ts";
import { randomizerRequests } from "../story/runs/randomizer-requests.ts";
import { storyRequests } from "../story/story-requests.ts";
import { teamsRequests } from "../teams/teams-requests.ts";
import { tradeRequests } from "../trades/trade-requests.ts";
import type { Handlers } from "./channels.ts";
import { coreRequests } from "./core-requests.ts";
import { preferenceRequests } from "./preference-requests.ts";
import { readAhead } from "./read-ahead.ts";
import { state } from "./state.ts";

/** Every answer the launcher has for its page. */
export const handlers: Handlers = {
  state: async () => {
    // The disc paths are gathered anew for each request, so a disc chosen since the last one is
    // included.
    await wakeDrives(discFiles(), () => broadcast("settings-changed"));
    // A look at a Mac's tools takes seconds, and tells the page when it has found something new.
    checkTools(false).catch(({ message }: Error) => log(message));
    readAhead();
    // Awaited, so the record is made only afterwards, and a failure here fails the request,
    // whereas one of checkTools is only logged.
    await readBackupsAhead();
    // Calls the imported function, not this channel's own answer, which is just a property of the
    // same name.
    return state();
  },
  ...toolRequests({ state }),
  ...buildRequests({ state }),
  ...preferenceRequests({ state }),
  ...windowRequests,
  ...coreRequests({ state }),
  ...setupRequests({ state }),
  ...playRequests,
  ...packsRequests({ state }),
  ...teamsRequests,
  ...editorRequests,
  ...onlineRequests,
  ...savesRequests,
  ...tradeRequests,
  ...pokemonPageRequests,
  ...pokedexRequests({ state }),
  ...importRequests,
  ...gbaRequests({ state }),
  ...jirachiRequests({ state }),
  ...ecardRequests,
  ...jukeboxRequests,
  ...customizeRequests,
  ...characterRequests,
  ...integrationRequests,
  ...portRequests,
  ...storyRequests,
  ...randomizerRequests({ state }),
};

/** The player's own discs, which may lie on any drive. */
const discFiles = (): string[] => [
  ...Object.values(allFields(config)).map(({ rom }) => rom),
  config.pbrDisc,
  config.usumRom,
];

/**
 * Object.entries loses each channel's own argument types. What the page sends is unknown here, so
 * every answer has to check its arguments itself.
 */
type Answer = (sender: Sender, ...args: unknown[]) => unknown;

/** Only the launcher's own page, in its own main frame, is answered. */
function senderOf({ sender, senderFrame }: IpcMainInvokeEvent): Sender {
  // Electron gives a null frame once it has navigated away or been destroyed, and a frame inside
  // another has a parent. The closing slash matters: without it, an origin ending in "page" would
  // also match one ending in "page2".
  const ours = senderFrame && !senderFrame.parent && senderFrame.url.startsWith(`${PAGE_ORIGIN}/`);
  if (!ours) throw new Error("Only the launcher's own page can ask this.");
  return { window: BrowserWindow.fromWebContents(sender) };
}

/** Gives every request channel its one answer. */
export function registerHandlers(handlers: Handlers): void {
  // ipcMain.handle throws for a channel that already has a handler, so this can run only once.
  for (const [channel, answer] of Object.entries(handlers) as [string, Answer][]) {
    ipcMain.handle(channel, async (event, ...args: unknown[]) => {
      const sender = senderOf(event);
      // Stands outside the `try`, as senderOf does, so a refusal reaches the page without passing
      // through writeTrouble.
      if (!mayAsk(event.sender, channel)) throw new Error("Only the launcher's main window can ask this.");
      try {
        // Without `await`, a promise that rejects later would slip past the `catch`, and
        // writeTrouble would see only errors thrown at once.
        return await answer(sender, ...args);
      } catch (error) {
        throw writeTrouble(error);
      }
    });
  }
}
