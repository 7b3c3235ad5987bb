/** The structure level that hides nothing. */
export const STRUCTURE_LEVEL_OFF = 7;

export interface TextRange {
  readonly from: number;
  readonly to: number;
}

/** A range that a view mode keeps to, and the start of its first line. */
export interface ZoomBounds extends TextRange {
  readonly rootFrom: number;
}

/** Text that the editor hides, and what hides it. */
export interface HiddenRange extends TextRange {
  readonly reason: "focus" | "filter" | "structure" | "fold";
}

/** A heading or list item with all that stands below it. Lines count from 0. */
export interface FocusNode {
  readonly type: "heading" | "bullet";
  /** 1 to 6 for headings; list items begin at 7. */
  readonly level: number;
  readonly indent?: number;
  readonly marker?: string;
  readonly text: string;
  readonly lineStart: number;
  readonly lineEnd: number;
  readonly children: readonly FocusNode[];
  readonly parent: FocusNode | null;
}

export type FocusNodeSummary = Omit<FocusNode, "children" | "parent">;

export interface FocusSnapshot {
  readonly active: true;
  /** The focused line, counted from 0. */
  readonly lineNumber: number;
  readonly node: FocusNodeSummary;
  /** Root first. */
  readonly ancestors: readonly FocusNodeSummary[];
  readonly bounds: ZoomBounds;
  readonly breadcrumb: readonly {
    readonly kind: FocusNode["type"];
    readonly title: string;
    readonly lineStart: number;
  }[];
  readonly returnEvidence: unknown;
}

export interface StructureModeState {
  /** The deepest heading level that stays visible, or `STRUCTURE_LEVEL_OFF`. */
  readonly level: number;
  readonly revealed: readonly TextRange[];
  readonly bounds: ZoomBounds | null;
}

/** What a content filter keeps in sight. */
export type ContentFilterCriterion =
  | { readonly kind: "highlight" }
  | { readonly kind: "callout"; readonly type: string }
  | { readonly kind: "tag"; readonly tag: string }
  | { readonly kind: "mention"; readonly mention: string };

export interface ContentFilterGap extends TextRange {
  readonly contentUnitCount: number;
}

export interface ContentFilterSnapshot {
  readonly active: boolean;
  readonly criterion: ContentFilterCriterion | null;
  readonly showAncestorHeadings: boolean;
  readonly matchCount: number;
  readonly tags: readonly { readonly tag: string; readonly count: number; readonly kind?: "mention" }[];
  readonly callouts: readonly { readonly type: string; readonly label: string; readonly count: number }[];
  readonly baseGaps: readonly ContentFilterGap[];
  readonly hiddenGaps: readonly ContentFilterGap[];
  readonly revealedGaps: readonly ContentFilterGap[];
  readonly revealed: readonly TextRange[];
}
