/** The battle under way. It stands above the modes and never scrolls away. */
import { html, nothing, type TemplateResult } from "lit-html";
import { teko } from "../../../page/bridge.ts";
import { showError } from "../../../page/message-bar.ts";
import type { BattleView } from "../../online-state.ts";
import type { MyVersions } from "../../rooms/online-versions.ts";
import { pressButton } from "../buttons-and-fields.ts";
import { replayPlayer } from "../replays/replay-player.ts";
import { bannerWords } from "./banner-words.ts";
import { teamPreview } from "./team-preview.ts";

/**
 * Statuses in which nothing happens until the server or another person acts; these get the
 * spinner.
 */
const WAITS: readonly BattleView["status"][] = ["connecting", "waiting", "watch-waiting"];

/**
 * `peerLost` may be side 0, so it is compared with false and not tested for truth.
 */
const someoneIsLost = ({ peerLost, offline }: BattleView): boolean => peerLost !== false || offline;

/**
 * A lost connection comes before the spinner, so that it shows even while waiting.
 */
function sign(battle: BattleView): TemplateResult {
  if (someoneIsLost(battle)) return html`<i class="icon icon-unplugged"></i>`;
  return WAITS.includes(battle.status)
    ? html`<span class="spinner"></span>`
    : html`<i class="icon icon-online"></i>`;
}

/**
 * The words are in a status region, so screen readers announce each change. A failed leave goes to
 * the message bar. The replay controls appear only with a replay, while the team preview decides
 * for itself whether there is anything to draw.
 */
export function battleBanner(battle: BattleView, mine: MyVersions): TemplateResult {
  const { title, detail, leave } = bannerWords(battle, mine);
  return html`<section id="online-banner" class=${someoneIsLost(battle) ? "lost" : ""} aria-label="The battle under way">
    <header>
      ${sign(battle)}
      <div role="status"><h2>${title}</h2><p>${detail}</p></div>
      ${pressButton({ label: leave, onPress: () => void teko.onlineLeave().catch(showError) })}
    </header>
    ${battle.replay ? replayPlayer(battle.replay, battle.players) : nothing} ${teamPreview(battle)}
  </section>`;
}
