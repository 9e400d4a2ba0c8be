/** The trade window between the player's own two saves. */
import { html, nothing, type TemplateResult } from "lit-html";
import { evolutionName, shownName } from "../../../page/dex.ts";
import type { PokemonPlace } from "../../../saves/pokemon/identity.ts";
import type { GameId } from "../../../settings/games.ts";
import type { LocalTradesView } from "../../../trades/local/local-view.ts";
import { gameLabel } from "../names.ts";
import { held, redraw } from "../page-state.ts";
import { evolvePill, offerScale } from "../sheet/offer-body.ts";
import { offerCard, type Vacancy } from "./card.ts";
import { localOverlay } from "./local-overlay.ts";
import { clearRefusal, picker } from "./picker.ts";
import { askLocal, session, showSave } from "./session.ts";
import { type Foot, tradeWindow } from "./window.ts";

/**
 * The viewer comes first here, and that order carries through to the cards, the title, the button
 * text and the problem reported first.
 */
const bothGames = ({ viewer, other }: LocalTradesView): GameId[] => [viewer, other];
const opposite = ({ viewer, other }: LocalTradesView, game: GameId): GameId =>
  game === viewer ? other : viewer;

/** The first save that can't trade now. */
export const blockedSave = (view: LocalTradesView) =>
  bothGames(view)
    .map((game) => view.saves[game])
    .find(({ ready }) => !ready);

/**
 * The player's own choice holds only while that save is ready. After it come the first ready save
 * without a pick, then the first ready save, then the viewer even if it can't trade. With the
 * viewer picked and the other ready and empty, the other is shown.
 */
function sideShown(view: LocalTradesView): GameId {
  const ready = bothGames(view).filter((game) => view.saves[game].ready);
  return (
    ready.find((game) => game === session.localSide) ??
    ready.find((game) => !view.picks[game]) ??
    ready[0] ??
    view.viewer
  );
}

/**
 * Returns a click handler rather than switching at once, which is why pick calls the result
 * itself.
 */
const switchTo = (game: GameId) => () => {
  showSave(game);
  redraw();
};

async function pick(game: GameId, place: PokemonPlace): Promise<void> {
  // Set before the request, so the window stays on this save while the answer is awaited instead
  // of moving by the order in sideShown.
  session.localSide = game;
  await askLocal("pick", { game, place });
  // Read again after the wait, because the view this pick was made from may be out of date by
  // then.
  const view = held.local;
  // If the pick isn't there afterwards, the window stays on this save and doesn't move on.
  if (!view?.picks[game]) return;
  const next = opposite(view, game);
  // Moves on to the other save only when it still needs a pick and can trade, so changing one of
  // two picks leaves the window where it is.
  if (!view.picks[next] && view.saves[next].ready) switchTo(next)();
}

/**
 * Builds the left side for one save. The buttons above it switch between the saves, and one that
 * isn't ready can't be chosen.
 */
function savePicker(view: LocalTradesView, side: GameId): TemplateResult {
  const { saves, picks, trade } = view;
  const { trainer, model } = saves[side];
  const choice = (game: GameId) =>
    html`<button type="button" aria-pressed=${game === side} ?disabled=${!saves[game].ready} @click=${switchTo(game)}
      >${gameLabel(game)} save${picks[game] ? " ✓" : nothing}</button>`;
  return picker({
    above: html`<div class="segments">${bothGames(view).map(choice)}</div>`,
    title: `${trainer ? `${trainer}'s` : "Your"} ${gameLabel(side)} Pokémon`,
    save: model,
    picked: picks[side]?.place,
    underWay: trade !== null,
    hint: picks[side]
      ? "Click another to pick it instead."
      : `Click a Pokémon to send it to your ${gameLabel(opposite(view, side))} save.`,
    // The reason a Pokémon can't go is already on the Pokémon itself, unlike in a trade room,
    // where it is worked out from the party.
    refusalOf: ({ tradeProblem }) => tradeProblem,
    onPick: (place) => pick(side, place),
  });
}

/**
 * A save that can't trade explains itself with its notice. Otherwise the card invites a pick, and
 * only the card whose save isn't on the left gets a button to bring it there.
 */
function vacancy(view: LocalTradesView, game: GameId, shown: boolean): Vacancy {
  const { ready, notice } = view.saves[game];
  const label = gameLabel(game);
  if (!ready) return { waiting: true, line: `Your ${label} save can't trade now`, sentence: notice ?? "" };
  return {
    line: `Pick from your ${label} save`,
    sentence: `Its party and boxes are on the left${shown ? "" : " once you switch to it"}. It goes to your ${gameLabel(opposite(view, game))} save.`,
    control: shown
      ? nothing
      : html`<button type="button" @click=${switchTo(game)}>Show ${label}'s Pokémon</button>`,
  };
}

/**
 * Draws what leaves one save, while its problems and its evolution are about the game that
 * receives it. That is why both name the opposite game.
 */
function saveCard(view: LocalTradesView, game: GameId, scale: number, shown: boolean): TemplateResult {
  const { ready, source, trainer } = view.saves[game];
  const picked = view.picks[game];
  const into = picked?.evolvesInto;
  const [label, there] = [gameLabel(game), gameLabel(opposite(view, game))];
  // Used only when the game isn't running: a live save counts as "here" even while it isn't ready.
  const onCard = ready ? "away" : "none";
  return offerCard({
    presence: source === "live" ? "here" : onCard,
    name: trainer ? `${label} · ${trainer}` : label,
    tooltip: `Your ${label} save`,
    tag: source === "live" ? "Running" : "Save",
    corner: view.trade
      ? nothing
      : html`<button type="button" class="small" @click=${switchTo(game)}>Change</button>`,
    summary: picked?.summary,
    problems: picked?.problems.map((problem) => `${there} can't take it: ${problem}`) ?? [],
    scale,
    pill: into ? evolvePill(into, `Evolves into ${evolutionName(into)} in ${there}`) : null,
    vacancy: vacancy(view, game, shown),
  });
}

/**
 * Gives the first thing that holds, from most to least pressing: a failed request, the running
 * trade, a save that can't trade, a pick the other game can't take, and last the next step for the
 * player.
 */
function localFoot(view: LocalTradesView): Foot {
  const { trade, picks, viewer, other } = view;
  if (session.failure.local) return { text: session.failure.local, problem: true };
  if (trade) return { text: trade.message || "Trading…" };
  const blocked = blockedSave(view);
  if (blocked) return { text: blocked.notice ?? "", problem: true };
  for (const game of bothGames(view)) {
    const picked = picks[game];
    // Also skips a game without a pick. Only the first problem of the first pick with any is told
    // here, while the cards show all of them.
    if (!picked?.problems.length) continue;
    const text = `${gameLabel(opposite(view, game))} can't take ${shownName(picked.summary)}: ${picked.problems[0]}`;
    return { text, problem: true };
  }
  const [goes, comes] = [picks[viewer], picks[other]];
  if (!goes && !comes) return { text: "Pick a Pokémon from each save. Each goes to the other game." };
  // Names the save that still lacks a pick: when the viewer's is there, that is the other one.
  if (!goes || !comes) return { text: `Now pick one from your ${gameLabel(goes ? other : viewer)} save.` };
  return {
    text: `Look both over, then trade: ${shownName(goes.summary)} goes to ${gameLabel(other)}, ${shownName(comes.summary)} comes to ${gameLabel(viewer)}.`,
  };
}

async function trade(): Promise<void> {
  // Marks the trade as under way from the press until the request is answered, because view.trade
  // may not be set yet. This keeps the buttons disabled and stops a second press.
  session.localBusy = true;
  await askLocal("trade");
  session.localBusy = false;
  redraw();
}

/**
 * A place of null takes the pick back. The side is pinned so that the player stays on the save
 * they just emptied.
 */
function putBack(game: GameId): void {
  clearRefusal();
  session.localSide = game;
  void askLocal("pick", { game, place: null });
}

/**
 * Forgets the chosen side, so the next window starts from the order in sideShown.
 */
function close(): void {
  Object.assign(session, { localSide: null, dismissed: null });
  void askLocal("close");
}

/**
 * Works out the shown side, the picks and the busy state once and hands them to every part, so
 * that the picker, cards and buttons of one drawing agree.
 */
export function localWindow(view: LocalTradesView): TemplateResult {
  const side = sideShown(view);
  const games = bothGames(view);
  // A save without a pick adds nothing to the list, so its length is the number of picks made.
  const picked = games.flatMap((game) => view.picks[game]?.summary ?? []);
  // Both cards get the same scale, taken from both picks together. A scale for each card would
  // make them hard to compare.
  const scale = offerScale(picked);
  const underWay = view.trade !== null || session.localBusy;
  // Two picks shown as Bolt and Rocky give "Trade Bolt for Rocky", with the viewer's first.
  const tradeText = picked.length === 2 ? `Trade ${picked.map(shownName).join(" for ")}` : "Trade";
  // The trade button follows canTrade from the view and doesn't judge the picks itself. Putting
  // back works on the shown side only and is gone once the trade runs.
  return tradeWindow({
    title: html`<h1 class="kicker">Between your games</h1><strong>${games.map(gameLabel).join(" ⇄ ")}</strong>`,
    secondStep: "Look over",
    offers: picked.length,
    underWay,
    picker: savePicker(view, side),
    cards: games.map((game) => saveCard(view, game, scale, game === side)),
    overlay: localOverlay(view),
    foot: localFoot(view),
    leave: {
      text: "Close",
      title: view.trade !== null && "You can close it once the trade is done",
      disabled: underWay,
      onPress: close,
    },
    takeBack: view.picks[side] && !view.trade ? { text: "Put back", onPress: () => putBack(side) } : null,
    confirm: {
      text: underWay ? "Trading…" : tradeText,
      disabled: underWay || !view.canTrade,
      onPress: trade,
    },
  });
}
