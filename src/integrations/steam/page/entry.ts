import "./steam.css";
import { teko } from "../../../page/bridge.ts";
import { openDialog } from "../../../page/dialogs.ts";
import { onClick } from "../../../page/dom.ts";
import { onDraw } from "../../../page/draw.ts";
import { showError } from "../../../page/message-bar.ts";
import { currentPage } from "../../../page/navigation.ts";
import { current } from "../../../page/record.ts";
import type { Services } from "../../../page/services.ts";
import type { GameId } from "../../../settings/games.ts";
import { refreshSteamBanner, steam } from "./steam-banner.ts";
import type { SteamMode } from "./steam-dialog.ts";

const openSteamDialog = (mode: SteamMode): Promise<void> =>
  import("./steam-dialog.ts").then((dialog) => dialog.openSteamDialog(mode)).catch(showError);

/** Its dialog is on the way. */
let offering = false;

/** Each offer is made once for a game, whatever the player answers. */
function offerSteam(): boolean {
  if (offering) return true;
  if (!steam().offer || current()?.active) return false;
  steam().offer = false;
  teko.steamOffered("play").catch(() => {});
  offering = true;
  void openSteamDialog("offer").then(() => {
    offering = false;
  });
  return true;
}

function offerSteamFix(): void {
  if (!steam().offerFix || current()?.active || currentPage() !== "play" || openDialog()) return;
  steam().offerFix = false;
  teko.steamOffered("fix").catch(() => {});
  void openSteamDialog("fix");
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
onClick(
  "add-to-steam",
  () => void openSteamDialog(steam().needsFix ? "fix" : steam().inSteam ? "update" : "add"),
);
export const steamServices = { offerSteam } satisfies Partial<Services>;
