import {
  copyFileSync,
  cpSync,
  existsSync,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, extname, join, relative } from "node:path";
import { cachedLogo, logoKey } from "../../src/play/title-logo.ts";
import { isRecord } from "../../src/rules/values.ts";
import type { GameId } from "../../src/settings/games.ts";
import { madeOnce, runApart } from "../cache/cache.ts";
import { fingerprint, modulesEnding, ROOT, WORLD } from "../cache/sources.ts";
import { browse } from "../desktop/stray.ts";
import { fullDisc } from "../discs/full-disc.ts";
import { DIST } from "../launcher.ts";
import { openPort } from "../port/port.ts";
import { openWorld, type Places, placesIn, type World } from "../world.ts";
import { type Preferences, unpack } from "./furnishing.ts";

const GAMES = ["colosseum", "xd"] as const;
/** What decides whether a game that was built is still the one to play. */
const BUILT_FROM = [
  "world/port/releases.ts",
  "world/port/tools.ts",
  "scripts",
  "src/port/versions/versions.ts",
];

const makeGames = (): Promise<string> =>
  madeOnce("built-games", fingerprint(BUILT_FROM.map((path) => join(ROOT, path))), (folder) =>
    runApart(new URL("./built-games.ts", import.meta.url), folder),
  );

async function makeFurnishing(file: string): Promise<[name: string, folder: string]> {
  const name = relative(WORLD, file).replace(/[\\/]/g, "-");
  const make = (folder: string) => runApart(new URL("./make-furnishing.ts", import.meta.url), file, folder);
  return [name, await madeOnce(name, fingerprint([file]), make)];
}

async function makeAll() {
  const [games, furnishings] = await Promise.all([
    makeGames(),
    Promise.all(modulesEnding(".home.ts").map(makeFurnishing)),
    ...GAMES.map(fullDisc),
  ]);
  return { games, furnishings };
}

let made: ReturnType<typeof makeAll> | undefined;

/** Makes what lived-in worlds are copied from, where it isn't made yet. It takes a built launcher. */
export function prepareWorlds(): ReturnType<typeof makeAll> {
  made ??= makeAll();
  return made;
}

async function makeHeroFiles(game: GameId): Promise<string> {
  const [maker, disc] = [new URL("./hero-files.ts", import.meta.url), await fullDisc(game)];
  // The launcher takes only what its own build has made.
  const print = fingerprint([join(DIST, "workers/hero-files.cjs")], [basename(dirname(disc))]);
  return madeOnce(`hero-files-${game}`, print, (folder) => runApart(maker, game, disc, folder));
}

async function makeDollPictures(): Promise<string> {
  const drawnBy = ["src/pokedex/page/doll-icons.ts", "src/pokedex/doll-pictures.ts"];
  const discs = (await Promise.all(GAMES.map(fullDisc))).map((disc) => basename(dirname(disc)));
  const print = fingerprint(
    drawnBy.map((path) => join(ROOT, path)),
    discs,
  );
  return madeOnce("doll-pictures", print, (folder) =>
    runApart(new URL("./doll-pictures.ts", import.meta.url), folder),
  );
}

/** Each game's logo, which the launcher finds again by where the disc lies. */
async function putLogos({ data, discs }: Places): Promise<void> {
  for (const game of GAMES) {
    const disc = await fullDisc(game);
    const print = fingerprint([join(ROOT, "src/play/title-logo.ts")], [basename(dirname(disc))]);
    const made = await madeOnce(`logo-${game}`, print, (folder) => cachedLogo(folder, game, disc));
    const name = join(data, "title-logos", logoKey(game, discs[game]));
    for (const file of readdirSync(made)) cpSync(join(made, file), name + extname(file));
  }
}

let played: Promise<string[]> | undefined;

/** Makes what each game's first play leaves in the data folder: it costs more than all the rest of most tests. */
export function prepareFirstPlays(): Promise<string[]> {
  played ??= Promise.all([...GAMES.map(makeHeroFiles), makeDollPictures()]);
  return played;
}

/** Lays both full discs into a world's home. They are the shared files under a second name: replace, don't change them. */
export async function putFullDiscs({ discs }: Places): Promise<void> {
  for (const game of GAMES) {
    const disc = await fullDisc(game);
    mkdirSync(dirname(discs[game]), { recursive: true });
    rmSync(discs[game], { force: true });
    try {
      linkSync(disc, discs[game]);
    } catch {
      copyFileSync(disc, discs[game]);
    }
  }
}

function merged(under: Preferences, over: Preferences): Preferences {
  const both = Object.entries(over).map(([key, value]) => {
    const had = under[key];
    return [key, isRecord(had) && isRecord(value) ? merged(had, value) : value];
  });
  return { ...under, ...Object.fromEntries(both) };
}

const readJson = <Value>(file: string, otherwise: Value): Value =>
  existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : otherwise;

type Choices = {
  game?: GameId;
  settings?: Preferences;
  preferences?: Preferences;
  /** Leaves the heroes' models, the logos and the doll's pictures for the launcher to make, as before a game's first play. */
  firstPlay?: boolean;
};

/**
 * The world of someone who has played for long: both discs chosen, both games built, and all that the `*.home.ts`
 * furnish. In a folder that has been lived in before, what the player did there stays.
 */
export async function livedInWorld(
  folder: string,
  { preferences = {}, firstPlay = false, ...choices }: Choices = {},
): Promise<World> {
  const { games, furnishings } = await prepareWorlds();
  const places = placesIn(folder);
  const [preferencesFile, list] = [join(places.data, "preferences.json"), join(folder, "furnished.json")];
  const all = new Map([["games", games], ...furnishings]);
  const had = readJson<string[]>(list, []);
  const added = [...all].flatMap(([name, made]) => (had.includes(name) ? [] : [unpack(made, folder)]));
  const chosen = [...added, preferences, choices].reduce(merged, readJson(preferencesFile, {}));
  writeFileSync(preferencesFile, JSON.stringify(chosen));
  if (!had.length) for (const seen of [places.home, join(places.data, "replays")]) browse(seen);
  writeFileSync(list, JSON.stringify([...all.keys()]));
  await putFullDiscs(places);
  if (!firstPlay) {
    for (const left of await prepareFirstPlays()) cpSync(left, places.data, { recursive: true });
    await putLogos(places);
  }
  const port = join(folder, "port");
  rmSync(port, { recursive: true, force: true });
  cpSync(join(games, "port"), port, { recursive: true });
  return openWorld(folder, openPort(port));
}
