import type { LinkTargetSpec } from "../../../note/links/records";
import type { IndexChangeBatch } from "../../index/changes";
import type { NoteMeta } from "../../index/records";
import type { WorkspaceContext, WorkspaceOperation, WorkspacePolicy } from "../workspace/workspace-context";

export type NoteStatus =
  | { readonly status: "ok"; readonly meta: NoteMeta }
  | { readonly status: "missing" | "unreadable"; readonly meta: null };

export interface WorkspaceOperations {
  /** Whose files these are, and who may change them now. */
  readonly workspaceContext: WorkspaceContext;
  readonly workspacePolicy: WorkspacePolicy;
  setWorkspaceContext(context: WorkspaceContext): void;
  /** Fails when the policy doesn't fit the context; work that runs ends all the same. */
  setWorkspacePolicy(policy: WorkspacePolicy): void;
  _suspendManagedRoot(rootScopeId: string): void;
  _isActiveWorkspaceIndexPath(path: string): boolean;

  _assertDerivedPathRead(path: string, operation?: WorkspaceOperation): void;
  _assertSharedIncomingNoteIdentity(path: string, bytes: Uint8Array, operation: WorkspaceOperation): void;
  _assertNoteRead(meta: NoteMeta, operation?: WorkspaceOperation): void;
  _assertNoteMutation(meta: NoteMeta, operation: WorkspaceOperation): void;
  /** Also refuses a note that the index doesn't know. */
  assertCanMutateNoteById(noteId: string, operation: WorkspaceOperation): void;
  /** For changes of documents that belong to the whole vault, in a shared workspace. */
  _assertWorkspaceMetadataMutation(operation: WorkspaceOperation): void;
  /** Refuses an id that more than one file holds. */
  _assertNoDuplicateNoteId(noteId: string, operation: WorkspaceOperation): void;

  /** The note's record, if this workspace may read the note. */
  getDerivedReadableMetaById(noteId: string): NoteMeta | null;
  resolveNoteStatus(noteId: string): NoteStatus;
  /** Looks for a note that the index doesn't know on the disk, at most once for each state of the index. */
  ensureMetaById(noteId: string, options?: { readonly signal?: AbortSignal }): Promise<NoteMeta | null>;
  visitRelatedNotes(
    property: string,
    noteId: string,
    options: { readonly sourceTypes?: readonly string[]; readonly signal?: AbortSignal },
    visitor: (note: NoteMeta) => boolean,
  ): void;
  /** The id of the note that a file sync is about to replace held. */
  resolveSyncPreimageNoteId(path: string, bytes: Uint8Array): string | null;
  getPersonalPluginVaultIdentity(): string | null;
}

/** What a shared workspace adds. */
export interface SharedScope {
  /** Whether a Markdown path counts among the shared notes. */
  admitsNotePath(path: string): boolean;
  isVisibleChange(change: IndexChangeBatch["changes"][number]): boolean;
  /** What was known of a note that has just gone. */
  rememberedNote(noteId: string): { readonly path: string; readonly type: string } | null;
  /** Why the content of a file beside a shared note can't be trusted; null when it can. */
  sidecarProblem?(path: string, value: unknown): string | null;
  /** The note that a link of a shared note leads to, as its owner says. Undefined where the link's title decides. */
  resolveSharedLink?(sourceNoteId: string, target: LinkTargetSpec): string | null | undefined;
  loadCollaborativeNoteLinks(meta: NoteMeta, force?: boolean): Promise<void>;
  /** Tells the others in the folder which note a member has chosen for a link. What its owner says counts more. */
  writeCollaborativeNoteLink?(sourceNoteId: string, link: LinkTargetSpec, noteId: string): Promise<void>;
}
