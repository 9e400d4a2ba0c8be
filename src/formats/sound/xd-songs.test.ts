/*
 * Builds small disc images with known songs, writes them to a temporary file and reads them back
 * through the song list and the renderer. The images share one path, so each overwrites the one
 * before and is looked at only within its own callback. The later tests need no disc: they check
 * how archive names turn into titles and replacement names, and that songs which both games play
 * have one title.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { assembleDisc } from "../../../world/discs/assemble.ts";
import { type StreamParts, xdStreams } from "../../../world/sound/streams.ts";
import { type Disc, withDisc } from "../disc/disc.ts";
import { title as colosseumTitle } from "./colosseum-song-names.ts";
import { songFile, songTitle } from "./xd-song-names.ts";
import { readSongs, songRenderer } from "./xd-songs.ts";
import { archiveNames } from "./xd-streams.ts";

const folder = mkdtempSync(join(tmpdir(), "xd-songs-"));
afterAll(() => rmSync(folder, { recursive: true }));
const path = join(folder, "songs.iso");

function onDisc(image: Uint8Array, look: (disc: Disc) => void): void {
  writeFileSync(path, image);
  withDisc(path, look);
}

test("the song list follows the game's own, and its songs render", () => {
  // A ramp from -8 to 7, over and over, at 100 samples a second, so a length in seconds is easily
  // told from a sample count.
  const song = (seconds: number): StreamParts => ({
    channels: [Array.from({ length: seconds * 100 }, (_, i) => (i % 16) - 8)],
    rate: 100,
    loop: { start: 18 },
  });
  const songs = xdStreams(
    [
      { file: "stm_bgm_pokecen.fsys", number: 0x901, sounds: [[10, song(3)]] },
      // The game knows this one by the list's number.
      { file: "stm_bgm_windycity.fsys", number: 0, listed: 0x925, sounds: [[11, song(2)]] },
      { file: "stm_me_me_win.fsys", number: 0x902, sounds: [[12, song(1.9)]] },
    ],
    { songs: [11, 10, 12, 10, 99] },
  );
  // A copy as a Buffer, which can search and overwrite text in place; the list's mark is changed
  // that way further down.
  const image = Buffer.from(assembleDisc("xd", [songs]));
  onDisc(image, (disc) => {
    // The list's order holds, not the archives'. The second 10 is dropped as already met, 12 has
    // 190 samples where two seconds need 200, and 99 has no stream.
    expect(readSongs(disc)).toEqual([
      { id: "11", sound: 11, name: "Agate Village", file: "windycity", seconds: 2 },
      { id: "10", sound: 10, name: "Pokémon Center", file: "pokecen", seconds: 3 },
    ]);
    const { render } = songRenderer(disc);
    const whole = render(10);
    expect(whole.left.slice(0, 3)).toEqual(Float32Array.of(-8 / 32768, -7 / 32768, -6 / 32768));
    expect(whole.right).toBe(whole.left);
    // The loop's start is a nibble address: 18 is past two frame headers of two nibbles each, so
    // it means sample 14, or 0.14 seconds.
    expect(whole).toMatchObject({ rate: 100, loop: { start: 0.14, end: 3 } });
    expect(render(11, { most: 0.5 }).left).toHaveLength(50);
    expect(() => render(99)).toThrow("That song is not on the disc.");
  });
  // Without its mark the disc's list is ignored, and archives go by the numbers in their own
  // headers. Song 11 asks for 0x925, which now names nothing, so just song 10 is left.
  image.write("GLLB", image.indexOf("GLLA"));
  onDisc(image, (disc) => {
    expect([...archiveNames(disc).keys()]).toEqual([0x901, 0, 0x902]);
    expect(readSongs(disc).map(({ sound }) => sound)).toEqual([10]);
  });
  onDisc(assembleDisc("xd", [xdStreams([])]), (disc) =>
    expect(() => readSongs(disc)).toThrow("The game disc has no song list."),
  );
});

test.each([
  ["stm_me_fanfare02.fsys", "VS Battle Fanfare 3", "me_fanfare02"],
  ["stm_bgm_new_area.fsys", "New area", "new_area"],
  ["stm_me_me_tune.fsys", "Jingle tune", "me_tune"],
])("%s is titled %s", (file, title, replacement) => {
  expect([songTitle(file), songFile(file)]).toEqual([title, replacement]);
});

test.each([
  ["stm_me_", ["agb_fanfa1b", "agb_fanfa5", "agb_me_asa", "agb_me_shinka", "agb_shinka", "level_up"]],
  ["stm_", ["me_fue", "me_news", "me_relive", "me_snatch", "me_welcome", "me_win", "windycity", "country"]],
])("what both discs play is called the same: %s%j", (prefix, stems) => {
  expect(stems.map((stem) => songTitle(`${prefix}${stem}.fsys`))).toEqual(stems.map(colosseumTitle));
});
