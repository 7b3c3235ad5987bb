import type { EditorView } from "@codemirror/view";
import type { ColumnsRegion } from "../../../note/structure/columns-document";
import type { ContentFilterSnapshot, TextRange } from "./view-modes";

/** Shows the column regions of a note, each column in an editor of its own. */
export interface ColumnsController {
  /** True when the column that has the caret took the text. */
  insertAtActiveColumnCursor(text: string): boolean;
  setContentFilterState(state: ContentFilterSnapshot): void;
  /** True when it moved the caret between the note and a column. */
  handleParentArrow(view: EditorView, event: KeyboardEvent): boolean;
  mountRegion(regionId: string, element: HTMLElement, region: ColumnsRegion, source: string): void;
  unmountRegion(element: HTMLElement): void;
  /** Puts the caret into the first column of a region that was just made. */
  enterRegion?(regionId: string): void;
  /** Marks what is searched for in every column; an empty query marks nothing. */
  setFindQuery?(query: string): void;
  /** Selects a range of the note; true when it stands in a column, which does so. */
  revealFindRange?(range: TextRange): boolean;
  clearFindSelection?(): void;
}
