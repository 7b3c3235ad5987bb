/*
 * Decides which menu a result row gets and what its entries act on. A row in the selection stands
 * for the whole selection. For several files the view's own menu opens; for one file the menu is
 * offered outside, to a callback in the options or through a window event, and the return value
 * tells whether it was taken. The entries follow the view's `can` flags, and those for selecting,
 * plug-ins and conversion appear only when the menu is about one file.
 */
import { messageOf } from "../../../shared/error-message";
import { convertNoteOrTask, noteTaskConversionLabel } from "../../editor/pane/note-task-conversion";
import { type MenuEntry, openMenu } from "../../kit/menu";
import { showFileInFilePanel } from "../../note-actions/file-reveal";
import { pluginNoteActionEntries } from "../../note-actions/plugin-note-actions";
import { TOAST_FAILURE_MS } from "../constants";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { deleteRows, moveRowsToFolder } from "./file-actions";
import { countFiles } from "./words";

/** What an act on a row is about: the selection that it belongs to, else the row alone. */
export function targetsOf(view: SearchView, { id }: ViewRow): readonly string[] {
  // With a and b selected, a menu on a is about both, and one on c is about c alone. The selection
  // itself isn't changed.
  const selected = view.parts.selection?.selectedIds;
  return selected?.has(id) ? [...selected] : [id];
}

/** Offers the row's menu to the file's own, which knows more. True when somebody has taken it. */
export function offerFileContextMenu(view: SearchView, event: MouseEvent, row: ViewRow): boolean {
  const { options } = view;
  // Leaves before `preventDefault`, so the event goes on untouched. With a data adapter, only a
  // callback of the options can take the menu; the window event isn't tried.
  if (options.readOnly || (options.dataAdapter && !options.openFileContextMenu)) return false;
  event.preventDefault();
  event.stopPropagation();
  // A file's menu is about one file.
  if (targetsOf(view, row).length > 1) {
    openRowContextMenu(view, { x: event.clientX, y: event.clientY }, row);
    return true;
  }
  if (options.openFileContextMenu) {
    options.openFileContextMenu(event, row);
    return true;
  }
  // An asset is named by its path and any other row by its id. An asset without a path can't be
  // named, so nothing is dispatched for it.
  const target = row._asset ? { kind: "file", path: row.path, name: row.title } : { kind: "meta", id: row.id };
  if ("path" in target && !target.path) return false;
  const request = new CustomEvent("quimbel:file-contextmenu", {
    bubbles: true,
    cancelable: true,
    detail: {
      ...options.fileContextMenuDetail,
      ...target,
      ...(row._asset && { asset: true }),
      x: event.clientX,
      y: event.clientY,
      items: [...selectEntry(view, row), ...pluginEntries(row)],
    },
  });
  // `dispatchEvent` returns false when a listener has called `preventDefault`, which is how a
  // listener says that it takes the menu. That needs `cancelable: true` above and a listener that
  // answers at once, not after an await.
  return !window.dispatchEvent(request);
}

/**
 * Looks at these three rights alone. Entries for selecting, plug-ins and conversion can be in the
 * menu without them.
 */
export function hasRowActions({ can }: SearchView): boolean {
  return can.reveal || can.move || can.trash;
}

/** The view's own menu, for one row or for the selection that it belongs to. */
export function openRowContextMenu(
  view: SearchView,
  at: { readonly x: number; readonly y: number },
  row: ViewRow,
): void {
  const ids = targetsOf(view, row);
  const isOne = ids.length === 1;
  const { can } = view;
  const conversion = isOne && can.editValues ? noteTaskConversionLabel(row) : null;
  const entries: MenuEntry[] = [
    ...(isOne ? [...selectEntry(view, row), ...pluginEntries(row)] : []),
    ...(can.reveal
      ? [
          {
            label: "Show in file browser",
            icon: "folder",
            // Goes to the row that was clicked, also when the menu is about several.
            onSelect: () => void showFileInFilePanel(view.data, row.path),
          } as const,
        ]
      : []),
    ...(conversion ? [{ label: conversion, icon: "tasks", onSelect: () => void convert(view, row) } as const] : []),
    ...(can.move
      ? [{ label: "Move to…", icon: "folder", onSelect: () => void moveRowsToFolder(view, ids) } as const]
      : []),
    ...(can.trash
      ? [{ label: "Delete", icon: "delete", danger: true, onSelect: () => void deleteRows(view, ids) } as const]
      : []),
  ];
  // An empty menu isn't opened, and in that case the view's present menu stays as it is.
  if (entries.length === 0) return;
  view.closeMenu();
  const menu = openMenu({ anchor: at, label: isOne ? row.title || "Untitled" : countFiles(ids.length), entries });
  menu.element.classList.add("quimbel-search-ctx-menu", "quimbel-search-row-ctx-menu");
  menu.element.dataset["contextRowId"] = row.id;
  view.own(() => menu.close());
}

/** The way into selecting for whoever doesn't know the keys. */
function selectEntry(view: SearchView, { id }: ViewRow): MenuEntry[] {
  const { selection } = view.parts;
  // A selected row gets no entry, so `toggle` serves here to add the row.
  if (!selection || !view.can.select || selection.selectedIds.has(id)) return [];
  return [{ label: "Select", icon: "check", onSelect: () => selection.toggle(id) }];
}

/** What plug-ins do with the note. */
function pluginEntries({ id, _asset }: ViewRow): readonly MenuEntry[] {
  // Assets get no plug-in entries; the others are asked for by note id.
  return _asset ? [] : pluginNoteActionEntries(id, "search");
}

/**
 * Refreshes also when no type comes back, but announces only a type. Errors end in a message here,
 * because the menu entry doesn't wait for the promise.
 */
async function convert(view: SearchView, row: ViewRow): Promise<void> {
  try {
    const type = await convertNoteOrTask(row, view.data);
    if (type) view.showToast(`Converted to ${type}`, TOAST_FAILURE_MS);
    view.refresh();
  } catch (error) {
    view.showToast(`Could not convert file: ${messageOf(error)}`, TOAST_FAILURE_MS);
  }
}
