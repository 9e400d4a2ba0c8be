/** Reads the output of builds, git, installers and converters for how far they are and why they failed. */

export type Progress = { detail: string; percent: number | null };

/** The share of one bar each of a build's three Ninja runs takes; each counts its steps from one. */
const BUILD_STAGES = [
  [0, 60],
  [60, 90],
  [90, 100],
] as const;

const ESCAPE = String.fromCharCode(27);
const BELL = String.fromCharCode(7);
const SYSTEM_COMMANDS = new RegExp(`${ESCAPE}\\][^${BELL}${ESCAPE}]*(?:${BELL}|${ESCAPE}\\\\)`, "g");
const CONTROL_SEQUENCES = new RegExp(`${ESCAPE}\\[[0-?]*[ -/]*[@-~]`, "g");

/** The line without colours, cursor moves and window titles. */
export const cleanOutputLine = (line: string): string =>
  line.includes(ESCAPE) ? line.replace(SYSTEM_COMMANDS, "").replace(CONTROL_SEQUENCES, "") : line;

const whole = (count: number): string => count.toLocaleString("en-US");
const megabytes = (bytes: number): string =>
  `${(bytes / 1_000_000).toLocaleString("en-US", { maximumFractionDigits: 1 })} MB`;

/** How much of `total` is done, or null for numbers that can't be a count. */
function share(done: number, total: number): number | null {
  if (!Number.isSafeInteger(done) || !Number.isSafeInteger(total)) return null;
  return total > 0 && done <= total ? Math.floor((done * 100) / total) : null;
}

const buildDetail = (step: string): string =>
  /^(?:linking|generating.*syms|renaming)/i.test(step.trim())
    ? "Finishing the game build"
    : "Building your game";

type Rule = [pattern: RegExp, read: (match: RegExpExecArray) => Progress | null];

const says =
  (detail: string, percent: number | null = null) =>
  (): Progress => ({ detail, percent });

const STEP = /^\[\s*(\d+)\s*\/\s*(\d+)\s*\](.*)/;

/** A build's step, "[3/40] Compiling a.c", told without its numbers. */
function buildStep([, done, total, step]: RegExpExecArray) {
  const [completed, all] = [Number(done), Number(total)];
  return { detail: buildDetail(step!), completed, all, percent: share(completed, all) };
}

/** The first rule that matches decides, also when it then refuses the line's numbers. */
const RULES: Rule[] = [
  [/^mirror: reused$/, says("Reusing the game's prepared source")],
  // These run after compilation. Their command can print 100% before it copies the disc, so this
  // phase has no measure until the process ends.
  [/^(?:game objs \d|linked |ninja: no work to do\.)/, says("Finishing setup")],
  [/^Preparing the decomp's build$/, says("Preparing the game's source")],
  [
    STEP,
    (match) => {
      const { detail, completed, all, percent } = buildStep(match);
      if (percent === null) return null;
      return { detail: `${detail} · ${whole(completed)} of ${whole(all)} steps`, percent };
    },
  ],
  [
    /^\[\s*(\d{1,3})%\](.*)/,
    ([, percent, step]) => ({ detail: buildDetail(step!), percent: Math.min(100, Number(percent)) }),
  ],
  [
    /^(Receiving objects|Resolving deltas|Updating files|Compressing objects):\s+(\d{1,3})%/,
    ([, phase, percent]) => ({
      detail: phase === "Receiving objects" ? "Downloading files" : "Preparing downloaded files",
      percent: Math.min(100, Number(percent)),
    }),
  ],
  [
    /^Texture download: (\d+)\/(\d+) bytes$/,
    ([, received, total]) => {
      const [done, all] = [Number(received), Number(total)];
      if (!Number.isSafeInteger(done) || !Number.isSafeInteger(all) || (all > 0 && done > all)) return null;
      const rest = all ? ` of ${megabytes(all)}` : " downloaded";
      return { detail: `Downloading HD textures · ${megabytes(done)}${rest}`, percent: share(done, all) };
    },
  ],
  [/^Checking (?:HD texture download|the HD textures)$/, says("Checking HD textures")],
  [
    /^Installing HD textures: (\d+)\/(\d+)$/,
    ([, done, total]) => {
      const percent = share(Number(done), Number(total));
      if (percent === null) return null;
      const counts = `${whole(Number(done))} of ${whole(Number(total))}`;
      return { detail: `Installing HD textures · ${counts}`, percent };
    },
  ],
  [/^Installed \d+ textures/, says("HD textures installed", 100)],
  [/^Downloading the model tools/, says("Downloading the model tools")],
  [/^Preparing the model tools/, says("Preparing the model tools")],
  [
    /^Reading your (?:Battle Revolution disc|3DS Pokémon ROM)$/,
    ([line]) => ({ detail: line, percent: null }),
  ],
  [/^Making models for \d+ Pokémon$/, says("Making Battle Revolution assets", 0)],
  [
    /^Made (\d+) of (\d+) Pokémon$/,
    ([, done, total]) => {
      const percent = share(Number(done), Number(total));
      return percent === null
        ? null
        : { detail: `Making Battle Revolution assets · ${done} of ${total} Pokémon`, percent };
    },
  ],
  [/^-- (?:Configuring|Generating)/, says("Getting your game ready")],
  [/^Cloning into /, says("Downloading setup files")],
  [/^(?:Applying|Patching|Writing|Bundling) /, says("Preparing game files")],
];

export function activityFromLine(line: string): Progress | null {
  const text = cleanOutputLine(line).trim();
  if (!text) return null;
  for (const [pattern, read] of RULES) {
    const match = pattern.exec(text);
    if (match) return read(match);
  }
  return null;
}

/** Folds a build's three runs into one bar that never moves back. One reader for each process. */
export function createActivityReader(): (line: string) => Progress | null {
  let stage = 0;
  let last = 0;
  let bar = 0;
  let from3ds = false;
  return (line) => {
    const match = STEP.exec(cleanOutputLine(line).trim());
    if (!match) {
      const progress = activityFromLine(line);
      // Both converters count their Pokémon in the same words.
      from3ds ||= progress?.detail === "Reading your 3DS Pokémon ROM";
      if (!progress || !from3ds) return progress;
      return { ...progress, detail: progress.detail.replace("Battle Revolution", "3DS Pokémon") };
    }
    const { detail, completed, percent } = buildStep(match);
    if (percent === null) return null;
    if (completed < last && stage < BUILD_STAGES.length - 1) stage++;
    last = completed;
    const [from, to] = BUILD_STAGES[stage]!;
    bar = Math.max(bar, Math.floor(from + ((to - from) * percent) / 100));
    return { detail, percent: bar };
  };
}

const NOISE =
  /^(?:ninja: build stopped|make(?:\[\d+\])?: \*\*\*|-- Configuring incomplete|\d+ errors? generated|compilation terminated)/;
const EXPLAINS = /\berror\b|fatal|failed|missing|not found|no such file|cannot|could not/i;

function cmakeError(lines: string[]): string {
  const start = lines.findLastIndex((line) => /^CMake Error\b/.test(line));
  if (start < 0) return "";
  const after = lines.slice(start + 1);
  const end = after.findIndex((line) => /^(?:Call Stack|CMake |-- )/.test(line));
  return after.slice(0, end < 0 ? after.length : end).join(" ");
}

/** What the last failed Ninja step printed. */
function failedStep(lines: string[]): string[] {
  const start = lines.findLastIndex((line) => line.startsWith("FAILED: "));
  if (start < 0) return [];
  const printed = lines.slice(start + 1).filter((line) => !NOISE.test(line));
  // Ninja repeats the command first.
  return printed.length > 1 ? printed.slice(1) : printed.filter((line) => EXPLAINS.test(line));
}

/** The one line that best explains a failed task, or an empty text. */
export function failureReason(output: readonly string[]): string {
  const lines = output.map((line) => cleanOutputLine(line).trim()).filter(Boolean);
  const step = failedStep(lines);
  const reason =
    cmakeError(lines) ||
    step.findLast((line) => EXPLAINS.test(line)) ||
    step.at(-1) ||
    lines.findLast((line) => !NOISE.test(line) && EXPLAINS.test(line)) ||
    lines.at(-1) ||
    "";
  return reason.slice(0, 400).replace(/[.\s]+$/, "");
}
