/*
 * Checks which files a model can be saved as, and under what names, against a small disc made in
 * memory. Its archives go through `discModelFiles`, whose result `chosenFile` then matches to a
 * typed path. `madeModelName` and `kindOf` need no disc and run on tables of cases.
 */
import { expect, test } from "vitest";
import { letters } from "../../../world/bytes.ts";
import { archive } from "../../../world/discs/fsys.ts";
import { smallModel } from "../../../world/models/bodies.ts";
import { chosenFile, discModelFiles, kindOf, madeModelName } from "./model-file.ts";

/** An open disc with these files. */
function discWith(files: Record<string, Uint8Array<ArrayBuffer>>) {
  return {
    files: new Map(Object.keys(files).map((name) => [name, { offset: 0, size: files[name]!.length }])),
    // Hands out a copy, so writing to a returned archive can't change the fixtures that the tests
    // share.
    file: (name: string) => files[name]!.slice(),
  };
}

const model = smallModel();
const own = archive([{ name: "pichu", data: model, packed: true }]);
/**
 * With no name on its entry, the model is named from the archive's path: `pkx_eievui.fsys` gives
 * `eievui.pkx`.
 */
const nameless = archive([{ data: model }]);
const shared = archive([
  { id: 5, name: "rui", data: letters("a field model") },
  { id: 6, data: letters("another") },
]);
const disc = discWith({
  "pkx_pichu.fsys": own,
  "pkx_eievui.fsys": nameless,
  "pkx_none.fsys": archive([]),
  "people_archive.fsys": shared,
});

test("a Pokémon's model is offered as the disc holds it: the archive, then the model in it", () => {
  const files = discModelFiles(disc, "Pichu", { file: "pkx_pichu.fsys" });
  expect(files.map(({ name }) => name)).toEqual(["pkx_pichu.fsys", "pichu.pkx"]);
  expect(Buffer.compare(files[0]!.data, own)).toBe(0);
  expect(Buffer.compare(files[1]!.data, model)).toBe(0);
  expect(chosenFile(files, "C:\\Models\\my.model.PKX")).toBe(files[1]);
  // The dot belongs to a folder, so the path has no extension and the first file is taken.
  expect(chosenFile(files, "/home/me/model.dir/pichu")).toBe(files[0]);
  expect(discModelFiles(disc, "Eevee", { file: "pkx_eievui.fsys" })[1]!.name).toBe("eievui.pkx");
  expect(discModelFiles(disc, "Nothing", { file: "pkx_none.fsys" })).toHaveLength(1);
});

test("a model in a shared archive is offered alone", () => {
  const offered = (entry: number) => discModelFiles(disc, "Wes", { file: "people_archive.fsys", entry });
  expect(offered(5)).toEqual([{ name: "rui.dat", data: letters("a field model") }]);
  expect(offered(6)).toEqual([{ name: "Wes.dat", data: letters("another") }]);
  // Reached two ways: the archive holds no id 7, or the path isn't on the disc.
  const missing = "Wes's model isn't on this disc.";
  expect(() => offered(7)).toThrow(missing);
  expect(() => discModelFiles(disc, "Wes", { file: "pkx_wes.fsys" })).toThrow(missing);
});

// Forbidden characters become spaces before trimming, so a name of nothing else ends up empty and
// falls back to `model`. The cut to 80 characters doesn't count `.pkx`.
test.each([
  ["Mr. Mime: the <best>", "Mr. Mime the best.pkx"],
  ["  two\n\tlines  ", "two lines.pkx"],
  ['/\\:*?"<>|', "model.pkx"],
  [null, "model.pkx"],
  ["x".repeat(100), `${"x".repeat(80)}.pkx`],
])("a made model called %j", (label, name) => {
  expect(madeModelName(label)).toBe(name);
});

test.each([
  ["a.FSYS", "Game archive", "fsys"],
  ["pichu.pkx", "Battle model", "pkx"],
  ["rui.dat", "Model", "dat"],
  ["folder.d/name", "Model", ""],
])("the dialog's filter for %s", (file, name, extension) => {
  expect(kindOf(file)).toEqual({ name, extensions: [extension] });
});
