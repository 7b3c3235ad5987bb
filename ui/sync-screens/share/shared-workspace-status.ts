import { countOf } from "../../../shared/count-of";
import type { SharedWorkspaceState } from "../../records/sync/sync-handle";
import type { SyncStatus } from "../../records/sync/sync-status";
import { syncStatusProgress } from "../../sync/sync-status";

export interface SharedWorkspaceDescription {
  readonly heading: string;
  readonly message: string;
  /** Whether another try may help. */
  readonly reconnect: boolean;
}

const of = (heading: string, message: string, reconnect = true): SharedWorkspaceDescription => ({
  heading,
  message,
  reconnect,
});

/** Why a shared folder doesn't sync, and what becomes of it. */
const AT_REST: Readonly<Record<Exclude<SharedWorkspaceState, "running">, SharedWorkspaceDescription>> = {
  starting: of("Checking your access", "Asking the server whether you may still open this folder.", false),
  revoked: of(
    "Access removed — local copy retained",
    "Sync has stopped and this workspace is read-only. Local files and unsent edits remain on this device. Copies already made by any member cannot be recalled.",
  ),
  "signed-out": of(
    "Signed out — local copy retained",
    "Sync has stopped and this workspace is read-only. Sign in with the account that opened it to continue. Local files and unsent edits remain on this device.",
    false,
  ),
  "account-mismatch": of(
    "This workspace belongs to another account",
    "Unsent edits here were made by a different account and will not be published as yours. Sign in with that account, or export a personal copy.",
    false,
  ),
  "rotation-pending": of(
    "Share is getting a new key",
    "This takes a few seconds once the owner's device is online. Your changes are kept and sync afterwards.",
  ),
  "stale-generation": of(
    "Sharing key update required",
    "The owner rotated this share’s key. Reconnect to update this device, which may ask for your account password. If that was reset, replace your sharing key first, under Settings → Sharing. Local files and unsent edits are kept.",
  ),
  "missing-key": of(
    "Account sharing key unavailable",
    "This device cannot open the workspace key. Sign in after an account-key replacement, then reconnect. Local files are retained.",
  ),
  "unknown-folder": of(
    "Not joined on this device",
    "This folder says that somebody shares it, but it came here in another way. Nothing is sent or fetched. To join a share, accept its invitation.",
    false,
  ),
  "wrong-share-space": of(
    "This is another shared folder now",
    "The server has something else under this folder’s name. Nothing is sent or fetched, and local files are retained.",
  ),
  "wrong-origin-vault": of(
    "This folder comes from another vault now",
    "Its owner’s vault isn’t the one that this copy was made of. Nothing is sent or fetched, and local files are retained.",
  ),
  "authorization-error": of(
    "Sharing needs attention",
    "Authorization or local sync could not be completed. No local files were removed; retry when the account and workspace are available.",
  ),
  "runner-error": of(
    "Sharing needs attention",
    "Authorization or local sync could not be completed. No local files were removed; retry when the account and workspace are available.",
  ),
  inactive: of("Workspace disconnected", "This local copy is retained and disconnected from sharing."),
  offline: of(
    "Workspace offline",
    "Local files and editor changes are retained. Reconnect before expecting uploads or downloads.",
  ),
};

/** How things stand with the folder of somebody else that is open. */
export function describeSharedWorkspaceStatus(
  state: SharedWorkspaceState,
  role: string,
  sync: SyncStatus,
): SharedWorkspaceDescription {
  if (state !== "running") return AT_REST[state];
  if (sync.kind === "offline") return AT_REST.offline;
  if (sync.kind === "initializing" || (sync.kind === "syncing" && sync.pendingRemote > 0)) {
    const total = syncStatusProgress(sync)?.total;
    const known = total ? ` (${countOf(total, "item")} known)` : "";
    return of(
      "Download in progress",
      `The local copy is only partially downloaded${known}. Keep Quimbel open or reconnect to continue.`,
    );
  }
  return role === "viewer"
    ? of(
        "Viewer workspace — read-only",
        "Local external changes are divergence and are never uploaded. Export a personal copy before restoring the shared version.",
        false,
      )
    : of("Shared workspace connected", "Edits inside owner-managed roots sync while access remains active.", false);
}
