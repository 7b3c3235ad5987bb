/** One version of a conflict, as it is handed to whoever looks into it. */
export type ConflictEvidenceSide =
  | { readonly availability: "available"; readonly bytes: Uint8Array }
  | { readonly availability: "absent" }
  | { readonly availability: "unavailable"; readonly reason: string; readonly byteLength: number | null };

/** "added" and "removed" are said of the incoming version. */
export type ConflictChange = "added" | "removed" | "changed" | "type-changed";

export const CANVAS_CHANGE_CATEGORIES = ["moved", "resized", "content", "added", "removed", "unknown"] as const;
export type CanvasChangeCategory = (typeof CANVAS_CHANGE_CATEGORIES)[number];

/** One difference between the local and the incoming version. A pointer is a JSON pointer. */
export type ConflictInspectionEntry =
  | { readonly kind: "file-presence"; readonly change: "added" | "removed" }
  | { readonly kind: "markdown-property"; readonly change: ConflictChange; readonly property: string }
  | {
      readonly kind: "body-hunk";
      readonly change: "changed";
      /** Counted from 1. */
      readonly oursStartLine: number;
      readonly theirsStartLine: number;
      readonly lineCount: number;
    }
  | { readonly kind: "json-change"; readonly change: ConflictChange; readonly pointer: string }
  | {
      readonly kind: "json-array-summary";
      readonly change: "changed";
      readonly pointer: string;
      readonly reason: "unidentifiable-array" | "identity-order-changed";
    }
  | {
      readonly kind: "canvas-change";
      readonly change: "added" | "removed" | "changed";
      readonly category: CanvasChangeCategory;
      readonly pointer: string;
    };

export type OpaqueReason =
  "evidence-unavailable" | "input-too-large" | "invalid-utf8" | "malformed-json" | "unsupported-format" | "invalid-ink";

/** What differs between the versions of a conflict, as far as it can be told within bounds. */
export type ConflictInspection =
  | {
      readonly kind: "markdown" | "text" | "json" | "canvas";
      readonly entries: readonly ConflictInspectionEntry[];
      /** How many there are at least. */
      readonly total: number;
      readonly truncated: boolean;
    }
  /** Strokes are null where there is no page. */
  | { readonly kind: "ink"; readonly localStrokes: number | null; readonly incomingStrokes: number | null }
  | { readonly kind: "opaque"; readonly reason: OpaqueReason };
