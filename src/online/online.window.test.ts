/*
 * Drives three launcher pages, their games and one room server end to end, through online battles,
 * replays and co-op stories. The server and the players start once and are shared, so parties,
 * chosen rules, settings and saved replays that one test leaves behind are there for the next. The
 * helpers press what a user would press and wait for words on the page or in the log, while `ask`
 * goes straight to the launcher to check what it refuses. Connections are broken on the server's
 * side with `fail` and `cut`. After each test everyone leaves and their games are stopped, so that
 * no battle or story reaches into the next one.
 */
import { readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from "vitest";
import { type OnlinePlayer, onlinePlayer } from "../../world/page/online-player.ts";
import { barriers } from "../../world/page/page-checks.ts";
import { importTeam } from "../../world/page/team-dialogs.ts";
import { type RoomServer, startRoomServer } from "../../world/servers/room-server.ts";
import { seedsWonBy } from "../../world/servers/rooms/small-battle.ts";

/**
 * Three launchers and their games, through one room server, worked by the Online page. Bob plays XD, and Cat
 * reaches the server only through the proxy that her system names.
 */

let server: RoomServer;
let ann: OnlinePlayer;
let bob: OnlinePlayer;
let cat: OnlinePlayer;

beforeAll(async () => {
  // The server has to be up first: Ann and Bob take its env, and Cat's proxy argument needs its
  // url.
  server = await startRoomServer();
  const { env } = server;
  // Cat gets an address under .invalid, a name reserved never to resolve, so a request of hers
  // that went around the proxy would fail and not pass unnoticed.
  [ann, bob, cat] = await Promise.all([
    onlinePlayer({ name: "Ann Lee", env, settings: { generation4Pokemon: true } }),
    onlinePlayer({ name: "Bob", game: "xd", env }),
    onlinePlayer({
      name: "Cat",
      env: { TEKO_TELEMETRY_URL: "http://rooms.invalid" },
      args: [`--proxy-server=${server.url}`],
    }),
  ]);
});

afterEach(async () => {
  for (const player of [ann, bob, cat]) {
    // Lifts a hold that a test set, or that was still set when it failed halfway; a held game
    // could otherwise outlast the cleanup.
    player.holdAt();
    await player.ask("onlineLeave");
    // A game that is still being prepared can't be stopped before it runs.
    const running = async () => {
      const { active } = await player.ask("state");
      // What is returned was read before this stop, so a game stopped here takes at least one more
      // round of the poll to come back as null.
      if (active?.canStop) await player.ask("stop");
      return active;
    };
    // Preparing and stopping a game can take far longer than the poll's default wait, hence the 20
    // seconds.
    await expect.poll(running, { timeout: 20_000 }).toBeNull();
  }
});

// The server closes last, so that no launcher loses it while still closing.
afterAll(async () => {
  await Promise.all([ann, bob, cat].map((player) => player.close()));
  await server.close();
});

const BANNER = "#online-banner";
const RESULT = "#online-result";
const ROOMS = "#online-rooms li";
/**
 * Matches the rows, not the list around them: an emptied list has no row left to read, and its
 * words are looked for in #online-replays itself.
 */
const REPLAYS = "#online-replays li";
/**
 * Not anchored, so the code is found in the middle of a banner's words. Without the g flag, exec
 * keeps no position from one call to the next.
 */
const CODE = /[0-9A-Z]{3}-[0-9A-Z]{3}/;

/**
 * Waiting for the code first is what makes the non-null assertion hold: exec runs on words that
 * have already matched.
 */
async function codeIn(player: OnlinePlayer, selector: string): Promise<string> {
  await player.shows(selector, CODE);
  return CODE.exec(await player.words(selector))![0];
}

/**
 * Uses the party, format and rules now chosen on the player's page, so those must be set before
 * the call. The code comes back with its hyphen, as shown.
 */
async function createRoom(player: OnlinePlayer): Promise<string> {
  await player.open("battles");
  await player.press("Create room");
  return codeIn(player, BANNER);
}

/**
 * The button is looked for inside .by-code because the rows of the room list have Join and Watch
 * buttons too.
 */
async function enterByCode(player: OnlinePlayer, button: "Join" | "Watch", code: string): Promise<void> {
  await player.open("battles");
  await player.page.getByLabel("Room code").fill(code);
  await player.press(button, ".by-code");
}

/**
 * Slots count from 0 in party order, and the order of the clicks is the order of battle. Naming a
 * slot twice would take it back out, and Battle stays off until the full number is chosen.
 */
async function pick(player: OnlinePlayer, slots: number[]): Promise<void> {
  for (const slot of slots) await player.page.locator("#online-pick .pick").nth(slot).click();
  await player.press("Battle", "#online-pick");
}

/**
 * The name isn't given to the party here. It must be the one that the new party receives by
 * itself, since it is used only to select the party at the end.
 */
async function buildParty(player: OnlinePlayer, name: string, species: string[]): Promise<void> {
  await player.open("battles");
  await player.press("New party");
  await importTeam(player.page, species.join("\n\n"));
  await player.press("Done", "#team-builder");
  await player.page.getByRole("radio", { name }).click();
}

/**
 * Comparing with an empty list, and not just counting, makes a failure print the barriers that
 * were found.
 */
const usable = async ({ page }: OnlinePlayer) => expect(await barriers(page, "#page-online")).toEqual([]);

test("a best of three between the two games, watched, through a lost connection, and then as a replay", async () => {
  // The winning side of each game: Ann is side 0 and wins the first and third, Bob is side 1 and
  // wins the second, which gives the 2–1 expected below.
  server.battles.seeds = seedsWonBy([0, 1, 0], 3);
  await buildParty(ann, "Party 2", [
    "Chikorita\n- Tackle",
    "Charmander\n- Scratch",
    "Squirtle\n- Tackle",
    "Pikachu\n- Thunder Shock",
    "Machop\n- Low Kick",
    "Geodude\n- Tackle",
  ]);
  await ann.choose({ Format: "Hoenn Stadium (singles)", Games: "Best of 3" });
  const code = await createRoom(ann);
  await ann.reads(new RegExp(`battle: config 0 100 3 [0-5] ${code}`));
  // A code typed in lower case has to find the room as well.
  await enterByCode(cat, "Watch", code.toLowerCase());
  // With no second player yet there are no names to show, so the spectator's title falls back on
  // the room's code and the terms still give the length of the set.
  await cat.shows(
    BANNER,
    `Watching room ${code} Waiting for the battle to start. Hoenn Stadium · Best of 3.`,
  );

  await bob.open("battles");
  await bob.shows(ROOMS, "Ann Lee Hoenn Stadium · Best of 3 · Colosseum, either game can join");
  await usable(bob);
  // Two presses before the first has its answer enter the room once.
  await bob
    .button("Join Ann Lee's room", ROOMS)
    .evaluate((join: HTMLElement) => [join.click(), join.click()]);
  // The second press gets this answer in place of a second join.
  await bob.shows("#message-text", "Finish what the launcher is doing first.");

  // The spectator stays in the first game until the set is over.
  cat.holdAt(2);
  // Keeps the first game from running out before the connection is cut; the hold is lifted at the
  // end of the first round of the loop.
  bob.holdAt(3);
  for (const game of [1, 2, 3]) {
    // The pattern follows the banner from top to bottom: the title, the watcher count that ends
    // the detail, then the heading of the team preview.
    await ann.shows(
      BANNER,
      new RegExp(`Choosing for Bob · game ${game} of 3 .* 1 watching.*Game ${game}: choose 3`),
    );
    await bob.shows(BANNER, `Choosing for Ann Lee · game ${game} of 3`);
    // Bob reads the score from his own side: after Ann's win the wins are 1 and 0, and he is side
    // 1, so his 0 comes first.
    if (game === 2) await bob.shows(BANNER, "You 0, Ann Lee 1.");
    // Slot 0 twice makes only two different Pokémon. The page can't send such a choice, so the
    // launcher is asked directly.
    await expect(ann.ask("onlinePick", [0, 0, 1])).rejects.toThrow("Choose 3 Pokémon.");
    await expect(ann.ask("selectGame", "xd")).rejects.toThrow("Leave the battle");
    // Ann's party in slot order is Chikorita, Charmander, Squirtle, Pikachu, Machop, Geodude, so
    // this picks Pikachu to lead, then Chikorita and Charmander.
    await pick(ann, [3, 0, 1]);
    await ann.shows(BANNER, "Waiting for Bob to choose…");
    if (game === 1) await usable(bob);
    await pick(bob, [5, 4, 2]);
    // The second and third games run to their end undisturbed; only the first goes through the
    // lost connection.
    if (game > 1) continue;

    // The start line carries the picks as Pokédex numbers in the order chosen: 25, 152 and 4 are
    // Ann's Pikachu, Chikorita and Charmander, and 74, 66 and 7 are Bob's slots 5, 4 and 2. Zeros
    // fill each side up to six.
    await bob.reads(
      /crossplay=1[\s\S]*battle: start \d+ Ann_Lee Bob 25 152 4 0 0 0 74 66 7 0 0 0[\s\S]*turn 2:/,
    );
    // Set before the cut, so that Bob's attempts to return fail until `mend` is called. Otherwise
    // he could be back before the three banners are read.
    const mend = server.fail(/key=/, "lose");
    server.cut(/join/);
    await bob.shows(BANNER, "You lost your connection to the room. Coming back…");
    // The one still playing and the one watching build this sentence in different places, so both
    // are checked.
    for (const player of [ann, cat])
      await player.shows(BANNER, "Bob lost their connection. Waiting for them to come back.");
    // The hold goes before the way back is opened, so the game can play on as soon as Bob has
    // returned.
    bob.holdAt();
    mend();
  }
  await ann.shows(RESULT, "You won the set 2–1!");
  await bob.shows(RESULT, "You lost the set 1–2.");
  // The set is decided, yet Cat is still held in its first game and mustn't be told the result
  // early.
  await cat.shows(BANNER, "Watching Ann Lee vs Bob · game 1 of 3");
  cat.holdAt();
  await cat.shows(RESULT, "Ann Lee won the set 2–1.");
  // Each launcher has its own saved copy, the spectator's included, and the banner has to be empty
  // once the set is over.
  for (const player of [ann, bob, cat]) {
    await player.shows(BANNER, /^$/);
    await player.open("replays");
    await player.shows(REPLAYS, /^Ann Lee vs Bob .* Hoenn Stadium · 3 games · Ann Lee won the set 2–1/);
  }
  await cat.shows(REPLAYS, "watched · from Colosseum");

  // XD's replay, sent to a friend with Colosseum, who has no more use for their own.
  await cat.press("Delete the replay of Ann Lee vs Bob");
  await cat.shows("#replay-delete", "Delete the replay of Ann Lee vs Bob?");
  await cat.press("Delete", "#replay-delete");
  await cat.shows("#online-replays", "Each online battle you play or watch is saved here");
  // Leaves the replays first, so that the files are dropped while another mode is open.
  await cat.open("coop");
  const [sent] = (await bob.ask("replaysList")).replays;
  // A disc alone is refused with a message. Below, the same disc dropped together with a replay
  // doesn't keep the replay from being added.
  await cat.launcher.drop("#page-online", [cat.world.discs.xd]);
  await cat.shows("#message-text", "Only replay files (.replay) can be dropped here.");
  await cat.launcher.drop("#page-online", [cat.world.discs.xd, sent!.file]);
  await cat.shows(REPLAYS, "from XD");

  // Holds playback at an early turn, so that the banner stands still while it is read and the
  // controls are tried.
  cat.holdAt(2);
  await cat.press("Watch", REPLAYS);
  await cat.shows(BANNER, /Replay: Ann Lee vs Bob · game 1 of 3 .* Turn 2 of/);
  await usable(cat);
  // Labels match on part of their text by default; `exact` keeps other labels that contain the
  // word out.
  await cat.page.getByLabel("Speed", { exact: true }).selectOption("4x");
  await cat.press("Pause");
  await cat.reads("battle: pause 1");
  await cat.shows(BANNER, /Turn 2 of \d+ · paused/);
  const timeline = cat.page.getByRole("slider", { name: "Timeline" });
  // The slider's width shared out over its turns. With 10 turns on 500 pixels a turn is 50 wide,
  // and 4.5 widths is 225, the middle of the fifth.
  const turnWidth =
    (await timeline.boundingBox())!.width / Number(await timeline.getAttribute("aria-valuemax"));
  await timeline.click({ position: { x: turnWidth * 4.5, y: 14 } });
  // "Game" directly after the count shows that the word "paused" has gone: jumping to a turn sets
  // the replay playing again.
  await cat.shows(BANNER, /Turn 5 of \d+ Game/);
  await timeline.press("ArrowLeft");
  // One step left of turn 5 is turn 4. The speed is sent again right behind the seek.
  await cat.reads("battle: seek 4\nbattle: speed 40");
  await cat.shows(BANNER, "Turn 4 of");
  await cat.press("Game 2");
  // The hold is still in force, so the second game stops at the same turn as the first did.
  await cat.shows(BANNER, /game 2 of 3 .* Turn 2 of/);
  cat.holdAt();
  // With the hold lifted, playback goes on from the second game into the third by itself and ends
  // with that game's winner.
  await cat.shows(RESULT, "Ann Lee won game 3.");
});

test("the Story party battles whole; who leaves keeps the battle as far as it went", async () => {
  await bob.open("battles");
  await bob.shows(".party-card", /MICHAEL's team, .* 2 Shadow Pokémon stay home until purified/);
  // Chosen from the keyboard, as the radio has to work without a mouse.
  await bob.page.getByRole("radio", { name: "Story party" }).press("Space");
  await bob.shows(
    "#online-blocked",
    "Your Story party has 4 Pokémon that can battle: choose 3 each to create a room.",
  );
  expect(await bob.button("Create room").isDisabled()).toBe(true);
  // The party stays selected though it can't be used yet, so the reason for the block keeps
  // standing beside it.
  await bob.sees({ setup: { selected: "story" } });
  // The disabled button is only the page's guard; the launcher refuses the same room when it is
  // asked directly.
  await expect(bob.ask("onlineCreate")).rejects.toThrow(
    "Your Story party has 4 Pokémon that can battle, so it can only take 3 each. Shadow Pokémon stay home",
  );
  await bob.press("Copy to a new party");
  await bob.press("Done", "#team-builder");
  // The copy has the four Pokémon that can battle, so two more are needed to make six.
  await bob.shows(".party-card", /MICHAEL's team – – 2 more to battle with this party/);
  // The copy is picked out by its "2 more" note, because the Story party's card bears the same
  // team name.
  await bob.press(/^Edit/, '.party-card:has-text("2 more")');
  await bob.press("Delete party", "#team-builder");
  await bob.press("Delete", "dialog");
  await bob.sees({ setup: { parties: [{ name: "Six" }] } });

  await buildParty(cat, "Party 2", ["Pikachu", "Pikachu", "Bulbasaur", "Charmander", "Squirtle", "Machop"]);
  await cat.choose({ Format: "Hoenn Stadium (singles)" });
  const twins = /Your party can't play Hoenn Stadium: .*Pikachu/;
  // Two Pikachu in one party are what this format objects to, and the message names them.
  await cat.shows("#online-blocked", twins);
  await cat.sees({ setup: { format: "hoenn" } });
  await expect(cat.ask("onlineCreate")).rejects.toThrow(twins);
  // Puts back a format that takes the party, so the refused one isn't left chosen for the tests
  // that follow.
  await cat.choose({ Format: "Casual" });

  // At three each, the Story party's four are enough, and the room that was refused above can be
  // made.
  await bob.choose({ Battle: "3 Pokémon each" });
  await bob.page.getByLabel("Show on the room list").uncheck();
  // Keeps the battle going past turn 3 without letting it end, so that Bob leaves in the middle of
  // it.
  bob.holdAt(4);
  const code = await createRoom(bob);
  // The room is missing from Ann's list, and still the code lets her in below.
  expect(await ann.ask("onlineRooms")).toEqual([]);
  await enterByCode(ann, "Join", code);
  // The expected species is taken from Bob's own story, which shows that Ann's game was given his
  // Story party.
  await ann.reads(`battle: member 0 0 ${(await bob.state()).story.members[0]!.species} `);
  await bob.reads("turn 3:");
  await bob.press("Leave");
  await bob.reads(/Stopped the game\.$/);
  // Leaving has to read as an ordinary stop in the log, with no ✕ line.
  expect(await bob.log()).not.toContain("✕");
  await ann.shows(RESULT, "The other player left the battle.");
  // The one who leaves gets no result, while the one left behind is told why the battle ended.
  await bob.sees({ battle: null, result: null });
  await bob.open("replays");
  await bob.shows(REPLAYS, "3 turns · Saved partway");
  await bob.page.locator(".replay-star").first().click();
  await bob.page.getByRole("button", { name: /^Keep /, pressed: true }).waitFor();

  // One line changed, and the game no longer agrees.
  const [partway] = (await bob.ask("replaysList")).replays;
  // Bob also has the set from the first test, so this counts on the newer replay being listed
  // first. Another seed makes the same choices play out differently, and the replay stops where
  // the game departs from the record.
  writeFileSync(partway!.file, readFileSync(partway!.file, "utf8").replace(/"seed":\d+/, '"seed":1'));
  await bob.press("Watch", REPLAYS);
  await bob.shows(RESULT, "The replay stopped at turn 1:");
  writeFileSync(partway!.file, "no replay");
  // Back from the folder.
  await bob.page.evaluate(() => void window.dispatchEvent(new Event("focus")));
  // A file that can't be read has no players to show, so its button goes by the entry's name and
  // not by "the replay of" two people.
  await bob.press(`Delete ${partway!.name}`);
  await bob.shows("#replay-delete", `Delete ${partway!.name}?`);
  await bob.press("Cancel", "#replay-delete");
});

test("a room that doesn't answer can be left, one that is gone is told, and no story takes a battle's place", async () => {
  const code = await createRoom(ann);
  // Leaves the request for the room unanswered. The pattern wants six characters and no hyphen:
  // ABC-123 is asked for as ABC123.
  const mend = server.fail(/rooms\/\w{6}$/, "hang");
  await enterByCode(cat, "Join", code);
  await cat.shows(BANNER, `Connecting… Asking the room server for room ${code}.`);
  // Merely connecting already counts as being in a battle, so the story is refused before the
  // server has said anything.
  await expect(cat.ask("play")).rejects.toThrow(
    "Leave the battle on the Online page before playing your story.",
  );
  await cat.press("Leave");
  await cat.shows(BANNER, /^$/);
  mend();

  // Ann's game must have its room before the cut, or there would be no game to receive the close
  // that is read below.
  await ann.reads("battle: config 0");
  server.cut(/new/);
  await ann.shows(RESULT, "The connection to the room was lost.");
  await ann.reads("battle: close");
  await ann.sees({ battle: null });
  // Cat left before the request was let go, so nothing about that room may reach her afterwards.
  expect(await cat.words(RESULT)).toBe("");
});

test("in XD no battle by X and Y's rules begins without Colosseum's disc", async () => {
  const disc = bob.world.discs.colosseum;
  const move = () => renameSync(disc, `${disc}.moved`);
  const putBack = () => renameSync(`${disc}.moved`, disc);
  const words = "Your Pokémon Colosseum disc file isn't at ";
  await ann.open("battles");
  await ann.choose({ Format: "Hoenn Stadium (singles)", Games: "One battle", Rules: "X and Y (Gen 6)" });
  const code = await createRoom(ann);
  move();
  await enterByCode(bob, "Join", code);
  await bob.shows("#message-text", words);
  // Bob was turned away before he entered, so Ann's room is still open and he can use the same
  // code again.
  await ann.shows(BANNER, "Waiting for a challenger.");
  putBack();
  await enterByCode(bob, "Join", code);
  await pick(bob, [0, 1, 2]);
  // The disc goes after Bob's picks and before Ann's, which complete the choice, so it is first
  // missed when the game is about to start.
  move();
  // Registered only after this second move: renaming back a file that hasn't been moved would
  // throw.
  onTestFinished(putBack);
  await pick(ann, [0, 1, 2]);
  await bob.shows(RESULT, words);
  await ann.shows(RESULT, "The other player left the battle.");
});

test("a story that began without its later Pokémon tells a co-op guest of none", async () => {
  const disc = bob.world.discs.colosseum;
  const { settings } = (await bob.ask("state")).config;
  // Spreading the current settings keeps the others as they are. These two ask for more than the
  // story can start with while the disc is away.
  await bob.ask("saveSettings", { ...settings, generation4Pokemon: true, battleRules: 4 });
  renameSync(disc, `${disc}.moved`);
  onTestFinished(() => renameSync(`${disc}.moved`, disc));
  // Not awaited yet: the request lasts as long as the game runs, and is settled by the exit at the
  // end of the test.
  const story = bob.ask("play");
  await bob.open("coop");
  await bob.press("Open current save to co-op");
  // The server keeps its rooms under codes without the hyphen that the page shows.
  const code = (await codeIn(bob, HOST)).replace("-", "");
  // Until the room is there the lookup gives undefined, which simply fails this round of the poll.
  // The room then tells how the story really started, with no later Pokémon and rules 3, and not
  // what the settings ask for.
  await expect
    .poll(() => server.coop.rooms.get(code)?.hello.pokemon)
    .toMatchObject({ generationPokemon: [], battleRules: 3 });
  bob.world.tell("exit 0");
  await story;
});

/**
 * An earlier test already uses this name. That works because test bodies run only after the whole
 * module has been evaluated.
 */
const HOST = "#coop-host";
const JOIN = "#coop-join";

/**
 * Submits with Enter, not with the button, and takes the code with or without its hyphen.
 */
async function joinStory(player: OnlinePlayer, code: string): Promise<void> {
  await player.open("coop");
  await player.page.getByLabel("Host's co-op code").fill(code);
  await player.page.keyboard.press("Enter");
}

test("no room opens, and no friend is joined, for a game that can't start", async () => {
  const disc = cat.world.discs.colosseum;
  await ann.open("coop");
  await ann.press("Host game");
  const code = await codeIn(ann, HOST);
  renameSync(disc, `${disc}.moved`);
  onTestFinished(() => renameSync(`${disc}.moved`, disc));
  await joinStory(cat, code);
  await cat.shows("#coop-refusal", "Your Pokémon Colosseum disc file isn't at ");
  await cat.press("Host game");
  await cat.shows("#message-text", "Your Pokémon Colosseum disc file isn't at ");
  // Both attempts must stop before the launcher gets as far as joining or hosting.
  expect(await cat.log()).not.toMatch(/Joining|Hosting/);
  // Ann's room was never entered, so she still waits for a second player.
  await ann.shows(HOST, "waiting for Player 2");
});

test("a story hosted and joined, with the host's Pokémon", async () => {
  await ann.open("coop");
  await ann.page.getByLabel("Show in public lobby").check();
  // The second click of the pair must be swallowed, and not answered with a message about a
  // running task.
  await ann.button("Host game").dblclick();
  await ann.shows(HOST, "Room open · public lobby · waiting for Player 2");
  expect(await ann.page.locator("#message-text").textContent()).not.toContain("Wait for the current task");
  const code = await codeIn(ann, HOST);
  await ann.press("Copy");
  await ann.shows(HOST, "Copied!");
  await joinStory(bob, code);
  // Bob plays XD and Ann's story is Colosseum, so the code is refused, and the list tells him to
  // switch.
  await bob.shows("#coop-refusal", "on the other game");
  await bob.press("Refresh");
  await bob.shows("#coop-rooms", "Switch to Pokémon Colosseum on the Play page to join.");
  await usable(bob);

  await cat.open("coop");
  await cat.press("Refresh");
  await cat.shows("#coop-rooms", "Ann Lee Colosseum Waiting for Player 2 · just opened");
  await cat.press("Join Ann Lee's story", "#coop-rooms");
  await cat.reads("Ann Lee is playing with you.");
  // Only Ann was started with `generation4Pokemon`, so the words about it in Cat's log come from
  // the host.
  await cat.reads(/Joining Ann Lee's co-op game\.[\s\S]*\(Generation 4 Pokémon, the game's own/);
  await cat.reads("co-op: welcome Ann");
  await cat.shows(JOIN, /Copy Playing with Ann Lee Matches/);
  expect(await cat.button("Host game").isDisabled()).toBe(true);
  expect(await ann.button("Join", JOIN).isDisabled()).toBe(true);
  // Cat pressed the room in the list and never typed this code, so the field was filled in for
  // her.
  expect(await cat.page.getByLabel("Host's co-op code").inputValue()).toBe(code);
  ann.world.tell("coop-say this way");
  await cat.reads("co-op: says this way");
  await ann.page.getByLabel("Show in public lobby").uncheck();
  await ann.reads("launcher: coop-listed listed=0");

  // The room goes, and the games play on. The guest's has no story to open.
  await ann.press("Close");
  // The lookahead makes sure the tab has lost its "Live" mark.
  await cat.shows("#online-tab-coop", /^Co-op Story(?! Live)/);
  await cat.shows(HOST, /Host game/);
  // Both games still take commands after the room has closed, and only then are they told to exit.
  for (const player of [ann, cat]) player.world.tell("say plays on", "exit 0");
  for (const player of [ann, cat]) await player.reads("plays on");
});

test("a co-op guest comes back by themselves, and both read the way on where nobody can", async () => {
  await ann.open("coop");
  await ann.press("Host game");
  await joinStory(cat, await codeIn(ann, HOST));
  await cat.reads("co-op: welcome Ann Lee");
  // Rejoining is refused with a 503 before the cut is made, so that "Coming back…" stays up long
  // enough to be read on both pages.
  const reachAgain = server.fail(/coop\/\w+\/join/, { status: 503, body: null });
  server.cut(/coop\/\w+\/join/);
  for (const [player, card] of [
    [ann, HOST],
    [cat, JOIN],
  ] as const)
    await player.shows(card, "Cat lost the connection. Coming back…");
  reachAgain();
  await ann.shows(HOST, "Playing with Cat");
  await cat.shows(JOIN, "Playing with Ann Lee");
  // A message that arrives shows that the renewed connection carries play, and not only that the
  // cards say so.
  ann.world.tell("coop-say still here");
  await cat.reads("co-op: says still here");

  // This time the host's connection goes. Nobody can come back from that by themselves, so each
  // page has to say what to do next.
  server.cut(/coop\/new/);
  await ann.shows(
    HOST,
    "The connection to the co-op room was lost. Open it again, and send your friend the new code.",
  );
  await cat.shows(JOIN, "The host closed the room. Close the game, then join with the host's new code.");
  await usable(ann);
  // Ann's game has kept running, so her story is opened again without a restart, and the new code
  // is copied without a press on Copy.
  await ann.press("Open current save to co-op");
  await ann.shows(HOST, "Copied!");
  const code = await codeIn(ann, HOST);
  cat.world.tell("exit 0");
  // Cat's launcher has to notice that her game has ended before she can join again.
  await expect.poll(() => cat.words(JOIN)).not.toContain("Close the game");
  await joinStory(cat, code);
  await ann.shows(HOST, "Playing with Cat");
  server.cut(/coop\/\w+\/join/);
  // Read from the log, in order: the banner could change back too quickly to be caught.
  await ann.reads(/co-op live[\s\S]+connection dropped[\s\S]+Cat is playing with you\./);
});

test("a running story is opened to co-op by the page, and by its game", async () => {
  const story = ann.ask("play");
  await ann.open("coop");
  await ann.shows(HOST, "Colosseum running");
  await ann.press("Open current save to co-op");
  await joinStory(cat, await codeIn(ann, HOST));
  await cat.reads("co-op: welcome Ann Lee");
  await ann.shows(HOST, "Playing with Cat");
  // When the guest's game ends, the room stays open for another.
  cat.world.tell("exit 0");
  await ann.shows(HOST, "Room open · waiting for Player 2");
  await ann.press("Close");
  await ann.shows(HOST, "Open current save to co-op");

  // Asked twice in a row, the launcher must still open one room only, which the count below
  // checks.
  ann.world.tell("send coop-host listed=1", "send coop-host listed=1");
  await ann.shows(HOST, "Room open · public lobby");
  await expect.poll(() => cat.ask("togetherRooms")).toHaveLength(1);
  server.cut(/coop\/new/);
  // The game has to be told as well, or it would go on believing that its room is open.
  await ann.reads(/The connection to the co-op room was lost\.[\s\S]*launcher: coop-closed/);
  await ann.shows(HOST, "Open it again, and send your friend the new code.");
  server.coop.refuseHosts = "launcher";
  ann.world.tell("send coop-host");
  await ann.reads("That host's launcher plays co-op another way.");
  await ann.shows(HOST, "Open current save to co-op");
  server.coop.refuseHosts = null;
  // The opening hangs, so the stop sent next arrives before the room exists.
  const mend = server.fail(/coop\/new/, "hang", 1);
  ann.world.tell("send coop-host", "send coop-stop");
  await ann.reads(/another way\.([\s\S]*Closed the live co-op room\.){2}/);
  mend();
  // An opening that was called off by the player isn't reported as a failure.
  expect(await ann.log()).not.toContain("Live co-op host failed");
  ann.world.tell("exit 0");
  await story;
  await ann.shows(HOST, "Host game");
});

test("someone alone finds rivals to battle and to watch, and a replay that a friend sent", async () => {
  // Dee is started without the server's env, so the rivals found here are none of the three
  // players above.
  const player = await onlinePlayer({ name: "Dee" });
  onTestFinished(player.close);
  await player.open("battles");
  await player.shows("#online-tab-battles", "3 rooms");
  await player.press("Join Juniper's room", ROOMS);
  // Either side may win; the battle only has to be decided.
  await player.sees({ battle: null, result: { opponent: "Juniper", draw: false } });
  await player.open("replays");
  await player.press("Open replay…");
  await player.answer("Open", join(player.world.downloads, "Corvin vs Marlowe.replay"));
  await player.press("Watch", `${REPLAYS}:has-text("Corvin vs Marlowe")`);
  await player.shows(RESULT, "Corvin won the battle.");
  await player.sees({ battle: null });

  // The launcher closes in the middle of a battle.
  const saved = () => readdirSync(join(player.world.data, "replays")).length;
  // Counted before the battle, as replays are already there, the opened one among them.
  const before = saved();
  await player.open("battles");
  await player.press("Watch Corvin's room", ROOMS);
  await player.reads(/start \d+ Corvin Juniper[\s\S]*turn 2:/);
  // Quits from the app's main process, in the way a user closes the launcher, and the unfinished
  // battle must still be saved.
  await player.launcher.main.evaluate(({ app }) => app.quit());
  await expect.poll(saved).toBe(before + 1);
});
