import { html, type TemplateResult } from "lit-html";

type Title = { id: string; title: string; explanation: string };

/** The title of a card in the side column. What explains the card opens with it, so that all of them stay in sight. */
export const explainedTitle = ({ id, title, explanation }: Title): TemplateResult =>
  html`<details>
    <summary title="How it works"><h2 id="${id}-title">${title}</h2></summary>
    <p class="fine-print">${explanation}</p>
  </details>`;

/** A way to trade. */
export const door = ({ content, ...title }: Title & { content: unknown }): TemplateResult =>
  html`<section id=${title.id} class="sheet side-card" aria-labelledby="${title.id}-title">
    ${explainedTitle(title)} ${content}
  </section>`;
