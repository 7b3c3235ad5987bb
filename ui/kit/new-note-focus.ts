import { hasOpenKeyLayer } from "./key-layers";

/** How long after its creation a note still counts as new when it is opened. */
const NEW_FOR_MS = 15_000;
/** Frames to wait for an editor, and to stay with it: the first one may be replaced while the page settles. */
const FRAMES_WITHOUT_EDITOR = 120;
const FRAMES_AFTER_FOCUS = 90;

const created = new Map<string, { readonly until: number; readonly caret: number }>();

/** `caret` is where the note's text wants to be continued. */
export function markRecentlyCreatedNote(noteId: string, now = Date.now(), caret = 0): void {
  if (typeof noteId === "string" && noteId) created.set(noteId, { until: now + NEW_FOR_MS, caret });
}

/** Where the caret belongs in a note that was created just now; null for any other, and for who asks later. */
export function takeNewNoteCaret(noteId: string, now = Date.now()): number | null {
  const note = created.get(noteId);
  created.delete(noteId);
  return note && note.until >= now ? note.caret : null;
}

let tellSettled = (_hasCaret: boolean) => {};

/** Waits until the note that was just created has its caret, or won't get it: then the answer is false. */
export function whenNewNoteSettles(): Promise<boolean> {
  tellSettled(false);
  return new Promise((resolve) => {
    tellSettled = resolve;
    setTimeout(() => resolve(false), NEW_FOR_MS);
  });
}

/** To be called where a new note isn't opened: nobody waits for its caret then, and keys go where they are aimed. */
export function leaveNewNoteClosed(): void {
  tellSettled(false);
}

/** What the focus needs of a text editor's view. */
export interface FocusableEditor {
  readonly state: {
    readonly selection: { readonly main: { readonly head: number } };
    readonly doc: { readonly length: number; toString(): string };
  };
  readonly hasFocus: boolean;
  dispatch(change: { selection: { anchor: number; head: number } }): void;
  focus(): void;
}

/**
 * Puts the caret into a new note, at its start unless told otherwise, as soon as its editor exists, and again when the page replaces that
 * editor while it settles. Ends when `isCurrent` says that the page shows something else.
 */
export function focusNewNoteEditor(
  getEditor: () => FocusableEditor | null | undefined,
  {
    isCurrent = () => true,
    caret = 0,
    startOf = () => 0,
  }: {
    readonly isCurrent?: () => boolean;
    readonly caret?: number;
    /** Where an editor has its caret as long as nobody has moved it or written anything. */
    readonly startOf?: (editor: FocusableEditor) => number;
  } = {},
): void {
  let focused: FocusableEditor | null = null;
  let left = FRAMES_WITHOUT_EDITOR;
  const settled = tellSettled;
  const settle = (): void => {
    document.removeEventListener("focusin", lookSoon);
    settled(focused !== null && isCurrent());
  };

  const look = (): void => {
    const editor = isCurrent() ? getEditor() : null;
    if (!editor && isCurrent()) return;
    // One that comes after the last frame still gets its caret, but only if it takes the focus by itself.
    if (editor && editor !== focused && !hasOpenKeyLayer() && (left >= 0 || editor.hasFocus)) {
      if (!focused) left = FRAMES_AFTER_FOCUS;
      // In a replacement, writing goes on where it had come to.
      const place = Math.min(focused?.state.selection.main.head ?? caret, editor.state.doc.length);
      focused = editor;
      // Who was faster than this has the caret behind the first letters, where the next ones belong.
      const { head } = editor.state.selection.main;
      const isUntouched = head === 0 || head === startOf(editor);
      if (isUntouched && place > 0) editor.dispatch({ selection: { anchor: place, head: place } });
      editor.focus();
    }
    settle();
  };
  const lookSoon = () => queueMicrotask(look);
  const step = (): void => {
    look();
    if (isCurrent() && left-- > 0) nextFrame(step);
  };
  // An editor that takes the focus by itself may hear keys before the next frame.
  document.addEventListener("focusin", lookSoon);
  nextFrame(step);
}

function nextFrame(step: () => void): void {
  if (typeof requestAnimationFrame === "function") requestAnimationFrame(step);
  else setTimeout(step);
}
