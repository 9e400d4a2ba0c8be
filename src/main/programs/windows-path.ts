type Environment = NodeJS.ProcessEnv;

const isPath = (name: string) => name.toUpperCase() === "PATH";

/** The search path under whichever spelling the environment has it; Windows itself writes `Path`. */
function windowsPath(environment: Environment): string {
  if (typeof environment.PATH === "string") return environment.PATH;
  return environment[Object.keys(environment).find(isPath) ?? "PATH"] ?? "";
}

/**
 * A copy with exactly one `PATH`, the folders first. A child given both `PATH` and `Path` gets only
 * `PATH`, and without System32 in it the command prompt can't run its own commands.
 */
export function prependWindowsPath(environment: Environment, folders: string[]): Environment {
  const others = Object.entries(environment).filter(([name]) => !isPath(name));
  const path = [...folders, windowsPath(environment)].filter(Boolean).join(";");
  return { ...Object.fromEntries(others), PATH: path };
}
