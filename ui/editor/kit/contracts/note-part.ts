import type { Text as SharedText } from "yjs";

/** The note around an editor that shows a part of it, such as a column or an embedded section. */
export interface NotePart {
  /** The whole note's text as it is now. */
  text(): string;
  /** Where the part begins in it. */
  from(): number;
  /** Null for a column: its steps of undo are those of the editor around it. */
  readonly undo: PartUndo | null;
}

/** How undo finds what the editor of a part has written in the note. */
export interface PartUndo {
  /** The whole note's. */
  readonly text: SharedText;
  /** Tags all that is written from this editor, and nothing else. */
  readonly origin: object;
  /** Undo goes on where the last editor of the same part stopped. */
  readonly part: string;
  /** Whether the note may be changed from here. It may while the part itself can't be found: undo brings that back. */
  mayWrite(): boolean;
}
