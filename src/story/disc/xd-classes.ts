/** XD's trainer classes. Their table has no fixed place, so it is found by a name that it holds. */
import { u16, u32 } from "../../formats/bytes.ts";
import { TABLES } from "../../formats/disc/game-tables.ts";
import { messagePlace } from "../../formats/disc/messages.ts";
import { shownName } from "./tables.ts";

const LANDMARK = { text: "CIPHER PEON", row: 17, firstId: 7000, ids: 200 };
const ROW = { size: 12, name: 4 };
const FEWEST = 21;
const MOST = 100;
const LONGEST = 60;
const CONTROL = 0xffff;
/** Class names open with it, and it alone has an argument. */
const COLOUR = 7;

function xdMessage(data: Uint8Array, id: number): string | null {
  const start = messagePlace(data, [TABLES.messages], id);
  if (start === null) return null;
  const end = Math.min(data.length, start + LONGEST * 8);
  let text = "";
  for (let at = start; at + 2 <= end && text.length < LONGEST && u16(data, at); at += 2) {
    if (u16(data, at) === CONTROL) at += data[at + 2] === COLOUR ? 2 : 1;
    else text += String.fromCharCode(u16(data, at));
  }
  return text.trim();
}

function namesFrom(data: Uint8Array, start: number): string[] {
  const names: string[] = [];
  for (let at = start + ROW.name; names.length < MOST && at + 4 <= data.length; at += ROW.size) {
    const name = u32(data, at) ? xdMessage(data, u32(data, at)) : "";
    if (name === null) break;
    names.push(shownName(name));
  }
  return names;
}

/** By class number; none where the table isn't found. */
export function xdClassNames(data: Uint8Array): string[] {
  const ids = Array.from({ length: LANDMARK.ids }, (_, i) => LANDMARK.firstId + i);
  const id = ids.find((candidate) => xdMessage(data, candidate) === LANDMARK.text);
  if (!id) return [];
  const lead = LANDMARK.row * ROW.size + ROW.name;
  for (let at = lead; at + 4 <= data.length; at += 4) {
    if (u32(data, at) !== id) continue;
    const names = namesFrom(data, at - lead);
    if (names.length >= FEWEST) return names;
  }
  return [];
}
