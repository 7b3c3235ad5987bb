import type { InkChannels, InkPointSample, InkSheet, InkStyle } from "../../records/ink/types";
import type { InkCommand } from "./command";
import type { InkRunRecord, InkRunState, InkSettleReason } from "./run";
import type { InkDrawingToolName } from "./tools";

/** Proves that a call belongs to a gesture or command of the editor that asked for it. */
export interface InkInputToken {
  readonly inkInput: symbol;
}

export interface InkStrokeOptions {
  readonly styleId: string;
  readonly intent: InkDrawingToolName;
  readonly channels: InkChannels;
  readonly wrapWidth?: number;
}

export type InkSessionStatus =
  | "saved"
  /** Edits wait for their turn to be saved. They are safe on this device. */
  | "pending"
  | "saving"
  /** The last attempt to save failed; it is made again. */
  | "failed"
  | "conflict"
  | "read-only";

export type InkReadOnlyReason =
  | "authority-lost"
  | "lifecycle-changed"
  | "moving"
  | "inaccessible"
  | "writer-unavailable"
  | "not-ready"
  | "not-allowed"
  /** What a reading of the note answered instead of a sheet. */
  | "missing"
  | "pending"
  | "deleted"
  | "invalid-owner"
  | "corrupt";

export interface InkSessionConflict {
  readonly status: "conflict";
  readonly source?: "sync" | "recovery";
  readonly reasons: readonly { readonly code: string }[];
  readonly truncated?: boolean;
}

export interface InkSessionState {
  readonly status: InkSessionStatus;
  /** With "read-only". */
  readonly reason: InkReadOnlyReason | null;
  readonly error: { readonly message: string } | null;
  readonly conflict: InkSessionConflict | null;
  /** How the conflict can be settled here. */
  readonly choices: readonly ("keep" | "discard")[];
  /** A stroke or the gesture of a tool is open. */
  readonly gesture: boolean;
  /** With every edit, saved or not. */
  readonly sheet: InkSheet;
  /** The writing in progress, whose place in the text isn't settled yet. */
  readonly segmentation: InkRunState | null;
  readonly lastGestureId: string | null;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  /** All of it is in the note's file or in a checkpoint, so that letting go of the session costs nothing. */
  readonly isSafe: boolean;
}

/** A stroke in progress, for drawing it. */
export interface InkStrokePreview {
  readonly count: number;
  /** The samples from an index on. */
  since(index: number): readonly InkPointSample[];
  readonly samples: readonly InkPointSample[];
  readonly style: InkStyle;
  readonly gestureId: string;
}

export interface InkApplyOptions {
  readonly wrapWidth?: number;
  readonly run?: InkRunRecord | null;
  /** Edits of one gesture are undone together. */
  readonly gestureId?: string;
}

/**
 * One editor's hold on a sheet that is being edited. All editors of a sheet in a window share its content, and their
 * edits are safe on this device soon after they were made.
 */
export interface InkEditingSession {
  /** To be taken anew for each gesture and each command. */
  takeInput(): InkInputToken;
  state(): InkSessionState;
  /** Calls at each change; the answer removes the listener. */
  subscribe(listener: (state: InkSessionState) => void): () => void;

  beginStroke(token: InkInputToken, options: InkStrokeOptions): void;
  /** At most 1,024 samples at once. A refused batch adds nothing. */
  appendStroke(token: InkInputToken, samples: readonly InkPointSample[]): void;
  endGesture(token: InkInputToken): void;
  /** Opens the gesture of a tool, whose edits come through `apply`. */
  beginGesture(token: InkInputToken): void;
  /** Null while no stroke has samples. */
  strokePreview(): InkStrokePreview | null;

  /** Decides where the writing in progress belongs. */
  settleRun(token: InkInputToken, reason?: InkSettleReason, options?: { readonly wrapWidth?: number }): InkSessionState;
  apply(token: InkInputToken, actions: readonly InkCommand[], options?: InkApplyOptions): InkSessionState;
  undo(token: InkInputToken): InkSessionState;
  redo(token: InkInputToken): InkSessionState;

  /** Saves now. Never throws: the state tells what came of it. */
  flush(): Promise<InkSessionState>;
  discardPendingInk(): Promise<InkSessionState>;
  keepPendingInk(): Promise<InkSessionState>;
  /** The last one to release ends what is open, saves it, and closes the sheet. */
  release(): void;
}
