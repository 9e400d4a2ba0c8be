import { join } from "node:path";
import tls from "node:tls";
import { writeWhole } from "./files/atomic-file.ts";
import { attempt, readText } from "./files/files.ts";
import { dataFolder } from "./folders.ts";

/** As newer versions of Node have it. */
type Lister = typeof tls & { getCACertificates?(list: "default" | "system"): string[] };

/**
 * Whom the browser trusts, for what knows only a list of its own: an antivirus or a company that looks into HTTPS
 * signs with a certificate that it has put among the system's. Undefined where Node can't tell.
 */
export function trustedCertificates(): string[] | undefined {
  const { getCACertificates: list }: Lister = tls;
  return list && [...new Set([...list("default"), ...list("system")])];
}

/** The same for programs that take a file, together with those in `others`; null where there is none to give. */
export const trustedCertificatesFile = (others: string | undefined): string | null =>
  attempt(() => {
    const trusted = trustedCertificates();
    if (!trusted) return null;
    const file = join(dataFolder(), "trusted-certificates.pem");
    const text = [readText(others ?? "") ?? "", ...trusted].join("\n");
    if (readText(file) !== text) writeWhole(file, text);
    return file;
  });
