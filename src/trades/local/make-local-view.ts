/*
 * Builds the state of trades between the two games that the page draws, from the trade window, the
 * journal's entries and the history. Both saves are read first, since the sides of trades and the
 * permission to trade depend on them. Each pick is then judged for the game that would receive it.
 * Stored Pokémon are decoded from base64 and summed up for the viewer, with species turned into
 * its numbers. The first journal entry is shown as the trade in progress, and while there is one,
 * no new trade can start and none is shown as done.
 */
import { speciesFromColosseum, speciesToColosseum } from "../../generations/numbering.ts";
import { attempt } from "../../main/files/files.ts";
import { asError } from "../../main/tasks/task-error.ts";
import type { ModelPokemon, SaveModel } from "../../saves/model/save-model.ts";
import { tradeProblem } from "../../saves/model/trade-rules.ts";
import { abilitySlotOf } from "../../saves/pokemon/ability.ts";
import { type GameId, ids } from "../../settings/games.ts";
import { fromBase64 } from "../journal.ts";
import { summary } from "../summary.ts";
import type { Surroundings } from "../surroundings.ts";
import { type LocalHistoryItem, type LocalTradeEntry, otherGame, type PastSide, type Side } from "./entry.ts";
import { judge } from "./judge.ts";
import type {
  LocalPickView,
  LocalSaveView,
  LocalSideView,
  LocalTradesView,
  PickerSave,
} from "./local-view.ts";

/** What the window holds; none of it outlasts the run. */
export type TradeWindow = {
  isOpen: boolean;
  picks: Partial<Record<GameId, Pick<Side, "place" | "identity" | "data">>>;
  /** The trade that it shows as done. */
  last: string | null;
};

type Sources = Surroundings & {
  window: TradeWindow;
  entries: readonly LocalTradeEntry[];
  history: readonly LocalHistoryItem[];
};

/**
 * Colosseum's numbering is the bridge between the games. For an XD viewer, a Colosseum species
 * goes through speciesToColosseum and then speciesFromColosseum; the viewer's own species pass
 * unchanged.
 */
const speciesFor = (viewer: GameId, game: GameId, species: number): number =>
  viewer === game ? species : speciesFromColosseum(viewer, speciesToColosseum(game, species));

const byGame = <T>(of: (game: GameId) => T): Record<GameId, T> => ({
  colosseum: of("colosseum"),
  xd: of("xd"),
});

function modelView(model: SaveModel, viewer: GameId): PickerSave {
  const { game, trainer, party, boxes } = model;
  // Empty slots stay null, so indexes still match places in the save. The trade rule gets the
  // Pokémon as the model has it, not the copy with the viewer's species number.
  const shown = (pokemon: ModelPokemon | null) =>
    pokemon && {
      ...pokemon,
      species: speciesFor(viewer, game, pokemon.species),
      tradeProblem: tradeProblem(model, pokemon),
    };
  return {
    game,
    trainer,
    party: party.map(shown),
    boxes: boxes.map((box) => ({ ...box, pokemon: box.pokemon.map(shown) })),
  };
}

function saveView(game: GameId, viewer: GameId, { accessFor, window }: Sources): LocalSaveView {
  let model: SaveModel | undefined;
  let notice: string | null = null;
  // A failed read becomes this save's notice, so the other save and the history can still be
  // shown.
  try {
    model = accessFor(game).read()?.model;
  } catch (error) {
    notice = asError(error).message;
  }
  return {
    ready: Boolean(model),
    source: model?.source ?? null,
    trainer: model?.trainer || null,
    notice,
    model: model && window.isOpen ? modelView(model, viewer) : null,
  };
}

function pickView(game: GameId, viewer: GameId, { window, receiverFor }: Sources): LocalPickView | null {
  const other = otherGame(game);
  const [pick, facing] = [window.picks[game], window.picks[other]];
  if (!pick) return null;
  const bytes = fromBase64(pick.data);
  // Until the other side has a pick too, this one is judged without a counterpart.
  const {
    problems,
    evolvesInto,
    bytes: made,
  } = judge(receiverFor(other), bytes, facing && fromBase64(facing.data));
  // The other game may have its hidden ability turned off.
  const ability = made && { abilitySlot: abilitySlotOf(other, made) };
  // The ability is spread last to replace the summary's slot; when no bytes could be made, the
  // summary keeps its own.
  return {
    place: pick.place,
    summary: { ...summary(game, bytes, viewer), ...ability },
    problems,
    evolvesInto: speciesFor(viewer, other, evolvesInto),
  };
}

export function localView(viewer: GameId, sources: Sources): LocalTradesView {
  const { window, entries } = sources;
  const saves = byGame((game) => saveView(game, viewer, sources));
  const picks = byGame((game) => pickView(game, viewer, sources));

  const sideView = ({
    game,
    trainer,
    sent,
    received,
    evolvesInto,
    evolved,
    shown,
  }: PastSide): LocalSideView => ({
    game,
    trainer,
    sent: summary(game, fromBase64(sent), viewer),
    received: received ? summary(game, fromBase64(received), viewer) : null,
    taken: false,
    given: false,
    evolvesInto: speciesFor(viewer, game, evolvesInto),
    evolved,
    shown: Boolean(shown),
    live: saves[game].source === "live",
  });
  // Fits an unfinished side into the shape of a past one: nothing counts as received until it has
  // been placed. The flags come after the spread, which sets both to false.
  const busySideView = (side: Side): LocalSideView => ({
    ...sideView({ ...side, sent: side.data, received: side.placed?.data ?? null, evolved: false }),
    taken: side.taken,
    given: side.given,
  });

  const [entry] = entries;
  // What is damaged in the journal isn't shown, and must not keep the rest from being shown.
  const history = sources.history.flatMap(
    (item) => attempt(() => ({ ...item, sides: item.sides.map(sideView) })) ?? [],
  );
  // A missing pick blocks trading as well: its problem count is undefined, which isn't 0.
  return {
    open: window.isOpen,
    viewer,
    other: otherGame(viewer),
    saves,
    picks,
    canTrade: !entry && ids().every((game) => saves[game].ready && picks[game]?.problems.length === 0),
    trade: entry
      ? {
          tradeId: entry.tradeId,
          stage: entry.stage,
          message: entry.message,
          sides: entry.sides.flatMap((side) => attempt(() => busySideView(side)) ?? []),
        }
      : null,
    last: (!entry && history.find(({ tradeId }) => tradeId === window.last)) || null,
    history,
  };
}
