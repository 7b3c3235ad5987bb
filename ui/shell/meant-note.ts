import type { PageParams } from "../records/workspace/layout";
import { getActiveNoteTarget } from "./active-note-target";
import { itemIdOf } from "./page-navigation";

/**
 * The one answer to which note a key or a command means: that of the focused row or pane, and without a focus that of the
 * pane which had it last. Null where the focus is on something else, such as a folder, and on a page that shows no note: one
 * in a tab behind it isn't meant.
 */
export function meantNote(target: EventTarget | null, activeParams: PageParams): string | null {
  const row = target instanceof Element ? target.closest<HTMLElement>("[data-note-id], [data-row-key]") : null;
  if (row) return row.dataset.noteId || null;
  if (isInMeantEditor(target)) return getActiveNoteTarget()!.noteId;
  return itemIdOf(activeParams);
}

/** Whether the note that was worked in last is meant, and not the page that is open beneath or beside it. */
export function isInMeantEditor(target: EventTarget | null): boolean {
  const editor = getActiveNoteTarget();
  if (!editor) return false;
  const hasFocus = target !== null && target !== document.body;
  return hasFocus ? editor.ownsEventTarget?.(target) === true : editor.holdOpen !== undefined;
}
