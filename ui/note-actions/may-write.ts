import { showToast } from "../kit/toast";
import type { VaultDataLayer } from "../vault/data-layer/vault-data-layer";
import type { WorkspaceOperation } from "../vault/data-layer/workspace/workspace-context";
import { refusalOfChange } from "../vault/data-layer/workspace/workspace-policies";

type Workspace = Pick<VaultDataLayer, "workspacePolicy">;

/** Whether buttons, menus and lists of commands offer to make or change anything: some may only read what others share. */
export function offersNewNotes(vault: Workspace | null): boolean {
  return vault?.workspacePolicy.role !== "viewer";
}

/** Tells whoever may not change a path, before a dialog asks for a name or a place. True if so. */
export function isRefused({ workspacePolicy }: Workspace, path: string, operation: WorkspaceOperation): boolean {
  const refusal = refusalOfChange(workspacePolicy, path, operation);
  if (refusal !== null) showToast({ message: refusal });
  return refusal !== null;
}
