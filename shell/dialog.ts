import type { OpenDialogOptions, OpenDialogReturnValue } from "electron";
export const dialog = {
  async showOpenDialog(..._options: [OpenDialogOptions]): Promise<OpenDialogReturnValue> {
    throw new Error("later");
  },
};
