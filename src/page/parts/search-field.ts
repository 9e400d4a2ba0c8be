import { html, type TemplateResult } from "lit-html";

const stayOnPage = (event: Event): void => event.preventDefault();

/**
 * Around an `<input type="search">`. It is a form of its own because at every key the browser's autofill reads the
 * field's whole form, which for a field without one is every other such field of every page.
 */
export const searchField = (input: TemplateResult): TemplateResult =>
  html`<form class="search-field" autocomplete="off" @submit=${stayOnPage}><i class="icon icon-search"></i>${input}</form>`;
