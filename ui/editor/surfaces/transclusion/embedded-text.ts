import { Compartment, EditorState, type Extension, StateEffect, Transaction } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { buildElement } from "../../../shell/kit/build-element";
import { createButton } from "../../../shell/kit/controls";
import { showToast } from "../../../shell/kit/toast";
import { mergeBodies } from "../../../shell/note-session/merge-bodies";
import type { TransclusionTarget } from "../../kit/images/image-markup";
import { programmaticChange } from "../../kit/read-only";
import { documentText } from "../../kit/structure/document-text";
import type { NoteProjection, ProjectionSnapshot } from "../projection/contracts";
import { ProjectionMutationCommittedError } from "../projection/errors";
import { singleReplacementChange } from "./single-replacement";
import { transclusionMessage } from "./transclusion-message";

export interface EmbeddedTextOptions {
  /** Shows the state, in classes and attributes. */
  readonly card: HTMLElement;
  readonly parent: HTMLElement;
  readonly projection: NoteProjection;
  readonly reference: TransclusionTarget;
  readonly title: string;
  /** What the editor is made of. */
  readonly extensions: Extension;
  readonly isHostReadOnly: boolean;
  /** The text has another height now. */
  readonly onResize: () => void;
}

const editRefused = StateEffect.define<null>();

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
  /** The note refused what was typed, so the only copy of it is this editor's. */
  private isUnsaved = false;
  private isLocked = true;
  private isApplying = false;

  constructor(private readonly options: EmbeddedTextOptions) {
    const { parent, projection, title, extensions, onResize } = options;
    this.isHostReadOnly = options.isHostReadOnly;
    const { text = "" } = projection.getCurrent();
    this.view = new EditorView({
      parent: this.host,
      state: EditorState.create({
        doc: text,
        extensions: [
          this.access.of(accessExtensions(true)),
          EditorState.lineSeparator.of("\n"),
          extensions,
          EditorView.editorAttributes.of({ class: "note-text--grows" }),
          EditorView.contentAttributes.of({ "aria-label": `Embedded text of ${title}` }),
          this.keepPart,
          EditorView.updateListener.of(({ docChanged, heightChanged, transactions }) => {
            if (transactions.some(({ effects }) => effects.some((effect) => effect.is(editRefused))))
              this.tellRefusal();
            else if (docChanged && !this.isApplying) this.save();
            if (heightChanged) onResize();
          }),
        ],
      }),
    });
    parent.replaceChildren(this.host, this.message, this.notice, this.saving);
    this.endings = [
      projection.subscribe((snapshot) => this.apply(snapshot)),
      projection.subscribePersistence(({ status }) => this.tellSaving(status === "error")),
    ];
  }

  private isHostReadOnly: boolean;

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

  /** An edit after which the part would be another one would take the text from under the caret. */
  private readonly keepPart = EditorState.transactionFilter.of((transaction) => {
    const isOwn = transaction.docChanged && transaction.annotation(programmaticChange) !== true;
    if (
      !isOwn ||
      transaction.startState.readOnly ||
      this.options.projection.canHold(documentText(transaction.newDoc))
    ) {
      return transaction;
    }
    return { effects: editRefused.of(null) };
  });

  private apply(snapshot: ProjectionSnapshot): void {
    const { card, reference } = this.options;
    const { resolution, readOnly } = snapshot;
    const isResolved = resolution.status === "resolved";
    const isLocked = readOnly || this.isHostReadOnly;
    const typed = documentText(this.view.state.doc);
    let wanted = this.isUnsaved ? typed : (this.known ?? typed);
    if (snapshot.text !== undefined) {
      wanted = this.isUnsaved ? mergeBodies(this.known ?? "", typed, snapshot.text) : snapshot.text;
      this.known = snapshot.text;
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

    const changes = singleReplacementChange(typed, wanted);
    const isFlipped = isLocked !== this.isLocked;
    this.isLocked = isLocked;
    if (!changes && !isFlipped) return;
    this.isApplying = true;
    try {
      this.view.dispatch({
        ...(changes && { changes }),
        ...(isFlipped && { effects: this.access.reconfigure(accessExtensions(isLocked)) }),
        annotations: [programmaticChange.of(true), Transaction.addToHistory.of(false)],
      });
    } finally {
      this.isApplying = false;
    }
  }

  private save(): void {
    const wasUnsaved = this.isUnsaved;
    const text = documentText(this.view.state.doc);
    this.isUnsaved = false;
    try {
      this.options.projection.replace(text);
    } catch (error) {
      if (!(error instanceof ProjectionMutationCommittedError)) {
        this.isUnsaved = true;
        console.error("What was typed in an embed could not be written:", error);
        const retry = createButton({ label: "Try again", small: true, onClick: () => this.save() });
        if (!wasUnsaved) this.tell("What you typed here isn't in the note yet. ", retry);
        return;
      }
    }
    this.notice.hidden = true;
  }

  private tellRefusal(): void {
    const { title } = this.options;
    this.tell(`This change reaches beyond the part that is shown here. Open “${title}” to make it.`);
  }

  private tell(...content: (Node | string)[]): void {
    this.notice.replaceChildren(...content);
    this.notice.hidden = false;
    this.options.onResize();
  }

  private tellSaving(hasFailed: boolean): void {
    if (this.saving.hidden === !hasFailed) return;
    const { title, projection, onResize } = this.options;
    const retry = createButton({
      label: "Try again",
      small: true,
      // Another failure shows in the same place.
      onClick: () => void projection.flushPersistence().catch(() => {}),
    });
    this.saving.replaceChildren(`“${title}” could not be saved. Its text is kept while this window is open. `, retry);
    this.saving.hidden = !hasFailed;
    onResize();
  }

  private offerUnsavedText(): void {
    const text = documentText(this.view.state.doc);
    showToast({
      message: `What you typed in the embed of “${this.options.title}” could not be saved.`,
      action: { label: "Copy text", onClick: () => void navigator.clipboard.writeText(text) },
      duration: 0,
    });
  }
}

function accessExtensions(isLocked: boolean): Extension {
  return [EditorState.readOnly.of(isLocked), EditorView.editable.of(!isLocked)];
}
