/*
 * Asks the operating system about the adapter in the way each platform needs, and logs the answer
 * when its sentence differs from the last one. On Linux it can also install the udev rule through
 * a password prompt. That path ends in a fresh reading too, so the caller gets the state after the
 * attempt, whether it worked or not.
 */
import { type ExecFileException, execFile } from "node:child_process";
import { log } from "../../main/logs/log.ts";
import { powershell } from "../../main/programs/system32.ts";
import { sleep } from "../../main/retry.ts";
import { commandOutput } from "../command-output.ts";
import {
  ABSENT,
  type AdapterStatus,
  linuxStatus,
  macStatus,
  statusSentence,
  WINDOWS_QUERY,
  windowsStatus,
} from "./gc-adapter.ts";
import { allowCommand, RULES_FILE } from "./udev-rule.ts";

/** The adapter on this computer. */

export const ZADIG_URL = "https://zadig.akeo.ie/";

const PASSWORD_TIME = 120_000;
const UDEV_TIME = 1500;

/**
 * The keys are strings because a failed execFile gives either a name such as ENOENT or a numeric
 * exit code; the lookup turns both into text.
 */
const PKEXEC_FAILURES: Partial<Record<string, string>> = {
  ENOENT: "pkexec is not installed",
  126: "the password prompt was closed",
  127: "the password was not accepted",
};

export type AdapterAllowed = { ok: boolean; reason?: string; status: AdapterStatus };

async function readStatus(): Promise<AdapterStatus> {
  switch (process.platform) {
    case "linux":
      return linuxStatus();
    case "win32": {
      const args = ["-NoProfile", "-NonInteractive", "-Command", WINDOWS_QUERY];
      return windowsStatus(await commandOutput(powershell(), args));
    }
    case "darwin":
      return macStatus(await commandOutput("ioreg", ["-p", "IOUSB", "-l", "-w0"]));
    default:
      return ABSENT;
  }
}

let lastSentence: string | null = null;

/** Logs each change, so a player without an adapter never sees a line. */
export async function gcAdapterStatus(read = readStatus): Promise<AdapterStatus> {
  const status = await read();
  const sentence = statusSentence(status);
  // Until a first reading is kept, the absent sentence counts as the previous one. A later
  // unplugging is therefore logged, but a start without an adapter is not.
  if (sentence !== (lastSentence ?? statusSentence(ABSENT))) log(sentence);
  lastSentence = sentence;
  return status;
}

function installRule(): Promise<ExecFileException | null> {
  const { command, args } = allowCommand();
  // The promise resolves with the error instead of rejecting, and null means success.
  return new Promise((done) => execFile(command, args, { timeout: PASSWORD_TIME }, done));
}

export async function allowGcAdapter(): Promise<AdapterAllowed> {
  if (process.platform !== "linux") return { ok: false, status: await gcAdapterStatus() };
  const failure = await installRule();
  if (failure) {
    // An exit code outside the table, such as 1 from a failed shell step, is told by the first
    // line of the error's message.
    const reason = PKEXEC_FAILURES[String(failure.code)] ?? failure.message.split("\n")[0];
    log(`GameCube adapter: the udev rule was not installed (${reason}).`);
    return { ok: false, reason, status: await gcAdapterStatus() };
  }
  log(`GameCube adapter: installed ${RULES_FILE}.`);
  // udevadm trigger doesn't wait for udev to finish, so a reading taken at once could still find
  // the device files closed.
  await sleep(UDEV_TIME);
  return { ok: true, status: await gcAdapterStatus() };
}
