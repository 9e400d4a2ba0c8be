import { execFile } from "node:child_process";

const TIME_LIMIT = 8000;
/** A Mac's listing of its USB devices runs to megabytes. */
const MOST_OUTPUT = 32 * 1024 * 1024;

/** What a program of the system prints; empty when it is missing, fails or takes too long. */
export const commandOutput = (command: string, args: readonly string[]): Promise<string> =>
  new Promise((done) => {
    const options = { timeout: TIME_LIMIT, maxBuffer: MOST_OUTPUT, windowsHide: true };
    execFile(command, args, options, (error, output) => done(error ? "" : output));
  }).then(String, () => "");
