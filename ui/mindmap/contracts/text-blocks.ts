import type { EditorBlockUnit } from "../../editor/note-editor/blocks/contracts";
import type { MindmapSourceModel } from "./source";

/**
 * A block of a note's text as the map edits it. `id` begins with "preview:"; `parentId` is the id of the block
 * it is nested in, the key of its heading, or "map:root" for text before the first heading.
 */
export type MindmapTextBlock = EditorBlockUnit;

/** The blocks of one revision of a note. Each heading's text is read when somebody asks for it. */
export interface MindmapPreviewEvidence {
  readonly source: MindmapSourceModel;
  /** All blocks, each before those nested in it. */
  readonly records: readonly MindmapTextBlock[];
  /** Those of a heading's own text, by its key; "map:root" has the text before the first heading. */
  recordsOf(headingKey: string): readonly MindmapTextBlock[];
}

/** The text of one block while somebody types into it. */
export interface MindmapBlockEdit {
  readonly from: number;
  readonly to: number;
  /** What stands before it on its line: indentation and the marks of lists and quotes. */
  readonly prefix: string;
  readonly text: string;
  readonly multiline: boolean;
  /** A split has just made it. */
  readonly created: boolean;
  /** The code that was begun with it. */
  readonly code?: TypedCode | undefined;
}

/** Code whose first sign was typed in a block. */
export interface TypedCode {
  /** The line break and the signs that end it. */
  readonly end: string;
  /** The edit is a line of the code, not the one that begins it. */
  readonly isInside: boolean;
  /** The end stands right behind the edited line. */
  readonly isWritten: boolean;
}

export interface MindmapBlockRewrite<Edit extends MindmapBlockEdit = MindmapBlockEdit> {
  readonly content: string;
  readonly edit: Edit;
}

export type MindmapBlockPlacement = "before" | "after" | "child-last";

export type MindmapBlockMoveRefusal =
  "unsupported-block" | "invalid-placement" | "invalid-target" | "target-inside-source" | "no-change";

export type MindmapBlockMove =
  { readonly content: string; readonly line: number } | { readonly reason: MindmapBlockMoveRefusal };

/** Lines of a note without the blank ones below them, which part what stands around them. The end is exclusive. */
export interface WrittenLines {
  readonly start: number;
  readonly end: number;
  readonly isWritten: true;
}
