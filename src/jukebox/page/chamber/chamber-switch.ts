/** The chamber on the Jukebox's page: its switch, watching it, and opening and closing it. */
import { inJukeboxWindow, teko } from "../../../page/bridge.ts";
import { isCovered } from "../../../page/dialogs.ts";
import { element, onClick, setText, setVisible } from "../../../page/dom.ts";
import { errorText } from "../../../page/errors.ts";
import { remember } from "../../../page/storage.ts";
import type { GameId } from "../../../settings/games.ts";
import { releaseHdImages } from "../../../turntable/page/hd-images.ts";
import type { Role } from "../../dance/hall.ts";
import { listen, studyForVisualizer } from "../player/listening.ts";
import { useVisualizer, VISUALIZER_KEY, visualizerWanted } from "../visualizer.ts";
import type { Chamber } from "./chamber.ts";
import { loadLudicolo, loadStar } from "./performers.ts";
import type { Performer } from "./show.ts";

const page = element("page-jukebox");
const box = element("jukebox-chamber");
const toggle = element<HTMLInputElement>("jukebox-chamber-switch");
const hideOverlay = element("jukebox-hide-overlay");
const showOverlay = element("jukebox-show-overlay");
const overlay = element("jukebox-overlay");
const status = element("jukebox-chamber-status");

let pageShows = false;
let game: GameId = "xd";
/**
 * From the wish to open a chamber until another game's takes its place: making one anew takes seconds without a
 * graphics card. What was begun for an earlier one drops its result.
 */
let visit: { chamber?: Chamber; dancersFailed?: boolean } | null = null;

const say = (text: string): void => setText(status, text);

function watch(on: boolean): void {
  const focused = page.contains(document.activeElement);
  page.toggleAttribute("data-watch", on);
  overlay.inert = on;
  setVisible(showOverlay, on);
  if (focused) (on ? showOverlay : hideOverlay).focus();
  visit?.chamber?.frame(on ? "watch" : "backdrop");
}

/** True when there was something to leave. */
function stopWatching(): boolean {
  const watching = page.hasAttribute("data-watch");
  if (watching) watch(false);
  return watching;
}

/** A canvas whose context was given up can't make another. */
function freshCanvas(): HTMLCanvasElement {
  const old = element("jukebox-chamber-canvas");
  const canvas = document.createElement("canvas");
  for (const { name, value } of old.attributes) canvas.setAttribute(name, value);
  old.replaceWith(canvas);
  return canvas;
}

async function callDancers(chamber: Chamber): Promise<void> {
  visit!.dancersFailed = false;
  const current = () => visit?.chamber === chamber;
  const cast = (role: Role, performer: Performer | null) => {
    if (performer && current()) chamber.cast(role, performer);
    else if (performer) releaseHdImages(performer.model);
  };
  say("Calling in the Ludicolo…");
  try {
    cast("ring", await loadLudicolo());
  } catch (error) {
    if (!current()) return;
    say(errorText(error));
    visit!.dancersFailed = true;
    return;
  }
  if (!current()) return;
  say("");
  // Without him the middle stays bare, and the ring dances on.
  await loadStar()
    .then((star) => cast("star", star))
    .catch(() => {});
}

async function open(): Promise<void> {
  const own: typeof visit = {};
  visit = own;
  try {
    const [{ createChamber }, chosen] = await Promise.all([
      import("./chamber.ts"),
      teko.jukeboxGame().catch(() => game),
    ]);
    if (visit !== own) return;
    game = chosen;
    own.chamber = createChamber(freshCanvas(), box, game, listen, Boolean(inJukeboxWindow()));
    if (page.hasAttribute("data-watch")) own.chamber.frame("watch");
    void callDancers(own.chamber);
  } catch {
    if (visit !== own) return;
    visit = null;
    say("The 3D view couldn't start. Restart the launcher to reset its graphics.");
  }
}

function close(): void {
  stopWatching();
  visit?.chamber?.dispose();
  // A canvas that has lost its context shows white.
  if (visit?.chamber) freshCanvas();
  visit = null;
  say("");
}

function sync(): void {
  const shows = toggle.checked && pageShows;
  for (const part of [box, status, hideOverlay]) setVisible(part, shows);
  for (const name of ["has-chamber", "over-art"]) page.classList.toggle(name, shows);
  // A window of its own has no frame for a light player to belong to.
  if (inJukeboxWindow()) element("jukebox-bar").classList.toggle("over-art", shows);
  if (!shows) stopWatching();
  else if (!visit) void open();
  else if (visit.chamber) {
    visit.chamber.wake();
    // Their disc may be back.
    if (visit.dancersFailed) void callDancers(visit.chamber);
  }
}

function setPageShows(shows: boolean): void {
  pageShows = shows;
  sync();
}

export function wireChamber(): void {
  toggle.checked = visualizerWanted();
  toggle.addEventListener("change", () => {
    remember(VISUALIZER_KEY, toggle.checked ? "on" : "off");
    if (toggle.checked) studyForVisualizer();
    sync();
  });
  onClick(hideOverlay.id, () => watch(true));
  onClick(showOverlay.id, () => watch(false));
  // Before the frame sees the key and leaves the page.
  document.addEventListener(
    "keydown",
    (event) => {
      if (event.key === "Escape" && !isCovered() && stopWatching()) event.preventDefault();
    },
    { capture: true },
  );
  useVisualizer({
    show: () => setPageShows(true),
    hide: () => setPageShows(false),
    reset() {
      close();
      sync();
    },
    wake: () => visit?.chamber?.wake(),
  });
}
