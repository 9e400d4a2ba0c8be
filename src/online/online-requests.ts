/*
 * Answers the Online page's requests by passing them on to battles, replays and co-op. Arguments
 * come from the page, so most are converted or tested before use. Handlers that change something
 * usually return the fresh state, which saves the page a second request.
 */
import type { Answers, Sender } from "../main/bridge.ts";
import { openFolder, showFile } from "../main/desktop.ts";
import { choosePaths } from "../main/dialogs.ts";
import { changeConfig } from "../main/preferences.ts";
import { isRecord, listOf, numberOf, textOf } from "../rules/values.ts";
import { normalize } from "../settings/online-setup.ts";
import { createRoom, joinRoom, pickPokemon, watchRoom } from "./battle/enter-room.ts";
import { leaveRoom } from "./battle/play-battle.ts";
import {
  copyCode,
  playTogether,
  setTogetherListed,
  stopTogether,
  togetherSnapshot,
} from "./coop/story-coop.ts";
import type { onlineChannels } from "./online-channels.ts";
import { onlineState } from "./online-state.ts";
import { inFolder, readAhead, remove, setKept } from "./replays/replay-folder.ts";
import { importReplays, replaysFolder, replaysState } from "./replays/replays.ts";
import { replayControl, watchReplay } from "./replays/watch-replay.ts";
import { listCoopRooms, listRooms } from "./rooms/room-list.ts";

const chooseReplays = (sender: Sender): Promise<string[]> =>
  choosePaths(sender, {
    title: "Open a replay",
    properties: ["openFile", "multiSelections"],
    filters: [{ name: "Replays", extensions: ["replay"] }],
  });

/** The Online page: battles, replays and co-op. */
export const onlineRequests = {
  "online-save": (_, setup) => {
    // Read as a setup, anything else would take all the player's parties away.
    if (!isRecord(setup) || !Array.isArray(setup.parties)) throw new Error("This is no online setup.");
    // Replaces the whole setup instead of merging, so the page has to send all its parties each
    // time.
    changeConfig({ online: normalize(setup) });
    return onlineState();
  },
  "online-rooms": () => listRooms(),
  "online-create": () => createRoom(),
  "online-join": (_, code) => joinRoom(code),
  "online-watch": (_, code) => watchRoom(code),
  "online-leave": () => leaveRoom(),
  "online-pick": (_, order) => {
    // The order of the numbers is kept, as it is the pick itself.
    pickPokemon(listOf(order).map(numberOf));
    return onlineState();
  },

  "replays-list": async () => {
    // Awaited first, because replaysState answers at once and can't wait for the files.
    await readAhead(replaysFolder());
    return replaysState();
  },
  "replays-watch": (_, file) => {
    watchReplay(textOf(file));
    return onlineState();
  },
  "replays-control": (_, control) => {
    replayControl(control);
    return onlineState();
  },
  "replays-keep": (_, file, kept) => {
    setKept(replaysFolder(), textOf(file), Boolean(kept));
    return replaysState();
  },
  "replays-delete": (_, file) => {
    remove(replaysFolder(), textOf(file));
    return replaysState();
  },
  "replays-import": async (sender, paths) => {
    const given = listOf(paths);
    // Null, a missing list and an empty one open the dialog. Empty names are dropped only after
    // that choice, so a list of nothing else imports no file and opens no dialog.
    const files = given.length ? given.map(textOf).filter(Boolean) : await chooseReplays(sender);
    await readAhead(replaysFolder());
    return importReplays(files);
  },
  "replays-show": async (_, file) => {
    // Without a match in the replays folder, the folder itself is opened.
    const own = inFolder(replaysFolder(), textOf(file));
    if (own) showFile(own);
    else await openFolder(replaysFolder());
  },

  "play-together": (_, request) => playTogether(request),
  "together-state": () => togetherSnapshot(),
  "together-rooms": () => listCoopRooms(),
  "together-listed": (_, listed) => {
    // Anything but a boolean changes nothing, and the page gets the state as it stands.
    if (typeof listed === "boolean") setTogetherListed(listed);
    return togetherSnapshot();
  },
  "together-copy": async (_, code) => {
    await copyCode(textOf(code));
    return true;
  },
  "together-stop": () => {
    // Also answers true when no room was open, since closing is then a no-op.
    stopTogether();
    return true;
  },
} satisfies Answers<typeof onlineChannels>;
