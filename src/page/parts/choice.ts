/** A list to choose from, made of its options. */
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { repeat } from "lit-html/directives/repeat.js";

/** A handler that is given the field itself. */
export const withField =
  (handle: (field: HTMLInputElement | HTMLSelectElement) => void) =>
  ({ currentTarget }: Event): void => {
    if (currentTarget instanceof HTMLInputElement || currentTarget instanceof HTMLSelectElement)
      handle(currentTarget);
  };

export type Option<Value> = readonly [value: Value, text: string, disabled?: boolean];

export type Choice<Value> = {
  label: string;
  id?: string;
  title?: string;
  options: readonly Option<Value>[];
  value: Value;
  disabled?: boolean;
  onChange(value: Value): void;
};

/** Shows the first option for a value that it doesn't have; with one option there is nothing to choose. Written to only where it differs: an open list would close. */
export function choice<Value>(list: Choice<Value>): TemplateResult {
  const { label, id, title, options, value, disabled, onChange } = list;
  const chosen = Math.max(
    0,
    options.findIndex(([own]) => own === value),
  );
  function changed({ currentTarget }: Event): void {
    const option = currentTarget instanceof HTMLSelectElement && options[currentTarget.selectedIndex];
    if (option) onChange(option[0]);
  }
  return html`<select id=${id ?? nothing} aria-label=${label} title=${title ?? nothing}
    ?disabled=${disabled || options.length < 2} @change=${changed}>
    ${repeat(
      options,
      ([own]) => own,
      ([own, text, off = false], index) =>
        html`<option value=${String(own ?? "")} ?disabled=${off} .selected=${live(index === chosen)}>${text}</option>`,
    )}
  </select>`;
}
