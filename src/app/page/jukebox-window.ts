// Runs in the document's head, before anything is drawn: the Jukebox's own window never shows the frame,
// and the launcher opens in the colours it closed with.
const root = document.documentElement;
if (new URLSearchParams(location.search).get("window") === "jukebox") root.classList.add("jukebox-window");
try {
  root.dataset.theme = localStorage.getItem("theme") === "dark" ? "dark" : "light";
  root.dataset.game = localStorage.getItem("game") === "xd" ? "xd" : "colosseum";
} catch {
  // A page without storage starts in the document's own colours.
}
