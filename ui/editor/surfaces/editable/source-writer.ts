import { copyTextAction } from "../../../kit/copy-text-action";
import { showToast } from "../../../kit/toast";
import { mergeBodies } from "../../../note-session/merge-bodies";
import type { EditableSource } from "./contracts";

/**
 * Writes what is typed into a source. What the source refuses is kept and written with the next key, on request,
 * and at the end.
 */
export class SourceWriter {
  /** True while the source hears of a text that its editor has already. */
  isWriting = false;
  private unsaved: string | null = null;
  private dismissNotice: (() => void) | null = null;

  constructor(
    private readonly source: EditableSource,
    /** The last text that the source was known to hold. */
    private base: string,
    /** Hears that a kept text has found its way after all. */
    private readonly onSaved: () => void,
  ) {}

  get hasUnsaved(): boolean {
    return this.unsaved !== null;
  }

  retry(): void {
    if (this.unsaved === null) return;
    this.write(this.unsaved);
    if (this.unsaved === null) this.onSaved();
  }

  write(text: string): void {
    this.unsaved = text;
    this.isWriting = true;
    let result: unknown;
    try {
      result = this.source.replace ? this.source.replace(text) : this.source.replaceBody?.(text);
    } catch (error) {
      this.settle(text, error);
      return;
    } finally {
      this.isWriting = false;
    }
    if (result instanceof Promise) {
      result.then(
        () => this.settle(text),
        (error) => this.settle(text, error),
      );
    } else this.settle(text);
  }

  /** The text to show when the source has another one: with what it refused, where there is such. */
  join(text: string): string {
    const { unsaved, base } = this;
    this.base = text;
    if (unsaved === null || this.isWriting) return text;
    this.unsaved = mergeBodies(base, unsaved, text);
    return this.unsaved;
  }

  /** Tries once more before the source is let go, and offers what still can't be written. */
  end(): void {
    this.retry();
    this.dismissNotice?.();
    const text = this.unsaved;
    if (text === null) return;
    showToast({
      message: "What you typed could not be saved.",
      action: copyTextAction(() => text),
      duration: 0,
    });
  }

  private settle(text: string, error?: unknown): void {
    const isSaved = error === undefined || (error as { committed?: unknown } | null)?.committed === true;
    if (isSaved) {
      this.base = text;
      // A later key may have been refused meanwhile.
      if (this.unsaved !== text) return;
      this.unsaved = null;
      this.dismissNotice?.();
      return;
    }
    console.error("What was typed could not be written:", error);
    if (!this.dismissNotice) this.tell();
  }

  private tell(): void {
    const dismiss = showToast({
      message: "What you typed isn't saved yet. It is kept here.",
      action: {
        label: "Try again",
        onClick: () => {
          this.dismissNotice = null;
          this.retry();
        },
      },
      duration: 0,
      onDismiss: () => {
        if (this.dismissNotice === dismiss) this.dismissNotice = null;
      },
    });
    this.dismissNotice = dismiss;
  }
}
