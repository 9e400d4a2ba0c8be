import { join } from "node:path";
import { utilityProcess } from "electron";
import { writeWhole } from "./files/atomic-file.ts";
import { attempt, readText } from "./files/files.ts";
import { dataFolder, workerFile } from "./folders.ts";

const LONGEST_WAIT = 60_000;

/**
 * Some Macs ask the network about each of their certificates, for up to 40 seconds, in which whoever asked stands
 * still. A thread that does would hold up a launcher that quits; a process ends with it.
 */
const read = (): Promise<string[] | undefined> =>
  new Promise((resolve) => {
    const reader = utilityProcess.fork(workerFile("certificates"));
    let list: string[] | undefined;
    /** Its answer counts however late it comes; without one, whoever asks next has it asked again. */
    const end = () => {
      trusted = list && Promise.resolve(list);
      resolve(list);
    };
    reader.on("message", (told) => {
      list = told;
      end();
      reader.postMessage("arrived");
    });
    reader.on("exit", end).on("error", end);
    setTimeout(() => resolve(undefined), LONGEST_WAIT).unref();
  });

let trusted: ReturnType<typeof read> | undefined;

/**
 * Whom the browser trusts, for what knows only a list of its own: an antivirus or a company that looks into HTTPS
 * signs with a certificate that it has put among the system's. Undefined where that can't be told.
 */
export function trustedCertificates(): Promise<string[] | undefined> {
  trusted ??= read().catch(() => {
    trusted = undefined;
    return trusted;
  });
  return trusted;
}

/** The same for programs that take a file, together with those in `others`; null where there is none to give. */
export async function trustedCertificatesFile(...others: (string | undefined)[]): Promise<string | null> {
  const list = await trustedCertificates();
  if (!list) return null;
  return attempt(() => {
    const file = join(dataFolder(), "trusted-certificates.pem");
    const text = [...others.map((one) => readText(one ?? "") ?? ""), ...list].join("\n");
    if (readText(file) !== text) writeWhole(file, text);
    return file;
  });
}
