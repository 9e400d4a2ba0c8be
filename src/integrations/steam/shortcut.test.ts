/*
 * Checks that Steam's binary list of non-Steam games survives being read, changed and written, and
 * that the launcher's shortcut is found, added or fixed in it. Many tests go through changed(),
 * which parses a made-up list, upserts one shortcut and serializes the outcome. Where the written
 * format matters, readBack reads the bytes with a separate package, so a mistake that parseVdf and
 * serializeVdf share would still show.
 */
import { createRequire } from "node:module";
import { expect, test } from "vitest";
import { standsDamage } from "../../../world/damage.ts";
import { binaryVdf, type Fields, otherGame, shortcutsFile } from "../../../world/desktop/steam.ts";
import {
  bytesOfGame,
  checkedVdf,
  gamesOf,
  type Shortcut,
  shortcutAppId,
  upsertShortcut,
} from "./shortcut.ts";
import { DAMAGED, parseVdf, serializeVdf, textField } from "./vdf.ts";

const editor: { parseBuffer(bytes: Buffer, options: object): { shortcuts: Record<string, unknown>[] } } =
  createRequire(import.meta.url)("steam-shortcut-editor");
/** The list as somebody else's reader sees it. */
const readBack = (bytes: Buffer) =>
  editor.parseBuffer(bytes, { autoConvertBooleans: false, autoConvertArrays: true, dateProperties: [] })
    .shortcuts;

const EXE = "/home/rei/Quarn.AppImage";
const LINUX: Shortcut = { exe: EXE, startDir: "/home/rei", launchOptions: "--no-sandbox", platform: "linux" };

/**
 * These bytes aren't valid UTF-8, so decoding them to text and encoding them again would change
 * them.
 */
const LATIN_NAME = Buffer.from("Caf\xe9 \xff\xfe", "latin1");
/**
 * The whole number is too big for a JavaScript number to hold exactly, and the keys differ from
 * the launcher's own in case and alphabet.
 */
const odd: Fields = { APPNAME: LATIN_NAME, größe: { float: 1.5 }, Owner: 2n ** 64n - 3n, eXe: "日本語" };

/**
 * `text` reads the fields after the upsert, since `fields` lies inside the edited root. Without a
 * `game`, the default one is meant.
 */
function changed(games: Fields[], shortcut: Partial<Shortcut> = {}) {
  const root = parseVdf(shortcutsFile(games));
  const result = upsertShortcut(root, { ...LINUX, ...shortcut });
  const bytes = serializeVdf(root);
  return { ...result, bytes, text: (key: string) => textField(result.fields, key) };
}

test("a list comes back byte for byte, whatever its keys and names spell", () => {
  const file = shortcutsFile([otherGame("Anki"), odd]);
  // 0xc0 never occurs in UTF-8, so now a key can't be decoded either.
  file[file.indexOf("Owner")] = 0xc0;
  expect(serializeVdf(parseVdf(file))).toEqual(file);
});

// Every two zeros open another map with an empty key, so the last case nests 100,000 of them and
// must still end in DAMAGED, not in a stack overflow.
test.each([
  ["nothing", []],
  ["an unknown type", [5, 65, 0, 0, 0, 0, 0, 8]],
  ["a key without its end", [1, 65]],
  ["a number cut short", [2, 65, 0, 1, 8]],
  ["a map left open", [0, 65, 0, 8]],
  ["a byte after the end", [8, 8]],
  ["maps without end", Array(200_000).fill(0)],
])("%s is no list", (_, bytes) => {
  expect(() => parseVdf(Uint8Array.from(bytes))).toThrow(DAMAGED);
});

test("a damaged list is refused, or written back as it came", async () => {
  const read = (bytes: Uint8Array) => {
    const root = parseVdf(bytes);
    // Compared before the upsert, which edits `root` in place.
    expect(serializeVdf(root).equals(bytes)).toBe(true);
    upsertShortcut(root, LINUX);
  };
  await standsDamage({ bytes: shortcutsFile([otherGame("Anki"), odd]), read }, /could not be read/);
});

test("a new shortcut has Steam's own fields, and goes after the others without touching them", () => {
  const before = shortcutsFile([otherGame("Anki")]);
  const { bytes, appId, added } = changed([otherGame("Anki")], { game: "xd", play: true });
  expect(added).toBe(true);
  // The last two bytes close the map of games and the list around it. The new game goes in before
  // them, so everything earlier must be unchanged.
  expect(bytes.subarray(0, before.length - 2)).toEqual(before.subarray(0, -2));
  const [, made] = readBack(bytes);
  expect(Object.keys(made!).join(" ")).toBe(
    "appid appname exe StartDir icon ShortcutPath LaunchOptions IsHidden AllowDesktopConfig AllowOverlay OpenVR Devkit DevkitGameID DevkitOverrideAppID LastPlayTime FlatpakAppID sortas tags",
  );
  expect(made).toMatchObject({
    appname: "Pokémon XD: Gale of Darkness",
    exe: `"${EXE}"`,
    StartDir: '"/home/rei"',
    LaunchOptions: "--no-sandbox --game=xd --play",
    AllowOverlay: 1,
  });
  // The id is stored as a signed 32-bit number, so 0x80000005 would read back as -2147483643; `>>>
  // 0` makes it unsigned again.
  expect(Number(made!.appid) >>> 0).toBe(appId);
  // The check value of CRC-32, whose top bit is set already, and one whose isn't.
  expect([shortcutAppId("1234", "56789"), shortcutAppId("a", "bc")]).toEqual([0xcbf43926, 0xb52441c2]);
});

test("a new shortcut is keyed after the highest number, also in a file without a list", () => {
  const keysAfter = (file: Buffer) => {
    const root = parseVdf(file);
    upsertShortcut(root, LINUX);
    return gamesOf(root).map(({ key }) => key);
  };
  // "9x" isn't all digits, so it stays but doesn't count: the highest number is 5, and the gap
  // from 1 to 4 isn't filled.
  expect(keysAfter(binaryVdf({ Shortcuts: { 0: {}, 5: {}, "9x": {} } }))).toEqual(["0", "5", "9x", "6"]);
  expect(keysAfter(Buffer.of(8))).toEqual(["0"]);
});

test("a shortcut made by hand is fixed in place, under the id it has", () => {
  // The path resolves to EXE, so the entry is found. "Quarn" is the file's name without its
  // extension, which counts as Steam's own choice and gives way to the game's name.
  const byHand = changed([{ appid: 0x8000_0005, AppName: "Quarn", Exe: `"/home/rei/x/../Quarn.AppImage"` }]);
  expect(byHand).toMatchObject({ added: false, appId: 0x8000_0005 });
  expect(readBack(byHand.bytes)).toMatchObject([
    { AppName: "Pokémon Colosseum", StartDir: '"/home/rei"', LaunchOptions: "--no-sandbox" },
  ]);

  // Without a stored id, it is worked out from the quoted path and the name already there, not the
  // game's name.
  const named = changed([{ appname: "My game", exe: EXE, StartDir: '"/else"' }]);
  expect(named.appId).toBe(shortcutAppId(`"${EXE}"`, "My game"));
  expect([named.text("appname"), named.text("StartDir")]).toEqual(["My game", '"/else"']);
  expect(changed([{ appname: LATIN_NAME, exe: EXE }]).bytes.includes(LATIN_NAME)).toBe(true);
});

// Undefined leaves Skip Launcher alone, false removes it even when it names a game, and true puts
// it last. An option already present isn't doubled, and new ones go behind %command%, where the
// launcher receives them.
test.each([
  ["-own", undefined, "--no-sandbox -own"],
  ["--play=colosseum -own", undefined, "--no-sandbox --play=colosseum -own"],
  ["--play=colosseum -own", false, "--no-sandbox -own"],
  ["--play -own --no-sandbox", true, "-own --no-sandbox --play"],
  ["mangohud %command% -own", true, "mangohud %command% --no-sandbox -own --play"],
])("the options %j, with Skip Launcher %s", (LaunchOptions, play, expected) => {
  expect(changed([{ exe: EXE, LaunchOptions }], { play }).text("LaunchOptions")).toBe(expected);
});

test("each game has its own shortcut, and letter case counts only outside Windows", () => {
  // Options that name no game mean the default one, so this entry isn't the one for "xd", while
  // `--play=xd` below is.
  expect(changed([{ exe: EXE }], { game: "xd" }).added).toBe(true);
  expect(changed([{ exe: EXE, LaunchOptions: "--play=xd" }], { game: "xd" }).added).toBe(false);
  expect(changed([{ exe: EXE.toUpperCase() }]).added).toBe(true);
  const windows = { exe: "C:\\Games\\Quarn.exe", platform: "win32" };
  expect(changed([{ exe: '"c:/games/QUARN.EXE"' }], windows).added).toBe(false);
});

test("a list that would lose or change another game is never given to be written", () => {
  const root = parseVdf(shortcutsFile([otherGame("Anki"), { name: LATIN_NAME }]));
  // Taken from the list as it was read, so that a later list is compared with the exact bytes.
  const others = gamesOf(root).map(bytesOfGame);
  expect(() => checkedVdf(root, others, 2)).not.toThrow();
  expect(() => checkedVdf(root, others, 3)).toThrow(/would not have kept all of them/);
  // toString() puts replacement characters for the undecodable bytes, so the count of 2 is right
  // but one game has changed.
  const decoded = parseVdf(shortcutsFile([otherGame("Anki"), { name: LATIN_NAME.toString() }]));
  expect(() => checkedVdf(decoded, others, 2)).toThrow(/would not have kept all of them/);
});
