import type { FileTree } from "./file-tree";
import { movableInto } from "./moves";
import type { PanelActions } from "./panel-actions";
import { folderKey, itemRefFromSelectKey, type PanelItem, refOf } from "./panel-items";
import {
  hasVaultDragPayload,
  readVaultDragItems,
  type VaultDragItem,
  writeVaultDragPayload,
} from "./records/vault-drag";

/** How long a drag rests on a closed folder before it opens. */
const OPEN_AFTER_MS = 600;

/** Lets rows be dragged onto folders, and out of the panel. The answer ends that. */
export function listenToDrags(tree: FileTree, actions: PanelActions): () => void {
  const listeners = new AbortController();
  const { signal } = listeners;
  const { element } = tree;
  /** What the panel itself drags: while a drag hovers, its content can't be read. */
  let dragged: readonly PanelItem[] | null = null;
  let target: string | null = null;
  let opening: ReturnType<typeof setTimeout> | undefined;

  element.addEventListener("dragstart", start, { signal });
  element.addEventListener("dragover", over, { signal });
  element.addEventListener("dragleave", left, { signal });
  element.addEventListener("drop", drop, { signal });
  document.addEventListener("dragend", end, { signal });

  function start(event: DragEvent): void {
    const row = tree.rowAt(event.target);
    const items = row ? tree.itemsFor(row) : [];
    if (writeVaultDragPayload(event.dataTransfer, items.map(refOf)).length === 0) {
      event.preventDefault();
      return;
    }
    dragged = items;
    event.dataTransfer!.effectAllowed = "all";
    document.body.classList.add("file-panel-external-drag");
  }

  /** Over a file it is its folder, over empty space the folder that the tree shows. */
  function folderUnder(event: DragEvent): string | null {
    const row = tree.rowAt(event.target);
    if (!row) return tree.root?.path ?? null;
    if (row.item.kind === "folder") return row.item.path;
    return tree.tree?.folderOf(row.key)?.path ?? null;
  }

  function over(event: DragEvent): void {
    if (!hasVaultDragPayload(event.dataTransfer)) return;
    const folder = folderUnder(event);
    if (folder === null || (dragged && movableInto(tree, dragged, folder).length === 0)) {
      aim(null);
      return;
    }
    event.preventDefault();
    event.dataTransfer!.dropEffect = "move";
    aim(folder);
  }

  function aim(folder: string | null): void {
    if (folder === target) return;
    clearTimeout(opening);
    mark(target, false);
    target = folder;
    mark(target, true);
    const item = folder ? tree.tree?.folder(folder) : null;
    if (item) opening = setTimeout(() => tree.toggleFolder(item, true), OPEN_AFTER_MS);
  }

  function mark(folder: string | null, on: boolean): void {
    if (folder === null) return;
    const header = folder === tree.root?.path ? element : tree.rows.elementOf(folderKey(folder));
    header?.classList.toggle("drag-over", on);
  }

  function left(event: DragEvent): void {
    if (!(event.relatedTarget instanceof Node && element.contains(event.relatedTarget))) aim(null);
  }

  function drop(event: DragEvent): void {
    const folder = folderUnder(event);
    const items = dragged ?? readVaultDragItems(event.dataTransfer).flatMap((item) => itemOf(item) ?? []);
    end();
    if (folder === null || items.length === 0) return;
    event.preventDefault();
    event.stopPropagation();
    void actions.move(items, folder);
  }

  /** The row of something that was dragged here from elsewhere in the window. */
  function itemOf(item: VaultDragItem): PanelItem | null {
    const files = tree.tree;
    if (item.kind === "note") return files?.file(`meta:${item.id}`) ?? null;
    if (item.kind === "folder") return files?.folder(item.path) ?? null;
    return item.kind === "file" ? (files?.file(`bare:${item.path}`) ?? files?.file(`raw:${item.path}`) ?? null) : null;
  }

  function end(): void {
    aim(null);
    dragged = null;
    document.body.classList.remove("file-panel-external-drag");
  }

  return () => {
    end();
    listeners.abort();
  };
}

/** Lets another list start a drag of vault items, named by their keys. False when none of the keys names one. */
export function startFilePanelDrag(event: DragEvent, keys: readonly string[]): boolean {
  const items = keys.flatMap((key) => itemRefFromSelectKey(key) ?? []);
  if (writeVaultDragPayload(event.dataTransfer, items).length === 0) return false;
  event.dataTransfer!.effectAllowed = "all";
  return true;
}
