import type * as Y from "yjs";
import type { ColumnsController as EditorColumnsController } from "../../editor/kit/contracts/columns-controller";
import type { NotePart } from "../../editor/kit/contracts/note-part";
import type { PropertyPort } from "../../editor/kit/contracts/property-port";
import type { ContentFilterCriterion } from "../../editor/kit/contracts/view-modes";
import type { NoteEditorView, ScrollToLineOptions, WatchedFlag } from "../../editor/note-editor/contracts";
import type { ColumnsEditResult } from "../../note/structure/column-edits";
import type { NoteSessionLease } from "../../note-session/lease";

/** The part of a note session that columns need. Without authority to ask for, they can't be edited. */
export interface ColumnsSession
  extends Partial<Pick<NoteSessionLease, "ytext" | "subscribe" | "getAuthority" | "subscribeAuthority">> {
  getCurrent(): { readonly body: string };
  transact(mutator: (text: Y.Text) => void, options?: { readonly origin?: unknown }): void;
}

/** How a change of the note ended. */
export type ColumnsOperationResult =
  | {
      readonly ok: true;
      readonly status: "unchanged" | "applied";
      /** The text is right, although somebody who heard of the change failed. */
      readonly recoveredObserverError?: boolean;
      readonly plan?: ColumnsEditResult;
    }
  | {
      readonly ok: false;
      readonly status:
        | "stale"
        | "failed"
        | "released"
        | "read-only"
        | "invalid"
        | "missing"
        | "invalid-source"
        | "missing-source"
        | "missing-target"
        | "invalid-target"
        | "same-column-target"
        | "invalid-result";
      readonly error?: unknown;
      readonly reason?: string;
    };

/** Text on its way into or out of a column. Offsets are those of the document that they name. */
export interface ColumnsMoveRequest {
  /** "foreign" text comes from another note, where the caller deletes it. */
  readonly sourceKind: "column" | "parent" | "foreign";
  readonly sourceRegionId?: string;
  readonly sourceColumnId?: string;
  readonly sourceRange?: { readonly from: number; readonly to: number };
  readonly sourceText: string;
  /** The column's text or the whole body, as the caller saw it. */
  readonly sourceDocument?: string;
  readonly targetRegionId?: string;
  readonly targetColumnId?: string;
  readonly targetInsertAt?: number;
  readonly targetDocument?: string;
  /** Beside the target region instead of inside one of its columns. */
  readonly targetBoundary?: "before" | "after";
  /** Goes into the column instead of `sourceText`. */
  readonly insertText?: string;
}

/** What the editor of one column is made from. */
export interface ColumnEditorOptions {
  readonly container: HTMLElement;
  readonly content: string;
  readonly readOnly: boolean;
  readonly regionId: string;
  readonly columnId: string;
  readonly notePart: NotePart;
  readonly propertyPort: PropertyPort | null;
  readonly onFocus: () => void;
  readonly onFocusNode: (node: { readonly lineStart: number }) => void;
  readonly onChange: (text: string) => void;
  readonly initialContentFilter: ContentFilterCriterion | null;
  readonly onContentFilterBlockedEdit: (() => void) | undefined;
}

export interface ColumnsControllerOptions {
  readonly noteId?: string;
  readonly session: ColumnsSession;
  readonly propertyPort?: PropertyPort | null;
  /** Nothing can be edited while the note is in reading mode; `readingMode` tells. */
  readonly followReadingMode?: boolean;
  readonly readingMode?: WatchedFlag;
  readonly initialContentFilter?: ContentFilterCriterion | null;
  readonly onContentFilterBlockedEdit?: () => void;
  /** Hears of what a person tried in vain. */
  readonly onError?: (result: ColumnsOperationResult) => void;
  readonly createEditor: (options: ColumnEditorOptions) => NoteEditorView;
}

/** The columns of one open note. */
export interface ColumnsController extends EditorColumnsController {
  moveTextIntoColumn(request: ColumnsMoveRequest): ColumnsOperationResult;
  /** To a place beside a region. */
  moveTextToParent(request: ColumnsMoveRequest): ColumnsOperationResult;
  /** From a column to an offset of the note. */
  moveColumnTextToParent(request: ColumnsMoveRequest): ColumnsOperationResult;
  /** True when the line, counted from 0, stands in a column, which then shows it. */
  scrollToSourceLine(line: number, options?: ScrollToLineOptions): boolean;
  destroy(): void;
}
