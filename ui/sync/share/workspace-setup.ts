import type { ShareWorkspaceControl } from "../../../shared/account/share-records";
import type { IVaultFs } from "../../../shared/fs/types";
import type { SharedWorkspaceMetadata } from "../../records/sync/shared-workspace";
import type { SyncStateStore } from "../../records/sync/state-store";
import type { SharedWorkspaceBinding } from "../../records/sync/sync-binding";
import type { SignedShareKeys } from "./workspace-metadata";

export type WorkspaceFolderFs = Pick<
  IVaultFs,
  "list" | "readBounded" | "write" | "delete" | "mkdir" | "deleteDir" | "stat"
>;

export interface WorkspaceToEstablish {
  readonly control: ShareWorkspaceControl;
  readonly keys: SignedShareKeys;
  readonly userId: string;
  readonly state: SyncStateStore;
  readonly serverUrl: string;
}

export interface EstablishedWorkspace {
  readonly binding: SharedWorkspaceBinding;
  readonly metadata: SharedWorkspaceMetadata;
}

/** A share that only lacks a folder, as it is shown to whoever chooses one. */
export interface SharedWorkspaceSetup {
  readonly setupRef: string;
  readonly shareSpaceId: string;
  readonly label: "Shared workspace";
  readonly name: string;
  readonly owner: string;
  readonly origin: string;
  readonly role: "Editor" | "Viewer";
  /** The names of the shared folders. */
  readonly roots: readonly string[];
  /** The public key that signs the share's keys. The owner has the same, unless somebody else uses their name. */
  readonly signer: string | null;
}

export function sharedWorkspaceSetupDisplay(
  setupRef: string,
  { shareSpaceId, originVaultName, ownerEmail, role, roots }: SharedWorkspaceMetadata,
  signer: string | null,
): SharedWorkspaceSetup {
  return Object.freeze({
    setupRef,
    shareSpaceId,
    label: "Shared workspace",
    name: `${originVaultName} shared workspace`,
    owner: ownerEmail,
    origin: originVaultName,
    role: role === "editor" ? "Editor" : "Viewer",
    roots: roots.filter(({ state }) => state === "active").map(({ name }) => name),
    signer,
  });
}
