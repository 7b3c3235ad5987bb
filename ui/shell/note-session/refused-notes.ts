import { messageOf } from "../../../shared/error-message";
import type { VaultDataLayer } from "../../vault/data-layer/internals";
import {
  ACTIVE_VAULT_KEY,
  type DeviceStore,
  REFUSED_NOTES_KEY_PREFIX,
  readDeviceKey,
  writeDeviceKey,
} from "../../vault/startup/device-keys";
import { showToast } from "../kit/toast";

/** The notes of the open vault whose files didn't take their last words. Their History has them, also after a crash. */
export class RefusedNotes {
  constructor(private readonly store: () => DeviceStore) {}

  add(noteId: string): void {
    const notes = this.read();
    if (!notes.includes(noteId)) this.write([...notes, noteId]);
  }

  /** The note's file has all of its text. */
  remove(noteId: string): void {
    const notes = this.read();
    if (notes.includes(noteId)) this.write(notes.filter((other) => other !== noteId));
  }

  /** Those that are left from an earlier start. Nobody hears of them twice. */
  take(): readonly string[] {
    const notes = this.read();
    if (notes.length > 0) this.write([]);
    return notes;
  }

  private read(): readonly string[] {
    try {
      const notes: unknown = JSON.parse(readDeviceKey(this.store(), this.key()) ?? "[]");
      return Array.isArray(notes) ? notes.map(String) : [];
    } catch {
      return [];
    }
  }

  private write(notes: readonly string[]): void {
    writeDeviceKey(this.store(), this.key(), notes.length > 0 ? JSON.stringify(notes) : null);
  }

  private key(): string {
    return REFUSED_NOTES_KEY_PREFIX + (readDeviceKey(this.store(), ACTIVE_VAULT_KEY) ?? "");
  }
}

type NotesWithHistory = Pick<VaultDataLayer, "getVersions" | "getFile" | "restoreVersion" | "restoreTrashEntry">;

/** Offers the words that an earlier start couldn't write. */
export async function offerRefusedWords(
  notes: readonly string[],
  data: NotesWithHistory,
  open: (noteId: string) => void,
): Promise<void> {
  for (const id of notes) {
    const version = (await data.getVersions(id)).find(({ source }) => source === "unsaved");
    if (!version) continue;
    const name = data.getFile(id)?.title;
    const restore = async () => {
      try {
        if (data.getFile(id)) await data.restoreVersion(id, version.filename);
        else await data.restoreTrashEntry({ kind: "orphan-version", id });
        open(id);
      } catch (error) {
        showToast({ message: `The words could not be written: ${messageOf(error)}`, duration: 0 });
      }
    };
    showToast({
      message: name
        ? `What you typed last into “${name}” was not saved in its file. Its History has it.`
        : "A note that you wrote in has lost its file. Its text is kept.",
      action: { label: name ? "Write it into the note" : "Bring it back", onClick: () => void restore() },
      duration: 0,
    });
  }
}
