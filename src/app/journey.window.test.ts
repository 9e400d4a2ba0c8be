/*
 * Plays one long story through the real launcher window: a Lucario comes from a DS save, is
 * edited, traded into a running XD, taken online, and joined by story edits, a randomizer, a
 * character and a song before everything is updated. The steps share `world`, `launcher` and
 * `player` and can't be reordered, as each looks for names, levels and settings that earlier ones
 * made. Most check the window's words, the game's log or the save on disk as they go. At the end
 * the saves, the backups and the DS file are compared with what was read before the first step.
 */
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { type AppImageWorld, asAppImage } from "../../world/desktop/app-image.ts";
import { nextRelease, restarted } from "../../world/desktop/updating.ts";
import { handheldPresses } from "../../world/handheld/player.ts";
import { livedInWorld } from "../../world/index.ts";
import { type Launcher, openLauncher } from "../../world/launcher.ts";
import { onlinePresses } from "../../world/page/online-player.ts";
import { atPage, type Player, playerAt } from "../../world/page/player.ts";
import { seedsWonBy } from "../../world/servers/rooms/small-battle.ts";
import { backupsOf } from "../saves/backups/backup-list.ts";
import { restoreBackup } from "../saves/backups/restore.ts";
import { readCard } from "../saves/model/card.ts";
import { everyPokemon, type ModelPokemon } from "../saves/model/save-model.ts";
import { type GameId, ids } from "../settings/games.ts";

/** One player and one Pokémon through every feature in turn: each step lives on what those before it left. */

const PATIENT = { timeout: 60_000 };
const SMALL = { width: 900, height: 600 };
/** Its species number in each game; rooms go by Colosseum's. */
const LUCARIO = { colosseum: 474, xd: 476 };
/** "Aura", as a room and the game are told it. */
const NICKNAME_SENT = "0041007500720061";
const SEED = "00A3F29C";
const GREEN = "#10c020";

let world: AppImageWorld;
let launcher: Launcher;
let player: Player;
/**
 * Gathers errors from the first page and from the one after the update, and is looked at once, at
 * the very end.
 */
const thrown: Error[] = [];

/**
 * Looks up `player.page` at each call, so it goes on working after the update has put a new page
 * into `player`.
 */
const at = (selector: string) => player.page.locator(selector);
const field = (label: string) => player.page.getByLabel(label, { exact: true }).filter({ visible: true });
const shows = (part: string, words: string | RegExp) =>
  expect.poll(() => player.words(part), PATIENT).toMatch(words);
const onCard = (card: string, game: GameId) => everyPokemon(readCard(card, game)!);
const saved = (game: GameId) => onCard(world.cards[game], game);
/**
 * Reads the save from disk anew and gives a list, so that the checks also count: `[]` means gone,
 * and a match with one entry fails if the Pokémon is there twice.
 */
const named = (game: GameId, name: string) => saved(game).filter(({ nickname }) => nickname === name);
/**
 * The raw bytes, compared at the end to show that importing from the DS save changed nothing in
 * it.
 */
const platinum = () => readFileSync(join(world.home, "Games", "DS", "Platinum.sav"));

async function logs(...lines: (string | RegExp)[]): Promise<void> {
  // Every line is sought in the whole log, so the order of the arguments isn't checked. Lines that
  // must follow each other directly are given as one string with `\n` in it.
  for (const line of lines) await expect.poll(player.log, PATIENT).toMatch(line);
}

/** Without a graphics card a playing motion takes the time of everything else. */
const pauseStage = () => player.button("Pause").dispatchEvent("click");

/**
 * The timeout, the listener, the size and the media setting belong to one page, so this has to run
 * again for the page that opens after the update.
 */
async function settleIn(page: Page): Promise<void> {
  page.setDefaultTimeout(PATIENT.timeout);
  page.on("pageerror", (error) => thrown.push(error));
  await page.setViewportSize(SMALL);
  await page.emulateMedia({ reducedMotion: "reduce" });
}

/**
 * Waits until the document itself carries the game, since the steps that follow read pages that
 * depend on it. The choice then stays: XD, chosen for the trade, remains chosen until Colosseum's
 * turn at the end.
 */
async function chooseGame(game: GameId): Promise<void> {
  await player.go("Play");
  await at(`#choose-${game}`).click();
  await at(`[data-game="${game}"]:is(html, body)`).waitFor();
}

/**
 * Leaves the game running. Whoever calls this must end with `saveAndQuit`, as the next `play`
 * needs the launcher to be ready again.
 */
async function play(): Promise<void> {
  await player.go("Play");
  await player.press("Play");
  await player.read("Game running");
}

async function saveAndQuit(): Promise<void> {
  // The game has to write its save before it exits, because the checks that follow read the card
  // from disk.
  world.tell("save", "exit 0");
  await logs("✓ Play Pokémon");
  await player.read("Ready to play");
}

async function openLauncherAtHome(): Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), "A journey's "));
  // These callbacks run in reverse order: the launcher closes first, then the world, and the
  // folder goes last, when nothing uses it any more.
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const home = await livedInWorld(folder, { settings: { autoUpdate: false } });
  onTestFinished(home.close);
  world = await asAppImage(home, { unseen: true });
  launcher = await openLauncher({ ...world, env: { ...world.env, WORLD_BATTLE_PACE: "10" } });
  onTestFinished(launcher.close);
  player = playerAt(launcher);
  await settleIn(player.page);
  await player.page.evaluate("localStorage.setItem('teko.jukebox.chamber', 'off')");
}

async function turnOnGeneration4(): Promise<void> {
  await player.openSettings("generations");
  await at("#generation4Pokemon").check();
  await player.press("Choose disc", "#model-offer");
  await player.answer("Open", join(world.downloads, "Battle Revolution.iso"));
  await player.read(/All 107 Pokémon have their models from it\./);
}

async function importLucario(): Promise<void> {
  await player.go("Pokémon");
  await handheldPresses(player, world).openImport("From a DS save", "DS/Platinum.sav");
  await at("#import-grid").getByRole("button", { name: "Lucario" }).click();
  await at("#import-bring").click();
  await shows("#import-status", "Lucario is in your Colosseum save");
  await at("#import-close").click();
  // The species is Colosseum's number, 474. The capitals and level 49 are what the edit later
  // turns into "Aura" and 60.
  expect(named("colosseum", "LUCARIO")).toMatchObject([{ species: LUCARIO.colosseum, level: 49 }]);
}

async function findItInThePokedex(): Promise<void> {
  await player.go("Pokédex");
  await pauseStage();
  await at("#page-pokedex").getByRole("searchbox").fill("lucar");
  await player.press("#448 Lucario");
  await shows("#page-pokedex", /#448 Lucario Fighting Steel Generation 4 .* #447 Riolu/);
  await at("#pokedex-stage.ready").waitFor();
}

async function editIt(): Promise<void> {
  await player.go("Pokémon");
  await player.press("Boxes");
  await player.press(/Lucario/);
  await player.press("Edit Pokémon");
  await field("Nickname").fill("Aura");
  await field("Level").fill("60");
  // Tab takes the focus out of Level, so the typed 60 is committed before the button is pressed.
  await player.page.keyboard.press("Tab");
  await player.press("Save to save file");
  await shows("#message-text", "Saved changes to Aura");
  expect(named("colosseum", "Aura")).toMatchObject([{ species: LUCARIO.colosseum, level: 60, edited: true }]);
}

async function tradeItToTheRunningXd(): Promise<void> {
  await chooseGame("xd");
  // The trade is made while XD runs, so the Pokémon has to arrive in the live game as well as in
  // the save. The log shows the first, the card after `saveAndQuit` the second.
  await play();
  await logs("expansion: 107 Pokemon added, 0 of them dolls");
  await player.go("Pokémon");
  await player.read("Live from the game");
  await player.press("Trade with your Colosseum save");
  await player.press(/Ursaring/, "#trade-picker");
  await shows("#trade-picker h2", "Colosseum Pokémon");
  await player.press("Boxes", "#trade-picker");
  await player.press(/Aura/, "#trade-picker");
  await player.press("Trade Ursaring for Aura");
  await shows("#trade-overlay", "Aura is in your XD save");
  await logs(
    "show nickname Aura\nshow species Lucario\nshow level 60",
    "show ot Wren 17113",
    "show move Aura Sphere|Fighting",
    "Trades: the game showed",
  );
  await player.press("Close");
  await saveAndQuit();
  // The same Pokémon now bears XD's number: 474 has become 476, while level, nickname and the mark
  // of the edit came along.
  expect(named("xd", "Aura")).toMatchObject([
    { species: LUCARIO.xd, area: "party", level: 60, edited: true },
  ]);
  // It must have left Colosseum, or the trade would have made a copy.
  expect(named("colosseum", "Aura")).toEqual([]);
}

async function repaintWes(): Promise<void> {
  await player.go("Customize");
  await pauseStage();
  await player.page.getByRole("tab", { name: "Wes" }).click();
  await field("Coat colour").fill(GREEN);
  await player.press("Battle online as Wes");
}

/** What the game says of the battle, in the room and again in its replay. */
async function gameHasTheBattle(): Promise<void> {
  // Both the battle and its replay must log these lines, so a replay that lost the rules, the
  // nickname or the repainted coat would fail here.
  await logs(
    "expansion: rules of generation 4",
    new RegExp(`battle: member 0 3 ${LUCARIO.colosseum} .* ${NICKNAME_SENT}\n`),
    "hero: side 0 is hero 0, repainted",
    "Wes wins",
  );
  await player.read("Ready to play");
}

async function battleOnlineWithIt(): Promise<void> {
  const { open, choose, press } = onlinePresses(player);
  const { battles, rivals } = world.services.rooms;
  await open("battles");
  // Under the rules chosen at first Lucario has to stay home. The choice of Gen 4 rules below is
  // what lets it into the party that `hello` is checked for.
  await shows(".party-card", "these stay home: Lucario is a Generation 4 Pokémon, which play only under");
  await choose({ Rules: "Diamond and Pearl (Gen 4)" });
  await field("Show on the room list").uncheck();
  await press("Create room");
  await shows("#online-banner", /[0-9A-Z]{3}-[0-9A-Z]{3}/);
  // The server's own record of the room gives the code for the rival and shows what was really
  // sent: the party and the green coat.
  const [code, { hello }] = [...battles.rooms].find(([, room]) => room.hello.name === "Wes")!;
  expect(hello).toMatchObject({
    party: expect.arrayContaining([LUCARIO.colosseum]),
    look: { hero: "wes", colors: { coat: GREEN } },
  });
  // Set after the room exists and before the rival comes, since the battle has to end with "Wes
  // wins".
  battles.seeds = seedsWonBy([0], 3);
  rivals!.challenge(code);
  await shows("#online-result", "You won the battle!");
  await gameHasTheBattle();
}

async function watchTheReplay(): Promise<void> {
  const { open, press } = onlinePresses(player);
  await open("replays");
  await press("Watch", '#online-replays li:has-text("Wes vs Corvin")');
  await logs("battle: replay");
  await gameHasTheBattle();
  await shows("#online-result", "Wes won the battle.");
  // This tells most on the second visit, after the update: by then a story edit and an own
  // character exist, and neither may reach a replay.
  expect(await player.log()).not.toMatch(/story edit|hero: plays as/);
}

async function giveOsanALucario(): Promise<void> {
  await player.go("Story editor");
  await at("#story-search").fill("osan");
  await player.press(/^Osan/);
  await player.page.getByRole("article", { name: "Osan" }).locator(".se-tile").first().click();
  await field("Pokémon").fill("Lucario");
  await player.page.keyboard.press("Enter");
  // One trainer and nothing else may count as changed. The edit is made for XD, the game chosen
  // since the trade.
  await shows("#story-status", "Saved. 1 trainer, 0 Shadow Pokémon, 0 shops changed. You play with this");
}

async function randomizeTheSave(): Promise<void> {
  await player.openSettings("randomizer");
  await field("Randomize new games").check();
  await field("Seed").fill(SEED);
  await field("Trainers' Pokémon").check();
  await player.press("Apply to current save");
  await at("#randomizer-confirm").click();
  await shows("#randomizer-save-note", `A randomized run, seed ${SEED}.`);
}

async function importACharacter(): Promise<void> {
  await player.go("Customize");
  await player.press("Import model…");
  await player.answer("Open", join(world.downloads, "Juniper.glb"));
  await player.press("Play the story as Juniper");
}

async function chooseAnOwnSong(): Promise<void> {
  await player.go("Jukebox");
  await player.page.getByTitle("Pokémon Center").click();
  await player.press("Play your own music in the game for this song", "#jukebox-bar");
  await player.answer("Open", join(world.home, "Music", "Humming.wav"));
  await shows("#jukebox-status", "Yours in the game");
}

/**
 * Runs before and after the update with the version the log should name, so that all the additions
 * are shown to survive it.
 */
async function playTheStory(version: number): Promise<void> {
  await play();
  // The edited row holds Lucario's XD number in hexadecimal: 476 is 1dc, and with the leading zero
  // the line reads `story edit: row 1 6 01dc`.
  await logs(
    `xd ${version}, decompilation`,
    "expansion: 107 Pokemon added, 0 of them dolls",
    `story edit: row 1 6 0${LUCARIO.xd.toString(16)}`,
    `randomizer: seed ${SEED}`,
    "hero: plays as the player's character",
    "The story shows the heroes in their Customize colours.",
    "soundtrack: pokecen.wav",
    "story teams: written",
  );
  await saveAndQuit();
}

/** The teams as the game wrote them: the edit stands, and the randomizer has had the rest. */
async function lookIntoTheRun(): Promise<void> {
  await player.go("Story editor");
  await player.press("Your run");
  await shows(
    "#page-story",
    /Osan Brawler Shadow Treecko Lucario Lv\. 7 .* was Mareep .* Treecko .* was Vulpix/,
  );
}

async function updateLauncherAndGames(): Promise<void> {
  // Both cards are read before the update, to show below that it left the saves as they were.
  const cards = ids().map((game) => readCard(world.cards[game], game));
  world.services.codeHost.publish("0.2.0", nextRelease(world));
  await player.go("Play");
  await player.press("Check for launcher and game updates", "body");
  await player.press("Details", "body");
  await player.page.getByLabel("Also update Pokémon Colosseum").check();
  // `once` is called first and so listens before the button is pressed. The other way round, a
  // quick exit could be missed and the wait would never end.
  await Promise.all([once(launcher.process, "exit"), player.press("Update now")]);

  // Keeps the rest of the player and replaces what hangs on the page, because the old window ended
  // with its process.
  player = { ...player, ...atPage(await restarted(world)) };
  await settleIn(player.page);
  await expect.poll(() => player.words("dialog"), { timeout: 180_000 }).toMatch("You're up to date");
  await shows("dialog", /Now on v0\.2\.0 .* Updated the game to 2\.0 .* Updated Pokémon Colosseum/);
  await player.page.keyboard.press("Escape");
  expect(ids().map((game) => readCard(world.cards[game], game))).toEqual(cards);
}

/** Its arrival has waited since the trade, through an update of both programs. XD's additions stay XD's. */
async function meetUrsaringInColosseum(): Promise<void> {
  await chooseGame("colosseum");
  await play();
  await logs("colosseum 2, decompilation", "show species Ursaring", "Trades: the game showed");
  await saveAndQuit();
  // Colosseum was not given the edit, the seed or the song, so its log must name none of them.
  expect(await player.log()).not.toMatch(/story edit|randomizer: seed|soundtrack: /);
}

type Saves = Record<GameId, ModelPokemon[]>;

function findEverySaveWhole(before: Saves): void {
  const without = (all: ModelPokemon[], name: string) => all.filter(({ nickname }) => nickname !== name);
  // XD's party has moved up behind the one who left.
  const unslotted = (all: ModelPokemon[]) =>
    all.map((one) => (one.area === "party" ? { ...one, slot: 0 } : one));
  const [ursaring] = before.xd.filter(({ area, nickname }) => area === "party" && nickname === "URSARING");
  // Arrivals are found by `key`, as a Pokémon's name or place could also fit another. There must
  // be exactly one, the Ursaring that XD gave away.
  const came = saved("colosseum").filter(({ key }) => !before.colosseum.some((one) => one.key === key));
  expect(came).toMatchObject([{ key: ursaring!.key, level: ursaring!.level }]);
  // Without the newcomer Colosseum has to equal its first state exactly, so Lucario's stay there
  // has left no trace.
  expect(saved("colosseum").filter(({ key }) => key !== ursaring!.key)).toEqual(before.colosseum);
  expect(named("xd", "Aura")).toMatchObject([{ species: LUCARIO.xd, level: 60 }]);
  // Only the party's slot numbers are levelled. If slot 2 leaves, the one in 3 moves to 2, but the
  // order of the list still has to agree.
  expect(unslotted(without(saved("xd"), "Aura"))).toEqual(
    unslotted(before.xd.filter((one) => one !== ursaring)),
  );
}

/** Each restores to a save that can be read, and the oldest to the save as the journey found it. */
function findEveryBackupWhole(before: Saves): void {
  const backups = join(world.home, "Teko Launcher Backups");
  for (const game of ids()) {
    // The callback claims the backups of this game's card alone and turns down the rest, so the
    // two games don't mix.
    const restored = backupsOf((card, all) => (card === world.cards[game] ? all : []), backups).map(
      ({ id }) => {
        // Each goes to a place of its own outside the player's home, so restoring doesn't
        // overwrite the cards that the checks compare with.
        const card = join(dirname(world.home), "restored", id);
        restoreBackup(id, card, backups);
        return onCard(card, game);
      },
    );
    expect(restored.at(-1)).toEqual(before[game]);
    // The list runs from the newest to the oldest, and the newest has to equal the save as it is
    // now.
    expect(restored.at(0)).toEqual(saved(game));
  }
}

test("a Pokémon from a DS save goes through every feature and an update, and nothing is lost", {
  timeout: 600_000,
}, async () => {
  await openLauncherAtHome();
  // Taken before the first step, as the checks at the end measure everything against it.
  const before = { colosseum: saved("colosseum"), xd: saved("xd") };
  const platinumBefore = platinum();

  await turnOnGeneration4();
  await importLucario();
  await findItInThePokedex();
  await editIt();
  await tradeItToTheRunningXd();

  await repaintWes();
  await battleOnlineWithIt();
  await watchTheReplay();

  await giveOsanALucario();
  await randomizeTheSave();
  await importACharacter();
  await chooseAnOwnSong();
  await playTheStory(1);
  await lookIntoTheRun();

  await updateLauncherAndGames();
  await playTheStory(2);
  await watchTheReplay();
  await meetUrsaringInColosseum();

  findEverySaveWhole(before);
  findEveryBackupWhole(before);
  expect(platinum().equals(platinumBefore)).toBe(true);
  expect(thrown).toEqual([]);
});
