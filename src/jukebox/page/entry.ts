/*
 * Registers the Jukebox with the app without loading its page until it is needed. In the Jukebox's
 * own window the page is shown when the chosen game is drawn; the launcher instead passes on that
 * window's opening and closing.
 */
import "./jukebox.css";
import { inJukeboxWindow, teko } from "../../page/bridge.ts";
import { onDraw } from "../../page/draw.ts";
import { lazyPage } from "../../page/lazy-page.ts";
import { showError } from "../../page/message-bar.ts";
import { showPage } from "../../page/navigation.ts";
import type { Services } from "../../page/services.ts";
import type { Snapshot } from "../snapshot.ts";

const page = lazyPage(() => import("./jukebox-page.ts"));
/**
 * A reset never loads the page: one that isn't loaded has nothing to forget.
 */
export const jukeboxServices = {
  tekoJukebox: { ...page, reset: () => page.loaded()?.reset() },
} satisfies Partial<Services>;

function windowChanged(open: boolean, handoff: Snapshot | null): void {
  page.load().then((module) => module.windowChanged(open, handoff), showError);
}

if (inJukeboxWindow()) {
  onDraw("chosen-game", () => showPage("jukebox"));
} else {
  teko.onJukeboxWindow(windowChanged);
  // A page that was loaded anew may find the window open.
  teko.jukeboxWindowState().then(
    (open) => open && windowChanged(true, null),
    () => {},
  );
}
