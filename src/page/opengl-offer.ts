import type { OpenglOffer } from "../main/state-record.ts";
import { element, setText, setVisible } from "./dom.ts";

let offer: OpenglOffer | null = null;
let reportMessage = "";

export const openglOffer = (): OpenglOffer | null => offer;

export function setOpenglOffer(next: OpenglOffer | null): void {
  offer = next;
  renderOpenglOffer();
}

/** The failure the Send logs dialog shows, which the offer may belong to. */
export function setReportMessage(message: string): void {
  reportMessage = message;
  renderOpenglOffer();
}

/** The offer stands only beside the very failure it was made for. */
export function renderOpenglOffer(): void {
  const words = offer?.again ? "Use OpenGL and play again" : "Use OpenGL";
  setText(element("message-opengl"), words);
  setText(element("report-opengl"), words);
  const belongsTo = (text: string) => offer !== null && text === offer.message;
  setVisible(element("message-opengl"), belongsTo(element("message-text").textContent ?? ""));
  setVisible(element("report-opengl-row"), belongsTo(reportMessage));
}
