import { execFileSync } from "node:child_process";
import { appendFileSync, cpSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { useFolders } from "../../src/main/folders.ts";
import { readPreferences, useConfig } from "../../src/main/preferences.ts";
import type { GameId } from "../../src/settings/games.ts";
import { writeDisc } from "../discs/disc.ts";
import { cardsHome } from "../saves/cards.ts";
import { makePort } from "./port.ts";

/** Built games, ready to be played, with a player's home around them. */

let first: string | null = null;

/** The home that all others are copied from: its games are built once for all of a file's tests. */
function firstHome(): string {
  if (first) return first;
  const place = cardsHome();
  const { port, decomps } = makePort(mkdtempSync(join(tmpdir(), "sources-")));
  const copy = (from: string, to: string) =>
    cpSync(from, to, { recursive: true, filter: (file) => !file.endsWith(".git") });
  for (const game of ["colosseum", "xd"] as const) {
    const checkout = join(place.home, "launcher", game === "xd" ? "game-xd" : "game");
    copy(port.folder, checkout);
    copy(decomps[game].folder, join(checkout, "deps", `${game}-decomp`));
    const env = { ...process.env, TEKO_GAME: game };
    execFileSync("sh", ["build.sh"], { cwd: checkout, env, stdio: "pipe" });
    rmSync(join(checkout, "build", "obj"), { recursive: true });
    writeDisc(join(place.home, `${game}.iso`), { game });
  }
  place.save(join(place.cards.colosseum, "card-a"));
  first = place.home;
  return first;
}

/** Opens the launcher's files in a player's home, with one of the games chosen. */
export function openLauncher(home: string, game: GameId = "colosseum", saved: object = {}): void {
  const data = join(home, "launcher");
  useFolders({ data, resources: home, downloads: home });
  const xd = { repo: join(data, "game-xd"), rom: join(home, "xd.iso") };
  const rom = join(home, "colosseum.iso");
  useConfig(readPreferences({ repo: join(data, "game"), rom, games: { xd }, game, ...saved }));
}

/** A player who has both games, their discs and a save of Colosseum. */
export function installedGames() {
  const place = cardsHome();
  const data = join(place.home, "launcher");
  cpSync(firstHome(), place.home, { recursive: true });
  const commands = join(place.home, "commands");
  writeFileSync(commands, "");
  return {
    ...place,
    data,
    checkouts: { colosseum: join(data, "game"), xd: join(data, "game-xd") },
    env: { ...place.env, WORLD_GAME_COMMANDS: commands },
    /** Tells the game what to do; it does it at once when it runs, else from its next start on. */
    tell: (...lines: string[]) => appendFileSync(commands, lines.map((line) => `${line}\n`).join("")),
    open: (game?: GameId, saved?: object) => openLauncher(place.home, game, saved),
  };
}
