import { isInFolder, validateVaultRelativePath } from "../../../../shared/fs/paths";
import {
  type ManagedRoot,
  type ObservedPath,
  type WorkspaceContext,
  type WorkspaceOperation,
  type WorkspacePolicy,
  WorkspacePolicyError,
  type WorkspaceRole,
} from "./workspace-context";

/** In their own vault people may do everything. */
export const PERSONAL_POLICY: WorkspacePolicy = Object.freeze({
  kind: "personal",
  originVaultId: null,
  role: "owner",
  controlGeneration: 0,
  roots: [],
  assertCanRead: assertInsideVault,
  assertCanMutate: assertInsideVault,
  assertCanMove(from, to, operation) {
    assertInsideVault(from, operation);
    assertInsideVault(to, operation);
  },
  resolveObservedPath: () => ({ kind: "outside" }),
  noteIdentity: (noteId) => noteId,
} satisfies WorkspacePolicy);

/** Another window has the vault to itself. */
const EDITED_ELSEWHERE: WorkspacePolicy = Object.freeze({
  ...PERSONAL_POLICY,
  assertCanMutate: refuseChange,
  assertCanMove: (_from, _to, operation) => refuseChange("", operation),
} satisfies WorkspacePolicy);

function refuseChange(_path: string, operation: WorkspaceOperation): never {
  throw new WorkspacePolicyError("edited-elsewhere", operation);
}

/** Whether `assertCanRead` lets the path pass. */
export function canRead(policy: WorkspacePolicy, path: string, operation: WorkspaceOperation = "read"): boolean {
  try {
    policy.assertCanRead(path, operation);
    return true;
  } catch {
    return false;
  }
}

/** Why a path can't be changed, as a sentence to be told before anybody is asked anything. Null where it can. */
export function refusalOfChange(
  policy: Pick<WorkspacePolicy, "assertCanMutate">,
  path: string,
  operation: WorkspaceOperation,
): string | null {
  try {
    policy.assertCanMutate(path, operation);
    return null;
  } catch (error) {
    if (!(error instanceof WorkspacePolicyError)) throw error;
    return new WorkspacePolicyError(error.code, operation).message;
  }
}

/**
 * Whether menus offer to change a path. In other people's folders they leave out what somebody may not do; in their own
 * vault people hear why something can't be done just now.
 */
export function offersChange(
  policy: Pick<WorkspacePolicy, "kind" | "assertCanMutate">,
  path: string,
  operation: WorkspaceOperation,
): boolean {
  return policy.kind === "personal" || refusalOfChange(policy, path, operation) === null;
}

/** A person's own files may have any name their system allows, but no path leads out of the vault. */
function assertInsideVault(path: string, operation: WorkspaceOperation): void {
  const leaves = path.startsWith("/") || path.split("/").some((name) => name === "." || name === "..");
  if (leaves || path.includes("\0")) throw new WorkspacePolicyError("invalid-path", operation, path);
}

/** Where a new file goes that was meant for `folder`: beside what others share, nothing can be made. */
export function folderForNew(policy: Pick<WorkspacePolicy, "roots">, folder: string): string {
  const shared = activeFolders(policy);
  return shared.some((root) => isInFolder(folder, root)) ? folder : (shared[0] ?? folder);
}

/** Where what others share lies here. */
export function activeFolders({ roots }: Pick<WorkspacePolicy, "roots">): readonly string[] {
  return roots.filter(({ state = "active" }) => state === "active").map((root) => root.localMountPath);
}

export interface SharedPolicyFields {
  readonly originVaultId: string;
  readonly role: WorkspaceRole;
  readonly controlGeneration: number;
  readonly roots: readonly ManagedRoot[];
}

const NOTE_ID = /^[A-Za-z0-9][A-Za-z0-9._-]{0,199}$/;

/** In a shared workspace only what lies inside the shared folders can be read, and changed by those who may. */
export function createSharedWorkspacePolicy(fields: SharedPolicyFields): WorkspacePolicy {
  const { role, roots } = fields;

  const rootOf = (path: string, operation: WorkspaceOperation): ManagedRoot => {
    if (validateVaultRelativePath(path) === null) throw new WorkspacePolicyError("invalid-path", operation, path);
    const root = roots.find(({ localMountPath }) => isInFolder(path, localMountPath));
    if (!root) throw new WorkspacePolicyError("outside-authorized-root", operation, path);
    if (root.state === "suspended") throw new WorkspacePolicyError("root-unavailable", operation, path);
    return root;
  };
  const writableRootOf = (path: string, operation: WorkspaceOperation): ManagedRoot => {
    if (role === "viewer") throw new WorkspacePolicyError("read-only", operation, path);
    if (operation === "create" && !roots.some(({ localMountPath }) => isInFolder(path, localMountPath))) {
      throw new WorkspacePolicyError("root-create-forbidden", operation, path);
    }
    const root = rootOf(path, operation);
    if (path === root.localMountPath) throw new WorkspacePolicyError("managed-root-forbidden", operation, path);
    return root;
  };

  return {
    kind: "shared-workspace",
    ...fields,
    assertCanRead: (path, operation) => void rootOf(path, operation),
    assertCanMutate: (path, operation) => void writableRootOf(path, operation),
    assertCanMove(from, to, operation) {
      if (writableRootOf(from, operation) !== writableRootOf(to, operation)) {
        throw new WorkspacePolicyError("cross-root-move", operation, to);
      }
    },
    resolveObservedPath: (path) => resolveObservedPath(path, roots),
    noteIdentity(noteId) {
      if (!NOTE_ID.test(noteId)) throw new WorkspacePolicyError("duplicate-note-identity", "metadata");
      return noteId;
    },
  };
}

export function policyForContext(context: WorkspaceContext, roots: readonly ManagedRoot[] = []): WorkspacePolicy {
  if (context.kind === "personal") return context.editedIn === undefined ? PERSONAL_POLICY : EDITED_ELSEWHERE;
  if (context.kind === "unavailable") {
    // Nobody can tell whose files these are, but they lie on this device: all can be read, and nothing changed.
    return createSharedWorkspacePolicy({
      originVaultId: "unavailable-workspace",
      role: "viewer",
      controlGeneration: 0,
      roots: [{ rootScopeId: "unavailable-workspace", localMountPath: "" }],
    });
  }
  const { originVaultId, role, controlManifestGeneration } = context;
  return createSharedWorkspacePolicy({ originVaultId, role, controlGeneration: controlManifestGeneration, roots });
}

function resolveObservedPath(path: string, roots: readonly ManagedRoot[]): ObservedPath {
  if (path === "") return { kind: "workspace-root" };
  for (const { localMountPath, state = "active" } of roots) {
    if (path === localMountPath) return { kind: "managed-root", rootState: state };
    if (isInFolder(path, localMountPath)) return { kind: "managed-content", rootState: state };
    if (isInFolder(localMountPath, path)) return { kind: "managed-ancestor" };
  }
  return isInFolder(path, ".quimbel") ? { kind: "local-state" } : { kind: "outside" };
}
