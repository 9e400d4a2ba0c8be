/** Steam's list against another reader of it, and the start beside services that never answer. */
import { mkdtempSync } from "node:fs";
import { createRequire } from "node:module";
import { createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { parseVdf, serializeVdf } from "../../src/integrations/steam/vdf.ts";
import { asAppImage } from "../../world/desktop/app-image.ts";
import { otherGame, shortcutsFile } from "../../world/desktop/steam.ts";
import { livedInWorld } from "../../world/index.ts";
import { electronProgram } from "../electron.ts";
import { firstRecord } from "../first-record.ts";
import { median, type Row, took } from "../measuring.ts";

const RUNS = 9;

function longList(): Row {
  const editor = createRequire(import.meta.url)("steam-shortcut-editor");
  // The â takes two bytes in UTF-8, so both readers have to handle text that isn't plain ASCII.
  const file = shortcutsFile(
    Array.from({ length: 6000 }, (_, number) => otherGame(`Gâme ${number}`, number)),
  );
  const [ours, theirs]: [number[], number[]] = [[], []];
  // The two take turns on the same bytes, so a slow spell of the computer touches both lists of
  // times.
  for (let run = 0; run < RUNS; run++) {
    ours.push(took(() => serializeVdf(parseVdf(file))));
    theirs.push(took(() => editor.writeBuffer(editor.parseBuffer(file))));
  }
  const name = "Reading and writing 6,000 shortcuts, against steam-shortcut-editor";
  return { name, value: median(ours) / median(theirs), goal: 1 };
}

async function silentServices(): Promise<Row> {
  const sockets: Socket[] = [];
  // Accepts connections and sends nothing back. The sockets are kept to be counted and ended
  // later. The empty error handler is needed because a socket's error without a listener would end
  // the whole benchmark, for instance when a stopped launcher resets its connection.
  const silent = createServer((socket) => sockets.push(socket.on("error", () => {})));
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  await new Promise<void>((listening) => silent.listen(0, "127.0.0.1", listening));
  const address = `http://127.0.0.1:${Reflect.get(Object(silent.address()), "port")}`;
  const folder = mkdtempSync(join(tmpdir(), "bench-integrations-"));
  const world = await livedInWorld(folder);
  world.services.discord.manner.answers = false;

  // A copy with its own environment, so the world that is packaged below keeps the variables it
  // had.
  const without = { ...world, env: { ...world.env, TEKO_TELEMETRY_URL: "", TEMP: "" } };
  const electron = await electronProgram();
  const packaged = await asAppImage(world);
  // All three lead to the one silent server, so its list of sockets counts the connections to any
  // of them.
  const unanswered = {
    TEKO_LAUNCHER_UPDATE_URL: address,
    TEKO_CHANGELOG_URL: address,
    TEKO_TELEMETRY_URL: address,
  };
  const beside = { ...packaged, env: { ...packaged.env, ...unanswered } };
  const times: [number[], number[]] = [[], []];
  for (let run = 0; run < RUNS; run++) {
    times[0].push(await firstRecord(beside.program, [], beside));
    times[1].push(await firstRecord(electron, [without.app], without));
  }
  // The feed is asked once the window has drawn itself, which a busy computer's start ends before.
  if (sockets.length < 2 * RUNS) throw new Error("The launcher didn't ask the changelog and the server.");

  // Closing a server only stops new connections and waits for the open ones, so these have to be
  // destroyed for it to finish.
  for (const socket of sockets) socket.destroy();
  silent.close();
  await world.close();
  const name = "The start with a feed, a server and a Discord that never answer, against the start without";
  // The least of each is what whatever else the computer does has disturbed least.
  return { name, value: Math.min(...times[0]) / Math.min(...times[1]), goal: 1.1 };
}

export const integrations = async (): Promise<Row[]> => [longList(), await silentServices()];
