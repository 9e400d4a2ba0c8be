/** The lines under the page's buttons that tell how a press went. */
import { html } from "lit-html";
import { errorText } from "../../page/errors.ts";
import { draw } from "./page-looks.ts";

function createNote(id: string) {
  let said = { text: "", failed: false };
  let running = 0;

  function say(text: string, failed = false): void {
    said = { text, failed };
    draw();
  }

  return {
    say,
    busy: (): boolean => running > 0,
    /** The work answers what to say, or null to leave the line as it is. */
    async report(work: () => Promise<string | null>): Promise<void> {
      running++;
      draw();
      try {
        const text = await work();
        if (text !== null) said = { text, failed: false };
      } catch (error) {
        said = { text: errorText(error), failed: true };
      }
      running--;
      draw();
    },
    line: () =>
      html`<p id=${id} class="hero-note ${said.failed ? "failed" : ""}" role="status" ?hidden=${!said.text}>${said.text}</p>`,
  };
}

export const shareNote = createNote("customize-share-note");
export const modelNote = createNote("customize-model-note");
export const importNote = createNote("customize-import-note");
