/** An element of the document that is always there; a missing one is a mistake in the markup. */
export function element<E extends HTMLElement = HTMLElement>(id: string): E {
  const found = document.getElementById(id);
  if (!found) throw new Error(`The page has no element "${id}".`);
  return found as E;
}

export const button = (id: string): HTMLButtonElement => element<HTMLButtonElement>(id);

/** An element that a template draws only at times. */
export const find = <E extends HTMLElement = HTMLElement>(id: string): E | null =>
  document.getElementById(id) as E | null;

/** Writes only what differs, so drawing again costs nothing and never disturbs a selection. */
export function setText(target: Element | null, text: string): void {
  if (target && target.textContent !== text) target.textContent = text;
}

export function setVisible(target: HTMLElement | null, visible: boolean): void {
  if (target && target.hidden === visible) target.hidden = !visible;
}

export function setDisabled(
  target: HTMLButtonElement | HTMLInputElement | HTMLSelectElement | null,
  disabled: boolean,
): void {
  if (target && target.disabled !== disabled) target.disabled = disabled;
}

/** Sets an attribute, or takes it away for null. */
export function setAttribute(target: Element | null, name: string, value: string | null): void {
  if (!target || target.getAttribute(name) === value) return;
  if (value === null) target.removeAttribute(name);
  else target.setAttribute(name, value);
}

/** What a press folds out can lie below the edge, and then nothing seems to have happened. */
export function showUnfolded(part: Element | null): void {
  part?.scrollIntoView({ block: "nearest", behavior: "smooth" });
}

export function onClick(id: string, handler: (event: MouseEvent) => void): void {
  element(id).addEventListener("click", handler);
}
