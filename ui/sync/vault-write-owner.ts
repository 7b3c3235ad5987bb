import { showToast, type ToastAction } from "../kit/toast";
import { getWorkspaceContext } from "../vault/data-layer/workspace-scope";

/** Who has the vault to themselves, so that this window can only read it; null when nobody does. */
export function vaultEditedElsewhere(): { readonly label: string } | null {
  const context = getWorkspaceContext();
  const label = context.kind === "unavailable" ? undefined : context.editedIn;
  return label === undefined ? null : { label };
}

/** Explains why something could not be done, `action` being that in a few words. */
export function vaultEditedElsewhereMessage(action: string): string | null {
  const owner = vaultEditedElsewhere();
  return (
    owner &&
    `${action}: this vault is being edited in ${owner.label}, so this window is read-only. Take ownership to make changes here.`
  );
}

let notice: { readonly label: string; readonly dismiss: () => void } | null = null;

/** Says who has the vault to themselves for as long as that is so. To be called whenever it may have changed. */
export function showVaultOwner(): void {
  const label = vaultEditedElsewhere()?.label;
  if (label === notice?.label) return;
  notice?.dismiss();
  const message = `This vault is being edited in ${label}, so this window is read-only.`;
  const action = takeVaultOwnershipAction();
  notice = label === undefined ? null : { label, dismiss: showToast({ message, action, duration: 0 }) };
}

export function takeVaultOwnershipAction(): ToastAction {
  return {
    label: "Take Ownership",
    onClick: () => window.dispatchEvent(new CustomEvent("quimbel:claim-vault-lock")),
  };
}
