/** The page's small controls. Each is written to only where it differs, so a drawing never closes an open list. */
import { html, nothing, type TemplateResult } from "lit-html";
import { live } from "lit-html/directives/live.js";
import { type Choice, choice as select, withField } from "../../page/parts/choice.ts";

type Control<Value> = { label: string; title?: string; disabled?: boolean; onChange(value: Value): void };

export const withInput = (handle: (input: HTMLInputElement) => void) =>
  withField((field) => field instanceof HTMLInputElement && handle(field));

/** `spoken` names it where its label alone wouldn't. */
export const choice = <Value>({
  title,
  spoken,
  ...list
}: Choice<Value> & { title?: string; spoken?: string }): TemplateResult =>
  html`<label class="online-choice" title=${title ?? nothing}>
    <span>${list.label}</span>${select({ ...list, label: spoken ?? list.label })}
  </label>`;

type Tick = Control<boolean> & { checked: boolean; note?: string };

const box = ({ checked, disabled = false, onChange }: Tick, role?: "switch") =>
  html`<input
    type="checkbox"
    role=${role ?? nothing}
    .checked=${live(checked)}
    ?disabled=${disabled}
    @change=${withInput((input) => onChange(input.checked))}
  />`;

const words = ({ label, note }: Tick) =>
  html`<span class="words">${label}${note ? html` <small>${note}</small>` : nothing}</span>`;

export const checkBox = (tick: Tick): TemplateResult =>
  html`<label class="online-check" title=${tick.title ?? nothing}>${box(tick)}${words(tick)}</label>`;

export const switchRow = (tick: Tick): TemplateResult =>
  html`<label class="switch" title=${tick.title ?? nothing}>${words(tick)}${box(tick, "switch")}</label>`;

type Press = {
  label: string;
  /** What a screen reader says in place of the label; begins with it where the label shows. */
  spoken?: string;
  /** Before the label. */
  icon?: string;
  /** Shown in place of the label, which is then its tooltip. */
  picture?: string;
  title?: string;
  style?: string;
  off?: boolean;
  pressed?: boolean;
  onPress(): void;
};

/** One that is off keeps the focus: pushes turn these off and on again under the player's hand. */
export function pressButton({
  label,
  icon,
  picture,
  spoken = picture && label,
  title,
  style = "",
  off,
  pressed,
  onPress,
}: Press): TemplateResult {
  return html`<button
    type="button"
    class="${style} ${picture ? "icon-button" : ""}"
    title=${title ?? (picture ? label : nothing)}
    aria-label=${spoken ?? nothing}
    aria-disabled=${off ? "true" : nothing}
    aria-pressed=${pressed ?? nothing}
    @click=${() => off || onPress()}
  >${icon ? html`<i class="icon small icon-${icon}"></i>` : nothing}${picture ? html`<i class="icon icon-${picture}"></i>` : label}</button>`;
}

type CodeField = {
  label: string;
  placeholder: string;
  text: string;
  /** Only to be read. */
  fixed?: boolean;
  onInput(text: string): void;
  onEnter(): void;
};

export const codeField = ({
  label,
  placeholder,
  text,
  fixed = false,
  onInput,
  onEnter,
}: CodeField): TemplateResult =>
  html`<input
    class="code-field"
    maxlength="40"
    autocomplete="off"
    spellcheck="false"
    aria-label=${label}
    placeholder=${placeholder}
    ?readonly=${fixed}
    .value=${live(text)}
    @input=${withInput(({ value }) => onInput(value))}
    @keydown=${({ key, repeat: held }: KeyboardEvent) => key === "Enter" && !held && onEnter()}
  />`;

export const sectionHead = (title: string, controls: unknown): TemplateResult =>
  html`<header class="online-section-head"><h2>${title}</h2><div class="actions">${controls}</div></header>`;
