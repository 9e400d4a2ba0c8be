/*
 * Brings releases and Beta notes to one shape and draws a single entry as lit-html markup. Since
 * both carry their notes in the same two lists, the same columns can show either. A hotfix is
 * linked to the release it repairs when that release is in the data, and its template then puts
 * the fix above that release's own notes. The code keeps no state and leaves the actual rendering
 * to its caller.
 */
import { html, nothing } from "lit-html";
import type { BetaNotes, Release, WhatsNew } from "../changelog.ts";
import { splitChange } from "../changelog-text.ts";

/** One entry of What's new: a release, or what Beta has that no release has yet. */

export type Entry = {
  key: string;
  name: string;
  /** Null for Beta. */
  release: Release | null;
  lines: BetaNotes;
  /** The release that this one is a hotfix for. */
  fixes: Release | null;
  unseen: boolean;
  badge: { word: string; look: string } | null;
};

const NEW = { word: "New", look: "good" };

/**
 * A release that pins no game gets an empty game list, so changelogColumn leaves that column out.
 */
const linesOf = ({ launcher, game }: Release): BetaNotes => ({ launcher, game: game?.changes ?? [] });

/**
 * Keeps the order of the given releases and puts Beta in front. A hotfixFor that names a version
 * outside the list leaves fixes null, and the entry is then drawn in ordinary columns.
 */
export function changelogEntries({ releases, current, unseen, beta }: WhatsNew): Entry[] {
  const entries = releases.map((release): Entry => {
    // New wins over Installed: a running 1.4.0 is badged New while it is unseen, and Installed
    // once it has been seen.
    const isNew = unseen.includes(release.version);
    return {
      key: release.version,
      name: `v${release.version}`,
      release,
      lines: linesOf(release),
      fixes: releases.find(({ version }) => version === release.hotfixFor) ?? null,
      unseen: isNew,
      badge: isNew ? NEW : release.version === current ? { word: "Installed", look: "" } : null,
    };
  });
  if (!beta) return entries;
  const badge = beta.unseen ? NEW : { word: "Not released yet", look: "warning" };
  return [
    { key: "beta", name: "Beta", release: null, lines: beta, fixes: null, unseen: beta.unseen, badge },
    ...entries,
  ];
}

/** At noon, so that no time zone moves it to another day. */
export function changelogDate(date: string | null): string {
  // A null date turns into "nullT12:00:00", which is an invalid date, so the check below catches
  // it along with malformed ones.
  const noon = new Date(`${date}T12:00:00`);
  if (Number.isNaN(noon.getTime())) return "";
  return noon.toLocaleDateString(undefined, { year: "numeric", month: "short", day: "numeric" });
}

const facts = ({ date, game }: Release, title = ""): string =>
  [changelogDate(date), game?.version && `Game ${game.version}`, title].filter(Boolean).join(" · ");

function changelogChange(text: string, withTag: boolean) {
  const { tag, headline, runOn, body } = splitChange(text);
  const chip = html`<span class="badge ${tag === "Multiplayer" ? "multiplayer" : "accent"}">${tag}</span> `;
  return html`
    <li>
      <div class="change">
        <p class=${runOn ? "run-on" : nothing}>${withTag && tag ? chip : nothing}<b>${headline}</b>${runOn}</p>
        ${body ? html`<p class="details">${body}</p>` : nothing}
      </div>
    </li>`;
}

const untagged = (lines: readonly string[]) =>
  html`<ul class="checklist">${lines.map((line) => changelogChange(line, false))}</ul>`;

function changelogColumn(heading: string, lines: readonly string[]) {
  if (!lines.length) return nothing;
  // Fixes get their own untagged list, while the heading counts both groups. Of 5 lines with 2
  // fixes, the heading says 5 and the kicker 2.
  const fixes = lines.filter((line) => splitChange(line).fix);
  const changes = lines.filter((line) => !fixes.includes(line));
  return html`
    <section>
      <h3>${heading} <span class="badge figures">${lines.length}</span></h3>
      <ul class="changes">${changes.map((line) => changelogChange(line, true))}</ul>
      ${fixes.length ? html`<h4 class="kicker">Fixes · ${fixes.length}</h4>${untagged(fixes)}` : nothing}
    </section>`;
}

const columns = ({ launcher, game }: BetaNotes) =>
  html`<div class="columns">${changelogColumn("Launcher", launcher)}${changelogColumn("Game", game)}</div>`;

/** The fix and the notes that it fixes are in view together. */
const hotfix = ({ release, lines }: Entry, fixed: Release) => html`
  <div class="in-full">
    <section class="hotfix">
      <h3>${release?.title || "Hotfix"}</h3>
      ${untagged([...lines.game, ...lines.launcher])}
    </section>
    <h2 class="fixed-release">Everything new in v${fixed.version}</h2>
    <p class="muted">${facts(fixed)}</p>
    ${columns(linesOf(fixed))}
  </div>`;

const BETA_FACTS =
  "In this Beta build, not in a release yet. Beta uses the newest game from its main branch.";

export function entryTemplate(entry: Entry) {
  const { name, badge, release, fixes } = entry;
  return html`
    <header>
      <h2>${name}</h2>
      ${badge ? html`<span class="badge ${badge.look}">${badge.word}</span>` : nothing}
      <p class="muted">${release ? facts(release, release.title) : BETA_FACTS}</p>
    </header>
    ${fixes ? hotfix(entry, fixes) : columns(entry.lines)}`;
}
