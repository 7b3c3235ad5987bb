/*
 * Switches a data layer between workspaces and answers what may be read or changed in the current
 * one. Context, policy and a generation counter live in `data.workspace`, and the functions here
 * work on that one state. A switch first advances the counter, so that guards of running work
 * throw, then puts the new context or policy in place, and then sends the reset that makes
 * listeners forget. Questions about notes go through the index to the policy, and in shared
 * workspaces also through `sharedScope`. A note that the index doesn't know can set off one scan
 * of the vault, which callers share.
 */
import { isMarkdownPath } from "../../../../shared/fs/paths";
import { valueNamed } from "../../../note/properties/plain-data";
import { parseFrontmatter } from "../../../note/text/frontmatter-reader";
import { declaredTypeOfMeta } from "../../../note/types/type-names";
import { classifyVaultPath } from "../../fs/classification";
import { metrics } from "../../fs/metrics";
import { createIndexChangeBatch } from "../../index/change-batch";
import { isNoteId, notePath } from "../../index/path-rules";
import type { NoteMeta } from "../../index/records";
import type { DataLayerInternals } from "../internals";
import type { WorkspaceOperations } from "../operations/workspace";
import {
  isSameWorkspace,
  type WorkspaceContext,
  type WorkspaceOperation,
  type WorkspacePolicy,
  WorkspacePolicyError,
} from "./workspace-context";
import { createSharedWorkspacePolicy, policyForContext } from "./workspace-policies";
import type { WorkspaceReset } from "./workspace-state";

/** Which workspace is open, and what may be read and changed in it. */
export function workspaceOperations(data: DataLayerInternals): WorkspaceOperations {
  // One instance for the whole data layer, so that callers who miss different notes at the same
  // time wait for the same scan.
  const repairs = new MissingNoteRepairs(data);
  return {
    // Getters, since a switch replaces both objects in the state: a value copied here would go
    // stale.
    get workspaceContext() {
      return data.workspace.context;
    },
    get workspacePolicy() {
      return data.workspace.policy;
    },
    setWorkspaceContext: (context) => setWorkspaceContext(data, context),
    setWorkspacePolicy: (policy) => setWorkspacePolicy(data, policy),
    _suspendManagedRoot: (rootScopeId) => suspendManagedRoot(data, rootScopeId),
    _isActiveWorkspaceIndexPath: (path) => isActiveIndexPath(data, path),
    _assertDerivedPathRead: (path, operation = "read") => assertDerivedPathRead(data, path, operation),
    _assertSharedIncomingNoteIdentity: (path, bytes, operation) => assertIncomingIdentity(data, path, bytes, operation),
    _assertNoteRead: (meta, operation = "read") => data.workspace.policy.assertCanRead(notePath(meta), operation),
    _assertNoteMutation: (meta, operation) => data.workspace.policy.assertCanMutate(notePath(meta), operation),
    assertCanMutateNoteById(noteId, operation) {
      const meta = data.index.getNoteMeta(noteId);
      if (!meta) throw noteNotFoundError(noteId);
      data._assertNoteMutation(meta, operation);
    },
    _assertWorkspaceMetadataMutation(operation) {
      const { isPersonal, policy } = data.workspace;
      if (!isPersonal && policy.role !== "owner")
        throw new WorkspacePolicyError("owner-controlled-metadata", operation);
    },
    _assertNoDuplicateNoteId(noteId, operation) {
      if (data.index.isDuplicateNoteId(noteId)) throw new WorkspacePolicyError("duplicate-note-identity", operation);
    },
    // Null both for an id that the index doesn't know and for a note that may not be read.
    // `resolveNoteStatus` is the one that tells the two apart.
    getDerivedReadableMetaById(noteId) {
      const meta = data.index.getNoteMeta(noteId);
      return meta && isReadable(data, meta) ? meta : null;
    },
    resolveNoteStatus(noteId) {
      if (typeof noteId !== "string" || noteId === "") return { status: "missing", meta: null };
      // What doesn't look like a note id is tried as a file first. If no file answers, the index
      // is still asked below.
      const file = isNoteId(noteId) ? null : data.getFile(noteId);
      if (file) return { status: "ok", meta: file };
      const meta = data.index.getNoteMeta(noteId);
      // An id that several notes carry names none of them for certain, so it counts as missing.
      if (!meta || data.index.isDuplicateNoteId(noteId)) return { status: "missing", meta: null };
      return isReadable(data, meta) ? { status: "ok", meta } : { status: "unreadable", meta: null };
    },
    ensureMetaById: async (noteId, options = {}) => data.getFile(noteId) ?? repairs.ensure(noteId, options.signal),
    visitRelatedNotes(property, noteId, { sourceTypes, signal }, visitor) {
      if (property === "" || noteId === "") return;
      // An empty list of types means the same as none given: notes of whatever type are visited.
      const types = sourceTypes?.length ? new Set(sourceTypes.map((type) => type.toLowerCase())) : null;
      data.index.visitRelatedNoteIds(property, noteId, (relatedId) => {
        signal?.throwIfAborted();
        const meta = data.getFile(relatedId);
        // Notes of a custom type are found under it, and under the built-in type that they behave like.
        const isSought = (note: NoteMeta) =>
          !types || types.has(note.type.toLowerCase()) || types.has(declaredTypeOfMeta(note).toLowerCase());
        // The index only proposes candidates. The note's current property must still name
        // `noteId`, either as the plain value or through one of the references read from it.
        const isRelated = (note: NoteMeta) => {
          const value = valueNamed(note.custom, property);
          return value === noteId || data.readReference(value, note.id).some(({ key }) => key === noteId);
        };
        // Notes that are passed over answer true; otherwise the visitor's own answer goes back to
        // the index.
        return !meta || !isSought(meta) || !isRelated(meta) || visitor(meta);
      });
    },
    resolveSyncPreimageNoteId(path, bytes) {
      // Both are asked because they can differ: `setWorkspacePolicy` accepts a shared policy while
      // the context is still personal.
      if (data.workspace.context.kind !== "personal" || !data.workspace.isPersonal) return null;
      const id = isMarkdownPath(path) ? frontmatterIdOf(bytes) : null;
      return id !== null && /^[A-Za-z0-9][A-Za-z0-9._-]*$/.test(id) ? id : null;
    },
    getPersonalPluginVaultIdentity: () => data.deps.personalVaultIdentity?.trim() || null,
  };
}

export function noteNotFoundError(noteId: string): Error {
  return new Error(`Note not found: ${noteId}`);
}

function setWorkspaceContext(data: DataLayerInternals, context: WorkspaceContext): void {
  const { workspace } = data;
  const before = workspace.context;
  // No generation is advanced and no reset sent here, so running work and remembered data outlive
  // a change of `editedIn`. With a shared policy in place the full switch below is needed, even
  // between two personal contexts.
  if (context.kind === "personal" && before.kind === "personal" && workspace.isPersonal) {
    // The same files, whoever may change them now.
    workspace.context = context;
    workspace.policy = policyForContext(context);
    return;
  }
  // Taken before the switch, because its roots may be carried over into the new policy.
  const { policy } = workspace;
  endOldWork(data);
  workspace.context = context;
  // Where another generation of the shares has other folders, the next policy names them. Until then, notes are saved.
  const keepsRoots =
    context.kind === "shared-workspace" &&
    policy.kind === "shared-workspace" &&
    policy.originVaultId === context.originVaultId;
  // Without roots a shared policy refuses each path as outside the shared folders, until
  // `setWorkspacePolicy` brings the folders.
  workspace.policy = policyForContext(context, keepsRoots ? policy.roots : []);
  // Whoever is writing as a shared folder gets a new key goes on in the same text.
  reset(data, isSameWorkspace(before, context) ? "policy" : "context");
  refreshObserver(data, false);
}

/**
 * A policy must match the open context. With a context of role "editor" and control manifest
 * generation 5, a policy of generation 4 is refused, and so is one for a "viewer". A personal
 * context takes any policy, an unavailable one any shared policy.
 */
function setWorkspacePolicy(data: DataLayerInternals, policy: WorkspacePolicy): void {
  endOldWork(data);
  const { context } = data.workspace;
  const fits =
    context.kind === "personal" ||
    (policy.kind === "shared-workspace" &&
      (context.kind === "unavailable" ||
        (policy.originVaultId === context.originVaultId &&
          policy.role === context.role &&
          policy.controlGeneration === context.controlManifestGeneration)));
  if (!fits) {
    // The old policy stays, but running work has already been ended, so listeners must forget here
    // too before the error goes out.
    reset(data, "policy");
    throw new WorkspacePolicyError("owner-controlled-metadata", "metadata");
  }
  const before = data.workspace.policy;
  data.workspace.policy = policy;
  reset(data, "policy");
  // Compares the roots as text, so another order of the same folders counts as a change too.
  const hasOtherRoots = JSON.stringify(before.roots) !== JSON.stringify(policy.roots);
  refreshObserver(data, hasOtherRoots || (data.deps.maintenancePolicy?.repairRoots ?? false));
  if (hasOtherRoots) showVaultAnew(data);
}

/** A shared folder opens before anybody knows which of its folders may be seen. */
function showVaultAnew({ index }: DataLayerInternals): void {
  const batch = createIndexChangeBatch();
  batch.fullReset = true;
  index.commitIndexChanges(batch);
}

function suspendManagedRoot(data: DataLayerInternals, rootScopeId: string): void {
  const { policy } = data.workspace;
  const { originVaultId, role, controlGeneration, roots } = policy;
  // A root that is suspended already is no target, so a second call ends no work and sends no
  // reset.
  const isTarget = (root: (typeof roots)[number]) => root.rootScopeId === rootScopeId && root.state !== "suspended";
  if (originVaultId === null || !roots.some(isTarget)) return;
  endOldWork(data);
  data.workspace.policy = createSharedWorkspacePolicy({
    originVaultId,
    role,
    controlGeneration,
    roots: roots.map((root) => (isTarget(root) ? { ...root, state: "suspended" as const } : root)),
  });
  reset(data, "policy");
}

/** Lets the observer see which folders count now. Nobody waits for it. */
function refreshObserver(data: DataLayerInternals, scanManagedRoots: boolean): void {
  data.deps.observer?.refreshWorkspace({ scanManagedRoots }).catch((error) => {
    console.warn("The shared folders could not be looked at", error);
  });
}

/** From here on every check of running work throws, whatever becomes of the switch. */
function endOldWork(data: DataLayerInternals): void {
  data.workspace.advance();
}

/** Has everybody forget what they remember of the workspace. Open handwriting finds out whether it may go on. */
function reset(data: DataLayerInternals, kind: WorkspaceReset): void {
  data.workspace.reset(kind);
  data.ink?.notifyEditors({ kind: "authority-restored" });
}

/**
 * With a root mounted at "team/shared", "team" passes because it leads there, the root itself
 * passes while active, and "team/shared/a.md" needs an active root and the consent of
 * `sharedScope`. A path beside them, such as "other/b.md", does not pass.
 */
function isActiveIndexPath(data: DataLayerInternals, path: string): boolean {
  const { isPersonal, policy } = data.workspace;
  if (isPersonal) return true;
  const { kind, rootState } = policy.resolveObservedPath(path);
  if (kind === "managed-ancestor") return true;
  if (kind === "managed-root") return rootState === "active";
  return kind === "managed-content" && rootState === "active" && admitsShared(data, path);
}

function admitsShared(data: DataLayerInternals, path: string): boolean {
  // Where there is no shared scope, the policy alone decides.
  return data.sharedScope?.admitsNotePath(path) ?? true;
}

function isReadable(data: DataLayerInternals, meta: NoteMeta): boolean {
  if (data.workspace.isPersonal) return true;
  // A private note here is this person's own: others' never come.
  if (!admitsShared(data, notePath(meta))) return false;
  try {
    data._assertNoteRead(meta);
    return true;
  } catch {
    return false;
  }
}

function assertDerivedPathRead(data: DataLayerInternals, path: string, operation: WorkspaceOperation): void {
  data.workspace.policy.assertCanRead(path, operation);
  // In a shared workspace the path alone is not enough for a note: it must be in the index and
  // readable there. An unknown note is refused with the same code as one outside the folders.
  if (data.workspace.isPersonal || classifyVaultPath(path).category !== "ordinary-note") return;
  const meta = data.index.getNoteMetaByPath(path);
  if (!meta || !data.getDerivedReadableMetaById(meta.id)) {
    throw new WorkspacePolicyError("outside-authorized-root", operation, path);
  }
}

/**
 * Keeps one id to one path when files arrive in a shared workspace. If "team/a.md" is indexed as
 * "n1", content with id "n2" is refused at that path, and content with id "n1" is refused at
 * "team/b.md". A file without a readable id passes.
 */
function assertIncomingIdentity(
  data: DataLayerInternals,
  path: string,
  bytes: Uint8Array,
  operation: WorkspaceOperation,
): void {
  if (data.workspace.isPersonal || !/\.md$/i.test(path)) return;
  const id = frontmatterIdOf(bytes);
  if (id === null) return;
  data.workspace.policy.noteIdentity(id);
  const here = data.index.getNoteMetaByPath(path);
  const same = data.index.getNoteMeta(id);
  if ((here && here.id !== id) || (same && notePath(same) !== path)) {
    throw new WorkspacePolicyError("duplicate-note-identity", operation, path);
  }
  data._assertNoDuplicateNoteId(id, operation);
}

function frontmatterIdOf(bytes: Uint8Array): string | null {
  try {
    // `fatal` makes broken UTF-8 throw, so such bytes give no id instead of one with replacement
    // characters.
    const { id } = parseFrontmatter(new TextDecoder("utf-8", { fatal: true }).decode(bytes)).data;
    return typeof id === "string" ? id : null;
  } catch {
    return null;
  }
}

/** Looks on the disk for notes that something names and the index doesn't know: once for each state of the index. */
class MissingNoteRepairs {
  /**
   * The revision of the index for which a scan has been made; null before the first.
   */
  private repairedRevision: number | null = null;
  private running: Promise<void> | null = null;

  constructor(private readonly data: DataLayerInternals) {}

  async ensure(noteId: string, signal?: AbortSignal): Promise<NoteMeta | null> {
    const { data } = this;
    const known = data.getDerivedReadableMetaById(noteId);
    if (known) return known;
    signal?.throwIfAborted();
    metrics.counter("data.meta_lookup_miss").inc();
    const generation = data.workspace.generation;
    // During a scan the revision may still equal the one noted at its start, so without the check
    // of `running` a second caller would get null instead of waiting.
    if (!this.running && this.repairedRevision === data.index.getIndexRevision()) return null;
    this.running ??= this.repair().finally(() => {
      this.running = null;
    });
    await this.running;
    // The signal doesn't stop the shared scan; it is looked at again only when that has ended.
    signal?.throwIfAborted();
    if (generation !== data.workspace.generation) return null;
    // The scan may itself move the index, say from revision 7 to 9. Noting 9 lets the next miss
    // return null at once; with 7 it would scan again.
    this.repairedRevision = data.index.getIndexRevision();
    return data.getDerivedReadableMetaById(noteId);
  }

  private async repair(): Promise<void> {
    const { data } = this;
    this.repairedRevision = data.index.getIndexRevision();
    try {
      if (!(await data._runDeferredScan())) await data._catchUpVault();
    } catch (error) {
      // The error ends here, so those who wait look in the index once more instead of failing.
      metrics.counter("data.meta_recovery_failed").inc();
      console.warn("Looking for a missing note failed", error);
    }
  }
}
