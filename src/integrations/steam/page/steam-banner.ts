/*
 * Keeps the last known Steam status for the chosen game and draws the Play page's banner from it.
 * refreshSteamBanner asks for a new status, stores it and draws; renderSteamBanner draws what is
 * stored, with other words while a shortcut is being written. A refresh replaces the status
 * object, so call steam() again after one instead of holding on to the old object.
 */
import { teko } from "../../../page/bridge.ts";
import { button, element, setAttribute, setDisabled, setText, setVisible } from "../../../page/dom.ts";
import { layoutPlayStage } from "../../../play/page/stage-drawing.ts";
import type { SteamStatus } from "../steam-status.ts";

/** The Play page's banner: how the chosen game stands in Steam. */

const STEAM_DETAIL = "Play from your Steam library or Steam Deck, with artwork";

const banner = button("add-to-steam");
let status: SteamStatus = {};
let asked = 0;

export const steam = (): SteamStatus => status;

/**
 * The first case that fits wins, so an obstacle hides a needed fix, and a needed fix hides the
 * plain library text.
 */
function steamBannerText({ needsFix, missing, obstacle, inSteam, available }: SteamStatus) {
  if (obstacle) return { title: "Can't add to Steam", mark: "!", detail: obstacle };
  if (needsFix) {
    const detail = available
      ? `Steam's shortcut is missing ${missing}. Select to fix it`
      : `In Steam, add ${missing} to its launch options`;
    return { title: "Fix for Game Mode", mark: "!", detail };
  }
  if (!inSteam) return { title: "Add to Steam", mark: "+", detail: STEAM_DETAIL };
  const detail = available
    ? "Select to update its artwork or Skip Launcher"
    : "Play from Steam, Big Picture or Game Mode";
  return { title: "In your Steam library", mark: "✓", detail };
}

/** `working` is what goes on while the shortcut is being written. */
export function renderSteamBanner(working?: string): void {
  const { available = false, inSteam = false, needsFix = false, obstacle } = status;
  const shown = available || inSteam || obstacle !== undefined;
  if (banner.hidden && !shown) return;
  const { title, mark, detail } = steamBannerText(status);
  setVisible(banner, shown);
  banner.classList.toggle("in-steam", inSteam && !needsFix);
  banner.classList.toggle("needs-fix", needsFix || obstacle !== undefined);
  banner.classList.toggle("busy", working !== undefined);
  // A game that is in Steam while `available` is false still shows its banner, but it can't be
  // pressed.
  setDisabled(banner, !available || working !== undefined);
  setText(element("steam-banner-title"), title);
  setText(element("steam-banner-detail"), working ?? detail);
  setText(element("steam-banner-mark"), mark);
  setAttribute(banner, "aria-label", `${title}. ${working ?? detail}`);
  layoutPlayStage();
}

/** Without a built game there is nothing that Steam could start. */
export async function refreshSteamBanner(built = true): Promise<void> {
  // With turns 4 and 5 under way, the answer to 4 finds `asked` at 5 and is dropped, whichever
  // comes first.
  const turn = ++asked;
  const answer = built ? await teko.steamStatus().catch(() => null) : null;
  // The player has chosen the other game meanwhile.
  if (turn !== asked) return;
  // A failed question leaves an empty status, which hides the banner.
  status = answer ?? {};
  renderSteamBanner();
}
