import type { StateRecord } from "../../main/state-record.ts";
import { teko } from "../../page/bridge.ts";
import { element, onClick, setText, setVisible } from "../../page/dom.ts";
import { onDraw } from "../../page/draw.ts";
import { showError } from "../../page/message-bar.ts";
import { adapterServices } from "../adapter/page/adapter-note.ts";
import { changelogServices } from "../changelog/page/entry.ts";
import { steamServices } from "../steam/page/entry.ts";
import { updateServices } from "../updates/page/entry.ts";
import { followLink } from "./follow-link.ts";

/** The top bar's count of players and its Discord button. */

function renderCount(count: StateRecord["usage"]): void {
  if (!count) return;
  setText(element("online-count"), `${count.online.toLocaleString()} online`);
  setVisible(element("online-count"), true);
}

teko.onUsage(renderCount);
onDraw("platform", ({ usage }) => {
  // Only at the start: a record drawn again may be older than the last push.
  if (element("online-count").hidden) renderCount(usage);
});
onClick("open-discord", () => void followLink(teko.openDiscord()).catch(showError));
onClick("get-installer", () => void followLink(teko.openReleasesPage()).catch(showError));

export const integrationServices = {
  ...adapterServices,
  ...changelogServices,
  ...steamServices,
  ...updateServices,
};
