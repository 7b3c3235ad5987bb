import type { MindmapHistory, MindmapHistoryResult } from "../contracts/history";
import type { ContainerFit, FrameSize } from "../minimap/viewport";

/** What holds a map and can take another size, as a card on a canvas does. */
export interface MapContainer {
  readonly id: string;
  readonly minSize: FrameSize;
  getSize(): FrameSize;
  /** False when it has to stay as it is. */
  resize(size: FrameSize): boolean;
}

/** Gives a container the size of its map, as a step that the map's undo takes back. */
export function fitMindmapContainer(
  fit: ContainerFit,
  containerId: string,
  history: MindmapHistory | null,
): MindmapHistoryResult | ContainerFit {
  if (!fit.valid) return fit;
  if (!history) return { status: "unavailable", reason: "history-unavailable" };
  const { width, height, viewport } = fit;
  return history.commitLayout({
    id: `mindmap:fit-container:${containerId}:${Date.now()}`,
    label: "Fit container to map",
    kind: "fit-container",
    fields: [
      { path: "width", after: width },
      { path: "height", after: height },
      { path: "viewport.x", after: viewport.x },
      { path: "viewport.y", after: viewport.y },
      { path: "viewport.zoom", after: viewport.zoom },
    ],
  });
}
