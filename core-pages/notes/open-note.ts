import { followLinks } from "../../ui/editor/kit/interactions/follow-links";
import type { NoteEditorView } from "../../ui/editor/note-editor/contracts";
import { createEditor } from "../../ui/editor/note-editor/create-editor";
import { buildElement } from "../../ui/shell/kit/build-element";
import { createButton } from "../../ui/shell/kit/controls";
import type { NoteSessionLease } from "../../ui/shell/note-session/lease";
import { acquireNoteSession } from "../../ui/shell/note-session/note-sessions";

/** One note in an editor. The note's session saves what is typed, and brings what others write. */
export class OpenNote {
  readonly element = buildElement("div", { class: "notes-editor" });
  private readonly problem = buildElement("div", {
    class: "kit-notice kit-notice--warning",
    role: "alert",
    hidden: true,
  });
  private readonly closing = new AbortController();
  private lease: NoteSessionLease | null = null;
  private editor: NoteEditorView | null = null;
  private wantsFocus = false;

  constructor(readonly noteId: string) {
    this.element.append(this.problem);
    followLinks(this.element);
    void this.open();
  }

  focus(): void {
    this.wantsFocus = true;
    this.editor?.focus();
  }

  close(): void {
    this.closing.abort();
    this.editor?.destroy();
    void this.lease?.release();
  }

  private async open(): Promise<void> {
    const { signal } = this.closing;
    let lease: NoteSessionLease;
    try {
      lease = await acquireNoteSession(this.noteId, { signal });
    } catch (error) {
      if (!signal.aborted) this.showProblem(`This note can't be opened. ${messageOf(error)}`);
      return;
    }
    if (signal.aborted) return;
    this.lease = lease;
    this.editor = createEditor({
      el: this.element,
      noteId: this.noteId,
      ...(lease.ytext ? { ytext: lease.ytext } : { content: lease.getCurrent().body }),
    });
    lease.subscribeAuthority(({ readOnly }) => this.editor?.setReadOnly(readOnly));
    lease.subscribePersistence(({ error }) => {
      if (error) this.showProblem(`The note could not be saved. ${messageOf(error)}`, () => lease.flushPersistence());
      else this.problem.hidden = true;
    });
    if (this.wantsFocus) this.editor.focus();
  }

  private showProblem(text: string, retry?: () => Promise<unknown>): void {
    this.problem.replaceChildren(text);
    if (retry) {
      this.problem.append(
        " ",
        createButton({ label: "Try again", small: true, onClick: () => void retry().catch(() => {}) }),
      );
    }
    this.problem.hidden = false;
  }
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
