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

/** What the open dialogs ask. */
const open = new Set<string>();

/** A button can be pressed twice before its dialog covers it: the second press is answered as if cancelled at once. */
async function once<Answer>(
  question: string,
  cancelled: Answer,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  if (open.has(question)) return cancelled;
  open.add(question);
  try {
    return await ask();
  } finally {
    open.delete(question);
  }
}

/** The index of the button that the player pressed. */
export const pressed = ({ window }: Sender, options: MessageBoxOptions): Promise<number> =>
  once(options.message, options.cancelId ?? 0, async () => {
    const answer = await (window ? dialog.showMessageBox(window, options) : dialog.showMessageBox(options));
    return answer.response;
  });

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

/** The files or folders that the player chose; none when they cancelled. */
export const choosePaths = ({ window }: Sender, options: OpenDialogOptions): Promise<string[]> =>
  once(options.title ?? "", [], async () => {
    const answer = await (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options));
    return answer.canceled ? [] : answer.filePaths;
  });

/** Where the player wants a file saved, or null when they cancelled. */
export const chooseSavePath = ({ window }: Sender, options: SaveDialogOptions): Promise<string | null> =>
  once(options.title ?? "", null, async () => {
    const answer = await (window ? dialog.showSaveDialog(window, options) : dialog.showSaveDialog(options));
    return (!answer.canceled && answer.filePath) || null;
  });
