import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import type { MindmapSurfaceProps, MountMindmapSurface } from "./contracts/surface";
import { MindmapSurface } from "./surface/surface";

/** Shows a mind map in an element. Load this module with the first map: it brings React. */
export const mountMindmapSurface: MountMindmapSurface = (element, props) => {
  const root = createRoot(element);
  const draw = (next: MindmapSurfaceProps) => root.render(<MindmapSurface {...next} />);
  flushSync(() => draw(props));
  return {
    update: draw,
    focus() {
      const entry = element.querySelector<HTMLElement>('[data-mindmap-node-id][tabindex="0"]');
      (entry ?? element.querySelector<HTMLElement>(".canvas-mindmap-surface"))?.focus({ preventScroll: true });
    },
    destroy: () => root.unmount(),
  };
};
