/*
 * Lists rooms from a real local server, first empty and then failing on each path, since `/^/`
 * matches any text. An empty list and a failure must not look alike.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { startRoomServer } from "../../../world/servers/room-server.ts";
import { listCoopRooms, listRooms } from "./room-list.ts";

test("the page of a network that wants a login isn't taken for an empty lobby", async () => {
  const server = await startRoomServer();
  onTestFinished(server.close);
  vi.stubEnv("TEKO_TELEMETRY_URL", server.url);
  expect([await listRooms(), await listCoopRooms()]).toEqual([[], []]);
  server.fail(/^/, "page");
  await expect(listRooms()).rejects.toThrow("The room server didn't answer.");
  await expect(listCoopRooms()).rejects.toThrow("Couldn't reach the room server.");
});
