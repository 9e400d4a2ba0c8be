import { once } from "node:events";
import { mkdirSync, writeFileSync } from "node:fs";
import { connect } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { installedGames } from "../../../world/port/installed-game.ts";
import { playFolder, storyEditsFile } from "../../play/run.ts";
import { GameLink } from "../../port/running/game-link.ts";
import { coopAdditions, playTogether } from "./story-coop.ts";

test("a story that an earlier launcher started with edits isn't opened to co-op", async () => {
  const place = installedGames();
  const link = new GameLink();
  onTestFinished(() => {
    link.close();
    place.remove();
  });
  place.open();
  mkdirSync(playFolder(), { recursive: true });
  writeFileSync(storyEditsFile("colosseum"), "edits");
  coopAdditions.hostLive(link, "colosseum");
  const game = connect(await link.listen(), "127.0.0.1");
  game.write(`hello link=1 token=${link.token} game=colosseum caps=coop-host.1\n`);
  await once(link, "hello");
  await expect(playTogether({ mode: "host", name: "Ann" })).rejects.toThrow(
    "This story plays with your Story editor edits",
  );
});
