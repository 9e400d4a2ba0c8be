// biome-ignore-all lint/suspicious/noTemplateCurlyInString: electron-builder fills these in.
import type { Configuration } from "electron-builder";

/** What of a built launcher goes into its package, and where. */

const IN_ARCHIVE = ["main.cjs", "updater.cjs", "preload.cjs", "package.json", "page", "workers"];

/** Programs outside the launcher read some of these, so they lie beside its archive and not in it. */
const BESIDE_ARCHIVE = ["data", "scripts", "changelog.json", "LICENSES.txt"];

function releasesOf(repository: string): Configuration["publish"] {
  const [owner, repo] = repository.split("/");
  return owner && repo ? { provider: "github", owner, repo } : null;
}

/** Whether a certificate is named for a Mac's package: a Mac accepts a new version only from the same signer. */
const signedForMac = Boolean(process.env.CSC_LINK || process.env.CSC_NAME);

/** `repository` is "owner/name", where the releases are published; empty for a launcher without updates. */
export const configuration = (repository: string): Configuration => ({
  appId: "launcher.quarn",
  productName: "Quarn Launcher",
  directories: { app: "dist", output: "release", buildResources: "tools" },
  icon: "tools/icon.png",
  files: [...IN_ARCHIVE, "!**/*.map"],
  extraResources: BESIDE_ARCHIVE.map((name) => ({ from: `dist/${name}`, to: name })),
  asar: true,
  // By the second, a Linux desktop finds the window's icon.
  extraMetadata: { signedForMac, desktopName: "teko-launcher.desktop" },
  // The bundles hold every library, so there are no packages to collect or rebuild.
  beforeBuild: () => false,
  // Gives the package its app-update.yml, without which it has no updates, and writes the feed's files.
  publish: releasesOf(repository),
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
  // Its start program needs no library. The usual one, of 2019, needs libfuse.so.2, which no system brings any more.
  toolsets: { appimage: "1.0.3" },
  linux: {
    target: "AppImage",
    category: "Game",
    artifactName: "Quarn-Launcher-${version}-${arch}.${ext}",
  },
  mac: {
    ...(!signedForMac && { identity: "-" }),
    target: [
      { target: "dmg", arch: ["x64", "arm64"] },
      { target: "zip", arch: ["x64", "arm64"] },
    ],
    category: "public.app-category.games",
    minimumSystemVersion: "13.0",
    artifactName: "Quarn-Launcher-${version}-${arch}.${ext}",
  },
});
