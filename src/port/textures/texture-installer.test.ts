/*
 * Runs the HD texture installer as a real child process and checks what it leaves on the drive. A
 * local server hands out small zip archives, `install` starts the command that the launcher would
 * start, and the tests then read the textures folder, the printed lines and the server's list of
 * requests. Most cases set up a state first, such as a cut-off download, a player's own images, a
 * link or a full drive, and install over it. The order of installs within a test matters, as each
 * one works on what the last left. Folder and server are new for each test.
 */
import { execFile } from "node:child_process";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { promisify } from "node:util";
import { crc32 } from "node:zlib";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { makeTexturePack, makeZip, serveArchive } from "../../../world/port/downloads.ts";
import { startServer, type WorldServer } from "../../../world/servers/server.ts";
import { useFolders } from "../../main/folders.ts";
import { pbrTextureCommand } from "../commands.ts";
import { pbrTexturesInstalled, type TexturePack } from "./texture-packs.ts";

let folder: string;
let server: WorldServer;
// Made anew before each test because the tests compare whole folder listings and count requests:
// one leftover file or an earlier download would change the result.
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "installer-"));
  useFolders({ resources: join(dirname(fileURLToPath(import.meta.url)), "../../..") });
  server = await startServer();
});
afterEach(async () => {
  await server.close();
  rmSync(folder, { recursive: true });
});

/**
 * The promise rejects when the command exits with an error, and Node's message for that includes
 * what was written to stderr. That is how the tests below can match the installer's own words with
 * `toThrow`. Trimming first makes the last printed line the last entry.
 */
async function install(pack: TexturePack): Promise<string[]> {
  // `process.env` is read at each call, so a variable that a test stubs beforehand reaches the
  // child process too.
  const { command, args, cwd, env } = pbrTextureCommand(folder, "linux", process.env, pack);
  const { stdout } = await promisify(execFile)(command, args, { cwd, env });
  return stdout.trim().split("\n");
}

const textures = () => join(folder, "textures");
/**
 * Sorted, as the order in which a folder is listed depends on the file system. Names that start
 * with a dot are listed as well.
 */
const inPack = (pack: TexturePack) => readdirSync(join(textures(), pack.folder)).sort();

test("a pack in parts is installed with its patch; later only a new patch is downloaded", async () => {
  const pack = makeTexturePack(server, "pack", ["a.png", "b.png"], ["deep/c.png"]);
  const patch = { version: "2", ...serveArchive(server, "/patch.zip", makeZip({ "pack/b.png": "better" })) };
  // An earlier game version that had the textures was deleted.
  symlinkSync(join(folder, "gone"), textures());
  const said = await install({ ...pack, patch });
  // One total spans both parts of the pack and the patch, so progress doesn't start over with each
  // archive.
  expect(said).toContain(`Texture download: ${pack.size + patch.size}/${pack.size + patch.size} bytes`);
  // The patch's image counts on its own: a.png, b.png and deep/c.png make three, and the patch's
  // b.png is the fourth, though three images are on the drive in the end.
  expect(said).toContain("Installing HD textures: 4/4");
  expect(said.at(-1)).toBe("Installed 4 textures");
  expect(inPack(pack)).toEqual([".files", ".release", "a.png", "b.png", "deep"]);
  expect(readFileSync(join(textures(), "pack/b.png"), "utf8")).toBe("better");
  // The dead link has given way to a real folder, and no archive or half unpacked folder is left
  // beside the pack.
  expect(readdirSync(textures())).toEqual(["pack"]);
  expect(pbrTexturesInstalled(folder, pack)).toBe(true);

  // This archive names its image without the pack's folder, unlike the first patch with its
  // pack/b.png. Both forms must land inside the pack.
  const next = { version: "3", ...serveArchive(server, "/next.zip", makeZip({ "a.png": "best" })) };
  await install({ ...pack, patch: next });
  expect(readFileSync(join(textures(), "pack/a.png"), "utf8")).toBe("best");
  expect(JSON.parse(readFileSync(join(textures(), "pack/.release"), "utf8"))).toEqual({
    sha256: pack.sha256,
    patch: next.sha256,
  });
  // Two installs, but one request for the first part: the second install found the pack's hash in
  // .release and fetched just the patch.
  expect(server.count("/pack-0.zip")).toBe(1);
});

test("a broken download goes on, and a wrong or unsafe one leaves the installed pack alone", async () => {
  const archive = makeZip({ "pack/a.png": "image a.png" });
  const pack = { ...makeTexturePack(server, "pack"), ...serveArchive(server, "/pack-0.zip", archive) };
  // The first answer breaks off after 20 bytes and the second is whole, so the installer has to
  // ask twice within one run.
  server.serve("/pack-0.zip", [{ body: archive, breakAfter: 20 }, { body: archive }]);
  // The power went before all of an earlier download was on the drive.
  mkdirSync(textures());
  // As long as the real archive and under its name, but filled with zeros: a file's length must
  // not be enough to take it for a finished download.
  writeFileSync(join(textures(), `.pack-${pack.sha256.slice(0, 16)}.zip`), Buffer.alloc(archive.length));
  // An earlier release's pack was never downloaded to its end.
  writeFileSync(join(textures(), ".pack-0123456789abcdef.part"), "gigabytes");
  const stuck = ".pack-fedcba9876543210.part";
  // A folder where a file is expected. It is still there after the install below, which shows that
  // a leftover that can't be cleared away doesn't stop a pack.
  mkdirSync(join(textures(), stuck));
  await install(pack);
  expect(server.requests[1]?.headers.range).toBe("bytes=20-");
  expect(readdirSync(textures())).toEqual([stuck, "pack"]);

  writeFileSync(join(folder, "outside.png"), "mine");
  // Counted from the textures folder, pack/../../outside.png climbs to the file written just
  // above, which must keep its text.
  const unsafe = serveArchive(server, "/unsafe.zip", makeZip({ "pack/../../outside.png": "theirs" }));
  await expect(install({ ...pack, ...unsafe })).rejects.toThrow("has a file outside its folder");
  // The hash has to differ from the installed pack's, or there would be nothing to download and
  // the 404 wouldn't be met.
  await expect(install({ ...pack, sha256: "0".repeat(64), url: server.url("/none") })).rejects.toThrow(
    "The HD texture download returned HTTP 404.",
  );
  expect(readFileSync(join(folder, "outside.png"), "utf8")).toBe("mine");
  expect(pbrTexturesInstalled(folder, pack)).toBe(true);
  expect(existsSync(join(textures(), "pack/a.png"))).toBe(true);
});

test.each(["arrives", "is unpacked"])(
  "a drive that gets full while a pack %s has its room back, and the pack of before",
  async (state) => {
    await install(makeTexturePack(server, "pack", ["a.png"]));
    // Two parts, so that the failure strikes when the first has already taken room that must be
    // given back.
    const pack = makeTexturePack(server, "pack", ["b.png"], ["c.png"]);
    // The file whose opening fails: the second part's download, named by the first 16 digits of
    // its hash, or the temporary file of c.png, the image in that part.
    const last = state === "arrives" ? `.pack-${pack.parts![1]!.sha256.slice(0, 16)}.part` : ".c.png.new";
    // Python runs this before the installer.
    const full = `import errno, pathlib
whole = pathlib.Path.open
def opened(path, mode="r", **options):
    if "b" in mode and path.name == "${last}":
        whole(path, mode).close()
        raise OSError(errno.ENOSPC, "No space left on device")
    return whole(path, mode, **options)
pathlib.Path.open = opened
`;
    // Python imports a module of this name at startup if its path has one. The replaced `open`
    // creates the file before it raises, so there is an empty leftover to clear away too.
    writeFileSync(join(folder, "sitecustomize.py"), full);
    vi.stubEnv("PYTHONPATH", folder);
    onTestFinished(() => void vi.unstubAllEnvs());
    await expect(install(pack)).rejects.toThrow("No space left on device");
    expect(readdirSync(textures())).toEqual(["pack"]);
    expect(inPack(pack)).toContain("a.png");
  },
);

test("a folder that the player put in the pack's place stays beside it", async () => {
  const pack = makeTexturePack(server, "pack", ["a.png"]);
  mkdirSync(join(textures(), "pack"), { recursive: true });
  writeFileSync(join(textures(), "pack/a.png"), "mine");
  await install(pack);
  // "pack" sorts before any longer name that begins with it, so the second entry is the folder set
  // aside.
  const [installed, own] = readdirSync(textures()).sort();
  expect(installed).toBe("pack");
  expect(readFileSync(join(textures(), own!, "a.png"), "utf8")).toBe("mine");
});

test("what the player has added to a pack, or changed in it, outlives the next one and its patch", async () => {
  const pack = makeTexturePack(server, "pack", ["a.png", "b.png", "c.png"]);
  await install(pack);
  const write = (name: string) => {
    mkdirSync(dirname(join(textures(), "pack", name)), { recursive: true });
    writeFileSync(join(textures(), "pack", name), `own ${name}`);
  };
  write("b.png");
  // Patches a.png, which is still the launcher's, and b.png, which the player has changed. Just
  // the second must be kept aside.
  const patch = {
    version: "2",
    ...serveArchive(server, "/patch.zip", makeZip({ "a.png": "", "b.png": "" })),
  };
  await install({ ...pack, patch });
  write("c.png");
  write("logo/d.png");
  await install(makeTexturePack(server, "pack", ["e.png"]));
  expect(inPack(pack)).toEqual([".files", ".release", "e.png"]);
  // The patch and the next pack may each set images aside, so this gathers them from every folder
  // whose name starts that way.
  const own = readdirSync(textures(), { recursive: true, encoding: "utf8" }).filter((name) =>
    /^pack \(yours.*png$/.test(name),
  );
  expect(own.map((name) => readFileSync(join(textures(), name), "utf8")).sort()).toEqual([
    "own b.png",
    "own c.png",
    "own logo/d.png",
  ]);
});

test("what the player has put into a pack that was half unpacked stays", async () => {
  const half = join(textures(), ".pack-new");
  mkdirSync(half, { recursive: true });
  // The list tells whose each file is: a.png matches its checksum, .b.png.new is the cut-off start
  // of the listed b.png, and .own.png.new belongs to no listed image, so it must be the player's.
  for (const [name, text] of Object.entries({
    ".files": `${crc32("arrived").toString(16).padStart(8, "0")} a.png\n00000000 b.png\n`,
    "a.png": "arrived",
    ".b.png.new": "arriv",
    ".own.png.new": "own",
  }))
    writeFileSync(join(half, name), text);
  await install(makeTexturePack(server, "pack", ["a.png"]));
  const [pack, own, ...others] = readdirSync(textures()).sort();
  expect([pack, others]).toEqual(["pack", []]);
  expect(readdirSync(join(textures(), own!))).toEqual([".own.png.new"]);
});

test("a pack that the player keeps elsewhere, and has linked, gives way to each new one", async () => {
  await install(makeTexturePack(server, "pack", ["a.png"]));
  renameSync(join(textures(), "pack"), join(folder, "elsewhere"));
  symlinkSync(join(folder, "elsewhere"), join(textures(), "pack"));
  // The first round meets the link, the second what the first has put there.
  for (const name of ["b.png", "c.png"]) await install(makeTexturePack(server, "pack", [name]));
  expect(readdirSync(textures())).toEqual(["pack"]);
  // The old image is still in the linked folder: replacing the pack must not empty the folder
  // behind the link.
  expect(readdirSync(join(folder, "elsewhere"))).toContain("a.png");
});

test("a pack linked to another drive takes its patch, and an image that the player has changed there stays", async () => {
  // On Linux /dev/shm is a file system of its own, where a rename from the temporary folder fails
  // and files have to be copied. Without it a plain folder stands in, which tests the link alone.
  const drive = existsSync("/dev/shm") ? mkdtempSync("/dev/shm/drive-") : join(folder, "drive");
  onTestFinished(() => rmSync(drive, { recursive: true }));
  const pack = makeTexturePack(server, "pack", ["a.png"]);
  await install(pack);
  cpSync(join(textures(), "pack"), drive, { recursive: true });
  rmSync(join(textures(), "pack"), { recursive: true });
  symlinkSync(drive, join(textures(), "pack"));
  writeFileSync(join(drive, "a.png"), "mine");
  const patch = { version: "2", ...serveArchive(server, "/patch.zip", makeZip({ "a.png": "better" })) };
  await install({ ...pack, patch });
  expect(readFileSync(join(drive, "a.png"), "utf8")).toBe("better");
  // The player's image is set aside next to the link, not on the drive that it leads to.
  const [, own] = readdirSync(textures()).sort();
  expect(readFileSync(join(textures(), own!, "a.png"), "utf8")).toBe("mine");
});

test.each(["a patch", "the next pack"])(
  "of a pack that an older launcher installed, %s leaves only what the player has changed",
  async (next) => {
    const pack = makeTexturePack(server, "pack", ["a.png", "b.png", "c.png"]);
    await install(pack);
    const file = (name: string) => join(textures(), "pack", name);
    rmSync(file(".files"));
    // Without .files, times decide. Two hours ahead is well past the one hour of grace that
    // `isUnpacked` in texture-packs.ts gives for copying a pack.
    const later = new Date(Date.now() + 2 * 3_600_000);
    writeFileSync(file("b.png"), "mine");
    utimesSync(file("b.png"), later, later);
    const images = { "a.png": "better", "b.png": "better" };
    const patch = { version: "2", ...serveArchive(server, "/patch.zip", makeZip(images)) };
    await install(
      next === "a patch" ? { ...pack, patch } : makeTexturePack(server, "pack", ["a.png", "d.png"]),
    );
    const [, own, ...others] = readdirSync(textures()).sort();
    expect([readdirSync(join(textures(), own!)), others]).toEqual([["b.png"], []]);

    // What the patch didn't touch is known as the launcher's too.
    await install(makeTexturePack(server, "pack", ["e.png"]));
    // After the patch, c.png had no part in it and .files had been deleted, yet it goes with the
    // old pack instead of being set aside as the player's.
    expect(inPack(pack)).toEqual([".files", ".release", "e.png"]);
    expect(readdirSync(textures())).toHaveLength(2);
  },
);
