/** The world's own converters: the port's for Battle Revolution, and the launcher's for the 3DS games. */
import { readFileSync } from "node:fs";
import { under } from "../files.ts";

/**
 * Opens both converters' scripts. Without the UTF-8 line, printing the é of "Pokémon" could fail
 * where standard output has a narrower encoding.
 */
const START = `import sys

sys.dont_write_bytecode = True
sys.stdout.reconfigure(encoding="utf-8")
from world_media import copy, make_models, read_files, write
`;

/**
 * The shared files are spread last, so they replace any of the same name in `files`. Each script
 * imports `world_media`, which must therefore lie beside it.
 */
const inFolder = (folder: string, files: Record<string, string>) =>
  under(folder, {
    ...files,
    "world_media.py": readFileSync(new URL("./converter/world_media.py", import.meta.url), "utf8"),
    "cries.py": '"""Its being here tells the launcher that cries are made too."""\n',
    "remade.json": '{ "remade": {} }\n',
  });

export const pbrConverter = () =>
  inFolder("tools/pbr2pkx", {
    "make_models.py": `${START}
disc, work, *numbers = sys.argv[1:]
print("Reading your Battle Revolution disc", flush=True)
make_models(read_files(disc), work, numbers)
`,
  });

/**
 * The doubled backslash leaves `\n` for Python to read inside its bytes literal. `item_icons.py`
 * takes exactly two arguments, and unpacking fails on any other count.
 */
export const usumConverter = () =>
  inFolder("3ds2pkx", {
    "make_models.py": `${START}
rom, work, *numbers = sys.argv[1:]
print("Reading your 3DS Pokémon ROM", flush=True)
files = read_files(rom)
make_models(files, work, numbers)
copy(files, "beside", work + "/models")
`,
    "item_icons.py": `${START}
rom, out = sys.argv[1:]
copy(read_files(rom), "items", out)
write(out + "/item-icons-version.txt", b"1\\n")
`,
  });
