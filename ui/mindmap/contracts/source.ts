import type { ColumnMarkerLine, ColumnRegionEntry } from "../../editor/note-editor/blocks/columns-structure";
import type { ColumnsDiagnostic } from "../../note/structure/columns-document";
import type { Fence } from "../../note/text/fences";
import type { SourceRange } from "../../note/text/source-lines";

export type { SourceRange };

/** What a mind map knows of one revision of its note's text. Never changed: another text gives another model. */
export interface MindmapSourceModel {
  /** A text that is "too-large" has no headings here, and no command changes it. */
  readonly status: "ready" | "too-large";
  readonly content: string;
  /** The revision of the note's projection that the text was read at; commands write against it. */
  readonly revision: number;
  /** The whole text. */
  readonly rootRange: SourceRange;
  readonly headings: readonly MindmapHeadingRecord[];
  /** Fenced code, in which nothing is a heading or an anchor. */
  readonly protectedRanges: readonly MindmapFenceRange[];
  readonly columnRegions: readonly ColumnRegionEntry[];
  readonly columnMarkers: readonly ColumnMarkerLine[];
  readonly diagnostics: readonly (ColumnsDiagnostic | MindmapSizeDiagnostic)[];
  /** All anchors, by their ids. */
  readonly anchors: ReadonlyMap<string, MindmapAnchorUse>;
}

export interface MindmapHeadingRecord {
  /** Its place among the headings, from 0. */
  readonly sourceIndex: number;
  /** "heading:" and the place. Another heading has it as soon as one is added or removed above. */
  readonly key: string;
  /** "anchor:" and the anchor's id, as long as no other line carries the same; otherwise null. */
  readonly id: string | null;
  readonly level: number;
  /** As written after the hashes, anchors included. */
  readonly sourceText: string;
  /** As people read it. */
  readonly text: string;
  /** The branch's colour, "#" and six digits, or null. */
  readonly color: string | null;
  readonly anchor: MindmapAnchorStatus;
  readonly parentIndex: number | null;
  /** The parent's key; null at the top. */
  readonly parentId: string | null;
  /** The keys of the headings directly below. */
  readonly children: readonly string[];
  readonly lineStart: number;
  /** The last line of the heading's own text, inclusive. */
  readonly lineEnd: number;
  /** The last line of all that stands below the heading, inclusive. */
  readonly sectionEnd: number;
  /** The heading's line without its line break. */
  readonly headingRange: SourceRange;
  /** From the line below the heading to the next heading of any level. */
  readonly bodyRange: SourceRange;
  /** The heading with all that stands below it. */
  readonly fullSectionRange: SourceRange;
}

export interface MindmapFenceRange {
  readonly kind: "fence";
  readonly range: SourceRange;
  /** False when the code runs to the end of the text because nothing closes it. */
  readonly closed: boolean;
  readonly fence: Fence;
}

/** "quimbel" is the hidden comment of block links, "mindmap" the mind map's own, "obsidian" a "^id" at a line's end. */
export type MindmapAnchorFormat = "quimbel" | "mindmap" | "obsidian";

/** The anchor on a heading's line. It names the heading only while it is "unique". */
export interface MindmapAnchorStatus {
  readonly status: "none" | "unique" | "ambiguous";
  readonly id: string | null;
  /**
   * Other ids under which something may be kept for the heading: it may have got a link's anchor after it was moved on
   * the map, or have been copied since, together with its anchor. The first of the copies is the one that is meant.
   */
  readonly otherIds: readonly string[];
}

/** Where a text carries one anchor id. Code doesn't count. */
export interface MindmapAnchorUse {
  readonly count: number;
  /** The headings on whose lines it stands. */
  readonly headingIndexes: readonly number[];
}

/** Why a text is too large for a mind map. */
export interface MindmapSizeDiagnostic {
  readonly code: "mindmap-source-too-large";
  readonly message: string;
  readonly range: SourceRange;
  readonly reasons: readonly ("utf8-bytes" | "line-count")[];
}
