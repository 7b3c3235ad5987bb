import type { InkChannels, InkPointSample, InkSheet } from "../../records/ink/types";
import type { InkChange } from "./change";
import type { InkBounds, InkPoint } from "./geometry";
import type { InkLayout } from "./layout";

/** How the word that is being written stands to the one before it. What it means for the flow is still open. */
export interface ProvisionalBoundary {
  readonly previousWordId: string;
  readonly previousRow: number;
  readonly previousEnd: number;
  /** The right limit of writing. */
  readonly pageRight: number;
  /** Where the person usually ends a row. This and the next two are all there or all missing. */
  readonly writerRight?: number;
  /** Where rows of the paragraph start that wrap. */
  readonly wrapLeft?: number;
  /** A start to the left of `wrapLeft` is a new line too. */
  readonly strictLeft?: boolean;
}

/** The word that is being written, held where the pen put it. */
export interface InkActiveRun {
  readonly wordId: string;
  readonly paragraphId: string;
  readonly row: number;
  readonly paragraphLeft: number;
  readonly origin: InkPoint;
  readonly bounds: InkBounds;
  readonly firstInParagraph: boolean;
  readonly lineStart?: boolean;
  readonly pending: ProvisionalBoundary | null;
  /** The sheet with the run in it. */
  readonly projection: InkLayout;
}

/** What a session knows of the writing under way. */
export interface InkRunState {
  readonly sheetId: string;
  readonly active: InkActiveRun | null;
  /** The word after which further writing goes on. */
  readonly cursor: { readonly wordId: string; readonly paragraphId: string } | null;
  /** Gaps between words, as the person leaves them. */
  readonly gaps: readonly number[];
}

/** A run as a checkpoint stores it. A state without an active run is stored as null. */
export interface InkRunRecord {
  readonly version: 1;
  readonly sheetId: string;
  readonly active: Omit<InkActiveRun, "projection">;
  readonly gaps: readonly number[];
}

export type InkSettleReason = "hover" | "timeout" | "leave" | "row" | "finish" | "tool" | "structural" | "recovery";

/** What a written word turned out to be: part of a line that goes on ("soft"), or the start of a new one ("hard"). */
export type InkSettlement = {
  readonly wordId: string;
  readonly row: number;
  readonly hang?: number;
} & (
  | { readonly kind: "none"; readonly paragraphIndent?: number }
  | {
      readonly kind: "soft" | "hard";
      readonly previousWordId: string;
      readonly blankRowsAfter: number;
      readonly indent: number;
      readonly paragraphLeft?: number;
    }
);

/** A stroke that was captured, or is still being written. */
export interface InkStrokeRequest {
  readonly sheet: InkSheet;
  readonly samples: readonly InkPointSample[];
  readonly channels: InkChannels;
  readonly styleId: string;
  /** "write" makes words, "highlighter" marks them, anything else draws. */
  readonly intent: string;
  readonly sessionId: string;
  /** New records get their ids from it, so that one stroke gives the same plan each time. */
  readonly gestureId: string;
  /** How many strokes the session captured before. */
  readonly ordinal: number;
  readonly state: InkRunState | null;
  readonly wrapWidth?: number | undefined;
}

/** What a stroke becomes. The same plan serves a checkpoint while the pen is down and the stroke when it ends. */
export interface InkStrokePlan {
  readonly sheet: InkSheet;
  readonly change: InkChange;
  readonly run: InkRunRecord | null;
  readonly state: InkRunState | null;
}
