import { EventEmitter } from "node:events";
import tls from "node:tls";
import { useFolders } from "../../src/main/folders.ts";
import { utilityProcess } from "../electron.ts";

/** With its key, for rooms.invalid alone. */
export const OWN_CERTIFICATE = `
-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgZyaRrddnZcyPTg9/
5Wq222JYctrmRcHd1QW+GHtUbgGhRANCAATiSyfeEpHYJEq+e3LcZ3I9woCw6SpN
VRe3UfnE23crl7/9/uuBztb0h+LrhQ8whnjoK/WacDOjLpPRerk9U418
-----END PRIVATE KEY-----
-----BEGIN CERTIFICATE-----
MIIBWzCCAQKgAwIBAgIBATAKBggqhkjOPQQDAjAYMRYwFAYDVQQDDA1yb29tcy5p
bnZhbGlkMCAXDTIwMDEwMTAwMDAwMFoYDzIxMjAwMTAxMDAwMDAwWjAYMRYwFAYD
VQQDDA1yb29tcy5pbnZhbGlkMFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAE4ksn
3hKR2CRKvnty3GdyPcKAsOkqTVUXt1H5xNt3K5e//f7rgc7W9Ifi64UPMIZ46Cv1
mnAzoy6T0Xq5PVONfKM7MDkwGAYDVR0RBBEwD4INcm9vbXMuaW52YWxpZDAdBgNV
HQ4EFgQUK0LtWndxs7wcgoWNBOTyWa5LVekwCgYIKoZIzj0EAwIDRwAwRAIgXMTK
mf1d+HlNgU6gyD46Mcnhdt1hnOw2DmbrdnZYOesCIEOFIgkH04XmRkNY0fksYm9t
Ww1kHYE5gtU0wYkER139
-----END CERTIFICATE-----
`;

/** Whom the system trusts, as the launcher's own process tells it: to be filled by a test, also once it was told. */
export function systemCertificates(): { system: string[]; restore(): void } {
  const system = [...tls.rootCertificates];
  const { fork } = utilityProcess;
  useFolders({ workers: "none" });
  utilityProcess.fork = () => {
    const reader = Object.assign(new EventEmitter(), { postMessage() {} });
    setImmediate(() => reader.emit("message", system));
    return reader;
  };
  return { system, restore: () => void Object.assign(utilityProcess, { fork }) };
}
