import type { EditorBlockUnit } from "../../editor/note-editor/blocks/contracts";
import type { SourceRange } from "../../note/text/source-lines";

/** A top-left corner in map coordinates; y grows downwards. */
export interface MindmapPoint {
  readonly x: number;
  readonly y: number;
}

export interface MindmapSize {
  readonly width: number;
  readonly height: number;
}

/** A size as the surface measured it; `textWidth` is the width of the label on one line. */
export interface MindmapMeasuredSize extends MindmapSize {
  readonly textWidth?: number;
}

export interface MindmapBounds extends MindmapPoint, MindmapSize {}

export type MindmapDirection = "right" | "left" | "up" | "down" | "balanced";

/** -1 left of the centre, +1 right of it, 0 the centre itself. */
export type MindmapSide = -1 | 0 | 1;

/** What a node lets a person do with it. */
export interface MindmapNodeCapabilities {
  readonly create: boolean;
  readonly createChild: boolean;
  readonly createSibling: boolean;
  readonly collapse: boolean;
  readonly delete: boolean;
  readonly hierarchyDrag: boolean;
  readonly stackText: boolean;
  readonly editText: boolean;
  readonly editLabel: boolean;
}

interface MindmapNodeBase extends MindmapBounds {
  readonly id: string;
  readonly key: string;
  readonly label: string;
  /** The same as `label`. */
  readonly text: string;
  /** Steps from the root, or from the heading in focus. */
  readonly depth: number;
  readonly parentId: string | null;
  readonly side: MindmapSide;
  /** Where the node stands when nobody has moved anything. */
  readonly autoX: number;
  readonly autoY: number;
  /** Whether it stands where somebody put it. */
  readonly overridden: boolean;
  readonly children: readonly MindmapLayoutNode[];
  readonly capabilities: MindmapNodeCapabilities;
}

/** Counts of headings below that were moved by hand. */
interface MindmapOverrideCounts {
  readonly overriddenDescendantCount?: number;
  readonly hasOverriddenDescendant?: boolean;
}

export interface MindmapRootNode extends MindmapNodeBase, MindmapOverrideCounts {
  readonly kind: "root";
  readonly type: "root";
  readonly level: 0;
  readonly title: string;
  readonly sourceRange: SourceRange;
}

export interface MindmapHeadingNode extends MindmapNodeBase, MindmapOverrideCounts {
  readonly kind: "heading";
  readonly type: "heading";
  readonly level: number;
  readonly color: string | null;
  readonly sourceIndex: number;
  /** The id of its anchor, when no other line carries the same. */
  readonly blockId: string | null;
  readonly sourceRange: SourceRange;
  readonly headingRange: SourceRange;
  readonly bodyRange: SourceRange;
  readonly fullSectionRange: SourceRange;
  readonly lineStart: number;
  readonly lineEnd: number;
  readonly sectionEnd: number;
  readonly collapsed: boolean;
  /** How many headings its fold hides. */
  readonly hiddenCount: number;
  readonly focusRoot: boolean;
  /** Its text stands as a list below it, in `stackItems`. */
  readonly stacked: boolean;
  readonly stackItems: readonly MindmapTextNode[];
  /** The box around the heading and its stack; null without one. */
  readonly extent: MindmapSize | null;
}

interface MindmapTextNodeBase extends MindmapNodeBase {
  readonly level: null;
  readonly blockKind: string;
  readonly sourceIndex: number;
  readonly sourceRange: SourceRange | null;
  readonly displayRange: SourceRange | null;
  readonly openLine: number | null;
  /** The key of its heading, or the id of the block that it is nested in. */
  readonly parentKey: string;
  readonly recordId: string;
  /** How many blocks it stands for. */
  readonly omittedCount: number;
  readonly stacked: boolean;
  readonly previewSourceText?: string;
}

/** A block of text below a heading. */
export interface MindmapBlockNode extends MindmapTextNodeBase {
  readonly kind: "block";
  readonly type: "block";
  readonly preview: true;
  readonly previewKind: string;
  readonly previewText: string;
  readonly previewSourceText: string;
  /** Shown by its name, not by its text. */
  readonly opaque: boolean;
  readonly textChildCount: number;
  readonly textExpanded: boolean;
  readonly marker: string | null;
  readonly task: EditorBlockUnit["task"];
  readonly editable: boolean;
  /** Changes when the surface must mount a new editor. */
  readonly renderKey: string | null;
}

/** Stands for blocks that aren't shown. */
export interface MindmapMoreNode extends MindmapTextNodeBase {
  readonly kind: "more";
  readonly type: "more";
}

export type MindmapTextNode = MindmapBlockNode | MindmapMoreNode;
export type MindmapLayoutNode = MindmapRootNode | MindmapHeadingNode | MindmapTextNode;

/** A connector from a node to one of its children. */
export interface MindmapLayoutEdge {
  readonly id: string;
  readonly source: string;
  readonly target: string;
  /** It leads to a block in its heading's stack. */
  readonly stacked: boolean;
}

export interface MindmapLayout {
  /** Root first, then headings and blocks in the order of the note. */
  readonly nodes: readonly MindmapLayoutNode[];
  readonly edges: readonly MindmapLayoutEdge[];
  readonly bounds: MindmapBounds;
  readonly focusId: string | null;
}

/** A heading that the map shows; those without a record are hidden. */
export interface MindmapHeadingDisplay {
  readonly type: "heading";
  readonly key: string;
  readonly display?: boolean;
}

/** A block of text as the map shows it. `id` begins with "preview:". */
export interface MindmapPreviewRecord extends Omit<EditorBlockUnit, "children"> {
  readonly type: "preview";
  readonly children?: undefined;
  readonly blockKind: string;
  readonly previewKind: string;
  readonly preview: true;
  readonly previewText: string;
  readonly previewSourceText: string;
  readonly opaque: boolean;
  readonly movable: boolean;
  readonly openLine?: number;
  readonly textChildCount?: number;
  readonly textExpanded?: boolean;
  readonly renderKey?: string;
}

/** Stands for records that are left out of the map. */
export interface MindmapSummaryRecord {
  readonly kind: "summary";
  readonly type: "summary";
  readonly id: string;
  readonly key: string;
  readonly parentId: string;
  readonly reason: string;
  readonly label: string;
  readonly omittedCount: number;
  readonly hiddenCount: number;
  readonly display: true;
  readonly displayRange?: SourceRange;
  readonly openLine?: number;
  readonly previewSourceText?: string;
}

export type MindmapDisplayRecord = MindmapHeadingDisplay | MindmapPreviewRecord | MindmapSummaryRecord;

/** What of a note its map shows. */
export interface MindmapDisplayModel {
  readonly records: readonly MindmapDisplayRecord[];
  readonly previews: readonly MindmapPreviewRecord[];
  readonly summaries: readonly MindmapSummaryRecord[];
  readonly counts: { readonly total: number; readonly previews: number; readonly summaries: number };
  readonly hidden: { readonly headings: readonly string[] };
}

/** What the layout reads of the stored view state. */
export interface MindmapLayoutSettings {
  readonly layout?: { readonly rootX?: number; readonly rootY?: number; readonly direction?: string };
  /** Positions by the anchor ids of their headings. */
  readonly overrides?: Readonly<Record<string, MindmapPoint>>;
  readonly lastKnownText?: string;
}

export interface MindmapLayoutOptions {
  /** The layout before this one: what has kept its size isn't placed anew. */
  readonly previous?: MindmapLayout | null;
  readonly title?: string;
  /** By node id or key. */
  readonly measuredSizes?: ReadonlyMap<string, MindmapMeasuredSize>;
  readonly collapsedIds?: ReadonlySet<string>;
  readonly stackedIds?: ReadonlySet<string>;
  /** All text is shown, so no node lets a person show or hide its own. */
  readonly showsAllText?: boolean;
  readonly focusId?: string | null;
  /** The names that the identity reconciler gave the headings, by their keys. */
  readonly displayIds?: ReadonlyMap<string, string>;
  /** Without it every heading is shown, and no text. */
  readonly displayRecords?: readonly MindmapDisplayRecord[];
  /** Positions of a drag in progress, by node id, key or anchor id. */
  readonly temporaryOverrides?: ReadonlyMap<string, MindmapPoint>;
}
