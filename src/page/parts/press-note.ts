/** The line by some buttons that tells how a press of one went. */
import { html } from "lit-html";
import { errorText } from "../errors.ts";

export function pressNote(id: string, draw: () => void, style = "") {
  let said = { text: "", failed: false };
  let running = 0;

  return {
    say(text: string): void {
      if (text === said.text) return;
      said = { text, failed: false };
      draw();
    },
    /** The buttons are off meanwhile. */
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
      html`<p id=${id} class="${style} ${said.failed ? "failed" : ""}" role="status" ?hidden=${!said.text}>${said.text}</p>`,
  };
}
