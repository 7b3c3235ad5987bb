/*
 * Draws a sheet's bookmarks as a list inside a side region and passes what the user does with them
 * to the options and the controller. `update` is the centre: it reads the sheet, compares it with
 * what was drawn last, and rebuilds the rows, the sorting and the empty text together. Arrow keys,
 * renaming and a refused drop call `update` themselves. Rows are thrown away at each redraw, so an
 * open menu is closed first and the row to focus is remembered by its id.
 */
import Sortable from "sortablejs";
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { openMenu } from "../../kit/menu";
import type { PopoverHandle } from "../../kit/popover";
import type { InkBookmark, InkSheet } from "../../records/ink/types";
import type { InkBookmarksPanel, InkBookmarksPanelOptions } from "../contracts/controls";
import { orderedBookmarks } from "../planners/bookmark-planners";
import "./toolbar.css";

/** The bookmarks of a sheet, to jump to, and to name and order while it is edited. */
export function createInkBookmarksPanel(container: HTMLElement, options: InkBookmarksPanelOptions): InkBookmarksPanel {
  return new BookmarksPanel(container, options);
}

class BookmarksPanel implements InkBookmarksPanel {
  readonly element: HTMLElement;
  private readonly list = buildElement("ul", { class: "ink-bookmarks-list" });
  private readonly empty = buildElement("p", { class: "ink-bookmarks-empty" });
  private sorting: Sortable | null = null;
  private menu: PopoverHandle | null = null;
  /**
   * What the rows were last drawn from. Bookmarks are compared by identity, so an array changed in
   * place would not be drawn again; null forces the next `update` to draw.
   */
  private rendered: { readonly bookmarks: InkSheet["bookmarks"]; readonly canEdit: boolean } | null = null;
  /** The row that gets the focus back once the list is drawn again. */
  private focusId: string | null = null;

  constructor(
    container: HTMLElement,
    private readonly options: InkBookmarksPanelOptions,
  ) {
    const close = createIconButton({ label: "Close bookmarks", icon: "close", onClick: options.onClose });
    close.classList.add("ink-bookmarks-button");
    this.element = buildElement(
      "aside",
      { class: "ink-bookmarks", role: "region", "aria-label": "Bookmarks", "data-open": "false" },
      buildElement(
        "header",
        { class: "ink-bookmarks-header" },
        buildElement("h2", { class: "ink-bookmarks-title", text: "Bookmarks" }),
        close,
      ),
      this.list,
      this.empty,
    );
    // Escape closes the panel unless something inside has already dealt with the key. Stopping it
    // here keeps handlers further out from acting on the same press.
    this.element.addEventListener("keydown", (event) => {
      if (event.key !== "Escape" || event.defaultPrevented) return;
      event.preventDefault();
      event.stopPropagation();
      options.onClose();
    });
    container.append(this.element);
    // Draws at once, so `getSheet` must already be callable when the panel is created.
    this.update();
  }

  isOpen(): boolean {
    // The attribute is itself the state; no field has to be kept in step with it.
    return this.element.dataset.open === "true";
  }

  setOpen(on: boolean): void {
    this.element.dataset.open = String(on);
    // Opening moves the focus to the first bookmark. An empty list has none, and the focus then
    // stays where it was.
    if (on) this.list.querySelector<HTMLElement>(".ink-bookmarks-jump")?.focus({ preventScroll: true });
  }

  update(): void {
    const sheet = this.options.getSheet();
    // Without a sheet the rows drawn last stay as they are.
    if (!sheet) return;
    const canEdit = this.options.canEdit?.() ?? false;
    const { bookmarks } = sheet;
    if (this.rendered && this.rendered.bookmarks === bookmarks && this.rendered.canEdit === canEdit) return;
    this.rendered = { bookmarks, canEdit };
    // The menu hangs on a button of a row that is about to be replaced, and the sorting belongs to
    // the old rows, so both end before the list is refilled.
    this.menu?.close();
    this.sorting?.destroy();
    this.sorting = null;
    const ordered = orderedBookmarks(sheet);
    // A single bookmark has nowhere to go, so it gets neither a handle nor sorting.
    const canMove = canEdit && ordered.length > 1;
    this.list.replaceChildren(...ordered.map((bookmark) => this.buildRow(bookmark, canEdit, canMove)));
    this.list.hidden = ordered.length === 0;
    this.empty.hidden = ordered.length > 0;
    this.empty.textContent = canEdit
      ? "No bookmarks yet. Select handwriting, then choose Add bookmark."
      : "No bookmarks.";
    if (canMove) this.sorting = this.makeSortable(ordered);
    // Comes last, because it looks for the row among those just drawn.
    this.returnFocus();
  }

  place(top: number, height: number): void {
    this.element.style.top = `${top}px`;
    this.element.style.height = `${height}px`;
  }

  destroy(): void {
    this.sorting?.destroy();
    this.menu?.close();
    this.element.remove();
  }

  private buildRow({ id, name }: InkBookmark, canEdit: boolean, canMove: boolean): HTMLElement {
    const jump = buildElement("button", {
      type: "button",
      class: "ink-bookmarks-jump",
      text: name,
      title: name,
      onClick: () => this.options.onJump(id),
    });
    const actions =
      canEdit &&
      createIconButton({
        label: `Actions for ${name}`,
        icon: "more",
        onClick: (event) => this.openActions(id, name, event.currentTarget as HTMLElement),
      });
    return buildElement("li", { class: "ink-bookmarks-item", "data-bookmark": id }, [
      canMove && this.buildHandle(id, name),
      jump,
      actions,
    ]);
  }

  private buildHandle(id: string, name: string): HTMLElement {
    const handle = createIconButton({ label: `Drag to reorder ${name}`, icon: "drag" });
    handle.classList.add("ink-bookmarks-handle");
    handle.addEventListener("keydown", (event) => {
      const delta = event.key === "ArrowUp" ? -1 : event.key === "ArrowDown" ? 1 : 0;
      if (delta === 0) return;
      event.preventDefault();
      event.stopPropagation();
      // Noted before the move, since the redraw replaces the very handle that has the focus. With
      // it back on the new handle, the arrow key can be pressed again and again.
      this.focusId = id;
      this.options.controller.moveBookmark(id, delta);
      this.update();
    });
    return handle;
  }

  private openActions(id: string, name: string, anchor: HTMLElement): void {
    const { controller } = this.options;
    this.menu = openMenu({
      anchor,
      label: `Actions for ${name}`,
      entries: [
        {
          label: "Rename…",
          icon: "edit",
          onSelect: () => {
            this.focusId = id;
            // Renaming is asynchronous, so the list is brought up to date only when its promise
            // has resolved.
            void controller.renameBookmark(id).then(() => this.update());
          },
        },
        "separator",
        { label: "Delete", icon: "delete", danger: true, onSelect: () => controller.removeBookmark(id) },
      ],
    });
  }

  private makeSortable(ordered: readonly InkBookmark[]): Sortable {
    // On touch a drag starts only after the finger has rested for 180 ms, which leaves a quick
    // swipe free to scroll; a mouse drags without that delay.
    return Sortable.create(this.list, {
      handle: ".ink-bookmarks-handle",
      animation: 150,
      ghostClass: "ink-bookmarks-item--ghost",
      chosenClass: "ink-bookmarks-item--chosen",
      delay: 180,
      delayOnTouchOnly: true,
      touchStartThreshold: 4,
      fallbackTolerance: 4,
      onEnd: ({ oldIndex, newIndex }) => {
        if (oldIndex === undefined || newIndex === undefined || oldIndex === newIndex) return;
        // The rows and `ordered` share their indexes, as both come from one `update`. A row
        // dragged from index 3 to index 1 moves `ordered[3]` by -2. When the move is accepted, the
        // rows already stand as they were dropped.
        if (this.options.controller.moveBookmark(ordered[oldIndex]!.id, newIndex - oldIndex)) return;
        // Sortable has moved the row in the page although the bookmarks did not change. Without
        // clearing this, `update` would find the same array and leave the wrong order on show.
        this.rendered = null;
        this.update();
      },
    });
  }

  private returnFocus(): void {
    if (this.focusId === null) return;
    // An id may hold characters that mean something in a selector, hence the escape.
    const row = this.list.querySelector(`[data-bookmark="${CSS.escape(this.focusId)}"]`);
    // The first match in the row wins: the handle where there is one, as it stands before the
    // name, else the name.
    const target = row?.querySelector<HTMLElement>(".ink-bookmarks-handle, .ink-bookmarks-jump");
    target?.focus({ preventScroll: true });
    // Cleared even when the row is gone, so that a later redraw does not pull the focus away from
    // elsewhere.
    this.focusId = null;
  }
}
