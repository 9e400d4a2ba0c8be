// biome-ignore-all lint/suspicious/noTemplateCurlyInString: electron-builder fills these in.
import { join } from "node:path";
import { build, type Configuration } from "electron-builder";
import { readRecord } from "../src/main/files.ts";
import { textOf } from "../src/rules/values.ts";
import { buildLauncher } from "./build.ts";
import { BESIDE_ARCHIVE, IN_ARCHIVE } from "./package-contents.ts";
import { ROOT } from "./setup.mjs";

/**
 * `npm run package`: the launcher as players get it, for the system it runs on, into `release`.
 * Electron's program is downloaded for it.
 */

const published = readRecord(join(ROOT, "src/integrations/data/publishing.json"));
const [owner, repo] = textOf(published?.repository).split("/");

const configuration: Configuration = {
  appId: "launcher.quarn",
  productName: "Quarn Launcher",
  directories: { app: "dist", output: "release", buildResources: "tools" },
  icon: "tools/icon.png",
  files: [...IN_ARCHIVE, "!**/*.map"],
  extraResources: BESIDE_ARCHIVE.map((name) => ({ from: `dist/${name}`, to: name })),
  asar: true,
  npmRebuild: false,
  // Gives the package its app-update.yml, without which it has no updates, and writes the feed's files.
  publish: owner && repo ? { provider: "github", owner, repo } : null,
  electronFuses: {
    runAsNode: false,
    // The launcher keeps no cookies, and a Mac would ask for the Keychain.
    enableCookieEncryption: false,
    enableNodeOptionsEnvironmentVariable: false,
    enableNodeCliInspectArguments: false,
    enableEmbeddedAsarIntegrityValidation: true,
    onlyLoadAppFromAsar: true,
    grantFileProtocolExtraPrivileges: false,
    // Setting fuses breaks the signature, without which Apple Silicon ends the program at once.
    resetAdHocDarwinSignature: true,
  },
  win: { target: ["nsis", "portable"] },
  nsis: { oneClick: false, perMachine: false, artifactName: "Quarn-Launcher-Setup-${version}.${ext}" },
  portable: {
    artifactName: "Quarn-Launcher-Portable-${version}.${ext}",
    // A folder for each start: a second one would remove the files that the first runs from.
    unpackDirName: true,
  },
  linux: {
    target: "AppImage",
    category: "Game",
    artifactName: "Quarn-Launcher-${version}-${arch}.${ext}",
    // Left out, the desktop entry says --no-sandbox.
    executableArgs: [],
  },
  mac: {
    ...(!process.env.CSC_LINK && !process.env.CSC_NAME && { identity: "-" }),
    target: [
      { target: "dmg", arch: ["x64", "arm64"] },
      { target: "zip", arch: ["x64", "arm64"] },
    ],
    category: "public.app-category.games",
    artifactName: "Quarn-Launcher-${version}-${arch}.${ext}",
  },
};

await buildLauncher();
await build({ projectDir: ROOT, config: configuration, publish: "never" });
