import type { LayoutFieldChange } from "./view-state";

export interface MindmapHistoryEntry {
  readonly type: "body" | "layout";
  /** For an edit of the text, the id of its group in the note's own history. */
  readonly id: string;
  readonly label: string;
  readonly kind: string;
  readonly fields: readonly LayoutFieldChange[];
}

/** A field as hosts and listeners see it. A side that isn't there is left out. */
export interface LayoutFieldView {
  readonly path: string;
  readonly before?: unknown;
  readonly after?: unknown;
}

/** A field as it is to be written. */
export interface LayoutFieldWrite extends LayoutFieldView {
  readonly value?: unknown;
  /** False removes the field. */
  readonly exists: boolean;
}

export interface LayoutWriteMeta {
  readonly commandId: string;
  readonly label: string;
  readonly type: "layout";
  readonly kind: string;
  readonly direction: "undo" | "redo";
  /** Comes back as the `origin` of the host's report, so that the history knows its own writes. */
  readonly origin: unknown;
}

export interface MindmapHistoryFailure {
  readonly commandId: string | null;
  readonly type: "body" | "layout" | null;
  readonly reason: string;
  readonly error?: unknown;
}

export interface MindmapHistoryAvailability {
  readonly released: boolean;
  readonly writable: boolean;
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  readonly undoCommandId: string | null;
  readonly undoLabel: string | null;
  readonly redoCommandId: string | null;
  readonly redoLabel: string | null;
  readonly pastCount: number;
  readonly futureCount: number;
  /** How many entries were dropped because the world no longer fitted them. */
  readonly invalidatedCount: number;
  readonly lastFailure: MindmapHistoryFailure | null;
  readonly lastInvalidation: MindmapHistoryFailure | null;
}

export interface MindmapHistoryResult {
  readonly status: "committed" | "applied" | "noop" | "ignored" | "failed" | "invalidated" | "unavailable";
  readonly commandId?: string | null;
  readonly type?: "body" | "layout" | null;
  readonly label?: string;
  readonly direction?: "undo" | "redo";
  readonly fields?: readonly LayoutFieldView[];
  readonly commandIds?: readonly string[];
  readonly reason?: string;
  readonly error?: unknown;
}

/** What names a command, whatever it changes. */
export interface MindmapHistoryCommand {
  readonly id?: string;
  readonly groupId?: string;
  readonly label?: string;
  readonly kind?: string;
  readonly type?: string;
  /** A layout command also says what it changes; see `planLayoutFields`. */
  readonly [description: string]: unknown;
}

/** Somebody else has changed the view state. */
export interface LayoutChangeReport {
  readonly origin?: unknown;
  readonly paths?: readonly unknown[];
  readonly touchedPaths?: readonly unknown[];
  readonly fields?: readonly unknown[];
}

/**
 * Undo and redo of a map: what it changed in the note and in the view state, in one order. The note's own history undoes
 * the text. After `dispose`, everything but `getAvailability` throws `MindmapHistoryReleasedError`.
 */
export interface MindmapHistory {
  getAvailability(): MindmapHistoryAvailability;
  /** Records the group of the note's history that was closed just now. */
  recordBody(command: MindmapHistoryCommand): MindmapHistoryResult;
  /** Records a change that the host has made already. */
  recordLayout(command: MindmapHistoryCommand): MindmapHistoryResult;
  /** Makes a change through the host, and records it. */
  commitLayout(command: MindmapHistoryCommand): MindmapHistoryResult;
  /**
   * Calls `follow` when a command is undone, for what changed with it elsewhere. Nothing can be redone then: nobody could tell
   * whether the other place follows again.
   */
  whenUndone(commandId: string, follow: () => void): void;
  undo(): MindmapHistoryResult;
  redo(): MindmapHistoryResult;
  /** Drops the entries that a change from elsewhere has overtaken. Never for changes of the map itself. */
  notifyLayoutChange(change: LayoutChangeReport): MindmapHistoryAvailability | MindmapHistoryResult;
  snapshot(): { readonly past: readonly MindmapHistoryStep[]; readonly future: readonly MindmapHistoryStep[] };
  subscribe(
    listener: (availability: MindmapHistoryAvailability) => void,
    options?: { readonly emitCurrent?: boolean },
  ): () => void;
  dispose(): void;
}

export type MindmapHistoryStep = Omit<MindmapHistoryEntry, "fields"> & { readonly fields: readonly LayoutFieldView[] };
