import { writeFiles } from "../files.ts";

/** A folder that holds a game's setup files, and with `built` its executable: no port's history, nothing to run. */
export function makeCheckout(root: string, { game = "colosseum", built = false } = {}): string {
  return writeFiles(root, {
    "build.sh": "",
    "run.sh": "",
    "tools/befix.py": "",
    [`deps/${game}-decomp/configure.py`]: "",
    ...(built && { [`build/${game}`]: "the game" }),
  });
}
