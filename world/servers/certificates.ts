import tls from "node:tls";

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

/** The system's certificates as newer versions of Node list them, to be filled by a test. */
export function systemCertificates(): { system: string[]; restore(): void } {
  const system: string[] = [];
  const own = Reflect.get(tls, "getCACertificates");
  const list = (kind: string) => (kind === "system" ? system : [...tls.rootCertificates]);
  Object.assign(tls, { getCACertificates: list });
  return { system, restore: () => void Object.assign(tls, { getCACertificates: own }) };
}
