import { net } from "electron";
import { expect, test } from "vitest";
import { fetchOutside } from "./outside.ts";
import { servePage } from "./window/page-origin.ts";

test("the launcher's own requests go past the handler that answers the page", async () => {
  servePage(import.meta.dirname);
  const nobodyListens = "https://127.0.0.1:9/";
  expect((await net.fetch(nobodyListens)).status).toBe(404);
  await expect(fetchOutside(nobodyListens)).rejects.toThrow();
});
