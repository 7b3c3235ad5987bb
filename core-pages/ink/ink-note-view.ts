/*
 * Fills the page with the writing surface of one note and places its notes panel beside it. The
 * constructor only builds elements; mount creates the surface and starts watching sizes, and
 * destroy undoes both. The number of rows depends on the height of the page and on the row count
 * the surface reports, and the two meet in showRows. The menu and the history both ask the
 * surface's session to flush its ink first.
 */
import { messageOf } from "../../shared/error-message";
import type { InkSurface, InkSurfaceReport } from "../../ui/ink/contracts/surface";
import { INK_ROW_HEIGHT } from "../../ui/ink/previews/page-geometry";
import { mountInkNoteSurface } from "../../ui/ink/surface/note-surface";
import { buildElement } from "../../ui/kit/build-element";
import { type MenuEntry, openMenu } from "../../ui/kit/menu";
import { showToast } from "../../ui/kit/toast";
import { getReadingMode, onReadingModeChange, setReadingMode } from "../../ui/note-actions/reading-mode";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { NotesPanelHost } from "./notes-panel-host";
import type { PendingInk } from "./pending-ink";

/**
 * Empty rows kept below the reported ones, so there is room to go on writing.
 */
const SPARE_ROWS = 4;

export interface InkNoteViewOptions {
  readonly noteId: string;
  readonly ctx: PageContext;
  readonly data: VaultDataLayer;
  readonly pending: PendingInk;
}

/** One handwritten note that fills the page, with its typed notes beside it if wanted. */
export class InkNoteView {
  readonly noteId: string;
  readonly element: HTMLElement;
  /**
   * Null before mount and again after destroy, which is how code that has waited can tell that the
   * view is gone.
   */
  surface: InkSurface | null = null;
  private readonly host = buildElement("div", { class: "ink-page-surface" });
  private readonly notes: NotesPanelHost;
  /**
   * A ResizeObserver also reports once when it begins to observe an element, so the first fit
   * needs no call of its own.
   */
  private readonly sizes = new ResizeObserver(() => this.fit());
  private height = 0;
  private rowCount = 0;

  constructor(private readonly options: InkNoteViewOptions) {
    this.noteId = options.noteId;
    this.notes = new NotesPanelHost(options);
    this.element = buildElement("div", { class: "ink-page-layout" }, this.host, this.notes.element);
  }

  /** The element must be on the page by then. */
  mount(): void {
    const { noteId } = this;
    const reading = {
      get: () => getReadingMode(noteId),
      set: (on: boolean) => setReadingMode(on, noteId),
      subscribe: (listener: () => void) => onReadingModeChange(listener, noteId),
    };
    this.surface = mountInkNoteSurface(this.host, noteId, {
      editable: true,
      // What only came with the pointer is looked at, and has a button for those who want to write.
      ...(!this.options.ctx.floatingPane?.isPreview && { mode: "edit", reading }),
      hoverToEdit: false,
      editHeight: Math.max(160, this.host.clientHeight - 96),
      openMenu: (button, entries) => void this.showMenu(button, entries),
      openHistory: () => void this.openHistory(),
      onState: (report) => this.followRows(report),
    });
    this.sizes.observe(this.host);
    // The controls are part of the surface, so they can be looked up only after it is mounted.
    // They are observed too, because their height is taken off the height for editing.
    const controls = this.controls();
    if (controls) this.sizes.observe(controls);
    this.notes.restore();
  }

  focus(): void {
    this.element.querySelector<HTMLElement>(".ink-input")?.focus({ preventScroll: true });
  }

  destroy(): void {
    this.notes.close();
    this.sizes.disconnect();
    this.surface?.destroy();
    this.surface = null;
  }

  private controls(): HTMLElement | null {
    return this.surface?.element.querySelector<HTMLElement>(".ink-surface-controls") ?? null;
  }

  private fit(): void {
    // The height is remembered here, so that followRows can work out the rows without measuring
    // the page.
    this.height = this.host.clientHeight;
    // With a page 800 high and controls of 60, 740 are left for editing. Without controls the full
    // height is used.
    this.surface?.setEditHeight(this.height - (this.controls()?.offsetHeight ?? 0));
    this.showRows();
  }

  private followRows({ rowCount }: InkSurfaceReport): void {
    // Most reports come while somebody writes: nothing is measured then.
    if (rowCount === null || rowCount === this.rowCount) return;
    this.rowCount = rowCount;
    this.showRows();
  }

  private showRows(): void {
    // If a row were 40 high, a page of 900 would need 23 rows, as 22.5 is rounded up. With 10
    // reported rows the larger of 23 and 14 is 23, so the page stays filled; with 30 reported rows
    // it is 34.
    const filling = Math.ceil(this.height / INK_ROW_HEIGHT);
    this.surface?.setRows(Math.max(filling, this.rowCount + SPARE_ROWS));
  }

  private async showMenu(button: HTMLElement, first: readonly MenuEntry[]): Promise<void> {
    // Whatever is chosen then finds the note's files complete.
    void this.surface?.session()?.flush();
    const { pending } = this.options;
    const waiting = await pending.count();
    // The view may have been destroyed while the unsaved ink was counted, and then no menu should
    // open for it.
    if (!this.surface) return;
    const entries: MenuEntry[] = [
      ...first,
      ...(first.length > 0 ? (["separator"] as const) : []),
      {
        label: this.notes.isOpen() ? "Hide notes & backlinks" : "Show notes & backlinks",
        icon: "panel-right",
        onSelect: () => this.notes.toggle(),
      },
      { label: "History", icon: "history", onSelect: () => void this.openHistory() },
      ...(waiting > 0
        ? [{ label: `Unsaved ink on this device (${waiting})…`, onSelect: () => void pending.openDialog() }]
        : []),
    ];
    // Measured only after the wait, so the position is that of the button as it stands now.
    const { left, bottom } = button.getBoundingClientRect();
    // The tree of files knows what can be done with a file; the page's own entries come first.
    const detail = { kind: "meta", id: this.noteId, x: left, y: bottom, items: entries };
    // A listener that shows the menu itself calls preventDefault, and dispatchEvent then returns
    // false. Otherwise the same entries open in a plain menu at the button.
    const request = new CustomEvent("quimbel:file-contextmenu", { cancelable: true, detail });
    if (window.dispatchEvent(request)) openMenu({ anchor: button, label: "Note", entries, align: "end" });
  }

  /**
   * Flushing, loading the dialog and opening it share one try, so a failure of any of them ends in
   * a toast. Callers can therefore drop the promise.
   */
  private async openHistory(): Promise<void> {
    const { noteId, data } = this.options;
    try {
      // The version that is replaced is the one on the page.
      await this.surface?.session()?.flush();
      // The dialog's code is loaded on demand, so the page itself doesn't wait for it.
      const { openInkHistory } = await import("../../ui/ink/dialogs/history-dialog");
      openInkHistory(noteId, { title: data.getFile(noteId)?.title || "Untitled", dataApi: data });
    } catch (error) {
      showToast({ message: `Ink history could not be opened: ${messageOf(error)}` });
    }
  }
}
