import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { net } from "../../world/electron.ts";
import { fetchOutside, fetchWithin } from "./outside.ts";
import { servePage } from "./window/page-origin.ts";

test("the launcher's own requests go past the handler that answers the page", async () => {
  servePage(import.meta.dirname);
  const nobodyListens = "https://127.0.0.1:9/";
  expect((await net.fetch(nobodyListens)).status).toBe(404);
  await expect(fetchOutside(nobodyListens)).rejects.toThrow();
});

test("a server that accepts and never answers is given up", async () => {
  const silent = createServer(() => {}).listen(0, "127.0.0.1");
  onTestFinished(() => void silent.close());
  await once(silent, "listening");
  const { port } = silent.address() as AddressInfo;
  await expect(fetchWithin(50)(`http://127.0.0.1:${port}/`)).rejects.toThrow("timeout");
});
