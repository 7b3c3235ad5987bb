import { diffTextToEdits } from "../note/text/diff-text";
import { liveBodyText } from "../vault/live/file-bytes";
import type { NoteSessionPorts } from "./ports";
import type { NoteSessionIdentity } from "./records";

/** By then, everybody has heard of what happened to the file while the note was still open. */
const WATCH_MS = 60_000;

type Ports = Pick<
  NoteSessionPorts,
  "watchFileBackedNote" | "keepNoteVersion" | "isNoteLocked" | "setTimer" | "clearTimer"
>;

/**
 * Keeps an eye on the files of notes that have just been closed. Another program may write over one that it had open, too,
 * and what was typed here has to be in History then, as with an open note.
 */
export class ClosedNotes {
  private readonly endings = new Set<() => void>();

  constructor(private readonly ports: Ports) {}

  /** `text` is what the file holds. */
  watch(identity: NoteSessionIdentity, text: string): void {
    const { ports } = this;
    const { noteId } = identity;
    const wasLocked = ports.isNoteLocked(noteId, identity);
    const end = () => {
      if (!this.endings.delete(end)) return;
      ports.clearTimer(timer);
      stop();
    };
    const stop = ports.watchFileBackedNote(
      noteId,
      (note, { internal = false } = {}) => {
        // What this application replaces is in History, and what was written before a lock goes with it.
        if (internal || ports.isNoteLocked(noteId, identity) !== wasLocked) return end();
        if (note && typeof note.content !== "string") return;
        const written = note ? liveBodyText(note.content!) : "";
        if (diffTextToEdits(text, written).every(({ removed }) => removed.trim() === "")) return;
        end();
        const lost = note ? { text, replacedBy: written } : { text };
        ports.keepNoteVersion(noteId, lost, identity).catch((error: unknown) => {
          console.warn("What another program has overwritten could not be kept:", error);
        });
      },
      identity,
    );
    const timer = ports.setTimer(end, WATCH_MS);
    this.endings.add(end);
  }

  clear(): void {
    for (const end of [...this.endings]) end();
  }
}
