import tls from "node:tls";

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
