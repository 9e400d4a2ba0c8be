import { errorLines, says } from "../main/programs/failure-lines.ts";
import type { TaskError } from "../main/tasks/task-error.ts";

/**
 * Tells a real error from chance. A real one stops each try alike; a computer that isn't stable under full
 * load stops each at another place, and a damaged compiler breaks down at the same places each time.
 */

/** A program crashed, rather than reporting an error. */
const CRASHED =
  /\[code=(?:3221225477|-1073741819|139)\]|\b0xC0000005\b|STATUS_ACCESS_VIOLATION|Segmentation fault|failed due to signal|Illegal instruction|internal compiler error/i;

export const buildCrashed = (error: TaskError): boolean => says(error, CRASHED);

/** The output file of the step that Ninja stopped at. */
export function failedStep(error: TaskError): string | null {
  const step = /\bFAILED: (?:\[code=-?\w+\] )?(.*\S)/;
  const line = errorLines(error).findLast((line) => step.test(line));
  return step.exec(line ?? "")?.[1] ?? null;
}

export const errorSummary = (error: TaskError): string =>
  (error.message.split("\n")[0] ?? "").trim().slice(0, 300);

export function failedTheSameWay(earlier: TaskError, error: TaskError): boolean {
  if (buildCrashed(error)) return false;
  const step = failedStep(error);
  if (step !== null) return step === failedStep(earlier);
  const stepless = failedStep(earlier) === null && !buildCrashed(earlier);
  return stepless && errorSummary(earlier) === errorSummary(error);
}

const PYTHON_EXCEPTION = /^\s*(?:[A-Za-z_]\w*\.)*(?:[A-Za-z_]\w*)?(?:Error|Exception)(?:: .*)?\s*$/;
const PYTHON_FRAME = /^\s*File "([^"]+)", line (\d+)/;
const PYTHON_LIBRARY = /[\\/]lib[\\/]python\d[\d.]*[\\/]/i;
const TRACEBACK = /^\s*Traceback \(most recent call last\)/;

/** The line of the build's own scripts that an exception came from, with what it said. */
export function toolException({ output = [] }: TaskError): string | null {
  const last = output.findLastIndex((line) => PYTHON_EXCEPTION.test(line));
  const start = output.slice(0, Math.max(last, 0)).findLastIndex((line) => TRACEBACK.test(line));
  const frames = output.slice(start + 1, Math.max(last, 0)).map((line) => PYTHON_FRAME.exec(line));
  const own = frames.findLast((frame) => frame && !PYTHON_LIBRARY.test(frame[1]!));
  return own ? `${own[1]}:${own[2]}: ${output[last]!.trim()}` : null;
}

export function sameToolException(earlier: TaskError, error: TaskError): boolean {
  if (buildCrashed(earlier) || buildCrashed(error)) return false;
  const exception = toolException(error);
  return exception !== null && exception === toolException(earlier);
}

/** The place "file:line:column" of a line in which the compiler says that it broke down itself. */
export const compilerCrashSite = (line: string): string | null =>
  /^\s*(\S.*?:\d+:\d+): internal compiler error\b/i.exec(line)?.[1] ?? null;

function compilerCrashSites({ crashSites = [], output = [] }: TaskError): Set<string> {
  const printed = output.map(compilerCrashSite).filter((site) => site !== null);
  return new Set([...crashSites, ...printed]);
}

/** Mostly the same places: with fewer jobs a build can stop before it reaches them all. */
export function sameCompilerCrash(earlier: TaskError, error: TaskError): boolean {
  const before = compilerCrashSites(earlier);
  const now = compilerCrashSites(error);
  const shared = [...now].filter((site) => before.has(site)).length;
  return shared > 0 && shared * 2 >= Math.min(before.size, now.size);
}

/** Such as "card.c:477, gen4.c:534 and 9 more". */
export function crashSiteNames(error: TaskError): string {
  const sites = [...compilerCrashSites(error)];
  const names = [...new Set(sites.map((site) => site.replace(/^.*[\\/]/, "").replace(/:\d+$/, "")))];
  if (names.length < 3) return names.join(" and ");
  return `${names.slice(0, 2).join(", ")} and ${names.length - 2} more`;
}
