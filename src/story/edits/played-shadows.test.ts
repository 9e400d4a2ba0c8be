/*
 * Plays edited story versions through `giveStoryEdits` and the installed game's binary, then reads
 * back the number that each added Shadow Pokémon got. `playthrough` sets up one game with its
 * environment, folders and save card, and its `play` can be called repeatedly: the calls share a
 * data folder, so what one play keeps is there for the next. The first test starts no game and
 * checks only the numbers kept when stored versions are first shown.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { fullDisc } from "../../../world/index.ts";
import { installedGames } from "../../../world/port/installed-game.ts";
import { worldStory } from "../../../world/story/test-story.ts";
import { useFolders } from "../../main/folders.ts";
import { changeSettings, config } from "../../main/preferences.ts";
import { newRun, playFolder } from "../../play/run.ts";
import { binaryPath } from "../../settings/game-paths.ts";
import { parseRunTeams, RUN_DECKS, runTeams } from "../runs/run-teams.ts";
import { storyTeamsFile } from "../runs/run-view.ts";
import { saveVersions, shownVersions } from "../versions/editor-state.ts";
import { playedLists } from "./played-shadows.ts";
import { giveStoryEdits } from "./story-play.ts";

vi.mock("../../main/logs/log.ts");

const discs = { colosseum: await fullDisc("colosseum"), xd: await fullDisc("xd") };

/** A playthrough in the world's game, where trainers have one Pokémon and Shadow Pokémon that versions add. */
async function playthrough(game: "colosseum" | "xd") {
  const place = installedGames();
  onTestFinished(place.remove);
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
  onTestFinished(() => void vi.unstubAllEnvs());
  place.open(game, { rom: discs.colosseum, games: { xd: { repo: place.checkouts.xd, rom: discs.xd } } });
  useFolders({ data: place.data, resources: join(import.meta.dirname, "../../port") });
  mkdirSync(playFolder(), { recursive: true });
  place.save(join(place.cards[game], "card-a"), game);
  const story = (await worldStory(game))();
  const firstSpare = game === "xd" ? 0x54 : 0x44;

  /** Each team's added species, and their numbers as the game then has them. */
  async function play(version: string, ...teams: number[][]): Promise<Record<number, number>> {
    // Teams go by position to the first trainers without a Shadow Pokémon of their own, so every
    // number read back belongs to an added one.
    const trainers = story.trainers.filter(({ team }) => !team.some((own) => own?.shadow));
    // Place 0 is always an ordinary species 16 and the given species follow as Shadow Pokémon:
    // [474, 4] becomes [16, 474, 4, null, null, null]. A 0 leaves its place empty without moving
    // the next, so 13 in [0, 13] stands where it does in [10, 13].
    const edited = teams.map((team, i) => [
      trainers[i]?.key,
      [16, ...team, 0, 0, 0, 0, 0]
        .slice(0, 6)
        .map((species, k) => (species ? { species, addShadow: k > 0 } : null)),
    ]);
    const versions = [{ id: version, name: version, trainers: Object.fromEntries(edited) }];
    saveVersions({ game, active: version, versions }, null);
    const run = newRun({});
    await giveStoryEdits(run);
    writeFileSync(place.env.WORLD_GAME_COMMANDS, "wait 20\nexit 0\n");
    rmSync(`${place.env.WORLD_GAME_COMMANDS}.at`, { force: true });
    const { status, stderr } = spawnSync(binaryPath(run.root, process.platform, game), [discs[game]], {
      env: { ...process.env, ...run.variables, TEKO_DIFFICULTY: "0" },
      encoding: "utf8",
    });

    expect([status, stderr]).toEqual([0, ""]);
    // XD writes a file for each deck, Colosseum a single one without an ending.
    const files = (game === "xd" ? RUN_DECKS.map((deck) => `-deck${deck}`) : [""]).flatMap(
      (ending) => parseRunTeams(readFileSync(storyTeamsFile(game) + ending, "utf8")) ?? [],
    );
    const played = runTeams(story, files).trainers;
    const members = trainers.slice(0, teams.length).flatMap(({ key }) => played[key] ?? []);
    // Counted from the first spare number, so XD's 0x56 reads as 2. The result is keyed by
    // species, so one call can't tell two of the same species apart.
    return Object.fromEntries(
      members.flatMap((member) => (member?.shadow ? [[member.species, member.shadow - firstSpare]] : [])),
    );
  }
  return { play, data: place.data };
}

test("a version that an older launcher played keeps its numbers from when the page first shows it", async () => {
  const { data } = await playthrough("xd");
  const story = (await worldStory("xd"))();
  const [first, second] = story.trainers.map(({ key }) => key);
  const teams = (...marked: (string | undefined)[]) =>
    Object.fromEntries(
      marked.map((key) => [key, [{ species: 25, addShadow: true }, ...Array(5).fill(null)]]),
    );
  const save = (trainers: object) =>
    saveVersions({ game: "xd", active: null, versions: [{ id: "a", trainers }] }, story)!;
  // Written straight to disk, without story-shadows.json, so no numbers have been kept for this
  // version yet.
  writeFileSync(
    join(data, "story-edits.json"),
    JSON.stringify({ xd: { versions: [{ id: "a", trainers: teams(first, second) }] } }),
  );
  const { versions } = shownVersions(story);
  // The first trainer's is gone, yet the second's keeps number 1 instead of sliding down to 0.
  expect(save(teams(second)).versions[0]?.moved).toBe(0);
  expect(playedLists(story)?.[versions[0]!.id]?.map((given) => given?.trainer)).toEqual([first, second]);
});

test.each(["colosseum", "xd"] as const)(
  "%s: each added Shadow Pokémon keeps its number through a playthrough's versions",
  async (game) => {
    const { play, data } = await playthrough(game);
    const lucario = game === "xd" ? 476 : 474;
    const generation4 = (generation4Pokemon: boolean) =>
      changeSettings({ ...config.settings, generation4Pokemon });
    generation4(true);
    expect(await play("a", [1], [lucario, 4], [7])).toEqual({ 1: 0, [lucario]: 1, 4: 2, 7: 3 });
    // As an older launcher left it: only the game's file tells the numbers.
    rmSync(join(data, "story-shadows.json"));
    // Species 10 stands where 1 stood but is another Pokémon to snag, so it gets the unused number
    // 4 and 13 gets 5. Number 0 stays with 1.
    expect(await play("a", [10, 13], [lucario, 4], [7])).toEqual({ 10: 4, 13: 5, [lucario]: 1, 4: 2, 7: 3 });
    generation4(false);
    // Lucario is left out by the setting and 10 by the edit. Their numbers 1 and 4 aren't given to
    // anyone else.
    expect(await play("a", [0, 13], [lucario, 4], [7])).toEqual({ 13: 5, 4: 2, 7: 3 });
    // Species 4 has the same trainer and place as in "a", so it shares number 2. "a" has used 0 to
    // 5, which leaves 6 for 25.
    expect(await play("another", [25], [0, 4])).toEqual({ 25: 6, 4: 2 });
    generation4(true);
    expect(await play("a", [10, 13], [lucario, 4], [7])).toEqual({ 10: 4, 13: 5, [lucario]: 1, 4: 2, 7: 3 });
  },
  60_000,
);
