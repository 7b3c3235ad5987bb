/*
 * Builds the settings sections for an open folder that belongs to somebody else: its status with
 * the fitting buttons, held files, the folder's code, an export and the account. State and role
 * are fixed when the view is built, whereas the sync status and the folder's name are read from
 * the controller inside callbacks. “Reconnect” and removal report to one status line, the export
 * to another of its own. The folder's code is filled in later, after the sections have been
 * returned.
 */
import { buildElement } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { createSettingsRow, createSettingsSection, createSettingsStatus } from "../../kit/settings/controls";
import type { WorkspaceSyncStatus } from "../../records/sync/sync-handle";
import { ShareGenerationKeyStore } from "../../sync/share/generation-keys";
import { heldFiles } from "../held-files";
import { describeSyncStatus } from "../status-text";
import type { SyncViewContext } from "../view-context";
import { accountRow, buttons, run } from "../view-parts";
import { openDeletedFiles } from "./deleted-files";
import { exportCopy } from "./export-copy";
import { codeRow, folderCode } from "./security-code";
import { removeEndedCopy } from "./shared-with-me";
import { describeSharedWorkspaceStatus } from "./shared-workspace-status";

/** As this device remembers it from the day on which it joined. */
async function showFolderCode(host: HTMLElement, keys: Pick<ShareGenerationKeyStore, "ownerKey">): Promise<void> {
  // A key that can't be read counts as none, and then the block stays hidden instead of showing an
  // error.
  const signer = await keys.ownerKey().catch(() => null);
  if (signer === null) return;
  const use = "Its owner sees the same under “Share…” in the folder’s menu. Compare it outside Quimbel.";
  host.append(codeRow("The folder’s code", use, folderCode(signer), "folder-code"));
  // Shown last, so that an empty block is never seen.
  host.hidden = false;
}

export type SharedFolderStatus = Extract<WorkspaceSyncStatus, { readonly kind: "shared-workspace" }>;

/** The open folder is somebody else's. */
export function sharedFolderView(
  context: SyncViewContext,
  { state, role, shareSpaceId }: SharedFolderStatus,
): readonly HTMLElement[] {
  const { controller, live, record } = context;
  const describe = () => describeSharedWorkspaceStatus(state, role, controller.status());
  const failure = createSettingsStatus();
  const reconnect = createButton({
    label: "Reconnect",
    // Compares the state after the new start with the one that this view was drawn for. Drawn as
    // "revoked" and now "running", it says nothing; still "revoked", it tells the person what to
    // do next.
    onClick: () =>
      run(reconnect, failure, async () => {
        await controller.start();
        const now = controller.workspaceStatus();
        if (now.kind !== "shared-workspace" || now.state !== state) return;
        failure.textContent =
          state === "revoked"
            ? "You still have no access. A new invitation has to be accepted first, under Settings → Sharing."
            : "Tried again just now, and nothing has changed.";
      }),
  });
  const deleted = createButton({
    label: "Deleted files",
    onClick() {
      // Asked for at the press, not when the view is built. Without a trash the press opens
      // nothing.
      const trash = controller.sharedTrash();
      const folderName = controller.syncMeta()?.vaultName ?? "the shared folder";
      // Tells the present state at once and then each change, so that the listener needn't wait
      // for a change to learn that it is offline. What `onStatusChange` returns is passed on to
      // the caller.
      const followLine = (listener: (isOffline: boolean) => void) => {
        const tell = () => listener(controller.status().kind === "offline");
        tell();
        return controller.onStatusChange(tell);
      };
      // A viewer can look at deleted files but not bring them back. Purging is off here for every
      // role.
      const canRestore = role !== "viewer";
      if (trash) openDeletedFiles({ trash, folder: "", folderName, canRestore, canPurge: false, followLine });
    },
  });
  const remove = createButton({
    label: "Remove from this device…",
    onClick: () =>
      run(remove, failure, async () => {
        // Loaded at the press, so that drawing the view doesn't need this module.
        const { sharesHere } = await import("../share-folders");
        await removeEndedCopy(sharesHere);
      }),
  });
  // Either false or the button itself, which lets it stand in the list of buttons as it is.
  const isOver = state === "revoked" && remove;
  // A running folder gets “Deleted files”. Any other state gets “Reconnect” where its description
  // says that another try may help; "starting" gets neither.
  const actions = buttons(isOver, state === "running" ? deleted : describe().reconnect && reconnect);
  // The label and the description are filled in below, because their texts come from callbacks.
  const row = createSettingsRow("", " ", actions, {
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
    live(() => {
      // The second line is left empty offline, since the first one already says so, and in states
      // where nothing syncs.
      const status = controller.status();
      return state === "running" && status.kind !== "offline" ? describeSyncStatus(status) : "";
    }),
  );
  const code = buildElement("div", { hidden: true });
  // Not awaited: the sections are returned at once, and the code appears when the key has been
  // read.
  void showFolderCode(code, new ShareGenerationKeyStore(controller.deps.secrets, shareSpaceId));
  return [
    createSettingsSection(
      "Sync — shared with you",
      row,
      failure,
      heldFiles(context, false),
      code,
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
