import type * as Y from "yjs";
import type {
  NoteBodySnapshot,
  NotePersistenceView,
  NotePropertySnapshot,
  NoteSessionAuthority,
  NoteSessionCapabilities,
  NoteSessionIdentity,
  NoteSessionMode,
} from "./records";

export interface SubscribeOptions {
  /** True unless given: the listener hears the current value at once. */
  readonly emitCurrent?: boolean;
}

export interface NoteEditOptions {
  /** Tags the change. Without this key it is the lease's `localOrigin`. */
  readonly origin?: unknown;
  /** "programmatic" also edits notes that the person may only read now, but never during a storage switch. */
  readonly intent?: "user" | "programmatic";
  /** Refuses the edit with `NoteSessionRevisionError` when the body has another revision by now. */
  readonly expectedRevision?: number;
}

export interface ReplaceBodyOptions extends NoteEditOptions {
  /** Saves the body even if it is the current one, as after a failed save. */
  readonly force?: boolean;
}

/**
 * One view's hold on an open note. All leases of a note share its text, so every view shows every edit at once.
 * After `release`, each operation throws `NoteSessionReleasedError`.
 */
export interface NoteSessionLease {
  /** Who saves the text now. */
  readonly mode: NoteSessionMode;
  readonly capabilities: NoteSessionCapabilities;
  readonly identity: NoteSessionIdentity;
  /** The document and the shared text that hold the body, in both modes the same. Never destroy the document. */
  readonly ydoc: Y.Doc | null;
  readonly ytext: Y.Text | null;
  /** Tags the edits made through this lease. */
  readonly localOrigin: object;

  getCurrent(): NoteBodySnapshot;
  getAuthority(): NoteSessionAuthority;
  getPropertySnapshot(): NotePropertySnapshot;
  getPersistence(): NotePersistenceView;

  // Each gives the function that removes the listener.
  subscribe(listener: (snapshot: NoteBodySnapshot) => void, options?: SubscribeOptions): () => void;
  subscribeProperties(listener: (snapshot: NotePropertySnapshot) => void, options?: SubscribeOptions): () => void;
  subscribeAuthority(listener: (authority: NoteSessionAuthority) => void, options?: SubscribeOptions): () => void;
  subscribePersistence(listener: (view: NotePersistenceView) => void, options?: SubscribeOptions): () => void;

  /** What `factory` makes of the current revision, made once for all views of the note. */
  getSharedRevisionValue<T>(key: unknown, factory: (snapshot: NoteBodySnapshot) => T): T;

  /** Edits the shared text in one transaction. */
  transact(mutator: (text: Y.Text) => void, options?: NoteEditOptions): void;
  /** Changes only what differs. False when nothing does. */
  replaceBody(text: string, options?: ReplaceBodyOptions): boolean;
  replaceRange(from: number, to: number, text: string, options?: NoteEditOptions): boolean;

  createBodyHistory(options?: NoteBodyHistoryOptions): NoteBodyHistory;
  /** Saves now. Rejects when some of the text can't be saved. */
  flushPersistence(): Promise<NotePersistenceView>;
  /** Whether this lease made the change. */
  isOwnOrigin(change: { readonly origin: unknown }): boolean;
  /** Settles once the last text is saved, if this was the note's last lease. Never rejects for a failed save. */
  release(): Promise<void>;
}

export interface NoteBodyHistoryOptions {
  /** Whose edits are recorded. Without it the history makes one of its own: tag edits with `history.origin`. */
  readonly origin?: unknown;
  readonly onRelease?: () => void;
}

export interface NoteBodyHistoryAvailability {
  readonly released: boolean;
  readonly writable: boolean;
  /** Something is there, and may be undone now. */
  readonly canUndo: boolean;
  readonly canRedo: boolean;
  readonly hasUndo: boolean;
  readonly hasRedo: boolean;
  /** The group that `undo` would undo. */
  readonly undoGroupId: string | null;
  readonly undoLabel: string | null;
  readonly redoGroupId: string | null;
  readonly redoLabel: string | null;
  readonly activeGroupId: string | null;
  readonly activeGroupLabel: string | null;
  readonly invalidated: boolean;
  readonly invalidationReason: string | null;
  readonly persistence: NotePersistenceView | null;
}

/** Undo and redo of the edits that one view makes. Edits of other views, sync and other programs stay. */
export interface NoteBodyHistory {
  /** Tag edits with it to have them recorded. */
  readonly origin: unknown;
  getAvailability(): NoteBodyHistoryAvailability;
  subscribe(listener: (availability: NoteBodyHistoryAvailability) => void, options?: SubscribeOptions): () => void;
  /** Runs an edit so that it is recorded, and gives its result. */
  captureMutation<T>(mutation: () => T): T;
  /** Opens a group and gives its id. Edits until `endGroup` are undone in one step. */
  beginGroup(label?: string): string;
  endGroup(groupId: string): void;
  undo(): NoteBodyHistoryStep;
  redo(): NoteBodyHistoryStep;
  release(): void;
}

/** The group that was undone or redone; null when there was nothing to do. */
export interface NoteBodyHistoryStep {
  readonly groupId: string | null;
}
