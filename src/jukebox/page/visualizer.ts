/** Where a visualizer joins the Jukebox. The music plays the same without one. */
import { remembered } from "../../page/storage.ts";

export type Visualizer = {
  /** The Jukebox's page shows, or is left or moved to its own window. */
  show(): void;
  hide(): void;
  /** Another game was chosen. */
  reset(): void;
  /** A song starts or resumes. */
  wake(): void;
};

export const VISUALIZER_KEY = "teko.jukebox.chamber";
export const visualizerWanted = (): boolean => remembered(VISUALIZER_KEY, ["on", "off"]) === "on";

export let visualizer: Visualizer | null = null;

export function useVisualizer(given: Visualizer): void {
  visualizer = given;
}
