/*
 * Checks which variables a run hands to the game, for a story, for a battle and for a game built
 * with other tools. Each test opens a game first and asks for the environment afterwards, because
 * gameEnvironment goes by the launcher's preferences at the time of the call. toMatchObject lets
 * further variables pass, so those that must be missing are checked by name.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installedGames } from "../../world/port/installed-game.ts";
import { GameLink } from "../port/running/game-link.ts";
import { gameEnvironment } from "./game-environment.ts";
import { newRun, type RunRequest } from "./run.ts";

let place: ReturnType<typeof installedGames>;
beforeEach(() => {
  place = installedGames();
  for (const [name, value] of Object.entries(place.env)) vi.stubEnv(name, value);
});
afterEach(() => {
  vi.unstubAllEnvs();
  place.remove();
});

const link = new GameLink({ token: "ab12" });
/**
 * A battle goes without the link, so the variables that come with a link must be missing there.
 */
const given = (request: RunRequest = {}) => gameEnvironment(newRun(request), request.battle ? null : link);
const inData = (...parts: string[]) => join(place.data, ...parts);
const battle = { port: 4242, looks: ["/red", "/blue"], rules: {} };

test("a story of Colosseum is told where its files, its cards and the launcher are", () => {
  place.open("colosseum", {
    ecardFolder: "/cards",
    settings: { keyBindings: { A: ["B"] }, textures: false },
  });
  expect(given()).toMatchObject({
    ZRN_BUTTON_PROMPT_DIR: inData("prompts"),
    TEKO_ECARD: "/cards",
    TEKO_ECARD_NEXT: inData("ecard-next.txt"),
    TEKO_RANDOMIZER_LOG: inData("randomizer-spoiler.txt"),
    ZRN_GX_SHADER_CACHE: inData("game-cache", "gx-programs.bin"),
    ZRN_TEXTURE_PACK_CACHE: inData("game-cache", "texture-mips"),
    TEKO_SETTINGS_SAVE: inData("game-cache", "game-settings.json"),
    TEKO_BINDINGS: inData("bindings.txt"),
    TEKO_LINK: "0:ab12",
    TEKO_LINK_FILE: inData("game-link"),
    TEKO_SOFT_RESET: "restart",
    TEKO_PRESENCE: "1",
    TEKO_ITEM_SPRITES: "0",
    ZRN_TEXTURE_PACKS: "0",
    HOME: place.home,
  });
});

// The e-Reader folder is set here too, so TEKO_ECARD is missing because of what XD supports, not
// for want of a folder.
test("XD has its own shaders and no e-Reader; presence can be off", () => {
  place.open("xd", { ecardFolder: "/cards", settings: { discordPresence: false } });
  const environment = given();
  expect(environment).toMatchObject({
    TEKO_RANDOMIZER_LOG: inData("randomizer-spoiler-xd.txt"),
    ZRN_GX_SHADER_CACHE: inData("game-cache", "gx-programs-xd.bin"),
  });
  for (const name of ["TEKO_ECARD", "TEKO_ECARD_NEXT", "TEKO_PRESENCE", "TEKO_BINDINGS"]) {
    expect(environment).not.toHaveProperty(name);
  }
});

// With skipMovies off, TEKO_SKIP_MOVIES is still 1, because a battle's own variables are spread
// after those of the settings.
test("a battle has its port, no card and no link, and the players' looks before the HD images", () => {
  place.open("colosseum", { ecardFolder: "/cards", settings: { skipMovies: false } });
  const environment = given({ battle });
  // The looks come before this folder, joined by semicolons. Without any HD folder they would be
  // left out.
  const textures = join(place.checkouts.colosseum, "mods", "textures");
  expect(environment).toMatchObject({
    TEKO_ONLINE: "4242",
    TEKO_SKIP_MOVIES: "1",
    TEKO_NOCARD: "1",
    ZRN_TEXTURE_PACKS: `/red;/blue;${textures}`,
  });
  for (const name of ["TEKO_ECARD", "TEKO_LINK", "TEKO_LINK_FILE", "TEKO_SOFT_RESET"]) {
    expect(environment).not.toHaveProperty(name);
  }
});

test("a game runs with the libraries of the tools it was built with", () => {
  place.open();
  const tools = join(place.home, "older-tools");
  mkdirSync(join(tools, "env"), { recursive: true });
  // This record ties the checkout to its tools: env/bin under the toolRoot it names has to come
  // first in PATH.
  const record = join(place.checkouts.colosseum, "build", "launcher-build.json");
  writeFileSync(record, JSON.stringify({ toolRoot: tools }));
  expect(given().PATH?.split(":")[0]).toBe(join(tools, "env", "bin"));
});
