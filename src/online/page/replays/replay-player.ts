/** The controls of the replay that the game is playing. */
import { html, noChange, nothing, type TemplateResult } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { live } from "lit-html/directives/live.js";
import { teko } from "../../../page/bridge.ts";
import { showError } from "../../../page/message-bar.ts";
import type { Faint } from "../../replays/replay-file.ts";
import { NORMAL_SPEED, SPEEDS } from "../../replays/speeds.ts";
import type { ReplayControl } from "../../replays/watch-replay.ts";
import { pressButton } from "../buttons-and-fields.ts";
import { takeState } from "../page-state.ts";
import { type Players, type PlayingReplay, playerNote, progressText } from "./replay-words.ts";

/** More would run together. */
const MOST_TICKS = 120;

/**
 * Sends one request over the bridge. The state that comes back goes to takeState and a rejection
 * to showError, so nothing in this module changes the replay or the page's state itself.
 */
const control = (asked: ReplayControl): void => void teko.replaysControl(asked).then(takeState, showError);
/**
 * Without an index the request carries no game, as the timeline and the turn buttons send it; the
 * buttons of a set pass one.
 */
const seek = (turn: number, index?: number): void => control({ action: "seek", turn, index });

/**
 * Gives the share of the timeline as a CSS variable: turn 5 of 20 becomes 0.25. The inner max
 * keeps a game of no turns from dividing by zero, and the outer min keeps a turn past the end on
 * the line.
 */
const placeAt = (turn: number, turns: number): string => `--at: ${Math.min(1, turn / Math.max(1, turns))}`;

/** What the buttons do, and the timeline's keys with them. */
function movesOf({ turn, seekTo, paused, running, ended, restarting }: PlayingReplay, turns: number) {
  // A seek under way counts as already done. At turn 4 with a seek to 7 pending, the next press
  // asks for 8, so quick presses add up instead of asking for 5 again.
  const furthest = Math.max(turn, seekTo);
  return {
    start: { label: "Back to the start", picture: "to-start", off: restarting, onPress: () => seek(0) },
    back: {
      label: "Previous turn",
      picture: "turn-back",
      off: restarting,
      // Counts from the turn shown, not from a pending seek, and stops at 0, which is before the
      // first turn.
      onPress: () => seek(Math.max(0, turn - 1)),
    },
    play: {
      label: paused ? "Play" : "Pause",
      picture: paused ? "play" : "hold",
      style: "primary",
      off: !running || ended || restarting || seekTo > turn,
      // Asks for the opposite of what this drawing showed, so label, picture and request agree.
      // The button is off during a seek.
      onPress: () => control({ action: "pause", value: !paused }),
    },
    on: {
      label: "Next turn",
      picture: "turn-on",
      off: restarting || ended || furthest >= turns,
      onPress: () => seek(furthest + 1),
    },
  };
}

/**
 * Taken from the function itself, so that KEYS can name only moves that exist.
 */
type Moves = ReturnType<typeof movesOf>;
/**
 * Partial makes a key that isn't here read as undefined, which onKey takes as a key to leave to
 * the browser.
 */
const KEYS: Partial<Record<string, keyof Moves>> = {
  Home: "start",
  ArrowLeft: "back",
  " ": "play",
  ArrowRight: "on",
};

/**
 * The || also replaces an empty name, which ?? would let through.
 */
const ownerOf = (players: Players, side: number): string => players?.[side] || "a trainer";

/**
 * Draws the parts of the timeline that stay put while the replay plays. The timeline guards this
 * call by file, game, turn count and number of faints, so a drawing that only moves the fill
 * doesn't build up to 119 ticks again.
 */
function marks(turns: number, faints: readonly Faint[]): TemplateResult {
  // Ticks stand between turns, so 5 turns get ticks 1 to 4 and the end gets none. With 0 turns the
  // length is -1, which Array.from takes as 0.
  const ticks = Array.from({ length: turns > MOST_TICKS ? 0 : turns - 1 }, (_, before) => before + 1);
  return html`${ticks.map((turn) => html`<i class="tick" .style=${placeAt(turn, turns)}></i>`)}
  ${faints.map(
    ({ turn, side }) =>
      html`<i
        class="faint side-${side}"
        .style=${placeAt(turn, turns)}
      ></i>`,
  )}`;
}

function timeline(replay: PlayingReplay, moves: Moves, players: Players): TemplateResult {
  // An index without a game gives an empty timeline instead of an error.
  const { turns = 0, faints = [] } = replay.games[replay.index] ?? {};
  // An ended replay fills the whole line, even if the last turn reported is below the count.
  const shown = replay.ended ? turns : replay.turn;
  // Wraps a handler so that it gets the turn under the pointer. Clicks seek with it and pointer
  // moves label with it, so the turn shown is the one a click goes to.
  const pointing = (use: (turn: number, line: HTMLElement, share: number) => void) => (event: MouseEvent) => {
    const line = event.currentTarget;
    // A controller's press is a click without a pointer, and so without a place.
    if (!(line instanceof HTMLElement) || !event.isTrusted) return;
    const { left, width } = line.getBoundingClientRect();
    const share = (event.clientX - left) / width;
    // Rounding up gives each turn an equal stretch: with 20 turns, a share of 0.31 is 6.2 and so
    // turn 7. The very left edge would give 0 and is raised to 1; going to 0 is left to the start
    // button and Home.
    use(Math.max(1, Math.min(turns, Math.ceil(share * turns))), line, share);
  };
  // Writes straight to the element, so that moving the pointer needs no redraw.
  function label(turn: number, line: HTMLElement, share: number): void {
    const fainted = faints.filter((faint) => faint.turn === turn).map(({ side }) => ownerOf(players, side));
    // The set tells of an owner once, even if two of their Pokémon fainted in the same turn, as
    // can happen in doubles.
    const whose = [...new Set(fainted)].map((name) => `${name}'s Pokémon fainted`);
    line.dataset.pointed = [`Turn ${turn}`, ...whose].join(" · ");
    // The share is not rounded to a turn, so the mark follows the pointer smoothly.
    line.style.setProperty("--pointer", String(share));
  }
  function onKey(event: KeyboardEvent): void {
    const name = KEYS[event.key];
    if (!name) return;
    // Stops the browser's own answer, such as scrolling on Home or the space bar. It comes before
    // the check below, so a move that is off doesn't scroll the page either.
    event.preventDefault();
    // The keys obey the same off as the buttons, since both come from one movesOf result.
    if (!moves[name].off) moves[name].onPress();
  }
  return html`<div
    class="timeline"
    role="slider"
    tabindex="0"
    aria-label="Timeline"
    aria-valuemin="0"
    aria-valuemax=${turns}
    aria-valuenow=${shown}
    aria-valuetext="Turn ${shown} of ${turns}"
    @click=${pointing((turn) => seek(turn))}
    @pointermove=${pointing(label)}
    @keydown=${onKey}
  >
    <i class="fill ahead" .style=${placeAt(replay.seekTo > replay.turn ? replay.seekTo : shown, turns)}></i>
    <i class="fill" .style=${placeAt(shown, turns)}></i>
    ${guard([replay.file, replay.index, turns, faints.length], () => marks(turns, faints))}
  </div>`;
}

function speedChoice(speed: number): TemplateResult {
  // While the list has focus, noChange leaves its options alone, so a redraw can't undo a choice
  // the player is making with the keys. Otherwise live compares with what the element really has
  // selected, which the player may have changed since the last drawing.
  const focused = document.activeElement?.id === "replay-speed";
  function changed({ currentTarget }: Event): void {
    // An option's value is text in the DOM, so it is turned back into a number before it is sent.
    if (currentTarget instanceof HTMLSelectElement)
      control({ action: "speed", value: Number(currentTarget.value) });
  }
  return html`<select id="replay-speed" aria-label="Speed" title="Speed" @change=${changed}>
    ${SPEEDS.map(
      (own) =>
        html`<option value=${own} .selected=${focused ? noChange : live(own === speed)}>${own / NORMAL_SPEED}x</option>`,
    )}
  </select>`;
}

/**
 * Picking a game seeks to its turn 0, even for the game that is already playing.
 */
const gameButtons = ({ games, index }: PlayingReplay) =>
  html`<div class="segments" role="group" aria-label="Games of the set">
    ${games.map(({ turns }, place) =>
      pressButton({
        label: `Game ${place + 1}`,
        title: `${turns} turns`,
        pressed: place === index,
        onPress: () => seek(0, place),
      }),
    )}
  </div>`;

/**
 * One set of moves serves both the timeline's keys and the buttons. The buttons stand in the order
 * in which movesOf lists them.
 */
export function replayPlayer(replay: PlayingReplay, players: Players): TemplateResult {
  const moves = movesOf(replay, replay.games[replay.index]?.turns ?? 0);
  return html`<div id="replay-player">
    ${timeline(replay, moves, players)}
    <div class="actions">
      ${Object.values(moves).map(pressButton)}
      <p class="replay-progress figures">${progressText(replay)}</p>
      ${replay.games.length > 1 ? gameButtons(replay) : nothing} ${speedChoice(replay.speed)}
    </div>
    <p class="online-aside">${playerNote(replay)}</p>
  </div>`;
}
