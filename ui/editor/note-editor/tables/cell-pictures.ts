/*
 * Turns pictures pasted into a table cell into embeds at the caret. Storing them takes time, so
 * the place is tracked meanwhile, and the embeds go to `addLater` if the cell's editor has left
 * the page by then.
 */
import type { Extension } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { showToast } from "../../../shell/kit/toast";
import { storeImageFiles } from "../../kit/paste/insert-images";
import { imageFilesFromTransfer } from "../../kit/paste/transfers";
import { trackRange } from "../../kit/tracked-range";

/** Shows pasted pictures among the words of a cell. `addLater` gets them when the cell was left before they were stored. */
export function cellPictures(addLater: (embeds: string) => void): Extension {
  return EditorView.domEventHandlers({
    paste(event, view) {
      const { clipboardData } = event;
      // Spreadsheets and word processors add a picture of the text that is meant.
      if (clipboardData?.getData("text/plain").trim() !== "") return false;
      // Without clipboard data the check above has already returned, as undefined isn't an empty
      // string.
      if (imageFilesFromTransfer(clipboardData).length === 0) return false;
      // The cell lies within the note's editor, which would otherwise get the same paste.
      event.stopPropagation();
      const { head } = view.state.selection.main;
      const place = trackRange(view, { from: head, to: head });
      const show = async (names: readonly string[]) => {
        const { state } = view;
        const from = place.read()?.from ?? state.doc.length;
        place.release();
        const embeds = names.map((name) => `![[${name}]]`).join(" ");
        if (embeds === "") return;
        if (!view.dom.isConnected) return addLater(embeds);
        // Pasting between the letters of "ab" puts a space on both sides. At the start of the
        // cell, -1 gives the empty slice from 0 to 0, so no space is added.
        const gapBeside = (start: number) => (/\S/.test(state.sliceDoc(Math.max(start, 0), start + 1)) ? " " : "");
        const insert = gapBeside(from - 1) + embeds + gapBeside(from);
        const isCaretThere = state.selection.main.head === from;
        view.dispatch({
          changes: { from, insert },
          ...(isCaretThere && { selection: { anchor: from + insert.length } }),
          userEvent: "input.image",
        });
      };
      storeImageFiles(view.dom, clipboardData, show).catch((error: unknown) => {
        showToast({ message: `The image could not be saved. ${messageOf(error)}` });
      });
      return true;
    },
  });
}
