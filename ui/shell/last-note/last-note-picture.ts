import { EditorView } from "@codemirror/view";
import { PANE_NOTE_ATTRIBUTE } from "../../editor/pane/pane-frame";
import { commitTypedValues } from "../../editor/properties/focused-control";
import { buildElement } from "../../kit/build-element";
import { takeFirstKeys } from "../../kit/startup/first-keys";
import { removeFirstWords } from "../../kit/startup/first-words";
import { SHOW_HINT_FROM_MS, STARTUP_STAGE_LABELS, type StartupTracker } from "../../kit/startup/startup-tracker";
import { showToast } from "../../kit/toast";
import { parseColumnsDocument } from "../../note/structure/columns-document";
import { type NoteSource, noteSourceOf, recordOfSource } from "../../vault/index/note-source";
import { type KeptWords, type TypedAhead, withKeptWords } from "./kept-words";
import type { LastNote } from "./last-note";
import { buildNotePage } from "./note-page";
import { focusCell, focusedCell, followComposition, handOver } from "./typed-ahead";

/** The note's own editor is there soon after its page, or something else is shown. */
const PATIENCE_MS = 2000;
/** With words to hand over, a note that loads slowly is worth the wait. */
const PATIENCE_WITH_WORDS_MS = 15_000;
/** Frames don't come while the window is hidden, and the words must not wait for them. */
const LOOK_MS = 10;

export interface PicturePorts {
  readonly startup: Pick<StartupTracker, "subscribe">;
  /** The element that will hold the note's own page. */
  findPage(): HTMLElement | null;
  /** Has what is typed until the note itself has it. */
  readonly kept: Pick<KeptWords, "keep" | "takenOver" | "putIn" | "forget">;
}

/** A note's file, if it still holds that note and everybody may read it. Columns have editors that need the vault. */
export function readableSource({ noteId, path }: Pick<LastNote, "noteId" | "path">, bytes: Uint8Array) {
  const source = noteSourceOf(bytes, { size: bytes.length, modifiedAt: 0, hash: "" });
  const record = recordOfSource(path, source);
  const isReadable = "note" in record && record.note.id === noteId && !record.note.locked;
  return isReadable && parseColumnsDocument(source.body).regions.length === 0 ? source : null;
}

/**
 * Shows the text of a note until its own editor is there. It can be read and written: what is typed goes into the note
 * as soon as its own editor can take it.
 */
export class LastNotePicture {
  private readonly main: HTMLElement;
  private readonly root: HTMLElement;
  private readonly status = buildElement("div", { class: "last-note-status", role: "status" });
  private readonly editor;
  private readonly before: string;
  private readonly isComposing: () => boolean;
  private readonly ending: Promise<void>;
  private tellEnd = () => {};
  private stopFollowing = () => {};
  private waitingSince: number | null = null;
  private readonly hanging: ReturnType<typeof setTimeout>;

  constructor(
    private readonly note: LastNote,
    source: NoteSource,
    private readonly ports: PicturePorts,
    /** What an earlier start has taken for this note, and didn't live to write. */
    left: TypedAhead | null = null,
  ) {
    const { root, main, editor } = buildNotePage(note, source, () => this.changed());
    root.append(this.status);
    this.root = root;
    this.main = main;
    this.editor = editor;
    // Nobody should take it for the note's own text, which may already be there behind it.
    this.editor.getView().contentDOM.setAttribute("aria-label", `Text of ${note.heading}`);
    this.before = this.editor.getContent();
    if (left) {
      this.editor.setContent(withKeptWords(left, this.before));
      this.changed();
    }
    this.ending = new Promise((resolve) => {
      this.tellEnd = resolve;
    });
    this.isComposing = followComposition(this.root);
    for (const type of ["paste", "drop"] as const) this.root.addEventListener(type, refuseFiles, { capture: true });
    document.body.append(this.root);
    removeFirstWords();
    if (takeFirstKeys(!this.editor.getView().state.readOnly)) this.editor.focus();
    // The sign of a start that hangs tells what one can do. It lies behind this text.
    this.hanging = setTimeout(() => !this.hasWords() && this.end(null), SHOW_HINT_FROM_MS);
    this.stopFollowing = ports.startup.subscribe(({ status, stage }) => {
      if (status === "failed") this.end(null);
      else if (status === "ready") void this.giveWay();
      else if (!this.hasWords()) this.showStatus(STARTUP_STAGE_LABELS[stage]);
    });
  }

  /** Resolves when nothing typed is left here. */
  whenHandedOver(): Promise<void> {
    commitTypedValues();
    if (this.hasWords() || this.isComposing()) return this.ending;
    // Nobody waits for what would be typed from now on.
    this.editor.setReadOnly(true);
    return Promise.resolve();
  }

  private hasWords(): boolean {
    return this.editor.getContent() !== this.before;
  }

  private changed(): void {
    this.ports.kept.keep(this.before, this.editor.getContent());
    this.showStatus("What you type is written as soon as the vault is open.");
  }

  private showStatus(text: string): void {
    if (this.status.textContent !== text) this.status.textContent = text;
  }

  /** Resolves once the note's own editor could take over, or when that isn't worth waiting for any longer. */
  async whenReplaceable(): Promise<void> {
    this.waitingSince ??= performance.now();
    while (!this.findOwnEditor() && !this.isTooLate()) await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
  }

  private async giveWay(): Promise<void> {
    if (this.findOwnEditor() === null) await this.whenReplaceable();
    while (this.findOwnEditor() && this.isComposing()) await new Promise((resolve) => setTimeout(resolve, LOOK_MS));
    this.end(this.findOwnEditor());
  }

  private findOwnEditor(): EditorView | null {
    const pane = this.findPane();
    const element = pane?.querySelector<HTMLElement>(".editor-pane-text > .cm-editor");
    return element && this.showsNote(pane) ? EditorView.findFromDOM(element) : null;
  }

  private findPane(): Element | null | undefined {
    return this.ports.findPage()?.querySelector(`[${PANE_NOTE_ATTRIBUTE}]`);
  }

  /** The person may have opened another note there, which must neither wait nor get the words. */
  private showsNote(pane: Element | null | undefined): boolean {
    return pane?.getAttribute(PANE_NOTE_ATTRIBUTE) === this.note.noteId;
  }

  private isTooLate(): boolean {
    const pane = this.findPane();
    const page = this.ports.findPage();
    // Whoever has gone to another page, such as handwriting, must not write into this text.
    const isOtherPage = page?.dataset["page"] !== undefined && page.dataset["page"] !== "notes";
    if (isOtherPage || (pane && !this.showsNote(pane))) return true;
    const isLoading = pane || page?.childElementCount === 0;
    const patience = isLoading && this.hasWords() ? PATIENCE_WITH_WORDS_MS : PATIENCE_MS;
    return performance.now() > (this.waitingSince ?? 0) + patience;
  }

  private end(own: EditorView | null): void {
    clearTimeout(this.hanging);
    this.stopFollowing();
    const hadFocus = this.root.contains(document.activeElement);
    const cell = hadFocus ? focusedCell(this.editor.getView()) : null;
    if (hadFocus) commitTypedValues();
    const hasWords = this.hasWords();
    const isTaken = own !== null && (hasWords || hadFocus) && this.tryToHandOver(own);
    const page = own?.dom.closest(".editor-pane-main");
    if (page) page.scrollTop = this.main.scrollTop;
    if (hadFocus) own?.focus();
    if (own && cell) focusCell(own, cell);
    this.editor.destroy();
    this.root.remove();
    const { kept } = this.ports;
    void (!hasWords ? kept.forget() : isTaken ? kept.takenOver() : kept.putIn()).finally(this.tellEnd);
  }

  private tryToHandOver(own: EditorView): boolean {
    try {
      return handOver(this.before, this.editor.getView(), own);
    } catch (error) {
      console.error("[shell] What was typed ahead could not be handed over:", error);
      return false;
    }
  }
}

/** Only the open vault can keep files. Text that comes with a picture of it is pasted. */
function refuseFiles(event: ClipboardEvent | DragEvent): void {
  const transfer = "clipboardData" in event ? event.clipboardData : event.dataTransfer;
  if (!transfer?.files.length || transfer.getData("text/plain").trim() !== "") return;
  event.preventDefault();
  event.stopPropagation();
  showToast({ message: "Pictures and files can be added once the vault is open. Please try again then." });
}
