/*
 * Checks the release notes from file to page: how loose JSON becomes sound entries, how published
 * and shipped notes are merged, which of them are unseen, and how one line splits into tag,
 * headline and body. The last test runs the whole path against a local server, with failing
 * answers first, and follows what is stored as seen. The tests before it call the functions
 * directly.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { app } from "../../../world/electron.ts";
import { openLauncher } from "../../../world/port/open-launcher.ts";
import { startServer } from "../../../world/servers/server.ts";
import { activityLog } from "../../main/logs/log.ts";
import { config } from "../../main/preferences.ts";
import { betaKey, merge, normalize, unseen, unseenBeta } from "./changelog.ts";
import { splitChange } from "./changelog-text.ts";
import { changelogState, markChangelogSeen } from "./release-notes.ts";

/**
 * The version is unknown so that malformed ones can be passed too.
 */
const release = (version: unknown, line = "A change.") => ({ version, launcher: [line] });
const BETA = { launcher: ["Soon."], game: [] };

test("the launcher ships notes for its own version", () => {
  const read = (name: string) =>
    JSON.parse(readFileSync(join(import.meta.dirname, "../../..", name), "utf8"));
  expect(normalize(read("changelog.json")).releases[0]?.version).toBe(read("package.json").version);
});

test("whatever a file holds, only sound entries are kept, newest first", () => {
  // From this the version keeps 40 of its 50 characters, the commit is dropped, and of the changes
  // just the trimmed "x" is left.
  const game = { version: "v".repeat(50), commit: "ABC", changes: [" x ", 5, " "] };
  // Null, a version of two parts, one with a leading v and a release without lines are dropped,
  // which leaves 0.9.0.
  const releases = [
    null,
    release("1.2"),
    release("v1.2.3"),
    { version: "2.0.0", launcher: [] },
    release("0.9.0", "First"),
  ];
  // The second 0.9.0 loses to the one already listed, whose line is "First". 0.10.0 must come
  // before 0.9.0, so versions are ordered by number and not as text.
  const read = normalize({
    releases: [
      ...releases,
      release("0.9.0"),
      { version: "0.10.0", date: "1 May", title: 7, hotfixFor: "x", game },
    ],
    beta: { launcher: "no list" },
  });
  expect(read.beta).toBeNull();
  expect(read.releases).toMatchObject([
    {
      version: "0.10.0",
      date: null,
      title: "",
      hotfixFor: null,
      game: { version: "v".repeat(40), commit: null, changes: ["x"] },
    },
    { version: "0.9.0", launcher: ["First"], game: null },
  ]);
  expect(normalize(7)).toEqual({ releases: [], beta: null });
});

test("long lists and lines are cut, a line at a word", () => {
  // One empty line is dropped and 252 remain, of which 200 are kept.
  const lines = normalize({
    beta: { game: ["", "abcdef  ".repeat(700), "y".repeat(3000), ...Array(250).fill("z")] },
  }).beta!.game;
  expect(lines).toHaveLength(200);
  // 250 repeats are 2000 characters, 1998 once the trailing spaces go, and the ellipsis follows a
  // whole word. The line of y's has no space to cut at, so it keeps 1999 characters and the
  // ellipsis makes 2000.
  expect(lines[0]).toBe(`${"abcdef  ".repeat(250).trim()}…`);
  expect(lines[1]).toBe(`${"y".repeat(1999)}…`);
});

test("published notes correct the shipped ones, and Beta's are only the published", () => {
  const shipped = normalize({ releases: [release("1.0.0"), release("1.1.0")], beta: BETA });
  // 1.0.0 takes the published wording while 1.1.0, which was not published, stays from the shipped
  // notes. The shipped Beta notes are dropped even though nothing replaces them.
  expect(merge(normalize({ releases: [release("1.0.0", "Corrected.")] }), shipped)).toMatchObject({
    releases: [{ version: "1.1.0" }, { launcher: ["Corrected."] }],
    beta: null,
  });
});

// A beta of 0.7.0 already gets 0.7.0's notes, but not 0.7.1's. With nothing seen yet, a returning
// player gets the running version's notes alone and a newcomer none. A running version that can't
// be read gives none either.
test.each([
  ["0.6.0", "0.7.0-beta.3", false, ["0.7.0", "0.6.5"]],
  ["0.7.1", "0.7.0", true, []],
  [null, "0.7.0", true, ["0.7.0"]],
  [null, "0.7.0", false, []],
  ["0.6.0", "nightly", true, []],
])("seen %s, running %s, returning %s", (seen, current, returning, versions) => {
  const { releases } = normalize({
    releases: ["0.7.1", "0.7.0", "0.6.5", "0.6.0"].map((one) => release(one)),
  });
  expect(unseen(releases, { seen, current, returning }).map(({ version }) => version)).toEqual(versions);
});

test("Beta's notes show in a Beta build when their wording has changed", () => {
  const shows = (current: string, seen: string | null, returning = false) =>
    unseenBeta(BETA, { current, seen, returning });
  const beta = "1.0.0-beta.2";
  // Notes show when the stored key is not that of the present wording, or when a returning player
  // has no key yet.
  expect([shows(beta, "0".repeat(16)), shows(beta, null, true)]).toEqual([true, true]);
  // The same wording, a newcomer and a build that is not a beta each hide them.
  expect([shows(beta, betaKey(BETA)), shows(beta, null), shows("1.0.0", null, true)]).toEqual([
    false,
    false,
    false,
  ]);
});

/**
 * The clause is 65 characters and the sentence with REST 113, over the 95 a headline may have. The
 * comma after "one" is inside the parentheses, so the cut falls at REST's comma, position 65.
 */
const CLAUSE = "The party menu (with one, two or six) shows much more than it did";
const REST = ", so that you can tell at a glance who is ready.";

// A tag has at most three words, so the five before "solo" become a headline instead. The colon in
// "Type: Null" is neither. A closing full stop is dropped but an exclamation mark stays, and
// "Fixedness" doesn't count as "Fixed".
test.each([
  [
    "Story editor: shops can be changed.",
    { tag: "Story editor", headline: "Shops can be changed", body: "" },
  ],
  [
    "Saves: fixed a crash! It came on v1.2.",
    { tag: "Saves", fix: true, headline: "Fixed a crash!", body: "It came on v1.2." },
  ],
  [
    "Type: Null evolves. Into what?",
    { tag: null, fix: false, headline: "Type: Null evolves", body: "Into what?" },
  ],
  [
    "Two new ways to play: solo. Or not.",
    { tag: null, headline: "Two new ways to play", body: "Solo. Or not." },
  ],
  ["Fixedness without an end", { fix: false, headline: "Fixedness without an end" }],
  [`${CLAUSE}${REST} Really.`, { headline: CLAUSE, runOn: `${REST} Really.`, body: "" }],
])("%s", (line, change) => {
  expect(splitChange(line)).toMatchObject(change);
});

test("the published copy is asked until it answers, and what was shown only moves forward", async () => {
  const home = mkdtempSync(join(tmpdir(), "changelog-"));
  const server = await startServer();
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    await server.close();
    rmSync(home, { recursive: true });
  });
  // The bundled copy knows just 1.0.0, so that is what shows while the published one can't be had.
  writeFileSync(join(home, "changelog.json"), JSON.stringify({ releases: [release("1.0.0")] }));
  const published = JSON.stringify({ releases: [release("1.1.0")], beta: BETA });
  // The second answer is 17 MiB of blanks, one more than fetchJson accepts; the third is the real
  // one.
  const answers = [{ status: 503 }, { body: Buffer.alloc(17 * 2 ** 20, " ") }, { body: published }];
  vi.stubEnv("TEKO_CHANGELOG_URL", server.serve("/notes", answers));
  const running = vi.spyOn(app, "getVersion").mockReturnValue("1.1.0-beta.1");
  openLauncher(home, "colosseum", { changelogSeen: "0.9.0" });

  for (const reason of ["HTTP 503", "The answer is too large."]) {
    // The page asks for its own sake and for an update's.
    const [{ unseen: versions }] = await Promise.all([changelogState(), changelogState()]);
    expect(versions).toEqual(["1.0.0"]);
    expect(activityLog.snapshot().at(-1)?.text).toContain(
      `Showing the changelog bundled with this launcher: ${reason}`,
    );
  }
  // The beta build counts as 1.1.0, so that release is listed along with 1.0.0, and the Beta notes
  // show.
  expect(await changelogState()).toMatchObject({ current: "1.1.0", unseen: ["1.1.0", "1.0.0"], beta: BETA });
  markChangelogSeen();
  // Going back to an older launcher and marking again must not lower the stored version or clear
  // the Beta key.
  running.mockReturnValue("1.0.0");
  expect(await changelogState()).toMatchObject({ unseen: [], beta: null });
  markChangelogSeen();
  expect(config).toMatchObject({ changelogSeen: "1.1.0", changelogBetaSeen: betaKey(BETA) });
  // Six calls make three requests: each simultaneous pair shares one, the next call gets the good
  // answer, and the last one reuses it.
  expect(server.count("/notes")).toBe(3);
});
