/*
 * Edits one note in a CodeMirror view and keeps view and file in step both ways. There is no view
 * until load has read the note. Typing then starts a timer that ends in save, while changes from
 * elsewhere come in through takeIn. Both compare with the text last known to be in the file, and
 * writes are chained so that they never overlap.
 */
import { defaultKeymap, history, historyKeymap } from "@codemirror/commands";
import { markdown, markdownLanguage } from "@codemirror/lang-markdown";
import { Annotation, EditorState } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import { buildElement } from "../../ui/shell/kit/build-element";
import { showToast } from "../../ui/shell/kit/toast";
import { saveBeforeLeaving } from "../../ui/shell/unsaved-input";
import type { VaultDataLayer } from "../../ui/vault/data-layer/internals";

const SAVE_DELAY_MS = 1000;
/**
 * Marks a transaction that brings in the file's text, so that the update listener doesn't schedule
 * a save for it.
 */
const fromDisk = Annotation.define<boolean>();

/** A note's text, saved into its file one second after the last key. */
export class NoteFileEditor {
  readonly element = buildElement("div", { class: "notes-editor" });
  /**
   * Goes along with each write, so that the change listener can tell this editor's own updates
   * from foreign ones.
   */
  private readonly origin = { origin: `notes-page:${crypto.randomUUID()}`, sessionId: crypto.randomUUID() };
  private view: EditorView | null = null;
  /** The text as the file has it. */
  private saved = "";
  private timer: ReturnType<typeof setTimeout> | undefined;
  private saving: Promise<void> = Promise.resolve();
  /**
   * Remembers a focus that was asked for before the view existed; load then carries it out.
   */
  private wantsFocus = false;
  private closed = false;
  private readonly stopListening: () => void;
  private readonly stopSaving: () => void;

  constructor(
    private readonly data: VaultDataLayer,
    readonly noteId: string,
  ) {
    this.stopListening = data.onVaultChange(({ changes }) => {
      const foreign = changes.some(({ id, origin, kind }) => {
        return id === noteId && kind === "updated" && origin !== this.origin.origin;
      });
      if (foreign) void this.takeIn();
    });
    this.stopSaving = saveBeforeLeaving(() => this.save());
  }

  async load(): Promise<void> {
    const note = await this.data.get(this.noteId).catch(() => null);
    // Closing during the read must not leave behind a view that nobody destroys.
    if (this.closed) return;
    if (!note) {
      this.element.replaceChildren(buildElement("p", { class: "kit-notice", text: "This note can't be read." }));
      return;
    }
    this.saved = note.content;
    this.view = new EditorView({
      parent: this.element,
      state: EditorState.create({
        doc: note.content,
        extensions: [
          history(),
          keymap.of([...defaultKeymap, ...historyKeymap]),
          markdown({ base: markdownLanguage }),
          EditorView.lineWrapping,
          EditorView.contentAttributes.of({ "aria-label": "Note text", spellcheck: "true" }),
          EditorView.updateListener.of(({ docChanged, transactions }) => {
            if (docChanged && !transactions.some((change) => change.annotation(fromDisk))) this.saveSoon();
          }),
        ],
      }),
    });
    if (this.wantsFocus) this.view.focus();
  }

  focus(): void {
    this.wantsFocus = true;
    this.view?.focus();
  }

  close(): void {
    this.closed = true;
    this.stopListening();
    // save copies the text before it returns, so it has to be called before the view is destroyed.
    // The hook for leaving stays until that write has settled.
    void this.save().finally(this.stopSaving);
    this.view?.destroy();
  }

  /** Resolves once everything typed so far is in the file. */
  save(): Promise<void> {
    clearTimeout(this.timer);
    const text = this.view?.state.sliceDoc();
    // A failed write must not block the next one, hence the catch. As saved only moves on after a
    // success, the same text is tried again at the next save.
    this.saving = this.saving
      .catch(() => {})
      .then(async () => {
        if (text === undefined || text === this.saved) return;
        await this.data.update(this.noteId, {}, text, "editor", this.origin);
        this.saved = text;
      });
    return this.saving;
  }

  private saveSoon(): void {
    // Each key starts the wait again: with keys at 0 and 600 ms, the text is saved at about 1600
    // ms.
    clearTimeout(this.timer);
    this.timer = setTimeout(() => {
      this.save().catch((error: unknown) => {
        showToast({ message: `The note could not be saved: ${error instanceof Error ? error.message : error}` });
      });
    }, SAVE_DELAY_MS);
  }

  /** Another program changed the file. What was typed here meanwhile stays, and the other text is in the history. */
  private async takeIn(): Promise<void> {
    // A write of our own may still be under way, and saved is only up to date once it has settled.
    await this.saving.catch(() => {});
    const note = await this.data.get(this.noteId).catch(() => null);
    const { view } = this;
    if (!note || !view || this.closed || note.content === this.saved) return;
    if (view.state.sliceDoc() !== this.saved) return;
    const before = this.saved;
    this.saved = note.content;
    view.dispatch({ changes: changedPart(before, note.content), annotations: fromDisk.of(true) });
  }
}

/** The one stretch in which two texts differ, so that caret and scrolling stay where they are. */
function changedPart(before: string, after: string): { from: number; to: number; insert: string } {
  const shorter = Math.min(before.length, after.length);
  let start = 0;
  while (start < shorter && before[start] === after[start]) start++;
  let end = 0;
  // The limit keeps the common end from overlapping the common start. From "aa" to "aaa", start is
  // 2 and end stays 0, which inserts one "a" at 2. From "abcd" to "abXd", the stretch from 2 to 3
  // becomes "X".
  while (end < shorter - start && before[before.length - 1 - end] === after[after.length - 1 - end]) end++;
  return { from: start, to: before.length - end, insert: after.slice(start, after.length - end) };
}
