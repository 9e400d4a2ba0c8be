/*
 * Draws the changelog page and keeps the list of entries that its version buttons choose from.
 * Data arrives in one of two ways: drawUnseen is handed notes before the page is shown, or show
 * starts a load of its own. Both end in renderChangelog, which sets the heading, picks the first
 * entry and passes it to changelogShow. The page has either an entry or a status message in view,
 * and drawing one clears or hides the other.
 */
import { html, nothing, render, type TemplateResult } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import { teko } from "../../../page/bridge.ts";
import { element, onClick, setAttribute, setText, setVisible } from "../../../page/dom.ts";
import { showError } from "../../../page/message-bar.ts";
import { currentPage } from "../../../page/navigation.ts";
import { pageFailed, pageWaiting } from "../../../page/parts/page-states.ts";
import { followLink } from "../../page/follow-link.ts";
import type { WhatsNew } from "../changelog.ts";
import { changelogDate, changelogEntries, type Entry, entryTemplate } from "./changelog-entry.ts";

/** The What's new page: the versions down the side, one of them in full. */

const PLAIN = { title: "What's new", subtitle: "Launcher and game updates" };

const article = element("changelog-entry");
let entries: Entry[] = [];
/** The page was drawn for an update just before it is shown. */
let drawnAhead = false;

function setHeading({ title, subtitle }: typeof PLAIN): void {
  setText(element("changelog-title"), title);
  setText(element("changelog-subtitle"), subtitle);
}

/**
 * The shown entry is found by identity, so it must be an object from the current entries array.
 * Beta has no dot, because its small text already says whether its notes are new.
 */
function versionButton(entry: Entry, shown: Entry) {
  const { name, release, badge, unseen } = entry;
  const under = release ? changelogDate(release.date) : unseen ? "New notes" : "Not released yet";
  const dot =
    release && badge && html`<span class="dot ${badge.look}" role="img" title=${badge.word}></span>`;
  return html`
    <button type="button" aria-current=${entry === shown ? "true" : nothing} @click=${() => changelogShow(entry)}>
      <b>${name}</b>${dot ?? nothing}<small>${under}</small>
    </button>`;
}

/** A line that is cut short is a button that opens it. */
function changelogClamps(): void {
  const changes = [...article.querySelectorAll<HTMLElement>(".change")];
  // An open line may no longer overflow, so its class counts too; otherwise it would lose its
  // button role and couldn't be closed. The extra pixel allows for rounding: 41 against 40 is not
  // cut short, 42 is. All heights are read before any attribute is written, which spares a new
  // layout for each line.
  const opens = changes.map(
    (change) =>
      change.classList.contains("open") ||
      [...change.querySelectorAll(".details, .run-on")].some(
        (part) => part.scrollHeight > part.clientHeight + 1,
      ),
  );
  changes.forEach((change, index) => {
    setAttribute(change, "tabindex", opens[index] ? "0" : null);
    setAttribute(change, "role", opens[index] ? "button" : null);
    setAttribute(change, "aria-expanded", opens[index] ? String(change.classList.contains("open")) : null);
  });
}

function changelogToggle(event: Event): void {
  // Only lines that changelogClamps gave a role can be toggled, so a click on a line that fits
  // does nothing.
  const change = event.target instanceof Element && event.target.closest(".change[role]");
  if (!change) return;
  // Keeps the space bar from scrolling the page as well.
  event.preventDefault();
  change.setAttribute("aria-expanded", String(change.classList.toggle("open")));
}

function changelogShow(entry: Entry): void {
  const buttons = entries.map((one) => versionButton(one, entry));
  render(buttons, element("changelog-versions"));
  setVisible(element("changelog-status"), false);
  // Keyed, or a line opened in one version would leave another's open.
  render(keyed(entry, entryTemplate(entry)), article);
  element("changelog-detail").scrollTop = 0;
  // Heights can be measured only after layout. When the page is drawn ahead, this also puts the
  // measuring after the caller's showPage call.
  requestAnimationFrame(changelogClamps);
}

function showStatus(status: TemplateResult): void {
  render(nothing, element("changelog-versions"));
  render(nothing, article);
  render(status, element("changelog-status"));
  setVisible(element("changelog-status"), true);
}

function renderChangelog(data: WhatsNew, onlyUnseen: boolean): void {
  entries = changelogEntries(data);
  const unseen = onlyUnseen ? entries.filter((entry) => entry.unseen) : [];
  // An unseen release goes before unseen Beta notes, although Beta stands first in the list. With
  // both unseen, the page opens on the release and Beta stays one button away.
  const newRelease = unseen.find((entry) => entry.release);
  if (newRelease) {
    const subtitle = "What's new in the launcher and game since you last opened it.";
    setHeading({ title: `Updated to v${data.current}`, subtitle });
  } else if (unseen.length) {
    setHeading({
      title: "What's new in Beta",
      subtitle: "Changes in this Beta that aren't in a release yet.",
    });
  } else setHeading(PLAIN);
  const first = newRelease ?? unseen[0] ?? entries[0];
  if (first) changelogShow(first);
  else showStatus(html`<p class="page-state empty" role="status">No changes are listed yet.</p>`);
}

/**
 * Call this before the page is shown: the next show keeps this drawing and uses up the flag, and
 * the one after it loads afresh.
 */
export function drawUnseen(data: WhatsNew): void {
  renderChangelog(data, true);
  drawnAhead = true;
}

export function show(): void {
  setVisible(element("changelog-new"), false);
  if (drawnAhead) {
    drawnAhead = false;
    return;
  }
  setHeading(PLAIN);
  load();
}

function load(): void {
  showStatus(pageWaiting("Loading…"));
  teko.changelog().then(
    (data) => renderChangelog(data, false),
    () => showStatus(pageFailed("The changelog couldn't be loaded. Try again later.", load)),
  );
}

// The listeners sit on the article, which stays in place while its content is replaced, so they
// are added once.
article.addEventListener("click", changelogToggle);
article.addEventListener("keydown", (event) => {
  if (event.key === "Enter" || event.key === " ") changelogToggle(event);
});
// A new width wraps the text differently, so which lines are cut short has to be worked out again.
window.addEventListener("resize", () => {
  if (currentPage() === "changelog") changelogClamps();
});
onClick("changelog-github", () => void followLink(teko.openChangelogPage()).catch(showError));
