/*
 * Puts into words how a shared folder stands, from the state of the workspace, the person's role
 * and the sync status. States in which nothing runs have fixed texts in a table; for a running one
 * the sync status decides between offline, downloading and connected. The role matters where a
 * text speaks of sending, because a viewer's changes go to nobody. `reconnect` travels with the
 * text, so the view needs no list of its own of states worth retrying.
 */
import { countOf } from "../../../shared/count-of";
import type { SharedWorkspaceState } from "../../records/sync/sync-handle";
import type { SyncStatus } from "../../records/sync/sync-status";
import { syncStatusProgress } from "../../sync/sync-status";

export interface SharedWorkspaceDescription {
  /**
   * Has no full stop at its end, since the settings row puts one between it and the message.
   */
  readonly heading: string;
  readonly message: string;
  /** Whether another try may help. */
  readonly reconnect: boolean;
}

/**
 * Another try is offered unless an entry says otherwise. Entries pass false where the person has
 * to do something else first, or where there is nothing to retry.
 */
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
    "What you have stays on this device, with your edits that weren't sent, and can only be read.",
  ),
  "signed-out": of(
    "Signed out — local copy retained",
    "This folder can only be read until you sign in again with the account that opened it. Everything in it stays, also your edits that weren't sent.",
    false,
  ),
  "account-mismatch": of(
    "This workspace belongs to another account",
    "It holds edits of that account that weren't sent. Sign in with it, or export a copy of your own.",
    false,
  ),
  "rotation-pending": of(
    "Share is getting a new key",
    "This takes a few seconds once the owner's device is online. Your changes are kept and sync afterwards.",
  ),
  "stale-generation": of(
    "Sharing key update required",
    "The owner has given this folder a new key. Reconnect, and this device gets it; it may ask for your account password. If you have reset that password, replace your sharing key first, under Settings → Sharing. Your files and edits stay.",
  ),
  "missing-key": of("Account sharing key unavailable", "Sign in again, then reconnect. The files here stay."),
  "unknown-folder": of(
    "Not joined on this device",
    "This folder says that somebody shares it, but it came here in another way. Nothing is sent or fetched. To join a share, accept its invitation.",
    false,
  ),
  "wrong-share-space": of(
    "This is another shared folder now",
    "The server has something else under this folder’s name. Nothing is sent or fetched, and the files here stay.",
  ),
  "wrong-origin-vault": of(
    "This folder comes from another vault now",
    "Its owner’s vault isn’t the one that this copy was made of. Nothing is sent or fetched, and the files here stay.",
  ),
  "authorization-error": of(
    "Sharing needs attention",
    "Sync with this folder didn't work. The files here stay. Try again in a while.",
  ),
  "runner-error": of(
    "Sharing needs attention",
    "Sync with this folder didn't work. The files here stay. Try again in a while.",
  ),
  inactive: of("Workspace disconnected", "This local copy is retained and disconnected from sharing."),
  offline: of("Workspace offline", "What you write stays here, and is sent once there is a connection."),
};

/** How things stand with the folder of somebody else that is open. */
export function describeSharedWorkspaceStatus(
  state: SharedWorkspaceState,
  role: string,
  sync: SyncStatus,
): SharedWorkspaceDescription {
  // Two ways lead here: the workspace itself is offline, or it counts as running while its sync
  // has lost the connection. Checked first, so that a running folder without a connection isn't
  // called connected.
  const isOffline = state === "offline" || (state === "running" && sync.kind === "offline");
  // The text of the table promises that edits will be sent, which doesn't hold for a viewer.
  if (isOffline && role === "viewer") {
    return of("Workspace offline", "What others change comes once there is a connection.");
  }
  if (isOffline) return AT_REST.offline;
  // From here on the state is "running", the one that the table has no entry for.
  if (state !== "running") return AT_REST[state];
  // Syncing counts as a download only while something remote is pending. With nothing but own
  // changes on their way, the folder is described as connected.
  if (sync.kind === "initializing" || (sync.kind === "syncing" && sync.pendingRemote > 0)) {
    // Without a total, or with a total of 0, the brackets are left out, so the text never says
    // that nothing is known.
    const total = syncStatusProgress(sync)?.total;
    const known = total ? ` (${countOf(total, "item")} known)` : "";
    // With a new key all comes once more, though it is here.
    return of(
      "Download in progress",
      `Quimbel is still fetching what others have in this folder${known}. Keep it open or reconnect to continue.`,
    );
  }
  // Any role but "viewer" gets the second text. Neither offers to reconnect, since the folder is
  // running.
  return role === "viewer"
    ? of(
        "Viewer workspace — read-only",
        "What another program changes here goes to nobody. To keep such changes, export a copy of your own.",
        false,
      )
    : of("Shared workspace connected", "What you change in it goes to everybody who has it.", false);
}
