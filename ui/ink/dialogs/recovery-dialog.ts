/*
 * Lists ink that is stored on the device but not saved to a note, with a preview and actions for
 * each entry. show() asks the catalogue and rebuilds the list, and runs again after an entry was
 * kept or a discard was tried. The actions run through attempt(), which turns a failure into a
 * toast. Previews create surfaces that the dialog owns; clear() must destroy them before the list
 * is rebuilt and when the dialog closes.
 */
import { failureMessage, messageOf } from "../../../shared/error-message";
import { othersIn } from "../../editor/kit/agree-to-carry";
import { exportBinaryFile } from "../../import/file-export";
import { createButton } from "../../kit/controls";
import { showConfirmDialog, showPromptDialog } from "../../kit/dialogs";
import { buildElement, createModalShell } from "../../kit/modal-shell";
import { showToast } from "../../kit/toast";
import { inkSheetId } from "../../records/ink/note-paths";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import type { NoteMeta } from "../../vault/index/records";
import { isWithheld } from "../../vault/index/withheld";
import type { InkPendingPreview, InkPendingSheet, InkRecoveryCatalogue } from "../contracts/recovery-catalogue";
import type { InkSurface } from "../contracts/surface";
import { showFixedSheet } from "./fixed-preview";
import "./dialogs.css";

export interface InkRecoveryOptions {
  readonly data: VaultDataLayer;
  readonly catalogue: InkRecoveryCatalogue;
  onOpenNote(noteId: string): void;
  /** A note that is open shows what its file holds from now on. */
  onDiscarded(noteId: string): void;
  onClosed?(): void;
}

const PREVIEW_ROWS = 6;

/** Lists the handwriting that this device holds and no note does, and lets the person decide about each. */
export function openInkRecovery(options: InkRecoveryOptions): void {
  void new RecoveryDialog(options).show();
}

/** The ink note that a sheet belongs to. Ids of other programs' making are no names of sheets. */
function noteOf(data: VaultDataLayer, entry: string): NoteMeta | null {
  // What was kept aside names its checkpoint, too.
  const [sheetId] = entry.split("\0");
  // Compares the sheet id derived from each ink note with the one wanted, since a sheet id isn't
  // turned back into a note id. Null means that no listed ink note has this sheet.
  return data.listFilesOfType("ink").find(({ id }) => inkSheetId(id) === sheetId) ?? null;
}

class RecoveryDialog {
  private readonly shell = createModalShell({ testIdPrefix: "ink-recovery", onCancel: () => this.close() });
  private readonly list = buildElement("ul", { class: "ink-recovery-list" });
  /**
   * One for each preview drawn in the current list. Dropping the elements alone wouldn't destroy
   * them.
   */
  private surfaces: InkSurface[] = [];

  constructor(private readonly options: InkRecoveryOptions) {
    const { card, titleEl, body, footer } = this.shell;
    card.classList.add("ink-recovery-card");
    titleEl.textContent = "Unsaved ink on this device";
    body.append(this.list);
    // Goes through cancel(), so the button ends in the same close() as any other way of
    // cancelling.
    const done = createButton({ label: "Done", kind: "primary", onClick: () => this.shell.cancel() });
    footer.append(done);
    done.focus();
  }

  /**
   * Handles a failed listing itself by writing it into the list, which is why the callers can
   * leave the promise alone.
   */
  async show(): Promise<void> {
    let pending: readonly InkPendingSheet[];
    try {
      pending = await this.options.catalogue.list();
    } catch (error) {
      this.list.textContent = failureMessage("The unsaved ink could not be listed.", error);
      return;
    }
    // Previews built after closing would make surfaces that no later clear() destroys.
    if (this.shell.isClosed()) return;
    this.clear();
    const latestFirst = [...pending].sort((a, b) => b.savedAt - a.savedAt);
    this.list.replaceChildren(...latestFirst.map((entry) => this.buildEntry(entry)));
    if (pending.length === 0) this.list.textContent = "Everything that was written is in its note.";
  }

  /**
   * The actions depend on the entry: opening needs a note, keeping needs readable ink that isn't
   * open in an editor, and discarding needs ink that isn't open. Export is offered in each case.
   */
  private buildEntry(entry: InkPendingSheet): HTMLElement {
    const { sheetId, checkpointId, open, savedAt } = entry;
    const note = noteOf(this.options.data, sheetId);
    const pane = buildElement("div", { class: "ink-recovery-preview" });
    const isReadable = checkpointId !== null;
    const saved = new Date(savedAt).toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
    // Filled in when the preview has been read. The Discard handler reads the variable at the
    // click, so it passes on what has been read by then, or null.
    let preview: InkPendingPreview | null = null;
    if (isReadable) void this.preview(sheetId, pane).then((read) => (preview = read));
    else pane.hidden = true;
    const button = (label: string, act: () => unknown, kind: "secondary" | "danger" = "secondary") =>
      createButton({ label, kind, small: true, onClick: () => void this.attempt(act) });
    return buildElement("li", { class: "ink-recovery-entry" }, [
      buildElement("div", { class: "ink-recovery-head" }, [
        buildElement("strong", {
          class: "ink-recovery-title",
          text: note ? note.title || "Untitled" : "Handwriting without a note",
        }),
        buildElement("span", { class: "ink-recovery-status", text: `${statusOf(entry, note)} · ${saved}` }),
      ]),
      pane,
      buildElement("div", { class: "ink-recovery-actions" }, [
        note && button("Open note", () => this.openNote(note.id)),
        isReadable && !open && button("Keep as a new note…", () => this.recover(sheetId, note)),
        button("Export…", () => this.exportEvidence(sheetId)),
        !open && button("Discard…", () => this.discard(sheetId, preview, note), "danger"),
      ]),
    ]);
  }

  /**
   * A failed read is treated like ink that can't be shown. The result is returned in each case,
   * also when nothing is drawn, as discarding passes it on.
   */
  private async preview(sheetId: string, pane: HTMLElement): Promise<InkPendingPreview | null> {
    const read = await this.options.catalogue.preview(sheetId).catch(() => null);
    // A pane that is no longer in the document belongs to a list that was replaced during the
    // wait; a surface for it would be drawn for nobody.
    if (this.shell.isClosed() || !pane.isConnected) return read;
    if (read?.status !== "ready") {
      pane.textContent = "This ink can't be shown.";
      return read;
    }
    this.surfaces.push(showFixedSheet(pane, this.options.data, read.sheet, PREVIEW_ROWS));
    return read;
  }

  private openNote(noteId: string): void {
    this.shell.cancel();
    this.options.onOpenNote(noteId);
  }

  /**
   * Takes the folder and the privacy from the old note if it still exists. Without one, the new
   * note goes to the top folder and is private when othersIn() finds somebody there.
   */
  private async recover(sheetId: string, note: NoteMeta | null): Promise<void> {
    const title = await showPromptDialog({
      heading: "Keep as a new note",
      defaultValue: note ? `${note.title || "Untitled"} (recovered)` : "Recovered handwriting",
      confirmText: "Create",
      validate: (text) => (text.trim() === "" ? "Give the note a name" : null),
    });
    if (title === null || this.shell.isClosed()) return;
    const { data, catalogue } = this.options;
    const subdir = note?.subdir ?? "";
    // Nobody can tell any more whether a note that is gone was private.
    const isPrivate = note ? isWithheld(note) : (await othersIn(data, subdir)) !== null;
    const result = await catalogue.recoverAsNew(sheetId, { title: title.trim(), subdir, private: isPrivate });
    // Nothing is reloaded here, so the entry stays in the list and can be tried again.
    if (result.status === "blocked") {
      showToast({ message: result.message });
      return;
    }
    showToast({
      message: `“${title.trim()}” holds the ink now.`,
      action: { label: "Open", onClick: () => this.openNote(result.noteId) },
    });
    await this.show();
  }

  /**
   * Hands out the stored bytes without reading them as ink, so it also works for entries that
   * can't be previewed.
   */
  private async exportEvidence(sheetId: string): Promise<void> {
    const bytes = await this.options.catalogue.exportEvidence(sheetId);
    if (!bytes) {
      showToast({ message: "Nothing is stored of this ink any more." });
      return;
    }
    // The first ten characters are year, month and day in UTC, which near midnight can differ from
    // the local date.
    const filename = `unsaved-ink-${new Date().toISOString().slice(0, 10)}.bin`;
    const result = await exportBinaryFile({ filename, mimeType: "application/octet-stream", bytes });
    if (result === "saved") showToast({ message: "The unsaved ink was exported." });
  }

  private async discard(sheetId: string, preview: InkPendingPreview | null, note: NoteMeta | null): Promise<void> {
    const isWanted = await showConfirmDialog({
      heading: "Discard unsaved ink?",
      message: "It is in no note, and can't be brought back.",
      confirmText: "Discard",
      danger: true,
    });
    if (!isWanted || this.shell.isClosed()) return;
    // The catalogue gets the preview along with the sheet and answers whether the ink was removed.
    // On false it was kept, and the reload below shows how it stands now.
    const isGone = await this.options.catalogue.discard(sheetId, preview);
    showToast({ message: isGone ? "Unsaved ink discarded." : "This ink has changed meanwhile. It was kept." });
    if (isGone && note) this.options.onDiscarded(note.id);
    await this.show();
  }

  /**
   * Awaiting inside the try catches both what act throws at once and what its promise rejects
   * with.
   */
  private async attempt(act: () => unknown): Promise<void> {
    try {
      await act();
    } catch (error) {
      showToast({ message: messageOf(error) });
    }
  }

  private close(): void {
    this.clear();
    this.options.onClosed?.();
  }

  private clear(): void {
    for (const surface of this.surfaces) surface.destroy();
    // Emptied so that a later clear() doesn't destroy the same surfaces twice.
    this.surfaces = [];
  }
}

/**
 * The order matters: an entry that is open and has no checkpoint is reported as open, since the
 * editor is where it can be dealt with.
 */
function statusOf({ open, checkpointId }: InkPendingSheet, note: NoteMeta | null): string {
  if (open) return "Open in an editor — resolve it there";
  if (checkpointId === null) return "Cannot be read";
  return note ? "Not saved to this note" : "Its note is gone";
}
