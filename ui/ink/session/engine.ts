import type { InkChannels, InkPointSample, InkSheet } from "../../records/ink/types";
import type { InkChange } from "../contracts/change";
import type { InkCommand, InkEditResult } from "../contracts/command";
import type { InkRunRecord, InkRunState, InkSettleReason, InkStrokePlan } from "../contracts/run";
import type { InkDrawingToolName } from "../contracts/tools";

/** A stroke with all that becomes part of it. */
export interface InkCapturedStroke {
  readonly samples: readonly InkPointSample[];
  readonly channels: InkChannels;
  readonly intent: InkDrawingToolName;
  readonly styleId: string;
  readonly gestureId: string;
  /** Of the editing session, and the place of the stroke in it. */
  readonly sessionId: string;
  readonly ordinal: number;
}

export type InkMergeResult =
  | { readonly status: "merged"; readonly sheet: InkSheet }
  | {
      readonly status: "conflict";
      readonly reasons: readonly { readonly code: string }[];
      readonly truncated?: boolean;
    };

export interface InkSettledRun {
  readonly sheet: InkSheet;
  readonly change: InkChange | null;
  readonly state: InkRunState | null;
}

/** What an editing session needs to know of handwriting. Everything here is a function of its arguments. */
export interface InkSessionEngine {
  apply(sheet: InkSheet, actions: readonly InkCommand[], wrapWidth: number | undefined): InkEditResult;
  planStroke(
    sheet: InkSheet,
    run: InkRunState | null,
    stroke: InkCapturedStroke,
    wrapWidth: number | undefined,
  ): InkStrokePlan;
  settle(
    sheet: InkSheet,
    run: InkRunState,
    reason: InkSettleReason,
    options: { readonly wrapWidth: number | undefined; allocateId(): string },
  ): InkSettledRun;
  /** The form in which a checkpoint keeps a run; null without an active one. */
  recordRun(run: InkRunState | null): InkRunRecord | null;
  /** Settles a run that a checkpoint has kept. Throws when it doesn't fit the sheet. */
  restoreRun(sheet: InkSheet, run: InkRunRecord, allocateId: () => string): InkSettledRun;
  /** Throws when a run doesn't fit the sheet. */
  checkRun(sheet: InkSheet, run: InkRunRecord): void;
  merge(base: InkSheet, ours: InkSheet, theirs: InkSheet): InkMergeResult;
}
