import type { InkDuplicateIds } from "../../../records/ink/duplicate-sheet";
import type { InkFileOperationCode } from "../../../records/ink/errors";
import type { InkPair } from "../../../records/ink/note-paths";
import type { InkSheet } from "../../../records/ink/types";

/** What the handwriting's file held, with the two revisions that a commit names. */
export interface InkSourceSnapshot {
  readonly status: "ready";
  readonly sheet: InkSheet;
  readonly bytes: Uint8Array;
  /** "sha256:" and the hash of the bytes. */
  readonly revision: string;
  /** Changes when the note's files have moved, been deleted or restored. */
  readonly lifecycleRevision: string;
}

/** Where the files of an ink note lie, or why nobody can tell. */
export type InkOwnerStatus = ({ readonly status: "resolved" } & InkPair) | InkOwnerProblem;

export type InkOwnerProblem =
  | { readonly status: "missing"; readonly part: "wrapper" }
  | { readonly status: "inaccessible" }
  /** The note is being moved or has just changed. Ask again. */
  | { readonly status: "pending"; readonly reason: "source-changed" }
  | { readonly status: "invalid-owner"; readonly reason: "duplicate-claim" | "not-ink" | "invalid-path" };

export type InkReadResult =
  | InkSourceSnapshot
  | InkOwnerProblem
  | { readonly status: "missing"; readonly part: "sidecar" }
  /** The note's files are being moved, deleted or restored. */
  | { readonly status: "pending"; readonly reason: "lifecycle" }
  /** The file holds no handwriting that this version can read. It is never written. */
  | { readonly status: "corrupt" };

export interface InkCommitRequest {
  /** The `revision` that the edit began with. */
  readonly expectedRevision: string;
  /** The `lifecycleRevision` that the edit began with. */
  readonly expectedLifecycleRevision: string;
  readonly sheet: InkSheet;
  readonly signal?: AbortSignal;
}

export type InkCommitResult =
  | { readonly status: "committed" | "unchanged"; readonly snapshot: InkSourceSnapshot }
  /** The file holds something else by now. Merge with it and commit again. */
  | { readonly status: "stale" | "lifecycle-changed"; readonly current: InkSourceSnapshot }
  | { readonly status: "not-ready"; readonly current: Exclude<InkReadResult, InkSourceSnapshot> }
  | { readonly status: "inaccessible" | "cancelled" | "writer-unavailable" | "invalid-input" }
  | {
      readonly status: "io-error";
      readonly stage: "prepare" | "preimage" | "write" | "acknowledge";
      /** Whether the file may hold the new handwriting all the same. */
      readonly mayHaveWritten: boolean;
    };

/** What an open editor hears of its note's files and of the right to write them. */
export interface InkWatchEvent {
  readonly kind: "change" | "deleted" | "authority-lost" | "authority-restored" | "moving" | "moved" | "conflict";
}

/** Whose unsaved handwriting is meant: that of this vault on this device. */
export interface InkRecoveryScope {
  readonly storageKey: string;
  /** Throws once the workspace is another one. */
  assertActive(): void;
}

/** One ink note as its editor sees it. */
export interface InkEditorBinding extends InkRecoveryScope {
  /** Tells the note from another one that gets its id later. */
  readonly incarnation: string | null;
  /** Tries for the right to write, which only one window has at a time. */
  prepareEditing(): Promise<boolean>;
  /** Throws, with a sentence for people, when the note can't be written now. */
  assertCanEdit(): void;
  /** Whether sync holds two versions of the handwriting, between which somebody has to choose. */
  hasConflict(): boolean;
  conflictsKnown(): boolean;
  read(options?: { readonly signal?: AbortSignal }): Promise<InkReadResult>;
  commit(request: InkCommitRequest): Promise<InkCommitResult>;
  /** Has the editor save what it holds before the note is deleted. The answer ends that. */
  followEditor(flush: () => Promise<unknown>): () => void;
  /** Calls at once with the present state, then at each change. */
  watch(listener: (event: InkWatchEvent) => void): () => void;
}

export type InkVersionResult =
  | Pick<InkSourceSnapshot, "status" | "bytes" | "revision" | "sheet">
  | { readonly status: "unavailable" | "corrupt" | "inaccessible" };

/** A new ink note. The same request may be carried out again after a crash: it makes one note. */
export interface InkCreationRequest {
  readonly operationId: string;
  readonly noteId: string;
  readonly title: string;
  /** "" for the vault itself. */
  readonly subdir: string;
  /** In milliseconds. */
  readonly createdAt: number;
  /** Its `id` is `noteId`. */
  readonly initialSheet: InkSheet;
  /** Markdown that stands beside the handwriting. */
  readonly body?: string;
  readonly tags?: readonly string[];
  readonly properties?: Readonly<Record<string, unknown>>;
}

export type InkBlockedReason = InkFileOperationCode | "writer-unavailable";

export type InkCreationResult =
  | { readonly status: "created"; readonly noteId: string }
  | { readonly status: "already-created"; readonly operationId: string; readonly noteId: string }
  | { readonly status: "blocked"; readonly reason: InkBlockedReason; readonly operationId?: string };

/** A copy of an ink note that is to be made. Its sheet gets the identities given here. */
export interface InkDuplicateInput
  extends Pick<InkCreationRequest, "operationId" | "noteId" | "title" | "subdir" | "createdAt">,
    InkDuplicateIds {
  /** What the note held when somebody decided to copy it. */
  readonly expectedRevision: string;
  readonly expectedLifecycleRevision: string;
}

export type InkDuplicateResult =
  /** For `createInk`. */
  | { readonly status: "prepared"; readonly request: InkCreationRequest }
  | { readonly status: "not-ready"; readonly current: Exclude<InkReadResult, InkSourceSnapshot> }
  | { readonly status: "source-changed"; readonly current: InkSourceSnapshot }
  | {
      readonly status: "blocked";
      readonly reason: "invalid-input" | "writer-unavailable" | "inaccessible" | "storage";
    };

/** Work on the files of ink notes that a crash or a fault has interrupted. */
export interface PendingInkOperations<Operation> {
  readonly operations: readonly Operation[];
  /** Records that can't be trusted. They are left as they are. */
  readonly unreadable: number;
  /** There are more. */
  readonly truncated: boolean;
}

export interface PendingInkMutation {
  readonly operationId: string;
  readonly noteId: string;
  readonly kind: "move" | "trash" | "restore";
  readonly source: InkPair;
  readonly destination: InkPair;
  readonly stage: number;
}

export interface PendingInkCreation extends InkPair {
  readonly operationId: string;
  readonly noteId: string;
  readonly stage: string;
}

/** Handwritten notes. `InkCommitResult` and its kin tell what went wrong; little here throws. */
export interface InkOperations {
  /** Whether this storage can give one window the right to write by hand. */
  readonly canWriteInk: boolean;
  captureInkRecoveryScope(check?: () => void): InkRecoveryScope;
  /** What an editor of this note works on. `check` is called at every step, and throws to end it. */
  captureInkEditor(noteId: string, check?: () => void): InkEditorBinding;
  /** `check` is called at every step, and throws to end it. */
  readInk(
    noteId: string,
    options?: { readonly signal?: AbortSignal; readonly check?: () => void },
  ): Promise<InkReadResult>;
  /** Writes handwriting, if the file is still what the edit began with. */
  commitInk(
    noteId: string,
    request: InkCommitRequest,
    check?: () => void,
    /** The commits of one editing session share a version in History for some time. */
    mode?: "strict" | "session",
  ): Promise<InkCommitResult>;
  /** The handwriting of a version in History. */
  readInkVersion(noteId: string, filename: string, check?: () => void): Promise<InkVersionResult>;
  /** Gives a note an empty page whose file with handwriting is missing. */
  startEmptyInk(noteId: string): Promise<void>;
  createInk(request: InkCreationRequest, check?: () => void): Promise<InkCreationResult>;
  resumeInkCreation(operationId: string, check?: () => void): Promise<InkCreationResult>;
  /** Reads a note for a copy of it, which `createInk` then makes. */
  prepareInkDuplicate(sourceNoteId: string, input: InkDuplicateInput, check?: () => void): Promise<InkDuplicateResult>;
  listPendingInkMutations(check?: () => void): Promise<PendingInkOperations<PendingInkMutation>>;
  listPendingInkCreations(check?: () => void): Promise<PendingInkOperations<PendingInkCreation>>;
}
