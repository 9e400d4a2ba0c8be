/*
 * Plays one online battle between a Colosseum player and an XD player through a room server, then
 * watches its replay in the XD launcher. Each player's colours and online hero are saved before
 * the room is made, and what the battle showed is read from the launcher's log.
 */
import { expect, onTestFinished, test } from "vitest";
import { onlinePlayer } from "../../../world/page/online-player.ts";
import { startRoomServer } from "../../../world/servers/room-server.ts";

test("both games of a battle, and its replay, show each player as their hero in their colours", async () => {
  const server = await startRoomServer();
  onTestFinished(server.close);
  async function player(
    name: string,
    game: "colosseum" | "xd",
    online: string,
    colors: Record<string, string>,
  ) {
    const one = await onlinePlayer({ name, game, env: server.env });
    onTestFinished(one.close);
    await one.ask("saveHeroLooks", { colors: { [online]: colors }, shown: online, online, story: null });
    return one;
  }
  const [ann, bob] = await Promise.all([
    player("Ann", "colosseum", "may", { shirt: "#2f8a4a" }),
    player("Bob", "xd", "michael", { jacket: "#b02a2a" }),
  ]);
  const { code } = await ann.ask("onlineCreate");
  await bob.ask("onlineJoin", code);
  await Promise.all([ann, bob].map((one) => one.reads(/(Ann|Bob) wins/)));

  // Without such a line match gives null, so the comparisons below also fail when no hero was
  // dressed.
  const worn = async (one: typeof ann) => (await one.log()).match(/hero: side.*/g);
  // Colosseum has no Michael.
  expect(await worn(ann)).toEqual(["hero: side 0 is hero 2, repainted"]);
  const both = ["hero: side 0 is hero 2, repainted", "hero: side 1 is hero 5, repainted"];
  expect(await worn(bob)).toEqual(both);

  // The win can be read before the launcher has let go of the battle, so leaving waits up to 20
  // seconds for that.
  await expect.poll(async () => (await bob.ask("state")).active, { timeout: 20_000 }).toBeNull();
  await bob.ask("onlineLeave");
  const [replay] = (await bob.ask("replaysList")).replays;
  await bob.ask("replaysWatch", replay!.file);
  await bob.reads(/battle: replay[\s\S]*hero: side 1 is hero 5, repainted/);
  await bob.ask("stop");
});
