/*
 * Calls the Jukebox's answers as a page would, against discs built for the tests and a data folder
 * of their own. The settings in config decide which disc and game an answer works on, so a test
 * changes games by calling choose between two requests. The workers and the two full discs are
 * made once and shared, while the folder, settings and mocks start anew for each test. A few rules
 * are checked by calling the functions behind the answers directly.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { extname, join } from "node:path";
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { askerOf } from "../../world/asking.ts";
import { dialog, shell } from "../../world/electron.ts";
import { fullDisc } from "../../world/index.ts";
import { BEAT } from "../../world/sound/musyx-songs.ts";
import { musicDisc } from "../../world/sound/test-music.ts";
import { useWorkers } from "../../world/workers.ts";
import { useFolders } from "../main/folders.ts";
import { activityLog } from "../main/logs/log.ts";
import { config, readPreferences, useConfig } from "../main/preferences.ts";
import type { GameId } from "../settings/games.ts";
import { motionsToDance, repertoireOf } from "./dance/repertoire.ts";
import { jukeboxRequests } from "./jukebox-requests.ts";
import { asked } from "./lanes.ts";
import { aged, snapshotOf } from "./snapshot.ts";
import { install } from "./soundtrack-folder.ts";

let folder: string;
let endWorkers: () => void;
const discs = { colosseum: "", xd: "" };
/**
 * Writes into the shared config, where the next request finds it. The default disc is looked up at
 * the call, so it is there only once beforeAll has filled discs.
 */
const choose = (game: GameId, rom = discs[game]) => Object.assign(config, { game, rom });

beforeAll(async () => {
  endWorkers = await useWorkers(join(import.meta.dirname, "jukebox-render.worker.ts"));
  for (const game of ["colosseum", "xd"] as const) discs[game] = await fullDisc(game);
}, 120_000);
afterAll(() => endWorkers());
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "jukebox-"));
  useFolders({ data: folder, resources: folder });
  useConfig(readPreferences({}));
  // Comes after useConfig, so that the game and disc are written over the defaults and not the
  // other way round.
  choose("colosseum");
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

const ask = askerOf(jukeboxRequests);

describe("the list and its rendering", () => {
  test("tunes come before jingles, and a song is rendered with its tail", async () => {
    // At tempo 60 a beat lasts one second, so 20 * BEAT is a song of 20 seconds. Ids count the
    // songs in the disc's order from 1, which makes battle2 "2".
    const song = (name: string, ticks: number, group = 0) => ({
      name,
      group,
      song: { tempo: 60, tracks: [{ channel: 0, events: [{ tick: 0, key: 60, length: ticks }] }] },
    });
    const rom = join(folder, "small.iso");
    writeFileSync(
      rom,
      musicDisc([
        song("Me_short", 20 * BEAT - 1),
        song("battle2", 20 * BEAT),
        song("chakumelo09", 8 * BEAT),
        song("odd", 1, 7),
        song("atmos", 1, 1),
      ]),
    );
    choose("colosseum", rom);
    // The border lies at 20 seconds: battle2 has exactly that and leads as a tune, while Me_short,
    // one tick less, is a jingle. The two jingles keep the disc's order.
    expect((await ask("jukebox-tracks")).slice(0, 3)).toMatchObject([
      { id: "2", name: "Colosseum Round 3 Battle", file: "battle2", seconds: 20, short: false },
      { id: "1", name: "Me short", file: "me_short", short: true },
      { id: "3", name: "PDA Mail Ringtone 10" },
    ]);
    // A lane that doesn't exist must still give the song, and 0 asks for all of it. The other two
    // requests share a lane, so each must also get its own answer back.
    const [whole, head, short] = await Promise.all([
      ask("jukebox-render", "2", "odd lane", 0),
      ask("jukebox-render", "2", "head", 15),
      ask("jukebox-render", "3", "head", 15),
    ]);
    // A sample is a float of 4 bytes, so bytes / 4 / rate gives seconds. The whole of battle2 is
    // 20 seconds and a tail of 4; its head stops at 15. The third song has 8 and 4, less than the
    // 15 asked for, so it comes whole at 12.
    expect([whole, head, short].map(({ right, rate }) => right.buffer.byteLength / 4 / rate)).toEqual([
      24, 15, 12,
    ]);
    // The head has to equal the opening of the whole song byte for byte, or changing from one to
    // the other while it plays could be heard.
    expect(
      Buffer.from(head.left.buffer).equals(Buffer.from(whole.left.buffer, 0, head.left.byteLength)),
    ).toBe(true);
    await expect(ask("jukebox-render", "4")).rejects.toThrow("That song has no instruments on the disc.");
    await expect(ask("jukebox-render", "5")).rejects.toThrow("The game disc has no snd_music_atmos_proj.");
    await expect(ask("jukebox-render", "6")).rejects.toThrow("That song is not on the list.");
    // Finite numbers above 0 are held between 1 and 120, so 500 gives 120 and 0.2 gives 1.
    // Anything else, the text "9" included, gives 0, which means the whole song.
    expect([15, 500, 0.2, -3, "9", Infinity, Number.NaN].map(asked)).toEqual([15, 120, 1, 0, 0, 0, 0]);
  });

  test.each([
    ["colosseum", ["General", "Battle", "Motion"]],
    ["xd", ["General", "Battle"]],
  ] as const)("%s has songs that loop, and effects by group", async (game, groups) => {
    choose(game);
    const tracks = await ask("jukebox-tracks");
    // Each group numbers its effects from 1, so the first ones show which groups there are and in
    // what order.
    expect(tracks.filter(({ name }) => name.endsWith(" effect 1")).map(({ group }) => group)).toEqual(groups);
    // Effects stand at the end of the list. They are rendered to exactly the listed length, with
    // no tail, and have neither loop nor beats.
    const effect = await ask("jukebox-render", tracks.at(-1)!.id, "now", 0);
    expect([effect.left.length / effect.rate, effect.loop, effect.beats]).toEqual([
      tracks.at(-1)!.seconds,
      null,
      null,
    ]);
    expect(effect.right.some((value) => value > 0.5)).toBe(true);
    const song = await ask("jukebox-render", tracks[0]!.id, "now", 0);
    // For a song that loops, the listed length is the point where the loop ends, here to within
    // half a millisecond.
    expect(song.loop?.end).toBeCloseTo(tracks[0]!.seconds, 3);
  });

  test("closing fails what waits, and the next request starts afresh", async () => {
    // Not awaited, so that it is still under way when the close ends its worker. With no Jukebox
    // window open, closePlayer stops the lanes whoever asks.
    const waiting = ask("jukebox-render", "1", "ahead", 0);
    await ask("jukebox-close");
    await expect(waiting).rejects.toThrow("The Jukebox was closed.");
    // One second is 32000 samples. The request itself brings the ended worker back.
    expect((await ask("jukebox-render", "1", "ahead", 1)).left).toHaveLength(32000);
  });
});

describe("the playlists' file", () => {
  const file = () => join(folder, "jukebox-playlists.json");
  const favorites = (...songs: string[]) => [{ id: "favorites", name: "Favorites", songs }];

  test("each game keeps its own, and junk writes nothing", async () => {
    expect(await ask("jukebox-playlists")).toEqual(favorites());
    // No game is named, so the list goes to the one chosen at that moment. "bad" is dropped on the
    // way, as the file's content below shows.
    await ask("jukebox-playlists-save", favorites("1", "bad"));
    choose("xd");
    await ask("jukebox-playlists-save", favorites("2"));
    await expect(ask("jukebox-playlists-save", 7)).rejects.toThrow();
    expect(JSON.parse(readFileSync(file(), "utf8"))).toEqual({
      colosseum: favorites("1"),
      xd: favorites("2"),
    });
    // Only the file's owner may read and write it.
    expect(statSync(file()).mode & 0o777).toBe(0o600);
  });

  test("one that can't be read is set aside, not written over", async () => {
    // JSON that breaks off in the middle. Reading must fail and say where the file is, yet the
    // next save must work, with the broken text kept beside it under .damaged.
    writeFileSync(file(), '{"xd": [');
    await expect(ask("jukebox-playlists")).rejects.toThrow(`They are kept in ${file()}.`);
    await ask("jukebox-playlists-save", favorites("1"));
    expect(readFileSync(`${file()}.damaged`, "utf8")).toBe('{"xd": [');
    expect(await ask("jukebox-playlists")).toEqual(favorites("1"));
  });

  test("one that was out of reach for a moment loses nothing to the next star", async () => {
    await ask("jukebox-playlists-save", favorites("1"));
    renameSync(file(), `${file()}.away`);
    // With the file away this reads like a first start, so the asker now knows of no favorites.
    expect(await ask("jukebox-playlists")).toEqual(favorites());
    renameSync(`${file()}.away`, file());
    // Song 1 was never shown to the asker, so its absence from the new list doesn't count as a
    // removal and the two are joined. That answer shows both, so the same list sent again does
    // remove song 1.
    expect(await ask("jukebox-playlists-save", favorites("2"))).toEqual(favorites("1", "2"));
    expect(await ask("jukebox-playlists-save", favorites("2"))).toEqual(favorites("2"));
  });
});

describe("the player's own music", () => {
  const music = (game = "colosseum") => join(folder, "mods", "music", game);
  /** The beginning of each kind of music, the MP3 behind two tags. */
  const frame = `\xff\xfb\x90\0${"\0".repeat(413)}`;
  const STARTS: Record<string, string> = {
    ".ogg": `OggS${"\0".repeat(24)}\x01vorbis`,
    ".mp3": `ID3\x03\0\0\0\0\x01\x02${"\xff".repeat(130)}ID3\x04\0\0\0\x04\0\0${"\xff".repeat(2 ** 16)}${frame.repeat(3)}`,
    ".flac": "fLaC",
    ".wav": "RIFF....WAVE",
  };
  // The file's own path follows the opening bytes, so a test can tell from a copy which file it
  // was made from.
  const put = (path: string, text = `${STARTS[extname(path).toLowerCase()]}${path}`) => {
    mkdirSync(join(path, ".."), { recursive: true });
    // In latin1 each character becomes one byte. UTF-8 would turn \xff into two and spoil the
    // openings.
    writeFileSync(path, text, "latin1");
    return path;
  };
  // Answers the file dialog with this path; an empty one counts as cancelled. What is passed as
  // meanwhile happens while the dialog is open.
  const choosing = (path: string, meanwhile = () => {}) =>
    vi.spyOn(dialog, "showOpenDialog").mockImplementation(async () => {
      meanwhile();
      return { canceled: !path, filePaths: [path] };
    });
  // There is no trash to move old files to in these tests, so replacing and restoring must manage
  // without it.
  beforeEach(() => void vi.spyOn(shell, "trashItem").mockRejectedValue(new Error("No trash here.")));

  test("takes the place of every older file of the song, and gives way again", async () => {
    // The chosen file already lies in the music folder under the song's name, in other capitals.
    // Beside it are a second file for the same song, a hidden one and a leftover .tmp, and the
    // state must list only the first.
    const [source] = ["Title.OGG", "title.mp3", ".title.ogg", "stand.ogg.tmp"].map((name) =>
      put(join(music(), name)),
    );
    expect(await ask("soundtrack-state")).toEqual({
      folder: music(),
      files: { title: "Title.OGG" },
      playing: false,
    });
    choosing(source!);
    expect((await ask("soundtrack-replace", "1")).files).toEqual({ title: "title.ogg" });
    // The path inside shows that the chosen file's content survived, although the file was itself
    // one of those being replaced.
    expect(readFileSync(join(music(), "title.ogg"), "utf8")).toContain(source);
    // Nothing is left for the song, so title.mp3 must have gone as well; otherwise it would now be
    // listed.
    expect((await ask("soundtrack-restore", "1")).files).toEqual({});
    expect(
      activityLog
        .snapshot()
        .slice(-2)
        .map(({ text }) => text),
    ).toEqual([
      "Custom soundtrack: title.ogg plays for Title Screen.",
      "Custom soundtrack: the game's own Title Screen plays again.",
    ]);
  });

  test("goes to the game that was chosen when the dialog opened", async () => {
    // The game changes while the dialog is open. The file must still land in Colosseum's folder,
    // with its ending in small letters, and no folder may appear for the other game.
    choosing(put(join(folder, "Song.FLAC")), () => choose("xd"));
    await ask("soundtrack-replace", "1");
    expect([readdirSync(music()), existsSync(music("xd"))]).toEqual([["title.flac"], false]);
  });

  test("is refused for an effect, another kind of file and a folder", async () => {
    await expect(ask("soundtrack-replace", "200")).rejects.toThrow("That song cannot be replaced.");
    choosing(put(join(folder, "song.m4a")));
    await expect(ask("soundtrack-replace", "1")).rejects.toThrow(
      "The game plays Ogg Vorbis (.ogg), MP3, FLAC and WAV files.",
    );
    // The path leads back to album.ogg, which is a folder: its ending is right, so only a look at
    // the path itself can refuse it.
    choosing(join(put(join(folder, "album.ogg", "inside")), ".."));
    await expect(ask("soundtrack-replace", "1")).rejects.toThrow("That is not a file.");
    choosing("");
    await ask("soundtrack-replace", "1");
    // Calls install directly, because a request gives an id and not a file name. This name would
    // lead out of the music folder.
    await expect(install(music(), "../up", put(join(folder, "song.ogg")))).rejects.toThrow(
      "That song cannot be replaced.",
    );
    // Neither the refusals nor the cancelled dialog may leave so much as an empty folder.
    expect(existsSync(music())).toBe(false);
  });

  test("is refused when it isn't the music that it is called", async () => {
    // Pairs each ending with the opening of the kind before it. For the first, at(-1) wraps round
    // to the last, so .ogg gets the WAV opening, .mp3 the Ogg one, and so on.
    const pair = Object.entries(STARTS).map(
      ([extension, start], i, all) => [extension, start, all.at(i - 1)![1]] as const,
    );
    for (const [extension, start, another] of pair) {
      for (const text of ["two words", another]) {
        choosing(put(join(folder, `song${extension}`), text));
        await expect(ask("soundtrack-replace", "1")).rejects.toThrow(
          `song${extension} can't be played: it holds no `,
        );
      }
      choosing(put(join(folder, `song${extension}`), start));
      // The right opening is accepted, and the file from the round before must be gone, since the
      // song has just one entry with the new ending.
      expect((await ask("soundtrack-replace", "1")).files).toEqual({ title: `title${extension}` });
    }
  });

  test("keeps its copy when the old file has gone and the new one can't take its place", async () => {
    const source = put(join(music(), "title.ogg"));
    // Passed to install as its way of removing the old file. It does remove it, then puts a folder
    // with something in it at the same path, so the new file can't be moved there.
    const leaveAnObstacle = async (path: string) => {
      rmSync(path);
      put(join(path, "in the way"));
    };
    await expect(install(music(), "title", source, leaveAnObstacle)).rejects.toThrow("Your file is kept as");
    // By now the original is gone, so this copy is the only one the player has left.
    expect(readFileSync(`${source}.tmp`, "utf8")).toContain(source);
  });
});

describe("the dancers", () => {
  test.each(["colosseum", "xd"] as const)(
    "come from %s's disc with motions fit for the whole dance",
    async (game) => {
      choose(game);
      for (const [role, name] of [
        ["ring", "ludicolo"],
        ["star", "miror"],
      ] as const) {
        // The model comes first, because the numbers of the clips to ask for are picked from its
        // motions.
        const { idle, hop, moves } = motionsToDance(role, (await ask(`jukebox-${name}-model`))!);
        // The number goes as text, so the answer must take that form too. A motion that wasn't
        // found falls back to clip 0.
        const clip = (index?: number) => ask(`jukebox-${name}-clip`, String(index ?? 0));
        const clips = {
          idle: await clip(idle),
          hop: await clip(hop),
          moves: await Promise.all(moves.map(clip)),
        };
        const { leap, landing, strikes } = repertoireOf(role, clips);
        // Both roles need a leap and a landing of more than one entry; only the star may have
        // strikes.
        expect([leap !== null, landing.length > 1, strikes.length > 0]).toEqual([
          true,
          true,
          role === "star",
        ]);
      }
      await expect(ask("jukebox-miror-clip", "junk")).rejects.toThrow(
        "That animation isn't in this Pokémon's model.",
      );
    },
  );

  test("may be missing", async () => {
    // The disc holds neither songs nor dancers. A missing model is an ordinary null, but asking
    // for a clip of it is an error.
    choose("colosseum", join(folder, "small.iso"));
    writeFileSync(config.rom, musicDisc([]));
    expect(await ask("jukebox-miror-model")).toBeNull();
    await expect(ask("jukebox-miror-clip", 0)).rejects.toThrow("Miror B. isn't on this disc.");
  });
});

test("music handed to the other window moves on meanwhile, unless it is paused", () => {
  // Taken at 1000 ms and read at 4000, a playing song moves from 10 to 13 seconds and a paused one
  // stays at 10. Without an id there is no snapshot, hence undefined.
  const after3s = (snapshot: unknown) => aged({ snapshot: snapshotOf(snapshot), at: 1000 }, 4000)?.position;
  expect(
    [{ id: "1", position: 10 }, { id: "1", position: 10, paused: true }, { position: 10 }, "junk"].map(
      after3s,
    ),
  ).toEqual([13, 10, undefined, undefined]);
});
