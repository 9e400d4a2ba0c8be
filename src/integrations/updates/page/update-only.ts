import { action } from "../../../page/actions.ts";
import { messageText, setMessage } from "../../../page/message-bar.ts";
import { current } from "../../../page/record.ts";

/** The game's update alone. */
export async function updateOnly(): Promise<void> {
  const before = current()?.game;
  await action("updatePort");
  const record = current();
  // A failure stays to be read, also that of a game that needed no update.
  if (!record?.binaryReady || record.game.needsUpdate || record.active || messageText()) return;
  const { installedVersion, availableVersion } = record.game;
  const updated = before?.needsUpdate || before?.installedVersion !== installedVersion;
  setMessage(
    updated
      ? `Updated to game ${installedVersion ?? availableVersion}. Play whenever you're ready.`
      : "Your game is up to date.",
  );
}
