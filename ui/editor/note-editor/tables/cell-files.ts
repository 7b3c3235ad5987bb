import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { showToast } from "../../../kit/toast";
import { hasVaultDragPayload, readVaultDragItems } from "../../../records/navigation/vault-drag";
import { storeImageFiles } from "../../kit/paste/insert-images";
import { isImage, linksToDragged, placeBetweenWords, storeDocuments } from "../../kit/paste/paste-drop";
import { imageFilesFromTransfer } from "../../kit/paste/transfers";
import { editorVault } from "../../kit/state-values";
import { trackRange } from "../../kit/tracked-range";

/** Gets links and pictures when the cell was left before their files were stored. */
export type AddLater = (links: string) => void;

/** Takes pasted and dropped files into a cell. */
export function cellFiles(addLater: AddLater): Extension {
  return EditorView.domEventHandlers({
    paste(event, view) {
      const { clipboardData } = event;
      // Spreadsheets and word processors add a picture of the text that is meant.
      if (clipboardData?.getData("text/plain").trim() !== "") return false;
      if (!insertCellFiles(view, clipboardData, addLater)) return false;
      event.stopPropagation();
      return true;
    },
    drop(event, view) {
      const { dataTransfer, clientX: x, clientY: y } = event;
      if (!dataTransfer || !bringsFiles(dataTransfer)) return false;
      view.dispatch({ selection: { anchor: view.posAtCoords({ x, y }, false) } });
      return insertCellFiles(view, dataTransfer, addLater);
    },
  });
}

/** Whether a drag brings files from outside or things of the vault. */
export function bringsFiles(transfer: DataTransfer): boolean {
  return transfer.types.includes("Files") || hasVaultDragPayload(transfer);
}

/** Shows pictures among the words of a cell, at its caret, and links to other files there. False when there are none. */
export function insertCellFiles(view: EditorView, transfer: DataTransfer, addLater: AddLater): boolean {
  const { head } = view.state.selection.main;
  const insert = (links: string, place: number) => {
    const { state } = view;
    if (!view.dom.isConnected) return addLater(links);
    const { at, before, after } = placeBetweenWords(state, place);
    const isCaretThere = state.selection.main.head === place;
    view.dispatch({
      changes: { from: at, insert: before + links + after },
      ...(isCaretThere && { selection: { anchor: at + before.length + links.length } }),
      userEvent: "input.image",
    });
  };
  const documents = Array.from(transfer.files ?? []).filter((file) => !isImage(file));
  if (documents.length > 0) {
    void storeDocuments(view, documents, head, async (links, at) => insert(links.replaceAll("\n", " "), at));
  }
  const isFromVault = hasVaultDragPayload(transfer);
  if (!isFromVault && imageFilesFromTransfer(transfer).length === 0) return documents.length > 0;
  const place = trackRange(view, { from: head, to: head });
  const show = async (links: readonly string[]) => {
    const from = place.read()?.from ?? view.state.doc.length;
    place.release();
    if (links.length > 0) insert(links.join(" "), from);
  };
  if (isFromVault) {
    void linksToDragged(view.state.facet(editorVault), readVaultDragItems(transfer)).then(show);
    return true;
  }
  const showPictures = (names: readonly string[]) => show(names.map((name) => `![[${name}]]`));
  storeImageFiles(view.state, view.dom, transfer, showPictures).catch((error: unknown) => {
    showToast({ message: `The image could not be saved. ${messageOf(error)}` });
  });
  return true;
}
