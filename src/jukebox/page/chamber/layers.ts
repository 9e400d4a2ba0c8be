/** The page's own elements over the canvas: the level meter, a drop's flash and a break's dimming. */
import { Color } from "three";
import { find } from "../../../page/dom.ts";
import type { Show } from "./show.ts";

/** Touches the page only when the value has changed by a thousandth. */
function dial(id: string, property: string): (value: number) => void {
  const style = find(id)?.style;
  let shown = -1;
  return (value) => {
    const rounded = Math.round(value * 1000);
    if (rounded !== shown) style?.setProperty(property, value.toFixed(3));
    shown = rounded;
  };
}

export function createLayers({ conductor: { mood, effects }, palette }: Show) {
  const meter = dial("jukebox-chamber-meter", "--level");
  const flash = dial("jukebox-chamber-flash", "opacity");
  const dim = dial("jukebox-chamber-dim", "opacity");
  const flashStyle = find("jukebox-chamber-flash")?.style;
  const colour = new Color();
  return {
    update(): void {
      meter(mood.energy);
      flash(0.3 * effects.flash);
      dim(0.5 * effects.dimmer);
      if (!effects.flash) return;
      flashStyle?.setProperty("background-color", colour.setScalar(1).lerp(palette.glow, 0.35).getStyle());
    },
    clear(): void {
      for (const turn of [meter, flash, dim]) turn(0);
    },
  };
}
