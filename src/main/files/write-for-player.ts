import { log } from "../logs/log.ts";
import { refused } from "../tasks/task-error.ts";
import { writeTrouble } from "./write-trouble.ts";

/** Runs what writes `what` into a folder of the player's. The system's own words for a failure go into the log alone. */
export async function writeForPlayer<Result>(
  what: string,
  folder: string,
  write: () => Result | Promise<Result>,
): Promise<Result> {
  try {
    return await write();
  } catch (thrown) {
    const error = writeTrouble(thrown);
    if (error.noReport) throw error;
    log(`${what} couldn't be written: ${error.message}`);
    throw refused(
      `${what} couldn't be written in ${folder}. Check that the drive has free space and that you may write there, then try again.`,
    );
  }
}
