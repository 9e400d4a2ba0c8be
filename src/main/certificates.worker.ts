import tls from "node:tls";

/** Runs in a process of its own; `certificates.ts` says why. */

/** As newer versions of Node have it. */
type Lister = typeof tls & { getCACertificates?(list: "default" | "system"): string[] };

const { getCACertificates: list }: Lister = tls;
process.parentPort.postMessage(list && [...new Set([...list("default"), ...list("system")])]);
// Not before the list has arrived.
process.parentPort.on("message", () => process.exit());
