import type { Tree } from "@lezer/common";
import type { SourceLine, SourceRange } from "../../../note/text/source-lines";

export type EditorBlockKind =
  | "paragraph"
  | "list-item"
  | "quote"
  | "callout"
  | "code"
  | "math"
  | "table"
  | "html"
  | "excalidraw"
  | "image"
  | "widget";

/** Where a block's text can be rewritten in place. */
export interface LineEditRange {
  readonly from: number;
  readonly to: number;
  /** What stands before it on its line, and stays. */
  readonly prefix: string;
  readonly lineStart: number;
  readonly multiline?: true;
}

/** One block of a note, with those that stand below it. */
export interface EditorBlockUnit {
  readonly id: string;
  readonly kind: EditorBlockKind | (string & {});
  readonly label: string;
  readonly text: string;
  readonly parentId: string;
  readonly displayRange: SourceRange;
  readonly children: readonly EditorBlockUnit[];
  readonly marker?: string;
  readonly task?: { readonly checked: boolean; readonly interactive: false } | null;
  readonly edit?: LineEditRange | null;
  /** It reaches beyond what the parser has read. */
  readonly provisional?: true;
}

/** A block that the caller found and that stays whole. */
export interface ProtectedBlock extends SourceRange {
  readonly kind: string;
  readonly label?: string | null;
  readonly incomplete?: boolean;
}

export interface BlockInterval {
  readonly fromLine: number;
  /** Exclusive. */
  readonly toLine: number;
  readonly parentId: string;
}

export interface DetectBlocksOptions {
  readonly tree: Tree;
  readonly lines: readonly SourceLine[];
  readonly protectedBlocks?: readonly ProtectedBlock[];
  readonly intervals: readonly BlockInterval[];
  readonly nextId: () => string;
  /** Lines that belong to no block. */
  readonly skipLines?: ReadonlySet<number>;
  readonly syntaxRange?: { readonly from: number; readonly to: number };
  /** Each line of a list or paragraph is a block of its own, to be edited in place. */
  readonly lineUnits?: boolean;
}
