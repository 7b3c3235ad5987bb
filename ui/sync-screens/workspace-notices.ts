import { messageOf } from "../../shared/error-message";
import { buildElement } from "../kit/build-element";
import { createButton } from "../kit/controls";
import { createModalShell, type ModalShellHandle } from "../kit/modal-shell";
import { showToast, type ToastAction } from "../kit/toast";
import type { WorkspaceSyncStatus } from "../records/sync/sync-handle";
import { shellActions } from "../records/workspace/shell-actions";
import { describeBindingError } from "./status-text";
import "./dialogs.css";

export interface WorkspaceNoticePorts {
  signOut(): Promise<void>;
  disconnect(): Promise<void>;
}

/** Leads from a message to where sync is set up. */
export const SYNC_SETTINGS: ToastAction = {
  label: "Open sync settings",
  onClick: () => shellActions.shellNavigate?.("settings", { section: "sync" }),
};

let told = "";
let takeBack = () => {};
let block: ModalShellHandle | null = null;

/** Says why the open vault can't be worked in, and what can be done about that. */
export function showWorkspaceNotice(status: WorkspaceSyncStatus, ports: WorkspaceNoticePorts): void {
  const key = JSON.stringify(status);
  if (key === told) return;
  told = key;
  // Somebody may have been let in again since.
  takeBack();
  block?.close();
  block = status.kind === "vault-account-mismatch" ? showAccountBlock(ports) : null;
  const message = reasonToRead(status);
  if (message === null) return;
  takeBack = showToast({
    message,
    action: SYNC_SETTINGS,
    duration: 0,
  });
}

function reasonToRead(status: WorkspaceSyncStatus): string | null {
  if (status.kind === "binding-error") return `This vault can only be read. ${describeBindingError(status.code)}`;
  if (status.kind !== "shared-workspace" || status.state !== "revoked") return null;
  return "You no longer have access to this shared folder. Your copy stays on this device, and can only be read.";
}

/** Whoever is signed in now would get what is written here. */
function showAccountBlock({ signOut, disconnect }: WorkspaceNoticePorts): ModalShellHandle {
  const shell = createModalShell({ testIdPrefix: "account-block", dismissible: false });
  shell.titleEl.textContent = "This vault belongs to another account";
  const error = buildElement("p", { class: "sync-form-error", role: "alert", hidden: true });
  const choice = (label: string, kind: "primary" | "secondary", work: () => Promise<void>) =>
    createButton({
      label,
      kind,
      onClick: async () => {
        shell.footer.inert = true;
        await work().catch((failure: unknown) => {
          error.textContent = messageOf(failure);
          error.hidden = false;
        });
        shell.footer.inert = false;
      },
    });
  shell.body.append(
    buildElement("p", {
      text: "Sign out to go on with it, and sign in to its own account later. Or use the folder without sync: its files stay as they are.",
    }),
    error,
  );
  shell.footer.append(choice("Use without sync", "secondary", disconnect), choice("Sign out", "primary", signOut));
  // It comes unasked, so the next key may be meant for what was there before.
  shell.card.tabIndex = -1;
  shell.card.focus();
  return shell;
}
