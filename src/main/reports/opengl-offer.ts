import { broadcast } from "../events.ts";
import { log } from "../logs/log.ts";
import { changeSettings, config } from "../preferences.ts";
import type { OpenglOffer } from "../state-record.ts";
import { refusedForNow } from "../tasks/task-error.ts";
import { busy } from "../tasks/task-slots.ts";
import { newId } from "./log-report.ts";

/** After a play that Vulkan lost the graphics device in: one button to draw with OpenGL instead. */

let offer: OpenglOffer | null = null;

export const openglOffer = (): OpenglOffer | null => offer;

/** Makes the offer for a failed play, or withdraws it. */
export function offerOpengl(error?: Error | null, again: OpenglOffer["again"] = null): void {
  if (!error && !offer) return;
  offer = error ? { id: newId(), message: error.message, again } : null;
  broadcast("opengl-offer", offer);
}

/** The player accepts. */
export function useOpengl(id: unknown): void {
  if (busy()) throw refusedForNow("Finish the current task before changing settings.");
  if (!offer || offer.id !== id) throw new Error("Choose OpenGL under Settings → Graphics → Renderer.");
  changeSettings({ ...config.settings, renderer: "opengl" });
  log("The game now draws with OpenGL. Vulkan is under Settings → Graphics → Renderer.");
  offerOpengl();
}
