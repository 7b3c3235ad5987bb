import { Compartment, EditorState, type Extension, Transaction } from "@codemirror/state";
import { EditorView, keymap } from "@codemirror/view";
import type { Text as SharedText } from "yjs";
import { buildElement } from "../../../kit/build-element";
import { createButton } from "../../../kit/controls";
import { copyTextAction } from "../../../kit/copy-text-action";
import { showToast } from "../../../kit/toast";
import { diffTextToEdits } from "../../../note/text/diff-text";
import { classifyAcquisitionError } from "../../../note-session/classify-error";
import { NoteSessionAcquisitionError } from "../../../note-session/errors";
import { blankBehind, mergeBodies } from "../../../note-session/merge-bodies";
import type { TransclusionTarget } from "../../kit/images/image-markup";
import { programmaticChange } from "../../kit/read-only";
import { documentText } from "../../kit/structure/document-text";
import { touchesComposed } from "../../note-editor/shared-text-sync";
import { isAtEdge } from "../../note-editor/tables/cell-editor";
import type { NoteProjection, ProjectionSnapshot } from "../projection/contracts";
import { ProjectionMutationCommittedError } from "../projection/errors";
import { transclusionMessage } from "./transclusion-message";

export interface EmbeddedTextOptions {
  /** Shows the state, in classes and attributes. */
  readonly card: HTMLElement;
  readonly parent: HTMLElement;
  readonly projection: NoteProjection;
  readonly reference: TransclusionTarget;
  readonly title: string;
  readonly caret: number;
  /** What the editor is made of. */
  readonly extensions: Extension;
  /** Tags what is written into the part, for its undo. */
  readonly origin: object;
  readonly isHostReadOnly: boolean;
  /** The caret leaves the embed: to the line above or below, or to that of them on whose side it was before. */
  readonly onLeave: (direction: "up" | "down" | "back") => boolean;
  /** The text has another height now. */
  readonly onResize: () => void;
}

/** The text that an embed's editor edits directly: that of a whole note. Parts are written back by the projection. */
export function sharedTextOf({ descriptor, ytext }: NoteProjection): SharedText | null {
  return (descriptor.kind === "whole" && ytext) || null;
}

/** The editor inside an embed, kept in step with the part of the note that it shows. */
export class EmbeddedText {
  readonly view: EditorView;
  private readonly host = buildElement("div", { class: "cm-transclusion-text" });
  private readonly message = buildElement("div", { class: "cm-transclusion-message", role: "status", hidden: true });
  private readonly notice = buildElement("div", { class: "cm-transclusion-notice", role: "status", hidden: true });
  private readonly saving = buildElement("div", { class: "cm-transclusion-notice", role: "status", hidden: true });
  private readonly access = new Compartment();
  private readonly endings: (() => void)[];
  /** The last text that the note held here; null until the part was found. */
  private known: string | null = null;
  /**
   * What stood here as the note last got it, while others have written where an input method composes a word: drawn then, the
   * word would stand there twice. Null while this editor shows what the note has.
   */
  private behind: string | null = null;
  /** The note refused what was typed, so the only copy of it is this editor's. */
  private isUnsaved = false;
  /** Ends the hold on the text that is being written in. */
  private letGo: (() => void) | null = null;
  private hasWritten = false;
  private failureTold = "";
  private isLocked = true;
  private isApplying = false;
  private isHostReadOnly: boolean;
  private readonly isShared: boolean;

  constructor(private readonly options: EmbeddedTextOptions) {
    const { parent, projection, title, caret, extensions, onLeave, onResize } = options;
    this.isShared = sharedTextOf(projection) !== null;
    this.isHostReadOnly = options.isHostReadOnly;
    const text = textWithoutSeparator(projection.getCurrent()) ?? "";
    this.view = new EditorView({
      parent: this.host,
      state: EditorState.create({
        doc: text,
        selection: { anchor: Math.min(caret, text.length) },
        extensions: [
          this.access.of(accessExtensions(true)),
          EditorState.lineSeparator.of("\n"),
          EditorView.contentAttributes.of({ "aria-label": `Embedded text of ${title}` }),
          extensions,
          keymap.of([
            { key: "ArrowUp", run: (view) => isAtEdge(view, false) && onLeave("up") },
            { key: "ArrowDown", run: (view) => isAtEdge(view, true) && onLeave("down") },
            { key: "Escape", run: () => onLeave("back") },
          ]),
          EditorView.editorAttributes.of({ class: "note-text--grows" }),
          EditorView.updateListener.of(({ docChanged, focusChanged, heightChanged, view }) => {
            const isEdited = docChanged && !this.isApplying && !this.isShared;
            if (isEdited) this.save();
            // Its heading may get another name before the first word.
            if (focusChanged && view.hasFocus && !this.isShared) this.letGo ??= projection.holdRange();
            // A box can be ticked without the focus.
            if (isEdited || focusChanged) this.endWriting();
            if (heightChanged) onResize();
          }),
        ],
      }),
    });
    parent.replaceChildren(this.host, this.message, this.notice, this.saving);
    // The editor reads what was composed once this event is over.
    const drawHeld = () => setTimeout(() => this.behind !== null && this.apply(projection.getCurrent()));
    this.view.contentDOM.addEventListener("compositionend", drawHeld);
    this.endings = [
      () => this.view.contentDOM.removeEventListener("compositionend", drawHeld),
      projection.subscribe((snapshot) => this.apply(snapshot)),
      projection.subscribePersistence(({ error, lastSaveFailed }) => {
        // While somebody types on, the last failure still holds.
        if (error || !lastSaveFailed) this.tellSaving(error);
      }),
    ];
  }

  getCaret(): number {
    return this.view.state.selection.main.head;
  }

  tellDeleted(): void {
    this.tellSaving(new NoteSessionAcquisitionError("missing-note", null));
  }

  /** Who only reads a note doesn't change another one through it. */
  setHostReadOnly(readOnly: boolean): void {
    this.isHostReadOnly = readOnly;
    this.apply(this.options.projection.getCurrent());
  }

  destroy(): void {
    if (this.isUnsaved) this.save();
    for (const end of this.endings) end();
    if (this.isUnsaved) this.offerUnsavedText();
    this.view.destroy();
  }

  private apply(snapshot: ProjectionSnapshot): void {
    const { card, reference } = this.options;
    const { resolution, readOnly } = snapshot;
    const isResolved = resolution.status === "resolved";
    const isLocked = readOnly || this.isHostReadOnly;
    const typed = documentText(this.view.state.doc);
    let wanted = this.isUnsaved ? typed : (this.known ?? typed);
    const text = textWithoutSeparator(snapshot);
    const base = this.behind ?? (this.isUnsaved ? (this.known ?? "") : typed);
    if (text !== null) {
      wanted = mergeBodies(base, typed, text);
      this.known = text;
      // A blank before an anchor isn't kept, but a word is about to follow it.
      if (snapshot.text !== text) wanted += blankBehind(text, typed);
    }

    card.dataset.projectionState = resolution.status;
    if (resolution.reason) card.dataset.projectionReason = resolution.reason;
    else delete card.dataset.projectionReason;
    card.classList.toggle("cm-transclusion-unresolved", !isResolved);
    card.classList.toggle("cm-transclusion-read-only", isLocked);
    card.setAttribute("aria-readonly", String(isLocked));
    this.host.hidden = this.known === null;
    this.message.hidden = isResolved;
    if (!isResolved) this.message.textContent = transclusionMessage(reference, resolution);

    const { state, composing } = this.view;
    const edits = this.isShared ? [] : diffTextToEdits(typed, wanted);
    const changes = state.changes(
      edits.map(({ position, removed, inserted }) => {
        return { from: position, to: position + removed.length, insert: inserted };
      }),
    );
    const isHeld = composing && touchesComposed(state, changes);
    this.behind = isHeld ? base : null;
    const isChanged = !changes.empty && !isHeld;
    const isFlipped = isLocked !== this.isLocked;
    this.isLocked = isLocked;
    if (!isChanged && !isFlipped) return;
    this.isApplying = true;
    try {
      this.view.dispatch({
        ...(isChanged && { changes }),
        ...(isFlipped && { effects: this.access.reconfigure(accessExtensions(isLocked)) }),
        annotations: [programmaticChange.of(true), Transaction.addToHistory.of(false)],
      });
    } finally {
      this.isApplying = false;
    }
  }

  private save(): void {
    const wasUnsaved = this.isUnsaved;
    this.letGo ??= this.options.projection.holdRange();
    this.hasWritten = true;
    const typed = documentText(this.view.state.doc);
    const { behind } = this;
    const text = behind === null ? typed : mergeBodies(behind, typed, this.known ?? "");
    this.isUnsaved = false;
    if (behind !== null) this.behind = typed;
    try {
      this.options.projection.replace(text, { origin: this.options.origin });
    } catch (error) {
      if (!(error instanceof ProjectionMutationCommittedError)) {
        this.isUnsaved = true;
        this.behind = behind;
        console.error("What was typed in an embed could not be written:", error);
        const retry = createButton({ label: "Try again", small: true, onClick: () => this.save() });
        if (!wasUnsaved) this.tell("What you typed here isn't in the note yet. ", retry);
        return;
      }
    }
    this.notice.hidden = true;
  }

  /** Whoever has finished writing sees what the embed shows from now on. */
  private endWriting(): void {
    const { contentDOM, root } = this.view;
    // The window may have lost the focus, not the text.
    if (!this.letGo || root.activeElement === contentDOM) return;
    const written = this.known;
    this.letGo();
    this.letGo = null;
    const { hasWritten } = this;
    this.hasWritten = false;
    const { resolution } = this.options.projection.getCurrent();
    if (!hasWritten || resolution.status !== "resolved" || this.known === written) return;
    this.tell(`What you wrote goes beyond the part that is shown here. All of it is in “${this.options.title}”.`);
  }

  private tell(...content: (Node | string)[]): void {
    this.notice.replaceChildren(...content);
    this.notice.hidden = false;
    this.options.onResize();
  }

  private tellSaving(failure: Error | null): void {
    const isDeleted = failure !== null && classifyAcquisitionError(failure) === "missing-note";
    const { title, projection, onResize } = this.options;
    const what = isDeleted ? "was deleted" : "could not be saved";
    const message = failure ? `“${title}” ${what}. Its text is kept while this window is open. ` : "";
    if (message === this.failureTold) return;
    this.failureTold = message;
    const retry = createButton({
      label: isDeleted ? "Re-save" : "Try again",
      small: true,
      // Another failure shows in the same place.
      onClick: () => void (isDeleted ? projection.saveAnew() : projection.flushPersistence()).catch(() => {}),
    });
    this.saving.replaceChildren(message, retry);
    this.saving.hidden = failure === null;
    onResize();
  }

  private offerUnsavedText(): void {
    const text = documentText(this.view.state.doc);
    showToast({
      message: `What you typed in the embed of “${this.options.title}” could not be saved.`,
      action: copyTextAction(() => text),
      duration: 0,
    });
  }
}

/** The part without the blank that parts it from its anchor, behind which nobody means to write. */
function textWithoutSeparator({ text, resolution }: ProjectionSnapshot): string | null {
  if (text === undefined || resolution.status !== "resolved") return null;
  const rules = resolution.replacementRules;
  if (rules.kind === "direct" || rules.separator === "") return text;
  const lineEnd = rules.placement === "last-line" ? -1 : text.indexOf("\n");
  const end = lineEnd < 0 ? text.length : lineEnd;
  const line = text.slice(0, end);
  return line.endsWith(rules.separator) ? line.slice(0, -rules.separator.length) + text.slice(end) : text;
}

function accessExtensions(isLocked: boolean): Extension {
  return [EditorState.readOnly.of(isLocked), EditorView.editable.of(!isLocked)];
}
