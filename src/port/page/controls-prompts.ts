import { html, render } from "lit-html";
import { teko } from "../../page/bridge.ts";
import { element } from "../../page/dom.ts";
import { showError } from "../../page/message-bar.ts";
import { valueIn } from "../../page/settings/settings-controls.ts";
import type { Bindings } from "../../settings/bindings.ts";
import { DRAWN, type DrawnStyle, normalizePad, normalizeStyle, STYLES } from "../../settings/prompts.ts";
import { drawStrip } from "./prompt-drawing.ts";

/** The changed bindings that the pictures are drawn from. */
type Bound = { keyBindings: Bindings; padBindings: Bindings };
type Shown = { name: string; style: DrawnStyle };

/** What the game will show, for each device the player may use. */
function shownStyles(): Shown[] {
  const [style, pad] = [normalizeStyle(valueIn("buttonPrompts")), normalizePad(valueIn("promptPad"))];
  if (style !== "auto") return [{ name: STYLES.find(({ id }) => id === style)?.label ?? "", style }];
  const controllers: Shown[] =
    pad === "match"
      ? [
          { name: "Xbox controller", style: "xbox" },
          { name: "PlayStation 5 controller", style: "playstation" },
          { name: "Steam Deck controller", style: "steamdeck" },
          { name: "Nintendo Switch controller", style: "nintendo" },
        ]
      : [{ name: "Any controller", style: pad }];
  return [{ name: "Keyboard", style: "keyboard" }, ...controllers];
}

let previewOf = "";

/** The first buttons of each style the game will show: A, B, X and Y. */
function renderPreview({ keyBindings, padBindings }: Bound): void {
  const shown = shownStyles();
  const drawn = JSON.stringify([shown, keyBindings, padBindings]);
  if (drawn === previewOf) return;
  previewOf = drawn;
  render(
    shown.map(({ name, style }) => {
      const picture = drawStrip(style, keyBindings, padBindings, 4);
      picture.role = "img";
      picture.ariaLabel = `The buttons for A, B, X and Y: ${name}`;
      return html`<figure><figcaption>${name}</figcaption>${picture}</figure>`;
    }),
    element("prompt-preview"),
  );
}

let drawnFrom = "";
let lastSent = "";

/** Sends the game's pictures when they changed. The same bindings always give the same ones. */
function sendStrips({ keyBindings, padBindings }: Bound): void {
  const bound = JSON.stringify([keyBindings, padBindings]);
  if (bound === drawnFrom) return;
  drawnFrom = bound;
  const strips = Object.fromEntries(
    DRAWN.map((style) => [style, drawStrip(style, keyBindings, padBindings).toDataURL("image/png")]),
  );
  const pictures = JSON.stringify(strips);
  if (pictures === lastSent) return;
  lastSent = pictures;
  teko.savePrompts(strips).catch((error: unknown) => {
    // The next drawing sends them again.
    drawnFrom = lastSent = "";
    showError(error);
  });
}

let waiting = 0;

export function renderPrompts(bound: Bound): void {
  renderPreview(bound);
  // The game reads its pictures when it starts; the page has more urgent things to draw.
  cancelIdleCallback(waiting);
  waiting = requestIdleCallback(() => sendStrips(bound), { timeout: 500 });
}
