/** Whose files the interface works on: the person's own vault, or folders that somebody shares with them. */
export type WorkspaceContext =
  | {
      readonly kind: "personal";
      /** Names the window that has the vault to itself: here it can only be read as long as that is so. */
      readonly editedIn?: string;
    }
  | {
      readonly kind: "shared-workspace";
      readonly shareSpaceId: string;
      readonly originVaultId: string;
      readonly role: WorkspaceRole;
      readonly keyGeneration: number;
      readonly controlManifestGeneration: number;
      readonly active: boolean;
      /** How the right to be here was confirmed, such as "online-confirmed". */
      readonly authorization: string;
      /** As for a vault of one's own. The role is that of a viewer then. */
      readonly editedIn?: string;
    }
  | { readonly kind: "unavailable"; readonly reason: string };

export type WorkspaceRole = "owner" | "editor" | "viewer";

export const PERSONAL_WORKSPACE: WorkspaceContext = Object.freeze({ kind: "personal" });

export function sameWorkspaceContext(a: WorkspaceContext, b: WorkspaceContext): boolean {
  const keys = new Set([...Object.keys(a), ...Object.keys(b)]) as Set<keyof WorkspaceContext>;
  return [...keys].every((key) => a[key] === b[key]);
}

/** Whether two contexts are about the same files, whatever may be done with them, and under whatever key. */
export function isSameWorkspace(a: WorkspaceContext, b: WorkspaceContext): boolean {
  if (a.kind !== "shared-workspace" || b.kind !== "shared-workspace") return sameWorkspaceContext(a, b);
  return a.shareSpaceId === b.shareSpaceId && a.originVaultId === b.originVaultId;
}

/** A folder of the vault in which somebody else's shared content lives. */
export interface ManagedRoot {
  readonly rootScopeId: string;
  readonly localMountPath: string;
  /** A suspended root is out of reach; its files are left alone. Absent means active. */
  readonly state?: "active" | "suspended";
}

export type WorkspaceOperation =
  | "read"
  | "create"
  | "update"
  | "delete"
  | "move"
  | "rename"
  | "restore"
  | "sidecar"
  | "asset"
  | "folder"
  | "trash"
  | "metadata"
  | "sync-apply";

/** Where a path lies, seen from the shared folders. */
export interface ObservedPath {
  readonly kind: "workspace-root" | "managed-ancestor" | "managed-root" | "managed-content" | "outside" | "local-state";
  readonly rootState?: "active" | "suspended";
}

/** What may be read and changed in the current workspace. Every refusal is a `WorkspacePolicyError`. */
export interface WorkspacePolicy {
  readonly kind: "personal" | "shared-workspace";
  readonly originVaultId: string | null;
  readonly role: WorkspaceRole;
  readonly controlGeneration: number;
  readonly roots: readonly ManagedRoot[];
  assertCanRead(path: string, operation: WorkspaceOperation): void;
  assertCanMutate(path: string, operation: WorkspaceOperation): void;
  assertCanMove(fromPath: string, toPath: string, operation: WorkspaceOperation): void;
  resolveObservedPath(path: string): ObservedPath;
  /** Refuses an id that no shared note can have, and gives the id back. */
  noteIdentity(noteId: string): string;
}

/** A folder of others opens before anybody knows which of its notes may be seen: what is missing may be about to come. */
export function awaitsFolders({ kind, roots }: Pick<WorkspacePolicy, "kind" | "roots">): boolean {
  return kind === "shared-workspace" && roots.length === 0;
}

export type WorkspacePolicyErrorCode =
  | "invalid-path"
  | "outside-authorized-root"
  | "duplicate-note-identity"
  | "owner-controlled-metadata"
  | "root-unavailable"
  | "origin-mismatch"
  | "read-only"
  | "root-create-forbidden"
  | "managed-root-forbidden"
  | "cross-root-move"
  | "edited-elsewhere";

export class WorkspacePolicyError extends Error {
  override readonly name = "WorkspacePolicyError";

  constructor(
    readonly code: WorkspacePolicyErrorCode,
    readonly operation: WorkspaceOperation,
    readonly path?: string,
  ) {
    super(path === undefined ? REFUSALS[code] : `${REFUSALS[code]} (${path})`);
  }
}

const REFUSALS: Readonly<Record<WorkspacePolicyErrorCode, string>> = {
  "invalid-path": "This is no path of the vault.",
  "outside-authorized-root": "This lies outside the folders shared with you.",
  "duplicate-note-identity": "Another note has the same id.",
  "owner-controlled-metadata": "Only the owner of these folders can change this.",
  "root-unavailable": "The shared folder is not available now.",
  "origin-mismatch": "The shared folder belongs to another vault.",
  "read-only": "You can read these folders, but not change them.",
  "root-create-forbidden": "Nothing can be created here, outside the shared folders.",
  "managed-root-forbidden": "A shared folder itself can't be changed here.",
  "cross-root-move": "Files can't be moved from one shared folder to another.",
  "edited-elsewhere": "This vault is being edited in another window. Take ownership to make changes here.",
};
