import type { MarkdownBlock, MarkdownBlockKind } from "../../../note/structure/markdown-blocks";

/** A part of a note: the whole body, what stands under a heading, or the block that carries an anchor. */
export type NoteProjectionDescriptor =
  | { readonly kind: "whole" }
  | { readonly kind: "heading"; readonly heading: string }
  | {
      readonly kind: "anchor";
      readonly blockId: string;
      /** A "section" is a heading with all that stands below it. */
      readonly extent: "block" | "section";
    };

export type AnchorFormat = "quimbel" | "mindmap" | "obsidian";

/** An anchor as it stands in the body. Lines count from 0, ends are exclusive. */
export interface AnchorOccurrence {
  readonly id: string;
  readonly format: AnchorFormat;
  readonly token: string;
  readonly line: number;
  readonly from: number;
  readonly to: number;
}

/** Text inside the projection that is neither shown nor edited there. */
export interface ProtectedSpan {
  readonly kind: "anchor-token";
  readonly from: number;
  readonly to: number;
  readonly text: string;
  readonly blockId: string;
  readonly format: AnchorFormat;
}

/** How a new text goes back into the note, so that the block keeps its anchor. */
export type ReplacementRules =
  | { readonly kind: "direct" }
  | {
      readonly kind: "preserve-anchor";
      readonly token: string;
      readonly format: AnchorFormat;
      readonly blockId: string;
      /** The anchor's line, counted from the block's first. */
      readonly lineOffset: number;
      readonly placement: "first-line" | "last-line";
      /** The blanks between the text and the anchor. */
      readonly separator: string;
      /** What follows the anchor on its line, as another anchor that has to stay the last. */
      readonly behind: string;
    };

export type ProjectionFailure =
  | "duplicate-heading"
  | "missing-heading"
  | "duplicate-anchor"
  | "missing-anchor"
  | "malformed-anchor"
  | "anchor-not-heading"
  | "malformed-heading";

/** What the answer rests on, for those who explain it or look for the target elsewhere. */
export type IdentityEvidence =
  | { readonly kind: "whole" }
  | {
      readonly kind: "heading";
      readonly requestedHeading: string;
      readonly matchCount: number;
      readonly matches: readonly { readonly text: string; readonly level: number; readonly lineStart: number }[];
      readonly matchedHeading?: string;
      readonly sourceHeading?: string;
      readonly level?: number;
      readonly lineStart?: number;
    }
  | {
      readonly kind: "anchor";
      readonly blockId: string;
      readonly matchCount: number;
      readonly matches: readonly { readonly line: number; readonly format: AnchorFormat }[];
      readonly format?: AnchorFormat;
      readonly token?: string;
      readonly blockKind?: MarkdownBlockKind;
      readonly lineStart?: number;
      readonly lineEnd?: number;
    };

interface ResolutionFields {
  readonly descriptor: NoteProjectionDescriptor;
  readonly identityEvidence: IdentityEvidence;
  readonly protectedSpans: readonly ProtectedSpan[];
  readonly hiddenSpans: readonly ProtectedSpan[];
}

export interface ResolvedProjection extends ResolutionFields {
  readonly status: "resolved";
  readonly reason: null;
  readonly sourceRange: { readonly from: number; readonly to: number };
  readonly visibleText: string;
  readonly replacementRules: ReplacementRules;
}

export interface UnresolvedProjection extends ResolutionFields {
  readonly status: "ambiguous" | "lost";
  readonly reason: ProjectionFailure;
}

export type ProjectionResolution = ResolvedProjection | UnresolvedProjection;

export interface ProjectionHeading {
  readonly level: number;
  /** As readers see it, without anchors. */
  readonly text: string;
  readonly sourceText: string;
  readonly lineStart: number;
}

export type AnchoredBlock = Pick<MarkdownBlock, "kind" | "lineStart" | "lineEnd">;

/** What is looked up to find the parts of one body. */
export interface ProjectionIndex {
  readonly source: string;
  readonly lines: readonly string[];
  readonly lineStarts: readonly number[];
  readonly headings: readonly ProjectionHeading[];
  readonly blocksByAnchor: ReadonlyMap<string, readonly AnchoredBlock[]>;
  readonly anchorsById: ReadonlyMap<string, readonly AnchorOccurrence[]>;
  /** By their place in the body. */
  readonly anchorOccurrences: readonly AnchorOccurrence[];
}
