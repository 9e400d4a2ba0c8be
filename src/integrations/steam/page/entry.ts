import "./steam.css";
import { teko } from "../../../page/bridge.ts";
import { openDialog } from "../../../page/dialogs.ts";
import { onClick } from "../../../page/dom.ts";
import { onDraw } from "../../../page/draw.ts";
import { currentPage } from "../../../page/navigation.ts";
import { current } from "../../../page/record.ts";
import type { Services } from "../../../page/services.ts";
import type { GameId } from "../../../settings/games.ts";
import { refreshSteamBanner, steam } from "./steam-banner.ts";
import { openSteamDialog } from "./steam-dialog.ts";

/** Each offer is made once for a game, whatever the player answers. */
function offerSteam(): boolean {
  if (!steam().offer || current()?.active) return false;
  steam().offer = false;
  teko.steamOffered("play").catch(() => {});
  openSteamDialog("offer");
  return true;
}

function offerSteamFix(): void {
  if (!steam().offerFix || current()?.active || currentPage() !== "play" || openDialog()) return;
  steam().offerFix = false;
  teko.steamOffered("fix").catch(() => {});
  openSteamDialog("fix");
}

// After the first record, which must not wait for a long list of Steam's to be read. Each game has a
// shortcut of its own, and choosing its disc chooses a game too.
let bannerGame: GameId | null = null;
onDraw("play", ({ currentGame: { id }, binaryReady }) => {
  // One that is only built again stays.
  const game = binaryReady || id === bannerGame ? id : null;
  if (game === bannerGame) return;
  const read = refreshSteamBanner(game !== null);
  if (!bannerGame) void read.then(offerSteamFix);
  bannerGame = game;
});
onClick("add-to-steam", () => openSteamDialog(steam().needsFix ? "fix" : steam().inSteam ? "update" : "add"));
export const steamServices = { offerSteam } satisfies Partial<Services>;
