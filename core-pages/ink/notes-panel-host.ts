/*
 * Opens and closes the panel of typed notes beside the handwriting, and remembers on the device
 * whether it was wanted. The panel's code is loaded at the first opening, so opening is
 * asynchronous and a generation number tells whether a finished load still counts. Toggling
 * records the wish, restore reads it, and close leaves it untouched.
 */
import { messageOf } from "../../shared/error-message";
import { buildElement } from "../../ui/kit/build-element";
import { showToast } from "../../ui/kit/toast";
import { getReadingMode, onReadingModeChange } from "../../ui/note-actions/reading-mode";
import type { PageContext } from "../../ui/records/workspace/page-context";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import type { InkNotesPanel } from "./notes-panel";

/**
 * One key for all ink notes: opening the panel beside one also opens it beside the next that is
 * restored.
 */
const PREFERENCE = "quimbel-ink-notes";

export interface NotesPanelPorts {
  readonly noteId: string;
  readonly ctx: PageContext;
  readonly data: VaultDataLayer;
}

/** The place beside the handwriting where its typed notes stand while somebody wants them. */
export class NotesPanelHost {
  readonly element = buildElement("div", { class: "ink-page-notes" });
  private panel: InkNotesPanel | null = null;
  private stopReading: (() => void) | null = null;
  /** A panel that was still loading when it was closed doesn't come. */
  private generation = 0;

  constructor(private readonly ports: NotesPanelPorts) {}

  /**
   * Still false while the panel's code is loading, because only a mounted panel counts.
   */
  isOpen(): boolean {
    return this.panel !== null;
  }

  /** Opens the panel if it was open when a note was shown last. */
  restore(): void {
    if (readPreference()) void this.open();
  }

  toggle(): void {
    const opens = !this.isOpen();
    writePreference(opens);
    if (opens) void this.open();
    else this.close();
  }

  /**
   * Raising the generation also cancels a load under way. The preference stays, so a panel closed
   * along with its note comes back with restore.
   */
  close(): void {
    this.generation += 1;
    this.stopReading?.();
    this.stopReading = null;
    this.panel?.destroy();
    this.panel = null;
    this.element.classList.remove("ink-page-notes--open");
  }

  private async open(): Promise<void> {
    if (this.panel) return;
    this.generation += 1;
    const { generation } = this;
    let mountInkNotesPanel: typeof import("./notes-panel").mountInkNotesPanel;
    try {
      ({ mountInkNotesPanel } = await import("./notes-panel"));
    } catch (error) {
      showToast({ message: `Notes could not be opened: ${messageOf(error)}` });
      return;
    }
    // If open took 1 and close made it 2 during the load, this one stops here. Two openings in a
    // row hold 1 and 2, and only the second mounts a panel.
    if (generation !== this.generation) return;
    const { noteId, ctx, data } = this.ports;
    this.element.classList.add("ink-page-notes--open");
    this.panel = mountInkNotesPanel(this.element, {
      noteId,
      ctx,
      data,
      title: data.getFile(noteId)?.title || "Untitled",
      readOnly: getReadingMode(noteId),
      // Goes through toggle and not close, so that the panel's own button also records that it is
      // no longer wanted.
      onClose: () => this.toggle(),
    });
    this.stopReading = onReadingModeChange((on) => this.panel?.setReadOnly(on), noteId);
  }
}

function readPreference(): boolean {
  try {
    // Access to storage can throw, and then the panel counts as not wanted.
    return localStorage.getItem(PREFERENCE) === "1";
  } catch {
    return false;
  }
}

function writePreference(isOpen: boolean): void {
  try {
    localStorage.setItem(PREFERENCE, isOpen ? "1" : "0");
  } catch {
    // The device keeps nothing.
  }
}
