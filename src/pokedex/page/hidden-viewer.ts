import { createViewer, type Viewer, type ViewerOptions } from "../../turntable/page/model-viewer.ts";

/** A viewer on a square canvas out of sight, for taking pictures. Disposing it removes the canvas too. */
export function hiddenViewer(size: number, options?: ViewerOptions): Viewer {
  const holder = document.createElement("div");
  Object.assign(holder.style, {
    position: "fixed",
    top: "0",
    left: "-10000px",
    width: `${size}px`,
    height: `${size}px`,
    visibility: "hidden",
    pointerEvents: "none",
  });
  document.body.append(holder);
  try {
    const viewer = createViewer(holder.appendChild(document.createElement("canvas")), options);
    return {
      ...viewer,
      dispose() {
        holder.remove();
        viewer.dispose();
      },
    };
  } catch (error) {
    holder.remove();
    throw error;
  }
}
