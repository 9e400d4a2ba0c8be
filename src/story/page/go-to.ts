/** Moving about the story. */
import { element } from "../../page/dom.ts";
import type { CardEntry } from "./catalogue.ts";
import { redrawAll } from "./drawing.ts";
import { catalogue, editor, remember } from "./editor.ts";

const FLASH = 1600;

export function showFromTop(): void {
  redrawAll();
  element("story-detail").scrollTop = 0;
}

/**
 * An unknown room key changes nothing. Otherwise the room's area becomes the only open one, any
 * open member is closed, and the room is remembered for this game.
 */
export function goTo(roomKey: string): void {
  const entry = catalogue().rooms.get(roomKey);
  if (!entry) return;
  Object.assign(editor, { view: "places", room: roomKey, openAreas: new Set([entry.area.key]), open: null });
  remember("room", roomKey);
  showFromTop();
}

export function goToCard({ room, card }: CardEntry): void {
  goTo(room.key);
  // The new card is looked up right after goTo, so this counts on the redraw being done by then.
  const drawn = element("story-detail").querySelector(`[data-card="${CSS.escape(card.key)}"]`);
  drawn?.scrollIntoView({ block: "center" });
  drawn?.classList.add("flash");
  setTimeout(() => drawn?.classList.remove("flash"), FLASH);
}
