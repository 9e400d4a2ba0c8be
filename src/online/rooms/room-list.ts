/*
 * Asks the room server for battle rooms and co-op games, as a list or by code, and turns the
 * answers into rows. A body counts only when the request went well and it is a record; anything
 * else throws, so a failure never passes for an empty list.
 */
import { NO_ANSWER, UNREACHABLE } from "../../main/room-server/address.ts";
import { askRoomServer, type RoomAnswer } from "../../main/room-server/request.ts";
import { formatRoomCode } from "../../rules/room-code.ts";
import { shortText } from "../../rules/short-text.ts";
import { type AnyRecord, isRecord, recordOf } from "../../rules/values.ts";
import { type CoopRow, coopRow, type RoomRow, roomRow, rowsOf } from "./room-rows.ts";

/**
 * The server's own error text, cut to 300 characters, goes before the general one. The status
 * stays on the error for callers.
 */
function bodyOf({ ok, status, body }: RoomAnswer): AnyRecord {
  if (ok && isRecord(body)) return body;
  throw Object.assign(new Error(shortText(recordOf(body).error, 300) || NO_ANSWER), { status });
}

export const listRooms = async (): Promise<RoomRow[]> =>
  rowsOf(bodyOf(await askRoomServer("/v1/rooms")), roomRow);

export async function lookup(code: string): Promise<RoomRow> {
  const answer = await askRoomServer(`/v1/rooms/${code}`);
  // Checked before `bodyOf`, which would put the server's words first.
  if (answer.status === 404) throw new Error(`There's no room ${formatRoomCode(code)}.`);
  return roomRow(bodyOf(answer));
}

export async function listCoopRooms(): Promise<CoopRow[]> {
  const { ok, body } = await askRoomServer("/v1/coop");
  if (!ok || !isRecord(body)) throw new Error(UNREACHABLE);
  return rowsOf(body, coopRow);
}

export async function lookupCoop(code: string): Promise<CoopRow & { pokemon: AnyRecord | null }> {
  const { ok, status, body } = await askRoomServer(`/v1/coop/${code}`);
  if (status === 404) {
    const shown = formatRoomCode(code);
    const sentence = `There's no co-op game ${shown}. Check the code, or ask the host to host again.`;
    throw Object.assign(new Error(sentence), { status });
  }
  if (!ok || !isRecord(body)) throw new Error(NO_ANSWER);
  // `coopRow` leaves `pokemon` out, so it is added here, unchecked beyond being a record.
  return { ...coopRow(body), pokemon: isRecord(body.pokemon) ? body.pokemon : null };
}
