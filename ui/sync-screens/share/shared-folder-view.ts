import { createButton } from "../../kit/controls";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../../kit/settings/controls";
import type { WorkspaceSyncStatus } from "../../records/sync/sync-handle";
import { heldFiles } from "../held-files";
import { describeSyncStatus } from "../status-text";
import type { SyncViewContext } from "../view-context";
import { accountRow, buttons, run } from "../view-parts";
import { openDeletedFiles } from "./deleted-files";
import { exportCopy } from "./export-copy";
import { describeSharedWorkspaceStatus } from "./shared-workspace-status";

export type SharedFolderStatus = Extract<WorkspaceSyncStatus, { readonly kind: "shared-workspace" }>;

/** The open folder is somebody else's. */
export function sharedFolderView(
  context: SyncViewContext,
  { state, role }: SharedFolderStatus,
): readonly HTMLElement[] {
  const { controller, live, record } = context;
  const describe = () => describeSharedWorkspaceStatus(state, role, controller.status());
  const failure = createSettingsStatus();
  const reconnect = createButton({
    label: "Reconnect",
    onClick: () => run(reconnect, failure, () => controller.start()),
  });
  const deleted = createButton({
    label: "Deleted files",
    onClick() {
      const trash = controller.sharedTrash();
      const folderName = controller.syncMeta()?.vaultName ?? "the shared folder";
      if (trash) openDeletedFiles({ trash, folder: "", folderName, canRestore: role !== "viewer", canPurge: false });
    },
  });
  const row = createSettingsRow("", " ", buttons(state === "running" ? deleted : describe().reconnect && reconnect), {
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
  description.replaceChildren(
    live(() => {
      const { heading, message } = describe();
      return `${heading}. ${message}`;
    }),
    " ",
    live(() => (state === "running" ? describeSyncStatus(controller.status()) : "")),
  );
  return [
    createSettingsSection(
      "Sync — shared with you",
      row,
      failure,
      heldFiles(context, false),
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
