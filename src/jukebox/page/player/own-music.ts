/** The player's own music, which the game plays in place of its songs. */
import { teko } from "../../../page/bridge.ts";
import { errorText } from "../../../page/errors.ts";
import type { SoundtrackState } from "../../soundtrack.ts";
import { state, update } from "../state.ts";

/**
 * Without a selected song nothing is asked. A failed request leaves the soundtrack in the state as
 * it was.
 */
async function change(request: (id: string) => Promise<SoundtrackState>): Promise<void> {
  if (!state.selected) return;
  try {
    const soundtrack = await request(state.selected);
    // A request that changed no file gives the same text, so it only clears the notice.
    const differs = JSON.stringify(soundtrack.files) !== JSON.stringify(state.soundtrack?.files);
    update({
      soundtrack,
      notice:
        differs && soundtrack.playing ? "The game plays your change from the next time you start it." : "",
    });
  } catch (error) {
    update({ notice: `Your music could not be changed: ${errorText(error)}` });
  }
}

export const replaceSong = (): Promise<void> => change(teko.soundtrackReplace);
export const restoreSong = (): Promise<void> => change(teko.soundtrackRestore);

export async function openOwnMusic(): Promise<void> {
  // A failure becomes its text here, so it is shown the same way as a complaint that was returned.
  const complaint = await teko.soundtrackOpen().catch(errorText);
  if (complaint) update({ notice: complaint });
}

/** The player may have been in the folder meanwhile. */
export async function readOwnMusic(): Promise<void> {
  const { tracks } = state;
  const soundtrack = tracks && (await teko.soundtrackState().catch(() => null));
  // If the track list was replaced during the wait, the answer may belong to the earlier list and
  // is dropped.
  if (soundtrack && state.tracks === tracks) update({ soundtrack });
}
