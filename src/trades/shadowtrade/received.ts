import { s32, u8 } from "../../formats/bytes.ts";
import { FIRST_LATER_ITEM } from "../../generations/numbering.ts";
import { attempt } from "../../main/files/files.ts";
import { asError } from "../../main/tasks/task-error.ts";
import { LAST_BALL } from "../../rules/team-sets.ts";
import { type AnyRecord, numberOf, recordOf, textOf } from "../../rules/values.ts";
import { COLOSSEUM, layoutOf, NAME_UNITS, SIZE, XD } from "../../saves/layouts.ts";
import { tradableIds, XD_STATUS, xdStatus } from "../../saves/model/shadows.ts";
import { shadowtradeKind } from "../../saves/model/trade-rules.ts";
import { isSoundName, readName } from "../../saves/pokemon/names.ts";
import { problems, type TradeProblem } from "../../saves/pokemon/problems.ts";
import { read } from "../../saves/pokemon/record.ts";
import { type GameId, isGameId } from "../../settings/games.ts";
import { nameFrom } from "../exchange.ts";
import { takingAll } from "../pokemon.ts";
import { speciesOf, summary } from "../summary.ts";
import { asBytes, asText, type Received, type ShadowText, type ShadowtradeEntry } from "./entry.ts";
import { RECEIVED_DAMAGED, type ShadowBytes, shadowFor, type Takes } from "./shadow-convert.ts";

/** What comes from the pool, from the server's words to bytes that may go into a save. */

const TURNED_OFF = {
  later: "The Pokémon received is a Generation 4 Pokémon: turn Generation 4 Pokémon back on to take it.",
  gen6: "The Pokémon received is a Generation 5 or 6 Pokémon: turn Generation 5 and 6 Pokémon back on to take it.",
  gen7: "The Pokémon received is a Generation 7 Pokémon: turn Generation 7 Pokémon back on to take it.",
};

/** The story's fullest heart gauge, and its last column of Hyper Mode's chances. */
const [FULLEST_HEART, LAST_HYPER_COLUMN] = [20_000, 5];

function hasSoundNames(game: GameId, { data, record }: ShadowBytes): boolean {
  const { otName, nickname, nicknameOrg } = layoutOf(game).at;
  const names = [otName, nickname, nicknameOrg].map((at) => readName(data, at, NAME_UNITS + 1));
  if (record) names.push(readName(record, XD.record.trainerName, NAME_UNITS + 1));
  return names.every(isSoundName);
}

/** A stranger's Shadow Pokémon goes into the save as it came, and the game uses its numbers as places in its tables. */
function whyUnfit(game: GameId, received: ShadowBytes, takes: Takes): string | null {
  const { data, record } = received;
  const pokemon = read(game, data);
  const [gauge, column] = record
    ? [s32(record, XD.record.heartGauge), u8(record, XD.record.revers)]
    : [s32(data, COLOSSEUM.at.heartGauge), 0];
  const found = problems(pokemon, takes);
  const isDamaged = ({ code, remedy }: TradeProblem): boolean =>
    code === "invalid" ||
    (code === "move" && !remedy) ||
    (code === "item" && pokemon.item >= FIRST_LATER_ITEM);
  if (
    found.some(isDamaged) ||
    !hasSoundNames(game, received) ||
    pokemon.ball > LAST_BALL ||
    gauge > FULLEST_HEART ||
    column > LAST_HYPER_COLUMN
  )
    return RECEIVED_DAMAGED;
  // Two of the later species are XD's own.
  return found.find(({ code, remedy }) => remedy && code !== "later-species")?.remedy ?? null;
}

/** Its bytes, or fails with why this game can't take it. One that is `returned` is the save's own, whatever it is. */
export function checkReceived(
  game: GameId,
  received: ShadowText & { returned?: boolean },
  takes: Takes = {},
): ShadowBytes {
  const { data, record: sent } = asBytes(received);
  const { returned } = received;
  const record = game === "xd" ? sent : null;
  if (data.length !== SIZE[game] || (game === "xd" && record?.length !== XD.record.size)) {
    throw new Error(RECEIVED_DAMAGED);
  }
  if (!returned) {
    const kind = shadowtradeKind(game, speciesOf(data));
    if (!kind) throw new Error("The Pokémon received isn't one this game has.");
    if (kind !== "base" && !takes[`${kind}Pokemon`]) throw new Error(takes.lacking ?? TURNED_OFF[kind]);
  }
  const { egg, shadowId, shadowNow } = read(game, data);
  const isShadow = record ? xdStatus(record) === XD_STATUS.snagged : shadowNow;
  if (egg || !isShadow || !tradableIds(game).includes(shadowId)) {
    throw new Error("The Pokémon received isn't a Shadow Pokémon.");
  }
  const unfit = returned ? null : whyUnfit(game, { data, record }, takes);
  if (unfit) throw new Error(unfit);
  return { data, record };
}

/** A match as the journal keeps it. */
export function receivedFor(game: GameId, told: AnyRecord, takes: Takes): Received {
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
export function madeOwn(game: GameId, received: Received, takes: Takes): Received {
  const { problem: _, ...came } = received;
  const { crossed } = came;
  const { laterPokemon, gen6Pokemon, gen7Pokemon, lacking } = takes;
  if (!crossed) return received;
  try {
    const own = { laterPokemon, gen6Pokemon, gen7Pokemon, lacking };
    const made = shadowFor(crossed, asBytes(came), game, own);
    const { species, level, shiny } = summary(game, made.data);
    const shown = { ...came.summary, species, level, shiny, shadowId: made.storyId };
    return { ...came, ...asText(made), summary: shown };
  } catch (error) {
    return { ...came, problem: asError(error).message };
  }
}

/** Whether it couldn't come under any settings. */
export function neverComes(game: GameId, received: Received): boolean {
  const takes = takingAll(game);
  const made = received.problem ? madeOwn(game, received, takes) : received;
  return !attempt(() => checkReceived(game, made, takes));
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
