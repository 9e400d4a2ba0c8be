/*
 * Handles the choice between the two games on the Play page, from the click to the redrawn stage.
 * A click on a game's button, or on the waiting game's side of the art, reaches chooseGame, which
 * shows the new game at once, asks teko.selectGame and then draws from the answer. While that
 * runs, playValues.choosingGame blocks a second choice and makes renderGames keep the pending game
 * on screen. Logos are read apart from this, under a key that tells when those on screen are out
 * of date.
 */
import type { StateRecord } from "../../main/state-record.ts";
import { teko } from "../../page/bridge.ts";
import { element, setAttribute, setDisabled, setVisible } from "../../page/dom.ts";
import { refresh, sync } from "../../page/draw.ts";
import { setMessage, showError } from "../../page/message-bar.ts";
import { currentPage } from "../../page/navigation.ts";
import { chosenGame, current } from "../../page/record.ts";
import { setAccent } from "../../page/theme.ts";
import type { GameId } from "../../settings/games.ts";
import { SLANT, SPLIT } from "./play-stage.ts";
import { playValues } from "./play-values.ts";
import { GAME_IDS, gameButton, layoutPlayStage, shownGame, tweenPlayStage } from "./stage-drawing.ts";

/** The two games on the Play page: which one is chosen, and their logos. */

const other = (game: GameId): GameId => (game === "xd" ? "colosseum" : "xd");
/**
 * renderGames disables both buttons together, so one of them speaks for both.
 */
const locked = (): boolean => gameButton("xd").disabled;

/** Moves the art to a game and marks its button pressed. */
function showChosenGame(id: GameId): void {
  setAccent(id);
  const root = document.documentElement;
  // The stage attribute records what is already drawn. Without this return, each render of an
  // unchanged choice would start the tween again.
  if (root.dataset.stage === id) return;
  const draw = () => {
    root.dataset.stage = id;
    for (const game of GAME_IDS) setAttribute(gameButton(game), "aria-pressed", String(game === id));
  };
  tweenPlayStage(draw);
}

export async function chooseGame(id: GameId): Promise<void> {
  const record = current();
  if (!record || chosenGame(record).id === id || playValues.choosingGame || locked()) return;
  setMessage("");
  // Set before the first await, so that a render during the wait draws the pending game and not
  // the one still in the record.
  playValues.choosingGame = id;
  showChosenGame(id);
  try {
    const answer = await teko.selectGame(id);
    playValues.wizardStep = null;
    refresh(answer);
    await sync();
  } catch (error) {
    showError(error);
    // A second failure here is swallowed, so the error already shown stays the one that the player
    // reads.
    await sync().catch(() => undefined);
  } finally {
    // Cleared before the last drawing, which follows the record: a choice that failed puts the art
    // back on the game that the record still names.
    playValues.choosingGame = null;
    showChosenGame(chosenGame(current()).id);
  }
}

/** Chooses the game that isn't chosen. */
export const switchGame = (): void => void chooseGame(other(chosenGame(current()).id));

export function renderGames(record: StateRecord): void {
  showChosenGame(playValues.choosingGame ?? chosenGame(record).id);
  const busy = record.active !== null || playValues.setupPending !== null;
  for (const game of GAME_IDS) setDisabled(gameButton(game), busy);
}

/** What the logos on screen were read for. */
let logoKey = "";

function showLogo(game: GameId, address: unknown): void {
  const logo = element<HTMLImageElement>(`${game}-logo`);
  // Anything but an image data URL hides the logo and shows the game's name instead.
  const shown = typeof address === "string" && address.startsWith("data:image/");
  if (shown && logo.src !== address) logo.src = address;
  setVisible(logo, shown);
  setVisible(element(`${game}-name`), !shown);
}

function showLogos(logos: Partial<Record<GameId, unknown>>): void {
  for (const game of GAME_IDS) showLogo(game, logos[game]);
  layoutPlayStage();
}

/** Reads the logos again when the discs, the language or the HD textures have changed, or a disc was away. */
export async function syncLogos({ config, texturesInstalled }: StateRecord): Promise<void> {
  const chosen = chosenGame(current()).id;
  // The chosen game's disc is in config.rom and the other's under config.games; a game without a
  // disc counts as an empty text.
  const discs = GAME_IDS.map((game) => (game === chosen ? config.rom : config.games[game]?.rom) || "");
  const { language, textures } = config.settings;
  const key = JSON.stringify([discs, language || "en", Boolean(textures), texturesInstalled]);
  if (key === logoKey) return;
  // Stored before the await, so a call with the same state doesn't read the logos twice. If a call
  // with another state replaces it meanwhile, the check after the await drops this late answer.
  logoKey = key;
  const logos: Partial<Record<GameId, string | null>> = await teko.gameLogos().catch(() => ({}));
  if (key !== logoKey) return;
  showLogos(logos);
  // Its drive may be back by the next drawing; a disc that has no logo gives an empty text.
  if (GAME_IDS.some((game, at) => discs[at] && typeof logos[game] !== "string")) logoKey = "";
}

/** The waiting game's side of the art under the pointer, where nothing else stands. */
function sideUnder({ target, clientX, clientY }: MouseEvent): GameId | null {
  const bare =
    target instanceof Element && target.matches("#page-home, #play-column, #game-buttons, #play-space");
  if (!bare || currentPage() !== "play" || locked()) return null;
  const { clientWidth, clientHeight } = document.documentElement;
  // The border is slanted, in percent of the width: SPLIT + SLANT at the top, SPLIT alone at half
  // height and SPLIT - SLANT at the bottom. XD lies to its right.
  const line = SPLIT[shownGame()] + SLANT - (2 * SLANT * clientY) / clientHeight;
  const side = (100 * clientX) / clientWidth > line ? "xd" : "colosseum";
  return side === shownGame() ? null : side;
}

export function wireGames(): void {
  for (const game of GAME_IDS) gameButton(game).addEventListener("click", () => void chooseGame(game));
  const page = element("page-home");
  page.addEventListener("click", (event) => {
    const side = sideUnder(event);
    if (side) void chooseGame(side);
  });
  const point = (side: GameId | null) => setAttribute(document.documentElement, "data-pointed", side);
  page.addEventListener("pointermove", (event) => {
    const button = event.target instanceof Element && event.target.closest<HTMLButtonElement>(".game-button");
    const game = button && !button.disabled ? (button.dataset.game as GameId) : null;
    point(game && game !== shownGame() ? game : sideUnder(event));
  });
  page.addEventListener("pointerleave", () => point(null));
}
