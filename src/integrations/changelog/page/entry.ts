import "./changelog.css";
import { teko } from "../../../page/bridge.ts";
import { openDialog } from "../../../page/dialogs.ts";
import { element, setVisible } from "../../../page/dom.ts";
import { lazyPage } from "../../../page/lazy-page.ts";
import { currentPage, showPage } from "../../../page/navigation.ts";
import { current } from "../../../page/record.ts";
import type { Services } from "../../../page/services.ts";
import { storedFlow, updates } from "../../updates/page/update-state.ts";

const tekoChangelog = lazyPage(() => import("./changelog-page.ts"));

/** An update that goes on after its restart opens its own dialog, which leads here. */
const interrupts = (): boolean =>
  Boolean(current()?.active || currentPage() !== "play" || openDialog() || updates.flow || storedFlow());

/** Opens on the notes that the player hasn't seen; when that would interrupt, they wait for a later start. */
async function showWhatsNew(): Promise<void> {
  const notes = await teko.changelog();
  if (notes.unseen.length || notes.beta?.unseen) {
    setVisible(element("changelog-new"), currentPage() !== "changelog");
    const page = await tekoChangelog.load();
    if (interrupts()) return;
    page.drawUnseen(notes);
    showPage("changelog");
  }
  await teko.markChangelogSeen();
}

// After a failure the button still works.
export const changelogServices = {
  tekoChangelog,
  showWhatsNew: () => void showWhatsNew().catch(() => {}),
} satisfies Partial<Services>;
