import { execFileSync } from "node:child_process";
import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import type { GameRelease } from "../../src/settings/game-source.ts";
import type { GameId } from "../../src/settings/games.ts";
import { type Files, writeFiles } from "../files.ts";
import { pbrConverter } from "../packs/converters.ts";

/**
 * A tiny port in real git repositories: its build compiles a small C game, and the launcher's patch to it
 * changes what that game says of itself.
 */

const BUILD = `#!/bin/sh
# Builds the game TEKO_GAME names into build/, telling its steps as Ninja does.
set -e
cd "$(dirname "$0")"
game=\${TEKO_GAME:-colosseum}
echo "Preparing the decomp's build"
"\${PYTHON:-python3}" "deps/$game-decomp/configure.py"
mkdir -p build/obj
# Most tests build the same few sources, so those that share a temporary folder share the program.
program="\${TMPDIR:-build/obj}/$game-$(cat game/* "deps/$game-decomp/decomp.h" | cksum | tr ' ' -)"
if [ ! -f "$program" ]; then
  for source in game/*.c; do
    step=$((\${step:-0} + 1))
    echo "[$step/$(ls game/*.c | wc -l)] Building $source"
    "\${CC:-cc}" -DGAME_NAME="\\"$game\\"" -Igame "-Ideps/$game-decomp" -c "$source" -o "build/obj/$(basename "$source" .c).o" || {
      echo "FAILED: [code=1] build/obj/$(basename "$source" .c).o"
      echo "ninja: build stopped: subcommand failed."
      exit 1
    }
  done
  echo "[1/1] Linking $game"
  "\${CC:-cc}" build/obj/*.o -o "build/$game"
  cp "build/$game" "$program.$$"
  mv "$program.$$" "$program"
fi
cp -f "$program" "build/$game"
echo "linked build/$game"
`;

/**
 * makePort lays these down first, so game files, converter files and the caller's own files
 * replace entries with the same path. The libc patch in releases.ts quotes the first four lines of
 * tools/link.py, blank ones included, so those lines must change in both places.
 */
const PORT: Files = {
  "build.sh": BUILD,
  "run.sh": `#!/bin/sh\nexec "build/\${TEKO_GAME:-colosseum}" "$@"\n`,
  "tools/befix.py": "",
  "tools/link.py": "LIBC = '/lib/x86_64-linux-gnu/libc.so.6'\n\n\ndef link(objects, link_cwd):\n    pass\n",
  "host/language.c": "int teko_language_open(const char *name);\n",
  "host/packlooks.c": "",
  "host/packcries.c": "",
  "host/xd/cries.c": "",
  "host/randomizer.c": "",
  "host/saveslots.c": "",
  "host/teko.h": "#define TEKO_PACKS_FILE_MIB 512\n",
  "game/version.h": '#define PORT_VERSION "1"\n',
};

/** The game's own code, as it lies beside this file. */
const GAME = fileURLToPath(new URL("../game", import.meta.url));
/**
 * Read anew on each call, and flat: a subfolder in the game folder would make readFileSync throw.
 */
const gameFiles = (): Files =>
  Object.fromEntries(
    readdirSync(GAME).map((name) => [`game/${name}`, readFileSync(join(GAME, name), "utf8")]),
  );

/**
 * The spread comes first so that these values win over the caller's environment. With the user's
 * global git config left out, commits need the identity given here.
 */
const GIT_ENV = {
  ...process.env,
  GIT_CONFIG_GLOBAL: "/dev/null",
  GIT_AUTHOR_NAME: "World",
  GIT_AUTHOR_EMAIL: "world@host.invalid",
  GIT_COMMITTER_NAME: "World",
  GIT_COMMITTER_EMAIL: "world@host.invalid",
};

type Repository = {
  /** The `file://` address it is fetched from. */
  address: string;
  folder: string;
  /**
   * Runs git in the folder and gives its trimmed output; a command that fails throws.
   */
  git: (...words: string[]) => string;
  /** Writes files and commits them; gives the commit. */
  commit: (files: Files) => string;
};

/**
 * Touches nothing on disk, so the folder has to exist only by the first call. The address comes
 * from the folder, so a copied repository is fetched from where the copy lies.
 */
function openRepository(folder: string): Repository {
  const git = (...words: string[]) =>
    execFileSync("git", words, { cwd: folder, env: GIT_ENV, encoding: "utf8", stdio: "pipe" }).trim();
  const commit = (changed: Files) => {
    writeFiles(folder, changed);
    git("add", "-A");
    // `--allow-empty` gives a new commit even when the files haven't changed; without it git would
    // exit with an error.
    git("commit", "-q", "--allow-empty", "-m", "A step further");
    return git("rev-parse", "HEAD");
  };
  return { address: `file://${folder}`, folder, git, commit };
}

export function makeRepository(folder: string, files: Files): Repository {
  // The folder is git's working directory, so it must exist before `init` runs.
  mkdirSync(folder, { recursive: true });
  const repository = openRepository(folder);
  // The branch is named here because release pins `main`, whatever git's own default is.
  repository.git("init", "-q", "-b", "main");
  repository.commit(files);
  return repository;
}

export type WorldPort = {
  port: Repository;
  decomps: Record<GameId, Repository>;
  /** The pin of the port's newest commit, or of the one given. */
  release: (game?: GameId, version?: string, commit?: string) => GameRelease;
};

/** Makes the port and both games' decompilations; the port's script pins their newest commits. */
export function makePort(folder: string, files: Files = {}): WorldPort {
  const decomp = (id: GameId) =>
    makeRepository(join(folder, `${id}-decomp`), {
      "configure.py": "",
      "decomp.h": '#define DECOMP_VERSION "1"\n',
    });
  const decomps = { colosseum: decomp("colosseum"), xd: decomp("xd") };
  const newest = (id: GameId) => decomps[id].git("rev-parse", "HEAD");
  makeRepository(join(folder, "port"), {
    ...PORT,
    ...gameFiles(),
    ...pbrConverter(),
    "tools/ci/linux-build.sh": `#!/bin/sh\nDECOMP_REF=${newest("colosseum")}\nXD_DECOMP_REF=${newest("xd")}\n`,
    ...files,
  });
  return openPort(folder);
}

/** The port that was made in this folder, or copied to it. */
export function openPort(folder: string): WorldPort {
  const port = openRepository(join(folder, "port"));
  const decomp = (id: GameId) => openRepository(join(folder, `${id}-decomp`));
  const decomps = { colosseum: decomp("colosseum"), xd: decomp("xd") };
  const release = (game: GameId = "colosseum", version = "1.0", commit = port.git("rev-parse", "HEAD")) => ({
    ...(game === "xd" && { game }),
    version,
    repository: port.address,
    branch: "main",
    commit,
    ...(game === "colosseum" && { portPatch: "port-launcher.patch" }),
    decompRepository: decomps[game].address,
    decomp: decomps[game].git("rev-parse", "HEAD"),
  });
  return { port, decomps, release };
}
