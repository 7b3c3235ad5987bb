/*
 * Carries canvas nodes through a DataTransfer. Copying writes them twice, as JSON for a canvas and
 * as plain text for everything else; cutting is copying followed by removal. Pasting takes the
 * first form it finds, in the order nodes, text, pictures. Paths on file cards are translated on
 * the way out and again on the way in, for the canvas that receives them.
 */
import { messageOf } from "../../../shared/error-message";
import { asPlainObject } from "../../../shared/json/values";
import { linkInnerForFile, linkInnerForNote } from "../../../ui/editor/kit/block-links/link-text";
import { wordsOfCopiedDrawing } from "../../../ui/editor/kit/paste/copied-drawing";
import { imageFilesFromTransfer } from "../../../ui/editor/kit/paste/transfers";
import { showToast } from "../../../ui/kit/toast";
import { ARROW_NODE } from "../../../ui/records/canvas/constants";
import { collapsedPileMemberIds } from "../../../ui/records/canvas/memberships";
import { normalizeCanvas } from "../../../ui/records/canvas/normalize";
import type { CanvasNode } from "../../../ui/records/canvas/types";
import { normalizeItemCardTarget } from "../../../ui/records/item-card/targets";
import type { CanvasEditorInternals, ClipboardOperations } from "../contracts/editor";
import { addFileCards, addText } from "../drops/dropped-cards";
import { bringIntoView } from "../editor/bring-into-view";
import { boundsOf } from "../editor/node-forms";
import { keepFocusOnBoard } from "../gestures/keep-focus";
import { canvasCardLabel } from "../piles/card-label";
import { makeCopies, nodesToCopy, nodesToCut, withFilesAt } from "./copied-nodes";

/** How nodes lie on the clipboard, for this and other canvases. */
const NODES_TYPE = "application/x-quimbel-canvas";

/** Copies what is selected, and puts on the board what was copied here or elsewhere. */
export function clipboardOperations(editor: CanvasEditorInternals): ClipboardOperations {
  // Tells whether anything was copied. With nothing to copy it leaves the transfer untouched.
  const copy = (transfer: DataTransfer) => {
    const copied = nodesToCopy(editor.canvasNodes(), editor.selectedIds());
    // On another canvas, the path alone has to lead there.
    const nodes = withFilesAt(copied, (path) => editor.data.fileOnBoard(editor.canvasId, path));
    if (nodes.length === 0) return false;
    // The JSON is shaped like a whole canvas because readNodes hands it to normalizeCanvas.
    transfer.setData(NODES_TYPE, JSON.stringify({ version: 1, nodes }));
    // One entry for each node that has words. Arrows give an empty string, which the filter drops
    // so that they leave no blank lines.
    transfer.setData(
      "text/plain",
      nodes
        .map((node) => textOf(editor, node))
        .filter(Boolean)
        .join("\n"),
    );
    return true;
  };
  return {
    copyCanvasSelection: copy,
    cutCanvasSelection(transfer) {
      // The copy has to succeed before anything is removed, or the nodes would be lost. Copying
      // alone is allowed on a read-only board.
      if (editor.isReadOnly() || !copy(transfer)) return false;
      editor.removeCanvasNodes(nodesToCut(editor.canvasNodes(), editor.selectedIds()));
      return true;
    },
    pasteOnCanvas(transfer) {
      if (editor.isReadOnly()) return false;
      // Nodes are tried first because a copy from a canvas carries plain text as well; with the
      // text first, copied cards would come back as mere words.
      const nodes = readNodes(transfer.getData(NODES_TYPE));
      const plain = transfer.getData("text/plain").trim();
      const text = wordsOfCopiedDrawing(plain) ?? plain;
      const images = imageFilesFromTransfer(transfer);
      if (nodes.length > 0) pasteNodes(editor, nodes);
      else if (text !== "") addText(editor, text);
      else if (images.length > 0) {
        // Saving goes on after this method has returned true, so a failure can only be told in a
        // toast.
        addFileCards(editor, images, editor.insertionPoint()).catch((error: unknown) => {
          showToast({ message: `The picture could not be saved: ${messageOf(error)}` });
        });
      } else return false;
      // The next keys are for what was pasted.
      keepFocusOnBoard(editor, editor.selectedIds()[0]);
      return true;
    },
  };
}

/**
 * Paths are translated before the copies are made, and the copies have to be on the board before
 * they can be selected and brought into view.
 */
function pasteNodes(editor: CanvasEditorInternals, given: readonly CanvasNode[]): void {
  const copied = withFilesAt(given, (path) => editor.data.pathOnBoard(editor.canvasId, path));
  const copies = makeCopies(copied, editor.insertionPoint(boundsOf(copied), copied.length > 1));
  editor.addNodes(copies);
  // Cards inside a collapsed pile are added but neither selected nor counted: a collapsed pile
  // with three cards is announced as one item.
  const hidden = collapsedPileMemberIds(copies);
  const shown = copies.flatMap(({ id }) => (hidden.has(id) ? [] : id));
  editor.select(shown);
  bringIntoView(editor, shown);
  editor.announce(shown.length === 1 ? "One item pasted" : `${shown.length} items pasted`);
}

/** Whatever another program may have put there. */
function readNodes(text: string): readonly CanvasNode[] {
  if (text === "") return [];
  try {
    return normalizeCanvas(JSON.parse(text)).nodes;
  } catch {
    // Text that is no canvas counts as no nodes, and the paste goes on to words and pictures.
    return [];
  }
}

/** A node as the text of a note would have it. */
function textOf({ data }: CanvasEditorInternals, node: CanvasNode): string {
  // The tries run from the node's own words to its link and then its target. A note whose file is
  // not found falls back to the label of the card.
  if (node.type === ARROW_NODE) return "";
  const { text, url } = asPlainObject(node.props);
  if (typeof text === "string") return text;
  if (typeof url === "string") return url;
  const target = normalizeItemCardTarget(node.props["target"]);
  if (target?.kind === "asset") return `[[${linkInnerForFile(target.path)}]]`;
  const meta = target?.kind === "meta" ? data.getFile(target.id) : null;
  return meta ? `[[${linkInnerForNote(meta, data)}]]` : canvasCardLabel(node);
}
