import { asError } from "../../main/tasks/task-error.ts";
import { type AnyRecord, numberOf, recordOf, textOf } from "../../rules/values.ts";
import { SIZE, XD } from "../../saves/layouts.ts";
import { tradableIds, XD_STATUS, xdStatus } from "../../saves/model/shadows.ts";
import { shadowtradeKind } from "../../saves/model/trade-rules.ts";
import type { TradeReceiver } from "../../saves/pokemon/problems.ts";
import { read } from "../../saves/pokemon/record.ts";
import { type GameId, isGameId } from "../../settings/games.ts";
import { nameFrom } from "../exchange.ts";
import { speciesOf, summary } from "../summary.ts";
import { asBytes, asText, type Received, type ShadowText, type ShadowtradeEntry } from "./entry.ts";
import { RECEIVED_DAMAGED, type ShadowBytes, shadowFor } from "./shadow-convert.ts";

/** What comes from the pool, from the server's words to bytes that may go into a save. */

/** Which later generations' Pokémon a game takes. */
export type Generations = { later: boolean; gen6: boolean; gen7: boolean };

export const generationsOf = (receiver: TradeReceiver): Generations => ({
  later: receiver.laterPokemon,
  gen6: receiver.gen6Pokemon,
  gen7: receiver.gen7Pokemon,
});

const TURNED_OFF: Record<keyof Generations, string> = {
  later: "The Pokémon received is a Generation 4 Pokémon: turn Generation 4 Pokémon back on to take it.",
  gen6: "The Pokémon received is a Generation 5 or 6 Pokémon: turn Generation 5 and 6 Pokémon back on to take it.",
  gen7: "The Pokémon received is a Generation 7 Pokémon: turn Generation 7 Pokémon back on to take it.",
};

/** Its bytes, or fails with why this game can't take it. One that is `returned` may be of any species. */
export function checkReceived(
  game: GameId,
  received: ShadowText,
  takes: Partial<Generations> & { returned?: boolean } = {},
): ShadowBytes {
  const { data, record: sent } = asBytes(received);
  const record = game === "xd" ? sent : null;
  if (data.length !== SIZE[game] || (game === "xd" && record?.length !== XD.record.size)) {
    throw new Error(RECEIVED_DAMAGED);
  }
  if (!takes.returned) {
    const kind = shadowtradeKind(game, speciesOf(data));
    if (!kind) throw new Error("The Pokémon received isn't one this game has.");
    if (kind !== "base" && !takes[kind]) throw new Error(TURNED_OFF[kind]);
  }
  const { egg, shadowId, shadowNow } = read(game, data);
  const isShadow = record ? xdStatus(record) === XD_STATUS.snagged : shadowNow;
  if (egg || !isShadow || !tradableIds(game).includes(shadowId)) {
    throw new Error("The Pokémon received isn't a Shadow Pokémon.");
  }
  return { data, record };
}

/** A match as the journal keeps it. */
export function receivedFor(game: GameId, told: AnyRecord, takes: Generations): Received {
  const { data, record } = recordOf(told.pokemon);
  const came: Received = {
    data: textOf(data),
    record: textOf(record) || null,
    from: nameFrom(told.from),
    summary: {
      species: numberOf(told.species) || 0,
      shadowId: numberOf(told.storyId) || numberOf(told.shadowId) || 0,
      level: numberOf(told.level) || 0,
      nickname: nameFrom(told.nickname),
      shiny: Boolean(told.shiny),
    },
  };
  const crossed = told.game;
  return isGameId(crossed) && crossed !== game ? madeOwn(game, { ...came, crossed }, takes) : came;
}

/** One of the other game made this game's; when it can't be, as it came and with the reason. */
export function madeOwn(game: GameId, received: Received, { later, gen6, gen7 }: Generations): Received {
  const { problem: _, ...came } = received;
  const { crossed } = came;
  if (!crossed) return received;
  try {
    const made = shadowFor(crossed, asBytes(came), game, {
      laterPokemon: later,
      gen6Pokemon: gen6,
      gen7Pokemon: gen7,
    });
    const { species, level, shiny } = summary(game, made.data);
    const shown = { ...came.summary, species, level, shiny, shadowId: made.storyId };
    return { ...came, ...asText(made), summary: shown };
  } catch (error) {
    return { ...came, problem: asError(error).message };
  }
}

/** A trade's own Pokémon, from the journal's copy: whatever the server hands back is not needed. */
export const ownComingBack = ({ sent, trainerName }: ShadowtradeEntry): Received => ({
  data: sent.data,
  record: sent.record,
  from: trainerName,
  summary: sent.summary,
  returned: true,
  own: !sent.traded,
});
