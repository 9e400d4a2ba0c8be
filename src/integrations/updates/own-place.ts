import { accessSync, constants } from "node:fs";
import { dirname, resolve } from "node:path";

type Place = {
  platform: string;
  /** The launcher's own program. */
  program: string;
  appImage: string | undefined;
  /** Whether it was packaged for a Mac with a certificate. */
  signed: boolean;
  access?: typeof accessSync;
};

export const OUTSIDE_APPLICATIONS =
  "On a Mac the launcher updates itself only once it is in the Applications folder";

/** Whether a Mac runs the launcher from its disk image, or from the copy that it makes of one in Downloads. */
function isOnReadOnlyDrive(program: string, access: typeof accessSync): boolean {
  try {
    // The application is a folder, three above its program.
    access(resolve(program, "../../../.."), constants.W_OK);
    return false;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "EROFS";
  }
}

/** Why this launcher can't put its next version in its own place; null when it can. */
export function updateObstacle({
  platform,
  program,
  appImage,
  signed,
  access = accessSync,
}: Place): string | null {
  if (platform === "darwin") {
    if (!signed) return "On a Mac only a signed launcher updates itself, and this one isn't";
    return isOnReadOnlyDrive(program, access) ? OUTSIDE_APPLICATIONS : null;
  }
  if (platform !== "linux" || !appImage) return null;
  try {
    access(dirname(appImage), constants.W_OK);
    return null;
  } catch {
    return `The launcher can't update itself in ${dirname(appImage)}, where it may not write`;
  }
}
