/*
 * Describes what a folder remembers of the shared workspace it holds, checks such a record at run
 * time and turns it into wording for people. A value of unknown origin goes through
 * `isSharedWorkspaceMetadata` first; `sharedWorkspaceSummary` relies on the type alone and checks
 * nothing again.
 */
import { exactly, filledTextUpTo, isPositive, isText, listOf, oneOf } from "../../../shared/account/checks";
import { validateVaultRelativePath } from "../../../shared/fs/paths";
import type { SharedWorkspaceBinding } from "./sync-binding";

type WorkspaceRole = SharedWorkspaceBinding["role"];

/** A folder that somebody shares, as it lies on this device. */
export interface SharedWorkspaceRoot {
  readonly rootScopeId: string;
  /** The owner's name of it. */
  readonly name: string;
  /** It stays the same when the owner renames the folder. */
  readonly localMountPath: string;
  readonly state: "active" | "removed" | "suspended";
}

/** What a folder remembers of the shared workspace that it holds, beside its binding. */
export interface SharedWorkspaceMetadata {
  readonly version: 1;
  readonly shareSpaceId: string;
  readonly originVaultId: string;
  readonly ownerEmail: string;
  readonly originVaultName: string;
  readonly role: WorkspaceRole;
  readonly keyGeneration: number;
  readonly controlGeneration: number;
  readonly roots: readonly SharedWorkspaceRoot[];
}

export const MAX_ROOT_NAME_LENGTH = 256;

/**
 * Only the empty text is excluded here, and no length is capped, unlike `isName`.
 */
const isFilled = (value: unknown) => isText(value) && value !== "";
const isName = filledTextUpTo(MAX_ROOT_NAME_LENGTH);

const isRoot = exactly<SharedWorkspaceRoot>({
  rootScopeId: isName,
  name: isName,
  localMountPath: (value) => validateVaultRelativePath(value) !== null,
  state: oneOf("active", "removed", "suspended"),
});

/**
 * The second function compares the roots with each other, which no check of a single root can do.
 * Ids must differ exactly, mount paths also when case is ignored: "Team/Plans" and "team/plans"
 * leave one entry in the set for two roots, so the record is refused. An empty list passes this
 * comparison.
 */
export const isSharedWorkspaceMetadata = exactly<SharedWorkspaceMetadata>(
  {
    version: oneOf(1),
    shareSpaceId: isFilled,
    originVaultId: isFilled,
    ownerEmail: isFilled,
    originVaultName: isFilled,
    role: oneOf("owner", "editor", "viewer"),
    keyGeneration: isPositive,
    controlGeneration: isPositive,
    roots: listOf(isRoot),
  },
  ({ roots }) =>
    new Set(roots.map(({ rootScopeId }) => rootScopeId)).size === roots.length &&
    new Set(roots.map(({ localMountPath }) => localMountPath.toLocaleLowerCase())).size === roots.length,
);

const ROLES: Readonly<Record<WorkspaceRole, string>> = { owner: "Owner", editor: "Can edit", viewer: "Can view" };

/** A shared workspace as people are told of it. */
export interface SharedWorkspaceSummary {
  readonly label: "Shared workspace";
  readonly name: string;
  readonly owner: string;
  readonly origin: string;
  readonly role: string;
  readonly roots: readonly Pick<SharedWorkspaceRoot, "name" | "state">[];
  readonly sync: string;
}

/**
 * With "Atlas" and the role "editor" it gives "Atlas shared workspace" and "Can edit". Removed and
 * suspended roots stay in the list with their state, while ids and mount paths are left out. The
 * freeze is shallow: it doesn't cover the array of roots or its entries.
 */
export function sharedWorkspaceSummary(
  { originVaultName, ownerEmail, role, roots }: SharedWorkspaceMetadata,
  sync = "Remembered offline",
): SharedWorkspaceSummary {
  return Object.freeze({
    label: "Shared workspace",
    name: `${originVaultName} shared workspace`,
    owner: ownerEmail,
    origin: originVaultName,
    role: ROLES[role],
    roots: roots.map(({ name, state }) => ({ name, state })),
    sync,
  });
}
