/** What a Mac still needs to build the game, told to the player. */

export type Requirement = {
  id: "apple" | "apple-linker" | "cmake" | "python" | "llvm" | "rosetta";
  label: string;
  ready: boolean;
  /** What Homebrew calls it; the launcher's own tools supply it. Without one it is Apple's. */
  package?: string;
  problem?: string;
  optional?: boolean;
};

export type Inspection = {
  checked: boolean;
  homebrew: boolean;
  /** The SDK to build with, or empty. */
  sdkPath: string;
  requirements: readonly Requirement[];
};

export type MacReport = Inspection & {
  ready: boolean;
  mode: "system" | "missing";
  /** The launcher brings its own tools, so that only Apple's are the player's to install. */
  managed: boolean;
  needsHomebrew: boolean;
  /** What to run in Terminal, one command a line. */
  commands: string;
  message: string;
};

const UNCHECKED: Inspection = { checked: false, homebrew: false, sdkPath: "", requirements: [] };

const APPLE_COMMANDS: Partial<Record<Requirement["id"], string>> = {
  apple: "xcode-select --install",
  // The old tools hide the update: removed, the newest that this macOS takes are installed.
  "apple-linker": "sudo rm -rf /Library/Developer/CommandLineTools && xcode-select --install",
  rosetta: "softwareupdate --install-rosetta",
};

export const isMissing = ({ ready, optional }: Requirement): boolean => !ready && !optional;

export function report(inspection: Inspection | null, managed: boolean): MacReport {
  const found = inspection ?? UNCHECKED;
  const missing = found.requirements.filter(isMissing);
  const ready = found.checked && !missing.length;
  const packages = managed ? [] : missing.flatMap((item) => item.package ?? []);
  const apple = Object.entries(APPLE_COMMANDS).filter(([id]) => missing.some((item) => item.id === id));
  const commands = apple.map(([, command]) => command);
  if (packages.length) commands.push(`brew install ${packages.join(" ")}`);
  return {
    ...found,
    ready,
    mode: ready ? "system" : "missing",
    managed,
    needsHomebrew: packages.length > 0 && !found.homebrew,
    commands: commands.join("\n"),
    message: found.checked
      ? sentence(missing, managed)
      : "Check the tools needed to prepare your game on this Mac.",
  };
}

function sentence(missing: Requirement[], managed: boolean): string {
  if (!missing.length) return "Mac tools are ready.";
  const toInstall = managed ? missing.filter((item) => !item.package) : missing;
  if (toInstall.length) {
    const labels = toInstall.map(({ label }) => label).join(", ");
    return `Install ${labels} to continue. Open Mac setup help in Step 1.`;
  }
  const failed = missing.map(({ label, problem }) => (problem ? `${label} (${problem})` : label)).join("; ");
  return `The downloaded build tools did not run: ${failed}. Try again, and if it happens again, share the activity log.`;
}
