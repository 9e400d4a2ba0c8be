/** Whoever changes something says here what to draw again; the page says how. */

export type Part = "bar" | "list" | "detail";

let drawPart: (part: Part) => void = () => {};
let drawing = 0;

export function drawWith(draw: (part: Part) => void): void {
  drawPart = draw;
}

/** Cards and search results are drawn anew only once this has moved on; the open card always is. */
export const drawingNumber = (): number => drawing;

export function redraw(...parts: Part[]): void {
  for (const part of parts) drawPart(part);
}

export function redrawAll(): void {
  drawing++;
  redraw("bar", "list", "detail");
}
