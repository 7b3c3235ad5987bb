import type { ShellActions } from "../../records/workspace/shell-actions";
import type { FileTree } from "./file-tree";
import type { PanelItem } from "./panel-items";

/** Longer than a pointer takes to cross a row on its way elsewhere. */
const SHOW_AFTER_MS = 700;

/** Shows what is in a file while the pointer rests on its row. It only reads: a file is as it was afterwards. */
export function listenForHovers(
  tree: FileTree,
  shell: ShellActions,
  canOpen: (item: PanelItem) => boolean,
): () => void {
  const listeners = new AbortController();
  const options = { signal: listeners.signal };
  const { element } = tree;
  let hovered: string | null = null;
  let timer: ReturnType<typeof setTimeout> | undefined;

  // Rows that come to lie under a resting pointer are entered too, but nobody points at them.
  element.addEventListener("pointermove", aim, options);
  element.addEventListener("pointerleave", leave, options);
  for (const type of ["dragstart", "pointerdown", "keydown", "scroll"]) element.addEventListener(type, cancel, options);

  function aim(event: PointerEvent): void {
    const row = event.pointerType === "mouse" ? tree.rowAt(event.target) : null;
    if ((row?.key ?? null) === hovered) return;
    leave();
    hovered = row?.key ?? null;
    if (row) timer = setTimeout(() => show(row.key), SHOW_AFTER_MS);
  }

  function show(key: string): void {
    const row = tree.rows.elementOf(key);
    const line = tree.rows.at(tree.rows.indexOf(key))?.item;
    if (row && line?.kind === "outline") {
      const target = line.row?.target;
      if (target?.kind !== "meta" && target?.kind !== "block") return;
      const { id: noteId } = target;
      const options = { noteId, ...(target.kind === "block" && { blockId: target.blockId }) };
      shell.openHoverFloat?.(line.name, row.getBoundingClientRect(), null, options);
      return;
    }
    const item = tree.tree?.file(key);
    if (!item || !row || !canOpen(item)) return;
    // What is open needs no preview.
    if (row.hasAttribute("aria-current") || row.classList.contains("fp-file--canvas-expanded")) return;
    const target = item.kind === "asset" ? { filePath: item.path } : { noteId: item.meta.id };
    shell.openHoverFloat?.(item.name, row.getBoundingClientRect(), null, target);
  }

  function cancel(): void {
    clearTimeout(timer);
  }

  function leave(): void {
    cancel();
    if (hovered !== null) shell.scheduleTopHoverDismiss?.();
    hovered = null;
  }

  return () => {
    cancel();
    listeners.abort();
  };
}
