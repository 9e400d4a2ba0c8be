/*
 * Feeds damaged copies of disc files to the code that reads them, and accepts only a result or one
 * of the sentences a player may see. A row in KINDS pairs sound bytes, built here, with a reader;
 * standsDamage does the damaging and gives back the sentences it met. These gather in one set,
 * which the last test counts, so that test needs the others to have run before it. Readers that
 * open a path share one file, overwritten for every trial.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { standsDamage, type Trial } from "../../world/damage.ts";
import { assembleDisc } from "../../world/discs/assemble.ts";
import { ciso, discImage, mainProgram } from "../../world/discs/disc.ts";
import { archive } from "../../world/discs/fsys.ts";
import { messageTable } from "../../world/discs/messages.ts";
import { standaloneTexture, texture } from "../../world/discs/textures.ts";
import { logoMovie, logoTexture, titleArchive, titleScene } from "../../world/discs/title-screen.ts";
import { colosseumCries, voices } from "../../world/sound/cries.ts";
import { onDisc as effectsOnDisc } from "../../world/sound/effects.disc.ts";
import { sequencedMusic } from "../../world/sound/sequenced.ts";
import { stream, xdStreams } from "../../world/sound/streams.ts";
import { plainTones } from "../../world/sound/test-music.ts";
import { type Disc, describe, withDisc } from "./disc/disc.ts";
import { entries, firstEntryId } from "./disc/fsys.ts";
import { dolOffset } from "./disc/main-program.ts";
import { readMessages } from "./disc/messages.ts";
import { colosseumLogo, datTextures } from "./logos/colosseum-logo.ts";
import { xdLogo, xdLogoFromMovie } from "./logos/xd-logo.ts";
import { songRenderer as colosseumRenderer, readSongs as colosseumSongs } from "./sound/colosseum-songs.ts";
import { decodeEffect, listEffects, readEffects } from "./sound/effects.ts";
import { create } from "./sound/pokemon-cries.ts";
import { readSongs, songRenderer } from "./sound/xd-songs.ts";
import { decodeStream } from "./sound/xd-streams.ts";
import { decodeStandalone } from "./textures/gx-texture.ts";

const folder = mkdtempSync(join(tmpdir(), "damaged-"));
afterAll(() => rmSync(folder, { recursive: true }));
const path = join(folder, "disc.iso");

/** Puts the damaged image where a disc reader opens it. */
const asDisc = (use: (disc: Disc) => unknown) => (bytes: Uint8Array) => {
  // The previous image is overwritten, so readers must be done with it: withDisc closes the disc
  // when `use` returns.
  writeFileSync(path, bytes);
  return withDisc(path, use);
};

/** Everything a player may read when a file is damaged. */
const SENTENCE = new RegExp(
  [
    "This file of the game disc (is damaged|isn't an archive)",
    "The game disc (file ended early|has no .+)",
    "The game disc's (file table|main\\.dol) appears to be damaged",
    "This CISO file is damaged",
    "The game on this disc isn't laid out as it should be",
    "The game data on this disc isn't where it should be",
    "The disc's title screen has no .+",
    "XD's title menu (file is damaged|has no logo frame|drew no logo)",
    "That (sound isn't on the disc as it should be|song is not on the disc)",
  ].join("|"),
);

/**
 * The name only fills in the test's title.
 */
type Kind = Trial & { name: string };

/**
 * A set, so a sentence met in several kinds counts once.
 */
const seen = new Set<string>();

/**
 * Used for both the texture's pixels and its header, which must agree for the undamaged file to be
 * readable.
 */
const small = { width: 20, height: 12 };
/**
 * Two stream files, one for music and one for cries. Sound 3 has one channel and sound 4 has two,
 * so both shapes are read.
 */
const streams = xdStreams(
  [
    {
      file: "stm_bgm_title.fsys",
      number: 0x900,
      sounds: [[3, { channels: [new Array(900).fill(3)], rate: 100 }]],
    },
    {
      file: "stm_se_nakigoe1.fsys",
      number: 0x901,
      sounds: [
        [
          4,
          {
            channels: [
              [1, 2],
              [3, 4],
            ],
          },
        ],
      ],
    },
  ],
  { songs: [3, 4] },
);
/**
 * One disc serves two rows, XD's cries and XD's songs.
 */
const xdSounds = assembleDisc("xd", [streams, voices("xd", [[1, 4]])]);
/**
 * The header and the sound data are separate parts; its row damages only the header and passes the
 * data whole.
 */
const song = stream({ channels: [new Array(99).fill(1), new Array(99).fill(2)], loop: { start: 2 } });
/**
 * The same single note starts twice, at ticks 0 and 768. Both tracks of the song use it, which
 * keeps rendering short.
 */
const melody = { channel: 0, starts: [0, 768], events: [{ tick: 0, key: 60, length: 384 }] };
/**
 * The nested path makes the file table hold folders as well as files, so damage can reach those
 * entries too.
 */
const title = { files: { "title.fsys": titleArchive("colosseum"), "a/b/c.bin": "deep", "d.bin": "last" } };

function everyCry(bytes: Uint8Array) {
  writeFileSync(path, bytes);
  // A new reader for every image: the path stays the same while the bytes change, so anything
  // remembered by path would be out of date.
  const cries = create();
  cries.tablesOf(path).has(3);
  // Both numbers are asked for because the discs differ: the cry is sound 3 on Colosseum's and
  // sound 4 on XD's. One function can then serve both rows.
  return [cries.soundOf(path, 1), cries.wav(path, 3), cries.wav(path, 4)];
}

/** Every kind of file with what reads it. A new reader of the discs gets its row here. */
const KINDS: Kind[] = [
  {
    name: "a disc",
    bytes: discImage(title),
    read: asDisc((disc) => [disc.dataEnd(), disc.dol(), colosseumLogo(disc)]),
  },
  {
    name: "a CISO disc",
    bytes: ciso(discImage(title), 0x1000),
    // Blocks left out read as zeros, so a file may be as long as a full disc and cost nothing.
    read: asDisc((disc) => disc.file("a/b/c.bin")),
    most: 1.5e9,
    runs: 100,
  },
  {
    name: "a described disc",
    bytes: discImage(title),
    // describe opens the path itself and gives an answer for images that can't be opened as a
    // disc. Going through asDisc would refuse those before describe saw them.
    read(bytes) {
      writeFileSync(path, bytes);
      return describe(path);
    },
  },
  {
    name: "an archive",
    bytes: archive([
      { data: titleArchive("xd"), packed: true },
      { name: "b", data: new Uint8Array(40).fill(7) },
    ]),
    // Calling data() on the entries matters: listing them alone would not unpack the packed one.
    read: (bytes) => [firstEntryId(bytes), entries(bytes).map((entry) => entry.data())],
  },
  {
    name: "a main program",
    bytes: mainProgram({ address: 0x80003100, bytes: new Uint8Array(64) }),
    // The address lies 0x10 into the 64 bytes that start at 0x80003100, so the undamaged program
    // has an answer.
    read: (bytes) => dolOffset(bytes, 0x80003110),
  },
  {
    name: "messages",
    bytes: messageTable([
      [1, "ONE"],
      [2, "TWO"],
    ]),
    // The table goes in as bare bytes, without a disc around it, so damage falls on the messages
    // alone.
    read: (bytes) => readMessages(bytes, 200, [0]),
  },
  {
    name: "a texture file",
    bytes: standaloneTexture(
      small,
      0x01,
      texture(9, small, (x) => x),
      { format: 3, bytes: new Uint8Array(64) },
    ),
    read: decodeStandalone,
  },
  { name: "a title scene", bytes: titleScene([logoTexture(30, 10), logoTexture(40, 8)]), read: datTextures },
  { name: "a title movie", bytes: logoMovie(), read: xdLogoFromMovie, runs: 150 },
  {
    name: "XD's title",
    bytes: discImage({ files: { "title.fsys": titleArchive("xd") } }),
    read: asDisc(xdLogo),
    runs: 50,
  },
  { name: "a stream's header", bytes: song.head, read: (bytes) => decodeStream(bytes, song.data) },
  {
    name: "Colosseum's cries",
    bytes: assembleDisc("colosseum", [
      colosseumCries([{ sound: 3, wave: [1, 2, 3, 4] }]),
      voices("colosseum", [[1, 3]]),
    ]),
    read: everyCry,
    runs: 60,
  },
  {
    name: "XD's cries",
    bytes: xdSounds,
    read: everyCry,
    runs: 60,
  },
  {
    name: "Colosseum's songs and effects",
    bytes: assembleDisc("colosseum", [
      sequencedMusic([{ name: "title", song: { tempo: 120, tracks: [melody, melody] } }], plainTones()),
      await effectsOnDisc("colosseum"),
    ]),
    read: asDisc((disc) => {
      // Songs and effects are both read from one open disc. Where readEffects gives nothing, only
      // the songs are tried.
      const effects = readEffects(disc);
      const renderer = colosseumRenderer(disc);
      return [
        colosseumSongs(disc).map(({ sound }) => renderer.render(sound, { most: 2 })),
        effects && listEffects(effects).map(({ sound }) => decodeEffect(disc, effects, sound)),
      ];
    }),
    runs: 60,
  },
  {
    name: "XD's songs",
    bytes: xdSounds,
    read: asDisc((disc) => readSongs(disc).map(({ sound }) => songRenderer(disc).render(sound))),
    runs: 60,
  },
];

test.each(KINDS)("$name: damaged bytes are read or refused, soon and in little memory", async (kind) => {
  // The trials of a kind end before its sentences are added, so a kind that fails adds none.
  for (const sentence of await standsDamage(kind, SENTENCE)) seen.add(sentence);
});

test("the damage above reached the readers' own checks", () => {
  // Without this, damage that never got past the first check would pass every row. Sentences that
  // name a file count separately: "has no a.bin" and "has no b.bin" are two.
  expect(seen.size).toBeGreaterThan(12);
});
