import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { prependWindowsPath } from "../../main/programs/windows-path.ts";
import { foreignLetters } from "../../port/path-problems.ts";
import { lastInspection, environment as macEnvironment } from "./mac-tools.ts";
import { privateReady, rootFor, topFolder } from "./tool-files.ts";

/** The environment of every program that uses the build tools, the game among them. Always a new record. */

type Environment = NodeJS.ProcessEnv;

/** Another Python's settings make the tools' own Python load foreign modules and crash. */
const HOST_PYTHON = new Set([
  "PYTHONHOME",
  "PYTHONPATH",
  "PYTHONSTARTUP",
  "PYTHONUSERBASE",
  "PYTHONNOUSERSITE",
]);

const forward = (path: string): string => path.replaceAll("\\", "/");

/** The port's build reads `TEKO_CLANG` as shell words, so the path, which may hold a space, is quoted. */
const zigCompiler = (zig: string): Environment => ({
  TEKO_CLANG: `"${forward(zig)}" clang`,
  TEKO_CLANG_INC: `${forward(zig).replace(/[^/]*$/, "")}lib/include`,
});

/** Runs also where zig doesn't, such as on Windows 7. */
const llvmMingwCompiler = (folder: string): Environment => ({
  TEKO_CLANG: `"${forward(folder)}/bin/clang-19.exe"`,
  TEKO_CLANG_INC: `${forward(folder)}/lib/clang/19/include`,
});

function withoutHostPython(environment: Environment): Environment {
  const kept = Object.entries(environment).filter(([name]) => !HOST_PYTHON.has(name.toUpperCase()));
  return { ...Object.fromEntries(kept), PYTHONNOUSERSITE: "1" };
}

function hasContent(file: string): boolean {
  try {
    const status = statSync(file);
    return status.isFile() && status.size > 0;
  } catch {
    return false;
  }
}

/**
 * Names a certificate bundle that holds certificates. Windows tools once came with an empty one, and their
 * Python then trusted only what Windows happened to have cached. The player's own bundle always wins.
 */
function withCertificates(environment: Environment, msys: string, target: string): Environment {
  const key = Object.keys(environment).find((name) => name.toUpperCase() === "SSL_CERT_FILE");
  if (key && hasContent(environment[key] ?? "")) return environment;
  const bundle = [
    join(msys, target, "etc", "ssl", "cert.pem"),
    join(msys, "mingw64", "etc", "ssl", "cert.pem"),
    join(msys, "usr", "ssl", "certs", "ca-bundle.crt"),
  ].find(hasContent);
  if (!bundle) return environment;
  const others = Object.entries(environment).filter(([name]) => name !== key);
  return { ...Object.fromEntries(others), SSL_CERT_FILE: bundle };
}

function linuxEnvironment(prefix: string, base: Environment): Environment {
  const before = (name: string, path: string) => ({ [name]: [path, base[name]].filter(Boolean).join(":") });
  return {
    ...base,
    ...before("PATH", `${prefix}/bin`),
    ...before("CMAKE_PREFIX_PATH", prefix),
    ...before("PKG_CONFIG_PATH", `${prefix}/lib/pkgconfig`),
    ...before("CPATH", `${prefix}/include`),
    ...before("LIBRARY_PATH", `${prefix}/lib`),
    CC: `${prefix}/bin/gcc`,
    CXX: `${prefix}/bin/g++`,
    // Make can't quote its own path in the commands it runs itself with; the search path finds it.
    MAKE: "make",
    TEKO_SDL_INC: `${prefix}/include/SDL2`,
    ...zigCompiler(`${prefix}/zig/zig`),
  };
}

/** The compiler keeps its own files there between its steps, and reads only what the system's code page has. */
function withReadableTemporary(environment: Environment, msys: string): Environment {
  const own = `${msys}\\tmp`;
  const unreadable = Object.entries(environment).filter(
    ([name, folder]) => /^te?mp$/i.test(name) && foreignLetters(folder ?? "").length,
  );
  if (foreignLetters(own).length) return environment;
  return { ...environment, ...Object.fromEntries(unreadable.map(([name]) => [name, own])) };
}

function windowsEnvironment(msys: string, base: Environment): Environment {
  const clean = withReadableTemporary(withCertificates(withoutHostPython(base), msys, "mingw64"), msys);
  return {
    ...prependWindowsPath(clean, [`${msys}\\mingw64\\bin`, `${msys}\\usr\\bin`]),
    MSYS2_ROOT: msys,
    MSYSTEM: "MINGW64",
    CHERE_INVOKING: "1",
  };
}

function macBuildEnvironment(root: string | null, base: Environment): Environment {
  const prefix = root && join(root, "env");
  const bin = prefix && join(prefix, "bin");
  const tools: Environment =
    bin && existsSync(bin)
      ? {
          ...macEnvironment({ ...base, TEKO_BUILD_TOOLS_BIN: bin }),
          ...zigCompiler(`${prefix}/zig/zig`),
          TEKO_OBJCOPY: `${bin}/llvm-objcopy`,
          TEKO_NM: `${bin}/llvm-nm`,
          TEKO_LLD: `${bin}/ld.lld`,
        }
      : macEnvironment(base);
  const sdk = lastInspection()?.sdkPath;
  return sdk ? { ...tools, SDKROOT: sdk } : tools;
}

/** The environment around the tools in `root`; without them the given one, apart from macOS's search path. */
export function environmentAtRoot(
  root: string | null,
  base: Environment = process.env,
  platform: string = process.platform,
): Environment {
  if (platform === "darwin") return macBuildEnvironment(root, base);
  const own = platform === "win32" && base.TEKO_MSYS2_ROOT;
  if (own) return windowsEnvironment(own, base);
  const top = root && join(root, topFolder(platform));
  if (!top || !existsSync(top)) return { ...base };
  return platform === "win32"
    ? { ...windowsEnvironment(top, base), ...llvmMingwCompiler(`${top}/llvm-mingw`) }
    : linuxEnvironment(top, base);
}

export const environment = (
  data: string,
  base: Environment = process.env,
  platform: string = process.platform,
): Environment =>
  environmentAtRoot(privateReady(data, platform) ? rootFor(data, platform) : null, base, platform);
