// Runs in the document's head, before anything is drawn: the Jukebox's own window never shows the frame,
// and the launcher opens in the colours it closed with.
import { remembered } from "../../page/storage.ts";

const root = document.documentElement;
if (new URLSearchParams(location.search).get("window") === "jukebox") root.classList.add("jukebox-window");
root.dataset.theme = remembered("theme", ["light", "dark"]);
root.dataset.game = remembered("game", ["colosseum", "xd"]);
