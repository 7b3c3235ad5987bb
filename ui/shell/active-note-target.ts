import type { PageParams } from "../records/workspace/layout";

/** The note editor that the user worked in last. The page that shows it keeps the record on the window. */
export interface ActiveNoteTarget {
  readonly noteId: string;
  /** Whether a node belongs to that note's pane. */
  ownsEventTarget?(node: EventTarget | null): boolean;
  /** False once the editor is gone or shows another note. */
  isAlive?(): boolean;
  /** Inserts text where the caret is. False for a note that can only be read. */
  insert?(text: string): boolean;
  /** The line ends that part a paragraph from the text before the caret, if it is inserted there. */
  gapBeforeParagraph?(): string;
  /** Takes what a page of notes is told, such as in which view to show the note. */
  receive?(params: PageParams): void;
  /** Keeps a floating pane open until the answer is called. Other panes have no need of it. */
  holdOpen?(): (() => void) | undefined;
  /** True where the note can also be seen as an outline or a map. */
  readonly hasViews?: boolean;
  /** What its slash menu offers where the caret stands. */
  slashCommands?(): readonly { readonly id: string; readonly label: string; readonly shortcut: string }[];
  /** True when the editor ran the command. */
  runSlashCommand?(commandId: string): unknown;
}

/** Null while no note is open in an editor. */
export function getActiveNoteTarget(): ActiveNoteTarget | null {
  const { __quimbelActiveNoteTarget: target } = globalThis as { __quimbelActiveNoteTarget?: ActiveNoteTarget };
  return target && target.isAlive?.() !== false ? target : null;
}

/**
 * Keeps the active note's floating pane open while something that belongs to it lies outside: a list below one of its
 * fields, a dialog. The answer lets it go.
 */
export function holdActiveNoteOpen(element: EventTarget | null, noteId: string | null = null): () => void {
  const target = getActiveNoteTarget();
  const isMeant = target?.ownsEventTarget?.(element) || (noteId !== null && target?.noteId === noteId);
  return (isMeant && target?.holdOpen?.()) || (() => {});
}
