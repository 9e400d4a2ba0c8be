import { randomBytes } from "node:crypto";
import { mkdtemp } from "node:fs/promises";
import { devNull, tmpdir } from "node:os";
import { join } from "node:path";
import { trustedCertificatesFile } from "../../main/certificates.ts";
import { attempt, removeFolder } from "../../main/files/files.ts";
import { withoutLogin } from "../../main/logs/redact.ts";
import { proxyFor } from "../../main/outside.ts";
import { olderRenderer } from "../../main/releases.ts";
import { retrying } from "../../main/retry.ts";
import { refused } from "../../main/tasks/task-error.ts";
import {
  type GameRelease,
  isCommit,
  type SourceOverride,
  type SourcePart,
} from "../../settings/game-source.ts";
import { type GameId, get } from "../../settings/games.ts";

/**
 * Another source of the game than the launcher's release: a repository with a branch, tag or commit, for
 * the port, its decompilation or both. It is resolved to exact commits, so a build is always of known ones.
 */

export type Capture = (
  command: string,
  args: readonly string[],
  cwd?: string,
  env?: NodeJS.ProcessEnv,
) => Promise<string>;

/** Git's answers for something that isn't there or may not be read, and for a run the player stopped. */
export const GIT_PERMANENT =
  /not our ref|couldn't find remote ref|repository not found|authentication failed|could not read username|terminated by/i;

/** The header that tells a web address's login, which can be a token alone; null when it holds none. */
function loginHeader(repository: string): string | null {
  const { protocol, username, password } = attempt(() => new URL(repository)) ?? {};
  if (!(username || password) || !protocol?.startsWith("http")) return null;
  const login = `${username}:${password}`;
  const plain = attempt(() => decodeURIComponent(login)) ?? login;
  return `Authorization: Basic ${Buffer.from(plain).toString("base64")}`;
}

/**
 * Git never stops to ask for a login, in a terminal or a dialog of the desktop's: a repository that needs one, or
 * that its host doesn't know, fails at once. Nor does it wait for ever for a host that has gone silent.
 */
export const unattended = (env: NodeJS.ProcessEnv): NodeJS.ProcessEnv => ({
  GIT_HTTP_LOW_SPEED_LIMIT: "1",
  GIT_HTTP_LOW_SPEED_TIME: "60",
  ...env,
  GIT_TERMINAL_PROMPT: "0",
  GIT_ASKPASS: "",
  GCM_INTERACTIVE: "never",
});

/** Settings for git that stand in no file. */
export function withGitSettings(env: NodeJS.ProcessEnv, settings: Record<string, string>): NodeJS.ProcessEnv {
  const next = { ...env };
  let count = Number(env.GIT_CONFIG_COUNT) || 0;
  for (const [key, value] of Object.entries(settings)) {
    next[`GIT_CONFIG_KEY_${count}`] = key;
    next[`GIT_CONFIG_VALUE_${count}`] = value;
    count++;
  }
  return { ...next, GIT_CONFIG_COUNT: String(count) };
}

type GitProgram = { git: string; capture: Capture };

/** With the certificate that git's own settings name for every address; one for this address alone wins by itself. */
async function certificatesFor({ git, capture }: GitProgram, env: NodeJS.ProcessEnv): Promise<string | null> {
  const words = ["config", "--type=path", "--default=", "--get", "http.sslCAInfo"];
  const named = await capture(git, words, tmpdir(), env).catch(() => "");
  return trustedCertificatesFile(named, env.SSL_CERT_FILE);
}

/**
 * Git's "origin" is this address then. Every user can read a program's arguments, and git gives the address to
 * a program of its own, so a login goes beside it. Git knows neither the system's proxy nor its certificates; a
 * player's own setting for either wins.
 */
export async function withOrigin(
  env: NodeJS.ProcessEnv,
  repository: string,
  git: GitProgram,
): Promise<NodeJS.ProcessEnv> {
  const header = loginHeader(repository);
  const settings: Record<string, string> = header
    ? { "remote.origin.url": withoutLogin(repository), "http.extraHeader": header }
    : { "remote.origin.url": repository };
  const proxy = /^https?:/i.test(repository) && (await proxyFor(withoutLogin(repository)));
  const trusted = /^https:/i.test(repository) && (await certificatesFor(git, env));
  if (trusted) settings["http.sslCAInfo"] = trusted;
  return withGitSettings({ ...(proxy && { ALL_PROXY: proxy }), ...env }, settings);
}

type Renderer = NonNullable<GameRelease["renderer"]>;
const PORT_SCRIPT = "tools/ci/linux-build.sh";

/** The commit a ref stands for in what `git ls-remote` printed, and the branch when it is one. */
function pickRef(output: string, ref: string): { commit: string; branch: string | null } | null {
  const commits = new Map<string, string>();
  for (const line of output.split("\n")) {
    const [commit, name] = line.trim().split(/\s+/);
    if (isCommit(commit) && name) commits.set(name, commit);
  }
  const branch = commits.get(`refs/heads/${ref}`);
  if (branch) return { commit: branch, branch: ref };
  // An annotated tag is an object of its own; the name with ^{} is the commit it marks.
  const names = [`refs/tags/${ref}^{}`, `refs/tags/${ref}`, `${ref}^{}`, ref];
  const commit = names.map((name) => commits.get(name)).find(Boolean);
  return commit ? { commit, branch: null } : null;
}

/** The value a port's script gives a name, or null. */
function pinIn(script: string, name: string): string | null {
  return new RegExp(`^${name}=(.*)$`, "m").exec(script)?.[1]?.trim() ?? null;
}

const unpinned = (name: string) => refused(`That game commit's ${PORT_SCRIPT} does not pin ${name}.`);

/** The renderer commit that an older port's script names; newer ones name none. */
function rendererPin(script: string): string | null {
  const commit = pinIn(script, "ZRN_PORT_REF");
  if (commit !== null && !isCommit(commit)) throw unpinned("ZRN_PORT_REF");
  return commit;
}

export function requireRelease(pin: GameRelease | null): GameRelease {
  if (!pin) throw refused("The game files for this release are not available yet.");
  return pin;
}

type ResolveOptions = {
  capture: Capture;
  env: NodeJS.ProcessEnv;
  /** The game's pin; null while the launcher ships none. */
  release: GameRelease | null;
  game?: GameId;
  git?: string;
  wait?: (ms: number) => Promise<void>;
};

/** Pins an override to the commits it means now. */
export async function resolve(
  override: SourceOverride | null,
  options: ResolveOptions,
): Promise<GameRelease> {
  if (!override) return requireRelease(options.release);
  const pin = options.release;
  const game = get(pin?.game ?? options.game);
  const git = createGit(options);

  const port = override.port
    ? { repository: override.port.repository, ...(await git.commitOf(override.port)) }
    : requireRelease(pin);
  const pins = override.port
    ? await pinsAt(git, port, game.id, pin)
    : { decomp: requireRelease(pin).decomp, renderer: pin?.renderer?.commit ?? null };
  const decomp = override.decomp ? (await git.commitOf(override.decomp)).commit : pins.decomp;
  const renderer = await rendererAt(git, pins.renderer, pin);

  const version = `custom ${port.commit.slice(0, 7)}`;
  return {
    ...(game.id !== "colosseum" && { game: game.id }),
    custom: true,
    version: override.decomp ? `${version} + decomp ${decomp.slice(0, 7)}` : version,
    repository: port.repository,
    branch: port.branch,
    commit: port.commit,
    ...(pin?.portPatch && { portPatch: pin.portPatch }),
    decompRepository: override.decomp?.repository ?? requireRelease(pin).decompRepository,
    decomp,
    ...(renderer && { renderer }),
    override,
  };
}

type Git = ReturnType<typeof createGit>;

function createGit({ capture, env, git = "git", wait }: ResolveOptions) {
  const quiet = unattended(env);
  const reach = (repository: string, args: string[], folder: string, settings = quiet) =>
    retrying(
      async () => capture(git, args, folder, await withOrigin(settings, repository, { git, capture })),
      { wait, permanent: (error) => GIT_PERMANENT.test(error.message) },
    );

  return {
    async commitOf({ repository, ref }: SourcePart): Promise<{ commit: string; branch: string | null }> {
      if (isCommit(ref)) return { commit: ref, branch: null };
      // Where the home folder is a repository, git would ask that one's own origin.
      const nowhere = { ...quiet, GIT_DIR: devNull };
      // Git tells what an annotated tag marks only when asked for it by name.
      const words = ["ls-remote", "origin", ref, `${ref}^{}`];
      const found = pickRef(await reach(repository, words, tmpdir(), nowhere), ref);
      if (!found) throw refused(`Could not find "${ref}" in ${withoutLogin(repository)}.`);
      return found;
    },

    /** Fetches one commit into a repository that lasts as long as it is read. */
    async readAt(repository: string, commit: string, read: string[], fetch: string[] = []): Promise<string> {
      const prefix = `teko-source-${randomBytes(3).toString("hex")}-`;
      const folder = await mkdtemp(join(tmpdir(), prefix));
      try {
        await capture(git, ["init", "-q"], folder, quiet);
        await reach(repository, ["fetch", "-q", "--depth", "1", ...fetch, "origin", commit], folder);
        return await capture(git, read, folder, quiet);
      } finally {
        await removeFolder(folder).catch(() => {});
      }
    },
  };
}

/** The decompilation, and an older port's renderer, that a port commit's own script names. */
async function pinsAt(
  git: Git,
  port: { repository: string; commit: string },
  game: GameId,
  pin: GameRelease | null,
): Promise<{ decomp: string; renderer: string | null }> {
  const script = await git.readAt(port.repository, port.commit, ["show", `${port.commit}:${PORT_SCRIPT}`]);
  const other = game !== "colosseum";
  const name = other ? `${game.toUpperCase()}_DECOMP_REF` : "DECOMP_REF";
  const named = pinIn(script, name);
  // A port commit from before the other game names none for it.
  const decomp = isCommit(named) ? named : other ? pin?.decomp : undefined;
  if (!decomp) throw unpinned(name);
  return { decomp, renderer: other ? (pin?.renderer?.commit ?? null) : rendererPin(script) };
}

async function rendererAt(
  git: Git,
  commit: string | null,
  pin: GameRelease | null,
): Promise<Renderer | null> {
  if (!commit) return null;
  if (pin?.renderer?.commit === commit) return pin.renderer;
  const from = olderRenderer();
  if (!from) throw refused("The renderer of that older game version is not available yet.");
  const listed = await git.readAt(
    from.repository,
    commit,
    ["ls-tree", commit, "decomp"],
    ["--filter=blob:none"],
  );
  const decomp = /^160000 commit ([0-9a-f]{40})\t/m.exec(listed)?.[1];
  if (!decomp) throw refused("That renderer commit has no decomp submodule.");
  return { ...from, commit, decomp };
}
