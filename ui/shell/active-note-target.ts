/** The note editor that the user worked in last. The page that shows it keeps the record on the window. */
export interface ActiveNoteTarget {
  readonly noteId: string;
  /** Whether a node belongs to that note's pane. */
  ownsEventTarget?(node: EventTarget | null): boolean;
  /** False once the editor is gone or shows another note. */
  isAlive?(): boolean;
  /** True when the editor ran the command. */
  runSlashCommand?(commandId: string): unknown;
}

/** Null while no note is open in an editor. */
export function getActiveNoteTarget(): ActiveNoteTarget | null {
  const { __quimbelActiveNoteTarget: target } = globalThis as { __quimbelActiveNoteTarget?: ActiveNoteTarget };
  return target && target.isAlive?.() !== false ? target : null;
}
