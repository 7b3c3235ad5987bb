/** How long after its creation a note still counts as new when it is opened. */
const NEW_FOR_MS = 15_000;
const OUTLINE_VIEW_KEY = "quimbel.outline-view.v1";
/** Frames to wait for an editor, and to stay with it: the first one may be replaced while the page settles. */
const FRAMES_WITHOUT_EDITOR = 120;
const FRAMES_AFTER_FOCUS = 90;

const createdUntil = new Map<string, number>();

export function markRecentlyCreatedNote(noteId: string, now = Date.now()): void {
  if (typeof noteId === "string" && noteId) createdUntil.set(noteId, now + NEW_FOR_MS);
}

/** Whether a note was created just now. Only the first to ask hears it. */
export function consumeRecentlyCreatedNote(noteId: string, now = Date.now()): boolean {
  const until = createdUntil.get(noteId);
  createdUntil.delete(noteId);
  return until !== undefined && until >= now;
}

export function isOutlineViewEnabled(): boolean {
  try {
    return localStorage.getItem(OUTLINE_VIEW_KEY) !== "disabled";
  } catch {
    return true;
  }
}

/** What the focus needs of a text editor's view. */
export interface FocusableEditor {
  dispatch(change: { selection: { anchor: number; head: number } }): void;
  focus(): void;
}

/**
 * Puts the caret at the start of a new note as soon as its editor exists, and again when the page replaces that
 * editor while it settles. Ends when `isCurrent` says that the page shows something else.
 */
export function focusNewNoteEditor(
  getEditor: () => FocusableEditor | null | undefined,
  { isCurrent = () => true }: { readonly isCurrent?: () => boolean } = {},
): void {
  let focused: FocusableEditor | null = null;
  let left = FRAMES_WITHOUT_EDITOR;

  const step = (): void => {
    if (!isCurrent()) return;
    const editor = getEditor();
    if (editor && editor !== focused) {
      if (!focused) left = FRAMES_AFTER_FOCUS;
      focused = editor;
      editor.dispatch({ selection: { anchor: 0, head: 0 } });
      editor.focus();
    }
    if (left-- > 0) nextFrame(step);
  };
  nextFrame(step);
}

function nextFrame(step: () => void): void {
  if (typeof requestAnimationFrame === "function") requestAnimationFrame(step);
  else setTimeout(step);
}
