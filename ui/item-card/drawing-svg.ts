import { drawingSceneSvg } from "../editor/surfaces/drawing/drawing-svg";
import type { ItemCardDataApi } from "./contracts";

/** The picture of a drawing note for its card; null when nothing is drawn. */
export async function renderDrawingCardSvg(
  noteId: string,
  title: string,
  api: ItemCardDataApi,
  signal: AbortSignal,
): Promise<SVGSVGElement | null> {
  return drawingSceneSvg(api.vault ?? null, await api.getDrawing?.(noteId, { signal }), title, signal);
}
