/*
 * Gives session code an engine with predictable results: applying adds 10 to the page's line
 * height, a planned stroke adds a paragraph under the gesture's id, and settling or restoring
 * hands back the given sheet with a null change.
 */
import type { InkSheet } from "../../records/ink/types";
import { validateInkSheet } from "../../records/ink/validate";
import { diffInkSheets } from "../changes/changes";
import type { InkSessionEngine } from "./engine";

/** A stand-in for handwriting: each stroke becomes an empty paragraph, and both sides of a merge keep theirs. */
export const TEST_ENGINE: InkSessionEngine = {
  apply(sheet) {
    const after = validateInkSheet({ ...sheet, page: { ...sheet.page, lineHeight: sheet.page.lineHeight + 10 } });
    return { sheet: after, change: diffInkSheets(sheet, after) };
  },
  planStroke(sheet, _run, { gestureId }) {
    const after = withParagraphs(sheet, { [gestureId]: { id: gestureId, orderKey: "B", indent: 0 } });
    return { sheet: after, change: diffInkSheets(sheet, after)!, run: null, state: null };
  },
  settle: (sheet, state) => ({ sheet, change: null, state }),
  recordRun: () => null,
  restoreRun: (sheet) => ({ sheet, change: null, state: null }),
  checkRun() {},
  merge(_base, ours, theirs) {
    // The base is ignored, so one applied edit on either side is enough: line heights of 40 and 50
    // conflict, even if only one side changed.
    if (ours.page.lineHeight !== theirs.page.lineHeight) return { status: "conflict", reasons: [{ code: "page" }] };
    return { status: "merged", sheet: withParagraphs(ours, theirs.paragraphs) };
  },
};

export function withParagraphs(sheet: InkSheet, paragraphs: InkSheet["paragraphs"]): InkSheet {
  // On a shared id the paragraph passed in replaces the sheet's own.
  return validateInkSheet({ ...sheet, paragraphs: { ...sheet.paragraphs, ...paragraphs } });
}
