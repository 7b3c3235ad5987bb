import type { Doc } from "yjs";
import { sameInFile } from "./file-backing";
import { MAX_LEFT_TEXTS } from "./limits";
import type { NoteSessionIdentity } from "./records";

interface LeftText {
  readonly ydoc: Doc;
  readonly identity: NoteSessionIdentity;
}

/**
 * The shared texts of the notes that were left last. Undo holds on to the text it was made in, so whoever comes back to
 * a note can still take back what was typed before.
 */
export class LeftTexts {
  /** The one left last stands last. */
  private readonly texts = new Map<string, LeftText>();

  constructor(private readonly isLocked: (noteId: string, identity: NoteSessionIdentity) => boolean) {}

  keep(key: string, text: LeftText): void {
    this.forget(key);
    this.texts.set(key, text);
    const [oldest] = this.texts.keys();
    if (this.texts.size > MAX_LEFT_TEXTS && oldest !== undefined) this.forget(oldest);
  }

  /** The text of a note that is opened again. Null when its file holds other words by now: undo would spoil them. */
  take(key: string, body: string): Doc | null {
    const ydoc = this.texts.get(key)?.ydoc;
    if (!ydoc || !sameInFile(ydoc.getText("body").toString(), body)) {
      this.forget(key);
      return null;
    }
    this.texts.delete(key);
    return ydoc;
  }

  /** Of notes that have been locked since they were left. */
  forgetLocked(): void {
    for (const [key, { identity }] of [...this.texts]) if (this.isLocked(identity.noteId, identity)) this.forget(key);
  }

  clear(): void {
    for (const key of [...this.texts.keys()]) this.forget(key);
  }

  private forget(key: string): void {
    this.texts.get(key)?.ydoc.destroy();
    this.texts.delete(key);
  }
}
