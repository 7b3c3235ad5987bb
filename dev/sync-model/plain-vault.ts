/*
 * Gives sync a vault directly on a file system, with replaced files put aside as numbered copies
 * and notes found by reading them one after another. Work on the same paths goes through one
 * shared set of queues.
 */
import { isHiddenVaultPath, isMarkdownPath } from "../../shared/fs/paths";
import type { IVaultFs } from "../../shared/fs/types";
import { WriteQueues } from "../../shared/write-queues";
import type { ReplacedFile, SharedBodyAccess, SyncedPathChange, SyncedVault } from "../../ui/records/sync/synced-vault";
import { noteIdIn } from "../../ui/sync/apply/note-identity";
import { readOrNull } from "../../ui/vault/data-layer/writing/vault-documents";

const KEPT_FOLDER = ".quimbel/trash/sync";

/** A vault without an index, in which nobody has a note open. */
export class PlainVault implements SyncedVault {
  private readonly turns = new WriteQueues();

  constructor(readonly fs: IVaultFs) {}

  inTurn<T>(paths: readonly string[], work: (open: ReadonlyMap<string, SharedBodyAccess>) => Promise<T>): Promise<T> {
    // Whoever wants several takes them in one order, so that no two wait for each other.
    const ordered = [...new Set(paths)].sort();
    // Turns are nested: for b, a, b it enters the queue of a, then that of b inside it, and only
    // then runs the work. Without paths, the work runs at once.
    const take = (index: number): Promise<T> =>
      index === ordered.length ? work(new Map()) : this.turns.run(ordered[index]!, () => take(index + 1));
    return take(0);
  }

  async keep({ path, bytes, onKept }: ReplacedFile): Promise<void> {
    for (let count = 1; ; count += 1) {
      // "F/A.md" becomes "1 f a.md". Different paths can give one name, so the count rises until a
      // name is free. Cutting from the front keeps the extension.
      const copy = `${KEPT_FOLDER}/${count} ${path.replaceAll("/", " ").toLowerCase().slice(-200)}`;
      if (await this.fs.stat(copy)) continue;
      await this.fs.writeNew(copy, bytes);
      // Runs only once the copy is written; if writing fails, it is not called.
      return onKept?.();
    }
  }

  isOwnWrite(): boolean {
    return true;
  }

  async placeOf(noteId: string): Promise<string | null> {
    for await (const { path, kind } of this.fs.walk("")) {
      const isNote = kind === "file" && isMarkdownPath(path) && !isHiddenVaultPath(path);
      const bytes = isNote ? await readOrNull(this.fs, path) : null;
      if (bytes && noteIdIn(path, bytes) === noteId) return path;
    }
    return null;
  }

  async changed(_changes: readonly SyncedPathChange[]): Promise<void> {}
}
