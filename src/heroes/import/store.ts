/** The player's characters, each in a folder of its own. Nothing is remembered: every call reads the folders afresh. */
import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { writeNew, writeWhole } from "../../main/files/atomic-file.ts";
import { readWhenFree, renameRetrying } from "../../main/files/busy-files.ts";
import { attempt, isThere, namesIn, readRecord, removeFolder } from "../../main/files/files.ts";
import { type AnyRecord, isRecord, listOf, numberOf, oneOf, recordOf, textOf } from "../../rules/values.ts";
import { IMPORTED_PREFIX } from "../catalogue/catalogue.ts";
import { clipsOf, rolesOf } from "../catalogue/roles.ts";
import type { CharacterEntry, CharacterInfo } from "./character.ts";

const MODEL = "model.pkx";
const SOURCE = "source.glb";
const INFO = "info.json";
const UNFINISHED = ".part";
/** A save older than this isn't running any more. */
const ABANDONED_MS = 600_000;
const FOLDER_NAME = /^[a-z0-9-]{1,80}$/;
const LONGEST_SLUG = 40;
const LONGEST_LABEL = 60;
const NO_LABEL = "Imported model";

export const labelOf = (fileName: string): string =>
  Array.from(fileName.replace(/\.(glb|vrm)$/i, ""))
    .slice(0, LONGEST_LABEL)
    .join("") || NO_LABEL;

const slug = (label: string): string =>
  label
    .toLowerCase()
    .normalize("NFKD")
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "")
    .slice(0, LONGEST_SLUG) || "model";

const asText = (entry: object): string => JSON.stringify(entry, null, 2);
const figure = (value: unknown): number => numberOf(value) || 0;

/** The file lies where the player can change it, so no field is taken on trust. */
const entryOf = (id: string, kept: AnyRecord): CharacterEntry => ({
  version: textOf(kept.version),
  triangles: figure(kept.triangles),
  meshes: figure(kept.meshes),
  vertices: figure(kept.vertices),
  joints: figure(kept.joints),
  height: figure(kept.height),
  materials: listOf(kept.materials)
    .map(recordOf)
    .map(({ name, width, height, format, alphaMode }) => ({
      name: textOf(name),
      width: figure(width),
      height: figure(height),
      format: oneOf(["CMPR", "RGB5A3"], format, "CMPR"),
      alphaMode: oneOf(["OPAQUE", "MASK", "BLEND"], alphaMode, "OPAQUE"),
    })),
  clips: clipsOf(kept),
  jointNames: listOf(kept.jointNames).map(textOf),
  warnings: listOf(kept.warnings).map(textOf),
  bytes: figure(kept.bytes),
  label: textOf(kept.label) || NO_LABEL,
  created: textOf(kept.created),
  ...(isRecord(kept.roles) && { roles: rolesOf(kept) }),
  ...(kept.turned === true && { turned: true }),
  id,
});

type NewCharacter = { label: string; glb: Uint8Array; pkx: Uint8Array; info: CharacterInfo };

/** The store in a data folder. It works in any thread. */
export function characterStore(data: string) {
  const directory = join(data, "imported-models");

  function folderOf(id: string): string | null {
    const name = id.slice(IMPORTED_PREFIX.length);
    return id.startsWith(IMPORTED_PREFIX) && FOLDER_NAME.test(name) ? join(directory, name) : null;
  }

  function within(id: string, name: string): string {
    const folder = folderOf(id);
    if (!folder) throw new Error("There's no such imported model.");
    return join(folder, name);
  }

  function listed(name: string): CharacterEntry | [] {
    const id = IMPORTED_PREFIX + name;
    const kept = folderOf(id) && existsSync(within(id, MODEL)) && readRecord(within(id, INFO));
    return kept ? entryOf(id, kept) : [];
  }

  /** What a launcher that was ended in the middle of a save left: a copy of a whole .glb, which nothing lists. */
  function removeAbandoned(): void {
    for (const name of namesIn(directory).filter((one) => one.endsWith(UNFINISHED))) {
      const folder = join(directory, name);
      attempt(
        () => Date.now() - statSync(folder).mtimeMs > ABANDONED_MS && rmSync(folder, { recursive: true }),
      );
    }
  }

  return {
    /** The oldest first. */
    list: (): CharacterEntry[] =>
      namesIn(directory)
        .flatMap(listed)
        .sort((a, b) => Number(a.created > b.created) - Number(a.created < b.created)),

    paths: (id: string) => ({ model: within(id, MODEL), glb: within(id, SOURCE), game: within(id, "game") }),

    readModel(id: string): Uint8Array {
      const file = within(id, MODEL);
      const pkx = attempt(() => readWhenFree(file));
      if (!pkx) throw new Error("That imported model's file is missing. Import it again.");
      return pkx;
    },

    async save({ label, glb, pkx, info }: NewCharacter): Promise<CharacterEntry> {
      const name = `${slug(label)}-${randomBytes(3).toString("hex")}`;
      const unfinished = join(directory, name + UNFINISHED);
      const entry = { ...info, label, created: new Date().toISOString() };
      removeAbandoned();
      mkdirSync(unfinished, { recursive: true });
      try {
        writeNew(join(unfinished, MODEL), pkx);
        writeNew(join(unfinished, SOURCE), glb);
        writeNew(join(unfinished, INFO), asText(entry));
        await renameRetrying(unfinished, join(directory, name));
      } catch (error) {
        attempt(() => rmSync(unfinished, { recursive: true }));
        throw error;
      }
      return { ...entry, id: IMPORTED_PREFIX + name };
    },

    /** Puts another conversion of the same .glb in place of the one kept. */
    renew(id: string, { pkx, info }: Pick<NewCharacter, "pkx" | "info">, turned: boolean): void {
      const file = within(id, INFO);
      const kept = readRecord(file);
      // One that was removed meanwhile must not come back.
      if (!kept) return;
      // Cut off before the end, the character counts as another launcher's, and is converted once more.
      writeWhole(file, asText({ ...kept, version: "" }));
      writeWhole(within(id, MODEL), pkx);
      const { label, created, roles } = kept;
      writeWhole(file, asText({ ...info, label, created, roles, turned }));
    },

    /** Whether there was such a character. */
    async remove(id: string): Promise<boolean> {
      const folder = folderOf(id);
      if (!folder || !isThere(folder)) return false;
      // First what lists it: a removal that stops at an open file must not leave half a character to choose.
      rmSync(join(folder, INFO), { force: true });
      await removeFolder(folder);
      return true;
    },

    /** A role that isn't one of the character's animations is kept as none. */
    setRoles(id: string, roles: unknown): CharacterEntry {
      const file = within(id, INFO);
      const kept = readRecord(file);
      if (!kept) throw new Error("That imported model's description is damaged. Import it again.");
      const entry = { ...kept, roles: rolesOf({ ...kept, roles: recordOf(roles) }) };
      writeWhole(file, asText(entry));
      return entryOf(id, entry);
    },
  };
}
