/*
 * Builds both games into one home. makePort creates the repositories in a passing `sources`
 * folder; each game then gets its own checkout under `launcher`, is compiled by that checkout's
 * build.sh, and gets a disc in the home. The result is awaited at import, so importing modules go
 * on only once it is there.
 */
import { execFileSync } from "node:child_process";
import { cpSync, rmSync } from "node:fs";
import { join } from "node:path";
import { madeOnce } from "../cache/cache.ts";
import { fingerprint } from "../cache/sources.ts";
import { writeDisc } from "../discs/disc.ts";
import { cardsIn, putSave } from "../saves/cards.ts";
import { makePort } from "./port.ts";

async function makeHome(home: string): Promise<void> {
  const sources = join(home, "sources");
  const { port, decomps } = makePort(sources);
  const copy = (from: string, to: string) =>
    cpSync(from, to, { recursive: true, filter: (file) => !file.endsWith(".git") });
  for (const game of ["colosseum", "xd"] as const) {
    const checkout = join(home, "launcher", game === "xd" ? "game-xd" : "game");
    copy(port.folder, checkout);
    copy(decomps[game].folder, join(checkout, "deps", `${game}-decomp`));
    const env = { ...process.env, TEKO_GAME: game };
    execFileSync("sh", ["build.sh"], { cwd: checkout, env, stdio: "pipe" });
    // Without `force` this throws if the folder is missing; build.sh makes it even when it reuses
    // a shared program.
    rmSync(join(checkout, "build", "obj"), { recursive: true });
    writeDisc(join(home, `${game}.iso`), { game });
  }
  rmSync(sources, { recursive: true });
  putSave(join(cardsIn(home).colosseum, "card-a"));
}

/** The home that `installedGames` copies: its games are built once, not for each file of tests. */
export const BUILT_HOME = await madeOnce("built-home", fingerprint([import.meta.filename]), makeHome);
