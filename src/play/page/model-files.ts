import type { StateRecord } from "../../main/state-record.ts";

/** The player's own disc and ROM that later generations' models are made from, as the record tells of them. */

export type SourceId = "pbr" | "usum";

type ModelFile = {
  supported: boolean;
  /** The chosen file's path, or empty. */
  file: string;
  found: boolean;
  problem: string;
  wanted: number;
  made: number;
  choice: { ok: boolean; file: string; message: string; warning: string } | null;
};

const NOUNS = { pbr: "disc", usum: "ROM" } as const;

function chosenFile({ pbr, usum }: StateRecord, id: SourceId) {
  return id === "pbr"
    ? { file: pbr.disc, found: pbr.discFound, problem: pbr.discProblem }
    : { file: usum.rom, found: usum.romFound, problem: usum.romProblem };
}

export function modelFile(record: StateRecord, id: SourceId): ModelFile {
  const { supported, wanted, made, choice } = record[id];
  return { ...chosenFile(record, id), supported, wanted, made, choice };
}

export const isUsable = ({ found, problem }: ModelFile): boolean => found && !problem;

export const baseName = (path: string): string => path.split(/[\\/]/).at(-1) ?? "";

type Check = { kind: "error" | "warn" | "ok"; title: string; detail: string };

/** What there is to say about the file: why it can't be used first. */
export function checkFile(id: SourceId, source: ModelFile): Check | null {
  const { file, found, problem, choice } = source;
  const noun = NOUNS[id];
  if (choice && !choice.ok)
    return { kind: "error", title: `${baseName(choice.file)} can't be used`, detail: choice.message };
  if (file && problem) return { kind: "error", title: `Your ${noun} can't be used`, detail: problem };
  if (file && !found) {
    const detail = `${file} is no longer there. Choose it again.`;
    return { kind: "warn", title: `Your ${noun} wasn't found`, detail };
  }
  if (choice?.warning) return { kind: "warn", title: `Your ${noun} was found`, detail: choice.warning };
  return choice ? { kind: "ok", title: `Your ${noun} is ready`, detail: choice.message } : null;
}
