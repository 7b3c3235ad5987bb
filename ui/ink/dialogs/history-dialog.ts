/*
 * Shows the stored handwriting versions of one note in a modal dialog, previews the one that is
 * picked, and restores it or starts an empty page. Loading fills the list, a click on an item
 * reads that version and mounts a read-only surface, and only then can the restore button be used.
 * The steps share the chosen version, the mounted surface and a counter of choices. Since reads
 * and confirmations take time, their results are checked against a closed dialog before the work
 * goes on.
 */
import { failureMessage, messageOf } from "../../../shared/error-message";
import { shownText } from "../../kit/build-element";
import { createButton } from "../../kit/controls";
import { showConfirmDialog } from "../../kit/dialogs";
import { buildElement, createModalShell } from "../../kit/modal-shell";
import { showToast } from "../../kit/toast";
import { type RestoringData, restoreAgreedVersion } from "../../note-actions/agree-to-restore";
import type { HistoryOperations, HistoryVersion } from "../../vault/data-layer/operations/history";
import type { InkOperations } from "../../vault/data-layer/operations/ink";
import { requireVaultData } from "../../vault/data-layer/workspace-scope";
import type { InkSurface, InkSurfaceVault } from "../contracts/surface";
import { showFixedSheet } from "./fixed-preview";
import "./dialogs.css";

/**
 * The part of the data layer that the dialog uses, so that a caller can pass a smaller object.
 * `InkSurfaceVault` belongs to it because the same object is handed on to the preview as its
 * vault.
 */
export type InkHistoryData = Pick<HistoryOperations, "getVersions"> &
  RestoringData &
  Pick<InkOperations, "readInk" | "readInkVersion" | "startEmptyInk"> &
  InkSurfaceVault;

/**
 * The least height of a preview: a sheet of 5 rows still gets 12, one of 30 gets 30.
 */
const PREVIEW_ROWS = 12;

/** Shows the earlier handwriting of a note, and brings it back. */
export function openInkHistory(
  noteId: string,
  { title = "Ink", dataApi }: { readonly title?: string; readonly dataApi?: InkHistoryData } = {},
): void {
  const data = dataApi ?? requireVaultData();
  void new HistoryDialog(noteId, title, data).load();
}

class HistoryDialog {
  /**
   * Cancelling drops the surface here; the methods that close the shell themselves call
   * `clearPreview` first.
   */
  private readonly shell = createModalShell({ testIdPrefix: "ink-history", onCancel: () => this.clearPreview() });
  private readonly list = buildElement("div", {
    class: "ink-history-list",
    role: "listbox",
    "aria-label": "Ink versions",
  });
  private readonly pane = buildElement("div", {
    class: "ink-history-preview",
    text: "Choose a version to preview it.",
  });
  private readonly restore = createButton({
    label: "Restore this version",
    kind: "primary",
    disabled: true,
    onClick: () => void this.restoreChosen(),
  });
  private readonly startEmpty = createButton({
    label: "Start an empty page",
    attributes: { hidden: true },
    onClick: () => void this.startAnew(),
  });
  private surface: InkSurface | null = null;
  /**
   * The version whose preview is on show. It is null while one is being read and after a failed
   * read, so a restore starts only from a version that could be read.
   */
  private chosen: HistoryVersion | null = null;
  /** Counts the choices: what was read for an earlier one is dropped. */
  private choice = 0;

  constructor(
    private readonly noteId: string,
    title: string,
    private readonly data: InkHistoryData,
  ) {
    const { card, titleEl, body, footer } = this.shell;
    card.classList.add("ink-history-card");
    titleEl.textContent = shownText(`Ink history — ${title}`);
    body.append(this.list, this.pane);
    footer.append(this.startEmpty, this.restore);
  }

  /**
   * `readInk` is awaited before `getVersions`, so that a version which this read stores is in the
   * list already. A failed read counts as null and doesn't hold up the list.
   */
  async load(): Promise<void> {
    // Whoever finds the file gone or damaged keeps what it held last as a version.
    const present = await this.data.readInk(this.noteId).catch(() => null);
    let versions: readonly HistoryVersion[];
    try {
      versions = (await this.data.getVersions(this.noteId)).filter(({ artifact }) => artifact === "ink");
    } catch (error) {
      this.list.textContent = failureMessage("Ink history could not be loaded.", error);
      return;
    }
    if (this.shell.isClosed()) return;
    // Offered only when the sidecar part is missing; a failed read keeps it hidden. This comes
    // before the check for an empty list, because a note without versions may need the button too.
    this.startEmpty.hidden = present?.status !== "missing" || present.part !== "sidecar";
    if (versions.length === 0) {
      this.list.textContent = "No earlier ink versions yet.";
      return;
    }
    // Timestamps are compared as text, so they have to share a form that sorts by time.
    const newestFirst = [...versions].sort((a, b) => (a.timestamp < b.timestamp ? 1 : -1));
    const items = newestFirst.map((version) => {
      const item = buildElement("button", {
        type: "button",
        class: "ink-history-item",
        role: "option",
        "aria-selected": "false",
        text: localTime(version.timestamp),
        onClick: () => void this.choose(version, item),
      });
      return item;
    });
    this.list.replaceChildren(...items);
    items[0]!.focus();
  }

  private async choose(version: HistoryVersion, item: HTMLElement): Promise<void> {
    // With A clicked (1) and then B (2), a late answer for A finds 2 in the field and is dropped.
    const choice = ++this.choice;
    for (const other of this.list.children) other.setAttribute("aria-selected", String(other === item));
    this.chosen = null;
    this.restore.disabled = true;
    this.clearPreview();
    this.pane.textContent = "Loading…";
    // A rejected read becomes a status, so that it ends in the same branch as any other version
    // that isn't ready.
    const read = await this.data
      .readInkVersion(this.noteId, version.filename)
      .catch(() => ({ status: "unavailable" }) as const);
    if (this.shell.isClosed() || choice !== this.choice) return;
    if (read.status !== "ready") {
      this.pane.textContent =
        read.status === "corrupt" ? "This version could not be read safely." : "This version is unavailable.";
      return;
    }
    this.pane.replaceChildren();
    this.surface = showFixedSheet(this.pane, this.data, read.sheet, PREVIEW_ROWS);
    this.chosen = version;
    this.restore.disabled = false;
  }

  private async restoreChosen(): Promise<void> {
    // Taken before the question is asked, so that a later change of `chosen` can't alter what is
    // restored.
    const version = this.chosen;
    if (!version) return;
    const isWanted = await showConfirmDialog({
      heading: "Restore this ink version?",
      message: "The current ink is kept in History, so this restore can itself be undone from History.",
      confirmText: "Restore",
      danger: false,
    });
    if (!isWanted || this.shell.isClosed()) return;
    this.restore.disabled = true;
    try {
      // A false answer leaves the dialog open, with the button usable again and no toast.
      if (!(await restoreAgreedVersion(this.data, this.noteId, version.filename))) {
        this.restore.disabled = false;
        return;
      }
      showToast({ message: "Ink version restored." });
      this.clearPreview();
      this.shell.close();
    } catch (error) {
      this.restore.disabled = false;
      showToast({ message: failureMessage("The ink version could not be restored.", error) });
    }
  }

  private async startAnew(): Promise<void> {
    const isWanted = await showConfirmDialog({
      heading: "Start an empty page?",
      message:
        "The file with this note's handwriting is missing. If another program is still bringing it, wait for that instead.",
      confirmText: "Start an empty page",
      danger: false,
    });
    if (!isWanted || this.shell.isClosed()) return;
    try {
      await this.data.startEmptyInk(this.noteId);
      this.clearPreview();
      this.shell.close();
    } catch (error) {
      showToast({ message: `The page could not be started: ${messageOf(error)}` });
    }
  }

  /**
   * Can be called repeatedly, as the field is emptied after the surface is destroyed. Text in the
   * pane is left to the caller.
   */
  private clearPreview(): void {
    this.surface?.destroy();
    this.surface = null;
  }
}

function localTime(timestamp: string): string {
  const date = new Date(timestamp);
  // An unreadable timestamp is shown as it is stored, instead of as "Invalid Date".
  if (Number.isNaN(date.getTime())) return timestamp;
  return date.toLocaleString(undefined, { dateStyle: "medium", timeStyle: "short" });
}
