/** A field for a whole number, which keeps what is typed within its range. */
import { html, nothing, type TemplateResult } from "lit-html";
import { withField } from "./choice.ts";
import { unlessInHand } from "./in-hand.ts";

export const keptTo = (text: string, least: number, most: number): number =>
  Math.max(least, Math.min(most, Math.round(Number(text)) || 0));

type NumberField = {
  label: string;
  value: number;
  least?: number;
  most: number;
  title?: string;
  /** How far a press of a controller's shoulder button moves it. */
  stride?: number;
  disabled?: boolean;
  onChange(value: number): void;
  /** After Enter. */
  onNext?(): void;
};

export function numberField(field: NumberField): TemplateResult {
  const { label, value, least = 0, most, title, stride = 1, disabled, onChange, onNext } = field;
  function onKey(event: KeyboardEvent): void {
    if (event.key !== "Enter" || !onNext) return;
    event.preventDefault();
    onNext();
  }
  return html`<input
    type="number"
    class="figures"
    aria-label=${label}
    title=${title || nothing}
    min=${least}
    max=${most}
    data-gamepad-steps=${stride}
    ?disabled=${disabled}
    ${unlessInHand(String(value))}
    @change=${withField(({ value: typed }) => onChange(keptTo(typed, least, most)))}
    @keydown=${onKey}
  />`;
}
