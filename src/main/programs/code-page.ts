import { execFileSync } from "node:child_process";
import { system32 } from "./system32.ts";

const LABELS: Readonly<Record<number, string>> = {
  932: "shift_jis",
  936: "gbk",
  949: "euc-kr",
  950: "big5",
};
const UTF_8 = 65001;

export function codePageDecoder(page: number): TextDecoder | null {
  if (!Number.isInteger(page) || page <= 0 || page === UTF_8) return null;
  try {
    return new TextDecoder(LABELS[page] ?? `windows-${page}`);
  } catch {
    return null;
  }
}

let known: TextDecoder | null | undefined;

/** The decoder for Windows' own texts. Asked only after a line that isn't UTF-8: the answer can take seconds. */
export function windowsCodePage(platform = process.platform): TextDecoder | null {
  if (platform !== "win32") return null;
  if (known !== undefined) return known;
  known = null;
  try {
    const key = "HKLM\\SYSTEM\\CurrentControlSet\\Control\\Nls\\CodePage";
    const answer = execFileSync(system32("reg.exe"), ["query", key, "/v", "ACP"], {
      encoding: "utf8",
      timeout: 5000,
      windowsHide: true,
      stdio: ["ignore", "pipe", "ignore"],
    });
    known = codePageDecoder(Number(/\bACP\s+REG_SZ\s+(\d+)/.exec(answer)?.[1]));
  } catch {
    // Lines then show with replacement characters.
  }
  return known;
}
