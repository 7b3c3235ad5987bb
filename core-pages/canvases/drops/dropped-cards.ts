import { buildElement } from "../../../ui/kit/build-element";
import { storeBeforeClosing } from "../../../ui/note-session/open-documents";
import { makeAnnotationNode, makeItemCardNode, makeLinkCardNode } from "../../../ui/records/canvas/node-factories";
import type { CanvasNode, CanvasPoint } from "../../../ui/records/canvas/types";
import type { CanvasEditorInternals } from "../contracts/editor";
import { type AnnotationText, measureAnnotationHeight } from "../palettes/annotation-size";
import { saveDroppedFiles } from "./dropped-images";

/** How far the cards of one drop lie apart. */
const DROP_STEP = { x: 344, y: 244 } as const;
const DROP_COLUMNS = 4;

/** Cards of one drop lie in rows, the first under the pointer. */
export function dropPosition({ x, y }: CanvasPoint, index: number): CanvasPoint {
  return { x: x + (index % DROP_COLUMNS) * DROP_STEP.x, y: y + Math.floor(index / DROP_COLUMNS) * DROP_STEP.y };
}

/** An address becomes a card, and all other words stand on the board. Without a place they find one themselves. */
export function addText(editor: CanvasEditorInternals, text: string, position?: CanvasPoint): void {
  const words = text.trim();
  const isAddress = /^https?:\/\/\S+$/i.test(words) && URL.canParse(words);
  const node = isAddress
    ? makeLinkCardNode(words)
    : withOwnHeight(makeAnnotationNode(undefined, { text: words }), editor);
  editor.addNodes([{ ...node, ...(position ?? editor.insertionPoint(node)) }], { select: true });
}

/** Free text as high as its words need on the board. */
function withOwnHeight(node: CanvasNode, editor: CanvasEditorInternals): CanvasNode {
  const { text, fontFamily, fontSize } = node.props as unknown as AnnotationText;
  const words = buildElement("div", { class: "canvas-annotation-text", text });
  const probe = buildElement("div", { class: `canvas-annotation canvas-annotation--${fontFamily}` }, [words]);
  Object.assign(probe.style, { position: "absolute", width: `${node.width}px`, fontSize: `${fontSize}px` });
  editor.element()?.append(probe);
  const height = measureAnnotationHeight(words, text, fontSize);
  probe.remove();
  return { ...node, height };
}

/** Keeps files in the vault, and puts a card of each on the board. */
export async function addFileCards(
  editor: CanvasEditorInternals,
  files: readonly File[],
  position: CanvasPoint,
): Promise<void> {
  const store = async () => {
    const cards: CanvasNode[] = [];
    try {
      await saveDroppedFiles(files, editor.data, editor.canvasId, (target) => {
        cards.push(makeItemCardNode(target, dropPosition(position, cards.length)));
      });
    } finally {
      if (cards.length > 0) editor.addNodes(cards, { select: true });
    }
  };
  await storeBeforeClosing(store(), () => editor.flushSaves());
}
