import { stat } from "node:fs/promises";
import { dirname } from "node:path";
import { dialog, type MessageBoxOptions, type OpenDialogOptions, type SaveDialogOptions } from "electron";
import type { Sender } from "./bridge.ts";
import { config, trySaveConfig } from "./preferences.ts";

/** The system's dialogs, over the window whose page asked. */

type Question = {
  message: string;
  detail: string;
  /** The button that goes on. */
  button: string;
  type?: MessageBoxOptions["type"];
  /** Nothing is lost by going on, so Enter does. */
  expected?: boolean;
};

const DOUBLE_CLICK = 1000;
/** The questions that are open, by their words, and since when. */
const asking = new Map<string, number>();

/** Null for the second half of a double click, which asks nothing a second time. */
async function once<Answer>(question: string, ask: () => Promise<Answer>): Promise<Answer | null> {
  const now = performance.now();
  if (now - (asking.get(question) ?? Number.NEGATIVE_INFINITY) < DOUBLE_CLICK) return null;
  asking.set(question, now);
  try {
    return await ask();
  } finally {
    asking.delete(question);
  }
}

/** The index of the button that the player pressed. */
export async function pressed({ window }: Sender, options: MessageBoxOptions): Promise<number> {
  const answer = await once(options.message, () =>
    window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options),
  );
  return answer?.response ?? options.cancelId ?? 0;
}

/** Asks before something is replaced or removed; Cancel is what Enter and Escape answer. */
export async function confirmed(
  sender: Sender,
  { message, detail, button, type = "warning", expected = false }: Question,
): Promise<boolean> {
  const buttons = ["Cancel", button];
  const options: MessageBoxOptions = {
    type,
    message,
    detail,
    buttons,
    defaultId: Number(expected),
    cancelId: 0,
  };
  return (await pressed(sender, options)) === 1;
}

/** A Mac never shows the title of a file dialog, but a message in it. */
const titled = <Options extends OpenDialogOptions | SaveDialogOptions>(options: Options): Options => ({
  message: options.title,
  ...options,
});

/** Undefined once it is gone: Windows would take its name for the file's. */
async function lastFolder(kind: string): Promise<string | undefined> {
  const folder = config.lastFolders[kind];
  return folder && (await stat(folder).catch(() => null))?.isDirectory() ? folder : undefined;
}

/** The files or folders that the player chose; none when they cancelled. */
export async function choosePaths({ window }: Sender, asked: OpenDialogOptions): Promise<string[]> {
  // A title can name more than the kind, such as the song that a file is for.
  const kind = asked.filters?.[0]?.name ?? asked.title ?? "";
  // Electron would open Downloads every time.
  const options = titled({ defaultPath: await lastFolder(kind), ...asked });
  const answer = await once(options.title ?? "", () =>
    window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options),
  );
  const chosen = answer && !answer.canceled ? answer.filePaths : [];
  const folder = chosen[0] && dirname(chosen[0]);
  if (folder && folder !== config.lastFolders[kind]) {
    config.lastFolders = { ...config.lastFolders, [kind]: folder };
    trySaveConfig();
  }
  return chosen;
}

/** Where the player wants a file saved, or null when they cancelled. */
export async function chooseSavePath({ window }: Sender, asked: SaveDialogOptions): Promise<string | null> {
  const options = titled(asked);
  const answer = await once(options.title ?? "", () =>
    window ? dialog.showSaveDialog(window, options) : dialog.showSaveDialog(options),
  );
  return (!answer?.canceled && answer?.filePath) || null;
}
