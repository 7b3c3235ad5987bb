/*
 * Inserts the names of dragged notes and files into the text field they are dropped on. Two
 * listeners on the document share the work: one refuses fields that name a file while the drag is
 * over them, the other reads the items and types their names. Both leave alone what an earlier
 * handler has already taken.
 */
import { fileNameOf } from "../../../shared/fs/paths";
import { hasVaultDragPayload, readVaultDragItems, type VaultDragItem } from "../../records/navigation/vault-drag";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

/** Fields of text take the names of dropped notes and files. Other programs get their ids, which nobody types. */
export function listenToFieldDrops(vault: () => Pick<VaultDataLayer, "getFile"> | null): void {
  document.addEventListener("dragover", (event) => {
    if (event.defaultPrevented || !hasVaultDragPayload(event.dataTransfer)) return;
    const field = fieldOf(event);
    if (!field?.matches("[data-names-file]")) return;
    // Whoever lets go beside a folder renames nothing.
    event.preventDefault();
    event.dataTransfer!.dropEffect = "none";
  });
  document.addEventListener("drop", (event) => {
    const field = fieldOf(event);
    if (event.defaultPrevented || !field || !hasVaultDragPayload(event.dataTransfer)) return;
    // Comes before the check for read-only fields, so that the browser doesn't insert its own text
    // where no names can go.
    event.preventDefault();
    // Items without a name fall out, such as notes the vault doesn't know. Plan and Road become
    // "Plan, Road".
    const names = readVaultDragItems(event.dataTransfer).flatMap((item) => nameOf(item, vault()) ?? []);
    if (field.readOnly || field.disabled || names.length === 0) return;
    const { offsetNode, offset = 0 } = document.caretPositionFromPoint?.(event.clientX, event.clientY) ?? {};
    field.focus({ preventScroll: true });
    // The offset counts the field's characters only if the field itself is the node. Inputs
    // without a text selection, such as numbers, have a null selectionStart and would throw here.
    if (offsetNode === field && field.selectionStart !== null) field.setSelectionRange(offset, offset);
    // Undo takes it back like typing.
    document.execCommand("insertText", false, names.join(", "));
  });
}

function fieldOf({ target }: Event): HTMLInputElement | HTMLTextAreaElement | null {
  return target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement ? target : null;
}

function nameOf(item: VaultDragItem, vault: Pick<VaultDataLayer, "getFile"> | null): string | undefined {
  return "path" in item ? fileNameOf(item.path) : vault?.getFile(item.id)?.title;
}
