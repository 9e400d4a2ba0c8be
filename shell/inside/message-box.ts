/*
 * Draws a message with its buttons and optional checkbox, answers with the index of the button
 * pressed, and asks the main process to fit the window to the content.
 */
import { html, nothing, render } from "lit-html";
import type { MessageQuestion } from "../dialog.ts";
import type { Ask } from "./asking.ts";

export function showMessage(question: MessageQuestion, ask: Ask): void {
  const { type, message, detail, buttons, defaultId, checkboxLabel, checkboxChecked } = question;
  const answer = (response: number): void => {
    // Without a label no checkbox is drawn, so the answer carries back the state the question came
    // with.
    const box = document.querySelector<HTMLInputElement>("#checkbox");
    void ask("answer", { response, checkboxChecked: box?.checked ?? checkboxChecked });
  };
  const checkbox = html`<label><input id="checkbox" type="checkbox" .checked=${checkboxChecked}>${checkboxLabel}</label>`;
  render(
    html`
      <main class="message ${type}" role="alertdialog" aria-labelledby="words" aria-describedby="detail">
        <i class="icon large icon-${type}"></i>
        <div>
          <h1 id="words">${message}</h1>
          <p id="detail">${detail}</p>
        </div>
      </main>
      <footer class="choices">
        ${checkboxLabel ? checkbox : nothing}
        ${buttons.map(
          (label, index) => html`
            <button type="button" class=${index === defaultId ? "primary" : ""} @click=${() => answer(index)}>
              ${label}
            </button>
          `,
        )}
      </footer>
    `,
    document.body,
  );
  document.querySelectorAll<HTMLElement>("footer button")[defaultId]?.focus();
  const height = [...document.body.children].reduce(
    (sum, part) => sum + part.getBoundingClientRect().height,
    0,
  );
  // The window's own frame is added to the content: 180 high in a window of 430 outside and 400
  // inside asks for 210.
  void ask("fit", height + window.outerHeight - window.innerHeight);
}
