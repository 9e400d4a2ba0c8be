import "./online.css";
import "./battle/battle.css";
import "./coop/coop.css";
import "./parties/parties.css";
import "./replays/replays.css";
import "./rooms/rooms.css";
import { inJukeboxWindow, teko } from "../../page/bridge.ts";
import { element, setAttribute } from "../../page/dom.ts";
import { onDraw } from "../../page/draw.ts";
import { lazyPage } from "../../page/lazy-page.ts";
import { showError } from "../../page/message-bar.ts";
import { current } from "../../page/record.ts";
import { type Services, services } from "../../page/services.ts";
import type { OnlineState } from "../online-state.ts";

const page = lazyPage(() => import("./online-page.ts"));
export const onlineServices = { tekoOnline: page } satisfies Partial<Services>;

/** From every other page, a battle under way shows as a light on this one's button. */
function markBattle({ battle }: OnlineState): void {
  const standing = battle && (battle.peerLost !== false || battle.offline ? "lost" : battle.status);
  setAttribute(element("nav-online"), "data-battle", standing);
  // A page that was loaded anew in the middle of a battle must still keep team preview's deadline.
  if (battle && !page.loaded()) page.load().then((module) => module.askState(), showError);
}

function takeOnline(online: OnlineState): void {
  const record = current();
  const wasInBattle = Boolean(record?.online.battle);
  if (record) record.online = online;
  markBattle(online);
  // An update of the launcher waits with its restart until then.
  if (record && wasInBattle && !online.battle) services.advanceUpdate();
}

if (!inJukeboxWindow()) teko.onOnline(takeOnline);
onDraw("task", ({ online }) => {
  if (!page.loaded()) markBattle(online);
});
