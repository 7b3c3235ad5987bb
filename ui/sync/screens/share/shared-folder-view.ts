import { createButton } from "../../../shell/kit/controls";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../../../shell/settings/controls";
import type { SharedWorkspaceState, WorkspaceSyncStatus } from "../../records/sync-handle";
import { heldFiles } from "../held-files";
import { describeSyncStatus } from "../status-text";
import type { SyncViewContext } from "../view-context";
import { accountRow, buttons, run } from "../view-parts";
import { exportCopy } from "./export-copy";

export type SharedFolderStatus = Extract<WorkspaceSyncStatus, { readonly kind: "shared-workspace" }>;

/** Why a shared folder doesn't sync, and what becomes of it. */
const REASONS: Readonly<Record<Exclude<SharedWorkspaceState, "running">, string>> = {
  starting: "Asking the server whether you still have access…",
  offline: "The account server can’t be reached. What you write stays on this device until it can.",
  revoked: "You no longer have access. Your copy stays on this device, and can only be read.",
  inactive: "This copy is no longer connected to its share. It can only be read.",
  "signed-out": "Sign in with the account that opened this folder to go on. Your copy can only be read until then.",
  "account-mismatch":
    "Another account opened this folder. Sign in with that one to go on. The copy can only be read until then.",
  "missing-key": "This device doesn’t have the folder’s key. Open the folder again from “Shared with me”.",
  "rotation-pending":
    "The folder is getting a new key, as soon as a device of its owner is online. What you write goes out afterwards.",
  "stale-generation": "The folder has a new key. Reconnect to get it; this device may ask for your password.",
  "wrong-share-space": "The server has another folder under this name. Nothing is sent or fetched.",
  "wrong-origin-vault": "The folder now comes from another vault of its owner. Nothing is sent or fetched.",
  "authorization-error": "The server’s answer about this folder couldn’t be used. Your files are unharmed.",
  "runner-error": "Sync couldn’t start here. Your files are unharmed.",
};

/** The open folder is somebody else's. */
export function sharedFolderView(
  context: SyncViewContext,
  { state, role }: SharedFolderStatus,
): readonly HTMLElement[] {
  const { controller, live, record } = context;
  const failure = createSettingsStatus();
  const reconnect = createButton({
    label: "Reconnect",
    onClick: () => run(reconnect, failure, () => controller.start()),
  });
  const row = createSettingsRow("", " ", buttons(state !== "running" && reconnect), {
    id: "sync-vault",
    keywords: "shared",
  });
  row.querySelector(".settings-label")!.prepend(live(() => controller.syncMeta()?.vaultName ?? "Shared folder"));
  const description = row.querySelector(".settings-label-desc")!;
  description.setAttribute("role", "status");
  const exported = createSettingsStatus();
  const copy = createButton({
    label: "Export a copy…",
    onClick: () =>
      run(copy, exported, async () => {
        exported.textContent = await exportCopy(controller);
      }),
  });
  const isOnlyRead = state === "running" && role === "viewer";
  description.replaceChildren(
    live(() => (state === "running" ? describeSyncStatus(controller.status()) : REASONS[state])),
    isOnlyRead ? " You can read this folder, but not change it." : "",
  );
  return [
    createSettingsSection(
      "Sync — shared with you",
      row,
      failure,
      heldFiles(context),
      createSettingsRow(
        "A copy of your own",
        "Its files go into a folder that you choose, where nothing is overwritten.",
        copy,
        { id: "export-copy", keywords: "save backup" },
      ),
      exported,
    ),
    createSettingsSection(
      "Account",
      accountRow(context, () => record()?.email ?? ""),
    ),
  ];
}
