/*
 * Recomputes the recent days of one habit from its file and patches them into the stored record.
 * The file's state is compared before and after the read, and the record is checked again after
 * the waits, so a change on either side ends in an error and not in a stale patch. A file whose
 * hash differs from the indexed one goes through a reindex instead.
 */
import type { IVaultFs } from "../../../shared/fs/types";
import { noteTypeOf } from "../../note/types/type-names";
import { recordAffectedType } from "./change-batch";
import type { IndexChangeBatch } from "./changes";
import { deriveHabitFields } from "./habit-fields";
import type { IndexInternals } from "./internals";
import { readNoteSource } from "./note-source";
import { notePath } from "./path-rules";
import type { ActiveCheck } from "./ports";
import type { NoteMeta } from "./records";
import { reindexPaths } from "./reindex";

/**
 * Works out a habit's recent days anew, which change with the date alone. Gives up when the note is changed by
 * anybody meanwhile: whoever did that has brought the record up to date.
 */
export async function refreshHabitIndexEntry(
  index: IndexInternals,
  fs: IVaultFs,
  habit: NoteMeta,
  batch: IndexChangeBatch,
  checkActive: ActiveCheck,
): Promise<void> {
  const { store } = index;
  const path = notePath(habit);
  // Compares the object itself, so a record that was replaced by an equal one also stops the
  // refresh.
  const guard = () => {
    checkActive();
    if (store.getNoteMeta(habit.id) !== habit) throw new Error("Habit changed during refresh");
  };
  guard();
  const before = await fs.stat(path);
  guard();
  if (before?.kind !== "file") throw new Error("Habit source unavailable");
  const bytes = await fs.read(path);
  const after = await fs.stat(path);
  guard();
  // A file of 100 bytes that has grown to 120 by the second look fails on its size. One that is
  // gone fails on the first comparison, before its size is read.
  if (after?.modifiedAt !== before.modifiedAt || after.size !== before.size || bytes.length !== after.size) {
    throw new Error("Habit source changed during refresh");
  }
  const source = await readNoteSource(bytes, after);
  guard();
  const { frontmatter, fingerprint, body } = source;
  if (frontmatter?.["id"] !== habit.id || noteTypeOf(frontmatter) !== "habit" || !Object.hasOwn(frontmatter, "title")) {
    throw new Error("Habit source identity changed during refresh");
  }
  if (fingerprint.hash !== store.getSourceFingerprint(path)?.hash) {
    const snapshot = { bytes, ...fingerprint };
    await reindexPaths(index, fs, [{ path, snapshot }], batch, { authoritative: true, checkActive: guard });
    return;
  }
  // Nothing is awaited since the last guard, so the record patched is still the one that was
  // checked.
  const { habitRecent } = deriveHabitFields(frontmatter, body);
  store.patchNoteMeta(habit.id, { habitRecent } as Partial<NoteMeta>);
  recordAffectedType(batch, "habit");
  batch.indexChanged = true;
  index.scheduleSave();
}
