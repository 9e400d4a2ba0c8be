/*
 * Tests the store of imported characters on real temporary folders, together with the conversion
 * and the turning round that rewrite what it keeps. Most tests save a small model, then edit or
 * damage its files directly, as another launcher, a full drive or a cut save would leave them, and
 * check what the store lists afterwards. The default import of fs is there so that one test can
 * replace a function on it.
 */
import fs, {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { smallGlb } from "../../../world/heroes/own/small-glb.ts";
import { stickPersonGlb } from "../../../world/heroes/own/stick-person.ts";
import { BUILDER } from "../builder.ts";
import { convert } from "./convert/convert.ts";
import { currentModel, turnRound } from "./current-model.ts";
import { characterStore, labelOf } from "./store.ts";

/**
 * The clips are replaced with three named ones, so that the roles in these tests have the indices
 * 0 to 2 to choose from.
 */
function newStore() {
  const data = mkdtempSync(join(tmpdir(), "characters-"));
  onTestFinished(() => rmSync(data, { recursive: true }));
  const store = characterStore(data);
  const glb = smallGlb();
  const { pkx, info } = convert(glb);
  info.clips = ["Idle", "Walk", "Run"].map((name) => ({ name, frames: 9 }));
  return { data, store, pkx, save: (file: string) => store.save({ label: labelOf(file), glb, pkx, info }) };
}

// The slug is made from the decomposed label: "é" becomes "e" and an accent mark, and the mark
// turns into a hyphen, hence "poke-mon". A label with no Latin letters or digits comes out empty
// and falls back to "model".
test.each([
  ["Pokémon Trainer.GLB", "Pokémon Trainer", "poke-mon-trainer"],
  ["meebit.vrm", "meebit", "meebit"],
  ["サトシ.glb", "サトシ", "model"],
  [".glb", "Imported model", "imported-model"],
])("%s is kept, listed and removed", async (file, label, slug) => {
  const { store, save, pkx } = newStore();
  const entry = await save(file);
  expect(entry).toMatchObject({ label, id: expect.stringMatching(`^import:${slug}-[0-9a-f]{6}$`) });
  expect(store.list()).toEqual([entry]);
  expect(Buffer.compare(store.readModel(entry.id), pkx)).toBe(0);
  // The elements run in order, so the second removal meets a folder that is already gone and says
  // false.
  expect([await store.remove(entry.id), await store.remove(entry.id), store.list()]).toEqual([
    true,
    false,
    [],
  ]);
  expect(() => store.readModel(entry.id)).toThrow("file is missing. Import it again.");
});

test("what is unfinished or damaged isn't listed, and a save that fails leaves nothing", async () => {
  const { data, store, save, pkx } = newStore();
  const [whole, damaged, bare] = [await save("a"), await save("b"), await save("c")];
  writeFileSync(join(dirname(store.paths(damaged.id).model), "info.json"), "{");
  rmSync(store.paths(bare.id).model);
  // The model is written before the .glb, so the save fails when its unfinished folder already has
  // a file in it, and has to clear that away.
  await expect(store.save({ label: "d", pkx, glb: null as never, info: whole })).rejects.toThrow();
  expect(store.list()).toEqual([whole]);
  // The three are the whole one and the two spoilt ones: a character that isn't listed still keeps
  // its folder.
  expect(readdirSync(join(data, "imported-models"))).toHaveLength(3);
});

test("a save clears away what a cut one left, but no character and no save that may still be running", async () => {
  const { data, store, save } = newStore();
  const directory = join(data, "imported-models");
  const kept = dirname(store.paths((await save("a")).id).model);
  const [cut, running] = [join(directory, "b-000000.part"), join(directory, "c-000000.part")];
  for (const folder of [cut, running]) cpSync(kept, folder, { recursive: true });
  // Eleven minutes is just past the store's limit of ten. The finished character is aged as well,
  // to show that age alone doesn't get a folder removed.
  const earlier = new Date(Date.now() - 11 * 60_000);
  for (const folder of [cut, kept]) utimesSync(folder, earlier, earlier);
  await save("d");
  expect([cut, running, kept].map(existsSync)).toEqual([false, true, true]);
});

test.each(["import:../x", "import:", "import:..", "x"])("%s names no folder", async (id) => {
  const { data, store, save } = newStore();
  await save("a");
  // This folder lies beside the store's own, just where "import:../x" would lead if the name were
  // joined to the path unchecked.
  mkdirSync(join(data, "x"));
  expect(await store.remove(id)).toBe(false);
  expect(() => store.setRoles(id, {})).toThrow("There's no such imported model.");
  expect([existsSync(join(data, "x")), store.list().length]).toEqual([true, 1]);
});

test("only animations that the character has are kept as its roles", async () => {
  const { store, save } = newStore();
  const { id } = await save("a");
  // With three clips index 5 names none, so idle is kept as null while run keeps its 1.
  store.setRoles(id, { idle: 5, run: 1 });
  expect(store.list()[0]!.roles).toEqual({ idle: null, walk: null, run: 1 });
  expect(store.setRoles(id, "junk").roles).toEqual({ idle: null, walk: null, run: null });
});

test("a character stays turned round when it is converted again, and can be turned back", async () => {
  const { data, store, save } = newStore();
  const { id } = await save("a");
  store.setRoles(id, { run: 1 });
  turnRound(data, id);
  const info = join(dirname(store.paths(id).model), "info.json");
  // A version other than the current builder's is what makes the next call convert the character
  // again.
  writeFileSync(info, JSON.stringify({ ...store.list()[0], version: 1 }));
  currentModel(data, id);
  expect(store.list()[0]).toMatchObject({ turned: true, version: BUILDER });
  turnRound(data, id);
  // The entry has this field only when it is true, so turning back makes it disappear and not
  // become false.
  expect(store.list()[0]).not.toHaveProperty("turned");
});

test("turning a character round on a full drive changes nothing of them", async () => {
  const { data, store } = newStore();
  const glb = await stickPersonGlb();
  const { id } = await store.save({ label: "a", glb, ...convert(glb) });
  const files = [store.paths(id).model, join(dirname(store.paths(id).model), "info.json")];
  const before = files.map((file) => readFileSync(file));
  // A folder with something in it, under the temporary name that the description is written to,
  // makes that write fail as a full drive would.
  const inTheWay = `${files[1]}.tmp`;
  mkdirSync(join(inTheWay, "x"), { recursive: true });
  expect(() => turnRound(data, id)).toThrow();
  expect(files.map((file) => readFileSync(file))).toEqual(before);
  // Now the description can be written and the model can't, so the failure comes halfway; the
  // character must still come out as it was.
  renameSync(inTheWay, `${files[0]}.tmp`);
  expect(() => turnRound(data, id)).toThrow();
  expect(Buffer.compare(currentModel(data, id), before[0]!)).toBe(0);
});

test.each([
  ["forward, as they are found to do now without it", 0, undefined],
  ["to the side, where an earlier launcher let them look", Math.PI / 2, undefined],
  ["away from where they are found to", Math.PI, true],
])("a character whom the player had face %s, is converted anew", async (_, faces, turned) => {
  const { data, store } = newStore();
  const glb = await stickPersonGlb();
  const { info, pkx } = convert(glb);
  // The copy keeps the fresh conversion unchanged. The bytes searched for are three big-endian
  // floats of 1, the scale; the turn's z fills the four bytes before them and its y the four
  // before that, hence the 8.
  const earlier = Buffer.from(pkx);
  // The first joint's turn about the vertical, before its scale.
  earlier.writeFloatBE(faces, earlier.indexOf("3f8000003f8000003f800000", "hex") - 8);
  const { id } = await store.save({ label: "a", glb, pkx: earlier, info: { ...info, version: "earlier" } });
  const file = join(dirname(store.paths(id).model), "info.json");
  // All three cases are marked as turned, so the differing results can only come from the way the
  // kept model faces.
  writeFileSync(file, JSON.stringify({ ...store.list()[0], turned: true }));
  expect(Buffer.compare(currentModel(data, id), convert(glb, { turned }).pkx)).toBe(0);
  expect(store.list()[0]!.turned).toBe(turned);
});

test("a character who is turned round while another thread converts it anew stays so", async () => {
  const { data, store, save } = newStore();
  const { id } = await save("a");
  const info = join(dirname(store.paths(id).model), "info.json");
  writeFileSync(info, JSON.stringify({ ...store.list()[0], version: 1 }));
  const { readFileSync: read } = fs;
  // Plays the other thread within this one: the conversion's read of the .glb is the moment at
  // which the character is turned round.
  const reading = vi.spyOn(fs, "readFileSync").mockImplementation((file, options) => {
    if (file === store.paths(id).glb) {
      // The real function goes back before the turn, whose own read of the .glb would otherwise
      // start another turn.
      reading.mockRestore();
      syncBuiltinESMExports();
      turnRound(data, id);
    }
    return read(file, options);
  });
  // Modules that import readFileSync by name see the replacement only after this call, and the
  // real function again only after the one above.
  syncBuiltinESMExports();
  const made = currentModel(data, id);
  expect(store.list()).toMatchObject([{ turned: true, version: BUILDER }]);
  const { pkx } = convert(smallGlb(), { turned: true });
  // Both the model handed back and the one on disk must be the turned one, not the one whose
  // conversion began first.
  expect([made, store.readModel(id)].map((model) => Buffer.compare(model, pkx))).toEqual([0, 0]);
});

test("a character that another launcher converted is converted again, and keeps what the player chose", async () => {
  const { data, store, save } = newStore();
  const { id, created } = await save("a");
  store.setRoles(id, { run: 1 });
  const info = join(dirname(store.paths(id).model), "info.json");
  // The old warning shows which fields come from the new conversion: warnings are replaced, while
  // the label and the creation date stay.
  const old = { ...JSON.parse(readFileSync(info, "utf8")), version: 1, warnings: ["It is upside down."] };
  writeFileSync(info, JSON.stringify(old));
  writeFileSync(store.paths(id).model, "old");
  expect(Buffer.compare(currentModel(data, id), convert(smallGlb()).pkx)).toBe(0);
  expect(store.list()).toMatchObject([{ id, label: "a", created, version: BUILDER }]);
  expect(store.list()[0]!.warnings).not.toContain("It is upside down.");
  expect(store.readModel(id)).toEqual(currentModel(data, id));
});
