/*
 * Describes what comes of looking into a conflict, as plain data without behaviour. The versions
 * are handed over as `ConflictEvidenceSide`, with their bytes; a `ConflictInspection` tells of
 * them by descriptors, counts and entries. Its `kind` decides which further fields exist, and the
 * `kind` of each entry does the same one level down, so both have to be narrowed before those
 * fields are read. Whatever a bound cut short is marked where it happened, on a value, a line or a
 * hunk, as well as on the whole.
 */
import type { EvidenceSide } from "./conflict";

/** One version of a conflict, as it is handed to whoever looks into it. */
export type ConflictEvidenceSide =
  | { readonly availability: "available"; readonly bytes: Uint8Array }
  | { readonly availability: "absent" }
  | { readonly availability: "unavailable"; readonly reason: string; readonly byteLength: number | null };

/**
 * The same three cases as `ConflictEvidenceSide`, with a length and a hash in place of the bytes,
 * so that a version can be recognized without being carried along.
 */
export type EvidenceDescriptor =
  | { readonly availability: "available"; readonly byteLength: number; readonly sha256: string }
  | { readonly availability: "absent" }
  | { readonly availability: "unavailable"; readonly byteLength: number | null; readonly reason: string };

/**
 * Which bound was reached. An inspection holds a list of these, since one conflict can run into
 * several.
 */
export type TruncationReason =
  | "input-bytes"
  | "display-value"
  | "nodes"
  | "nesting"
  | "array-elements"
  | "entries"
  | "diff-complexity"
  | "hunks"
  | "hunk-lines";

/** "added" and "removed" are said of the incoming version. */
export type ConflictChange = "added" | "removed" | "changed" | "type-changed";

export interface DisplayValue {
  readonly display: string;
  readonly truncated: boolean;
}

/** On the way to a value: which element of a list it lies in. */
export interface ElementIdentity {
  readonly pointer: string;
  readonly field: "id" | "key";
  /**
   * Keeps its type, so that an element with the id 1 can be told from one with the id "1".
   */
  readonly value: string | number;
}

/** The values of one place in the three versions; null where a version lacks it. */
type ValueOfEachSide = Readonly<Record<EvidenceSide, DisplayValue | null>>;

export interface HunkLine {
  /**
   * A "context" line is in both versions and has both numbers. One that only ours has, say as its
   * fourth, has `oursLine` 4 and `theirsLine` null.
   */
  readonly side: "context" | "ours" | "theirs";
  /** Counted from 1; null in the version that lacks the line. */
  readonly oursLine: number | null;
  readonly theirsLine: number | null;
  readonly text: string;
  /**
   * Told beside the text, because two lines with equal text can still differ in how they end.
   */
  readonly lineEnding: "lf" | "crlf" | "none";
  /** What differs from the line beside it in the other version: none, or one range. */
  readonly emphasis: readonly { readonly start: number; readonly length: number }[];
  readonly truncated: boolean;
}

export type ConflictInspectionEntry =
  | {
      readonly kind: "markdown-file-presence";
      readonly change: "added" | "removed";
      /**
       * Follows from `change`, which is said of the incoming version: with "added" the file is
       * absent here and available there, with "removed" the other way round.
       */
      readonly local: "absent" | "available";
      readonly incoming: "absent" | "available";
    }
  | ({
      readonly kind: "markdown-property";
      readonly change: ConflictChange;
      readonly property: string;
    } & ValueOfEachSide)
  | {
      readonly kind: "markdown-body-hunk";
      readonly change: "changed";
      readonly oursStartLine: number;
      readonly theirsStartLine: number;
      readonly lines: readonly HunkLine[];
      readonly truncated: boolean;
    }
  | {
      readonly kind: "markdown-body-summary";
      readonly change: "changed";
      readonly reason: "line-limit" | "diff-complexity";
      /**
       * A lower bound, as the name says: don't present it as the exact number of lines.
       */
      readonly oursLineCountAtLeast: number;
      readonly theirsLineCountAtLeast: number;
      readonly oursCharacters: number;
      readonly theirsCharacters: number;
    }
  | ({
      readonly kind: "json-change";
      readonly change: ConflictChange;
      readonly pointer: string;
      readonly identities: readonly ElementIdentity[];
    } & ValueOfEachSide)
  | ({
      readonly kind: "json-array-summary";
      readonly change: "changed";
      readonly pointer: string;
      readonly identities: readonly ElementIdentity[];
      readonly reason: "array-limit" | "unidentifiable-array" | "identity-order-changed";
      /**
       * Only the ancestor may lack a length: both other versions need to have an array here for
       * this entry to be used.
       */
      readonly ancestorLength: number | null;
      readonly localLength: number;
      readonly incomingLength: number;
    } & ValueOfEachSide)
  | {
      readonly kind: "canvas-change";
      readonly change: "added" | "removed" | "changed";
      readonly category: CanvasChangeCategory;
      readonly scope: "canvas" | "node" | "edge";
      readonly entityId: string | null;
      readonly pointer: string;
      /**
       * A list, because both versions can have made a change at the same place.
       */
      readonly sides: readonly ("local" | "incoming")[];
    }
  | {
      readonly kind: "ink-reason";
      readonly change: "changed";
      readonly code: string;
      readonly table: string | null;
      readonly entityId: string | null;
    };

export type CanvasChangeCategory = "moved" | "resized" | "content" | "added" | "removed" | "unknown";

/**
 * Counts by sort of change and by sort of entry side by side. An added property fits both `added`
 * and `propertyChanges`, so the fields must not be summed up.
 */
export interface ConflictChangeCounts {
  readonly totalChanges: number;
  readonly added: number;
  readonly removed: number;
  readonly changed: number;
  readonly typeChanged: number;
  readonly propertyChanges: number;
  readonly bodyHunks: number;
  readonly bodySummaries: number;
  readonly arraySummaries: number;
}

export type OpaqueReason =
  | "evidence-unavailable"
  | "input-too-large"
  | "binary-content"
  | "invalid-utf8"
  | "malformed-json"
  | "unsupported-format"
  | "malformed-frontmatter"
  | "invalid-ink";

/** What differs between the versions of a conflict, as far as it can be told within bounds. */
export type ConflictInspection = {
  readonly version: 1;
  /**
   * Every side needs a descriptor: a version that doesn't exist is said to be "absent", not left
   * out.
   */
  readonly evidence: Readonly<Record<EvidenceSide, EvidenceDescriptor>>;
  readonly truncated: boolean;
  readonly truncationReasons: readonly TruncationReason[];
  readonly summary: ConflictChangeCounts;
  /**
   * When `truncated` is set, a short or empty list doesn't prove that the versions agree
   * elsewhere.
   */
  readonly entries: readonly ConflictInspectionEntry[];
  /** Nothing is known of the version that both began with. */
  readonly comparison?: "two-way";
} & (
  | { readonly kind: "markdown" | "json"; readonly semanticAvailability: "available" }
  | {
      readonly kind: "canvas";
      readonly semanticAvailability: "available";
      readonly classification: string;
      /**
       * Each category has to be there, with 0 where nothing of the sort changed.
       */
      readonly canvasSummary: Readonly<Record<CanvasChangeCategory, number>>;
    }
  | {
      readonly kind: "ink";
      readonly semanticAvailability: "available";
      readonly localSheetId: string | null;
      readonly incomingSheetId: string | null;
      readonly localStrokes: number | null;
      readonly incomingStrokes: number | null;
      readonly compatible: boolean;
    }
  | {
      /**
       * The common fields are required here too, so evidence, counts and entries are given even
       * when the content can't be compared.
       */
      readonly kind: "opaque";
      readonly semanticAvailability: "unavailable";
      readonly reason: OpaqueReason;
      readonly message: string;
    }
);
