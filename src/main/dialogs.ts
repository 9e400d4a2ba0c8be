import { dialog, type MessageBoxOptions, type OpenDialogOptions, type SaveDialogOptions } from "electron";
import type { Sender } from "./bridge.ts";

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

/** The index of the button that the player pressed. */
export async function pressed({ window }: Sender, options: MessageBoxOptions): Promise<number> {
  const answer = await (window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options));
  return answer.response;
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

const DOUBLE_CLICK = 1000;
/** When each window asked for the file that its player is choosing. */
const choosing = new Map<Sender["window"], number>();

/** Null when the player cancelled, and for the second half of a double click, which opens no second dialog. */
async function chosen<Answer extends { canceled: boolean }>(
  { window }: Sender,
  open: () => Promise<Answer>,
): Promise<Answer | null> {
  const now = performance.now();
  if (now - (choosing.get(window) ?? Number.NEGATIVE_INFINITY) < DOUBLE_CLICK) return null;
  choosing.set(window, now);
  try {
    const answer = await open();
    return answer.canceled ? null : answer;
  } finally {
    choosing.delete(window);
  }
}

/** The files or folders that the player chose; none when they cancelled. */
export async function choosePaths(sender: Sender, options: OpenDialogOptions): Promise<string[]> {
  const { window } = sender;
  const open = () => (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options));
  return (await chosen(sender, open))?.filePaths ?? [];
}

/** Where the player wants a file saved, or null when they cancelled. */
export async function chooseSavePath(sender: Sender, options: SaveDialogOptions): Promise<string | null> {
  const { window } = sender;
  const open = () => (window ? dialog.showSaveDialog(window, options) : dialog.showSaveDialog(options));
  return (await chosen(sender, open))?.filePath || null;
}
