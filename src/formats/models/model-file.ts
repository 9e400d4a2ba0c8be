/** Which files a model on screen can be saved as, for tools that open the games' models. */
import { copy } from "../bytes.ts";
import type { Disc } from "../disc/disc.ts";
import { entries } from "../disc/fsys.ts";

type OfferedFile = { name: string; data: Uint8Array<ArrayBuffer> };

const KINDS: Readonly<Record<string, string>> = { fsys: "Game archive", pkx: "Battle model", dat: "Model" };
const OTHER_KIND = "Model";
const LONGEST_NAME = 80;

function extensionOf(name: string): string {
  return /\.([^./\\]*)$/.exec(name)?.[1]?.toLowerCase() ?? "";
}

/**
 * The files offered for a disc's model, the one to propose first. `file` is its archive's path on the disc; `entry`
 * is the id of its entry where it shares the archive with others.
 */
export function discModelFiles(
  disc: Pick<Disc, "files" | "file">,
  label: string,
  { file, entry }: { file: string; entry?: number },
): OfferedFile[] {
  const missing = () => new Error(`${label}'s model isn't on this disc.`);
  if (!disc.files.has(file)) throw missing();
  const archive = disc.file(file);
  const held = entries(archive);
  if (entry !== undefined) {
    const model = held.find(({ id }) => id === entry);
    if (!model) throw missing();
    return [{ name: `${model.name || label}.dat`, data: copy(model.data()) }];
  }
  const [model] = held;
  const whole = { name: file, data: archive };
  if (!model) return [whole];
  const name = model.name || file.replace(/^pkx_/, "").replace(/\.fsys$/, "");
  return [whole, { name: `${name}.pkx`, data: copy(model.data()) }];
}

/** The file that a path the player chose means: by its extension, else the first. */
export function chosenFile(files: OfferedFile[], filePath: string): OfferedFile | undefined {
  const extension = extensionOf(filePath);
  return files.find(({ name }) => extensionOf(name) === extension) ?? files[0];
}

/** The file name for a model that the launcher made. */
export function madeModelName(label?: string | null): string {
  const name = (label ?? "")
    // biome-ignore lint/suspicious/noControlCharactersInRegex: file names can't hold them
    .replace(/[\\/:*?"<>|\x00-\x1f]+/g, " ")
    .replace(/\s+/g, " ")
    .trim();
  return `${Array.from(name).slice(0, LONGEST_NAME).join("") || "model"}.pkx`;
}

/** The save dialog's filter for a file name. */
export function kindOf(name: string): { name: string; extensions: string[] } {
  const extension = extensionOf(name);
  return { name: KINDS[extension] ?? OTHER_KIND, extensions: [extension] };
}
