import { asPlainObject } from "../../../shared/json/values";

/** A thing of the vault while it is dragged, from the drawer or from any other list. */
export type VaultDragItem =
  | { readonly kind: "note" | "link" | "collection" | "saved-view"; readonly id: string }
  | { readonly kind: "file" | "folder"; readonly path: string };

/** Tells that a drag carries things of the vault; its value says which. */
export const VAULT_DRAG_TYPE = "application/x-quimbel-file-browser";

/** What `DataTransfer` offers of itself here. */
export type DragData = Pick<DataTransfer, "types" | "getData" | "setData">;

/** The items that are well formed, without anything else that came with them. */
export function normalizeVaultDragItems(value: unknown): VaultDragItem[] {
  return (Array.isArray(value) ? value : []).flatMap((entry: unknown): VaultDragItem[] => {
    const { kind, id, path } = asPlainObject(entry);
    if (kind === "file" || kind === "folder") return isName(path) ? [{ kind, path }] : [];
    const named = kind === "note" || kind === "link" || kind === "collection" || kind === "saved-view";
    return named && isName(id) ? [{ kind, id }] : [];
  });
}

/** Names stay as they are: a file's name may begin with a blank. */
function isName(value: unknown): value is string {
  return typeof value === "string" && value.trim() !== "";
}

/** The items as other programs get them. What holds a comma can't be told from two items there. */
export function formatVaultDragText(items: readonly VaultDragItem[]): string {
  const tokens = items.flatMap((item) => {
    if (item.kind === "saved-view") return [];
    if (item.kind === "note") return item.id;
    return "path" in item ? `${item.kind === "file" ? "raw" : "folder"}:${item.path}` : `${item.kind}:${item.id}`;
  });
  return tokens.join(",");
}

/** Puts the items into a drag. Gives those that were written. */
export function writeVaultDragPayload(data: DragData | null, items: readonly VaultDragItem[]): VaultDragItem[] {
  const written = normalizeVaultDragItems(items);
  if (!data || written.length === 0) return [];
  data.setData(VAULT_DRAG_TYPE, JSON.stringify({ version: 1, items: written }));
  data.setData("text/plain", formatVaultDragText(written));
  return written;
}

/** Whether a drag carries things of the vault. While it hovers, nobody may ask which. */
export function hasVaultDragPayload(data: DragData | null): boolean {
  return data?.types.includes(VAULT_DRAG_TYPE) ?? false;
}

/** The items of a drop. Text that was dragged from elsewhere is no item, whatever it says. */
export function readVaultDragItems(data: DragData | null): VaultDragItem[] {
  try {
    const { version, items } = asPlainObject(JSON.parse(data?.getData(VAULT_DRAG_TYPE) || "null"));
    return version === 1 ? normalizeVaultDragItems(items) : [];
  } catch {
    return [];
  }
}
