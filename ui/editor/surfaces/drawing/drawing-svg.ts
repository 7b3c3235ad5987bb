import type { ExcalidrawElement } from "@excalidraw/excalidraw/element/types";
import type { BinaryFiles } from "@excalidraw/excalidraw/types";
import { fileNameOf } from "../../../../shared/fs/paths";
import { readDrawingCardElement } from "../../../records/drawing/card-elements";
import { type DrawingScene, readDrawingFile } from "../../../records/drawing/scene";
import { shownScene } from "../../../records/drawing/shown-scene";
import type { VaultDataLayer } from "../../../vault/data-layer/vault-data-layer";
import { checkedPictures } from "../../../vault/drawing/checked-pictures";
import { loadDrawingComponent } from "../../../vault/drawing/component";
import { openExternalLink } from "../../kit/external-links";
import { sanitizeSvgElement } from "../../kit/svg/sanitize-svg";

const MARGIN = 16;

/** What drawings show of the vault in which they lie. */
export type DrawingVault = Pick<VaultDataLayer, "workspaceContext" | "getFile">;

/** A drawing as a picture, always in light colours; null when nothing is drawn, or when nobody waits for it any more. */
export async function drawingSceneSvg(
  vault: DrawingVault | null,
  scene: DrawingScene | null | undefined,
  title: string,
  signal?: AbortSignal,
): Promise<SVGSVGElement | null> {
  if (!scene || scene.elements.length === 0 || signal?.aborted) return null;
  const { exportToSvg, exportToCanvas, restoreElements, convertToExcalidrawElements } = await loadDrawingComponent();
  if (signal?.aborted) return null;
  const { elements: given, appState, files } = shownScene(scene);
  const checked = await checkedPictures(scene);
  if (signal?.aborted) return null;
  // Files of other programs lack members that the component counts on.
  const elements = restoreElements(given as readonly ExcalidrawElement[], null).flatMap((element) => {
    if (element.isDeleted) return [];
    const card = cardBox(vault, element);
    return card ? convertToExcalidrawElements([card]) : element;
  });
  const texts = elements.filter(({ type }) => type === "text");
  // Pictures of pixels load their fonts into the window, where the drawing then finds them. To pack fonts into every
  // drawing would take the component a second each.
  if (texts.length > 0) await exportToCanvas({ elements: texts, files: null, maxWidthOrHeight: 1 });
  if (signal?.aborted) return null;
  const svg = await exportToSvg({
    elements,
    appState: {
      viewBackgroundColor: "#ffffff",
      ...appState,
      exportBackground: true,
      exportWithDarkMode: false,
    },
    files: { ...files, ...checked } as BinaryFiles,
    exportPadding: MARGIN,
    skipInliningFonts: true,
  });
  if (signal?.aborted) return null;
  svg.setAttribute("role", "img");
  svg.setAttribute("aria-label", title || "Drawing");
  return withLinks(vault?.workspaceContext.kind === "shared-workspace" ? sanitizeSvgElement(svg) : svg);
}

/** Has a drawing's picture, or a copy of one, ask before a link in it starts a program. The browser alone wouldn't. */
export function withLinks(svg: SVGSVGElement): SVGSVGElement {
  const follow = (event: Event) => {
    const link = (event.target as Element).closest("a");
    if (!link) return;
    event.preventDefault();
    if (event.type === "click") void openExternalLink(link.getAttribute("href") ?? "");
  };
  svg.addEventListener("click", follow);
  svg.addEventListener("auxclick", follow);
  return svg;
}

/** What stands for the card of a note or file in a picture: a box with its name. The component would write its link. */
function cardBox(vault: DrawingVault | null, element: ExcalidrawElement) {
  const card = readDrawingCardElement(element);
  if (!card) return null;
  const { x, y, width, height, angle } = element;
  const { target, backgroundColor } = card;
  const title = target.kind === "asset" ? fileNameOf(target.path) : vault?.getFile(target.id)?.title;
  return {
    type: "rectangle",
    ...{ x, y, width, height, angle },
    strokeColor: "#868e96",
    backgroundColor: backgroundColor || "#f8f9fa",
    fillStyle: "solid",
    strokeWidth: 1,
    roughness: 0,
    roundness: { type: 3 },
    label: { text: title || "Card", fontSize: 16, strokeColor: "#1e1e1e" },
  } as const;
}

/** The picture of a drawing note; null for an empty drawing. Rejects when the drawing can't be read. */
export async function renderDrawingSvg(
  vault: VaultDataLayer | null,
  drawingId: string,
  title = "Drawing",
  signal?: AbortSignal,
): Promise<SVGSVGElement | null> {
  return drawingSceneSvg(vault, await vault?.getDrawing(drawingId), title, signal);
}

/** The same for a scene file of another program, which has no note yet. */
export async function renderDrawingFileSvg(
  vault: VaultDataLayer | null,
  path: string,
  title: string,
  signal?: AbortSignal,
): Promise<SVGSVGElement | null> {
  const bytes = await vault?.readFile(path);
  const file = readDrawingFile(new TextDecoder().decode(bytes));
  if (!file.ok) throw new Error(file.message);
  return drawingSceneSvg(vault, file.scene, title, signal);
}
