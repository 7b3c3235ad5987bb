import { countOf } from "../../shared/count-of";
import { messageOf } from "../../shared/error-message";
import { showConfirmDialog } from "../../ui/kit/dialogs";
import { showToast, toastWhileSlow } from "../../ui/kit/toast";
import type { JournalEntry } from "../../ui/note-actions/journal/journal-entry";

export interface EmptyJournalPorts {
  /** The text of a day as it is being written, else as its file has it. Null when it can't be read. */
  readText(entry: JournalEntry): Promise<string | null>;
  /** Moves a day's note to the trash. */
  remove(entry: JournalEntry): Promise<void>;
}

const READS_AT_ONCE = 8;

/** Moves the days on which nothing was written to the trash, once somebody has agreed. Answers with those that went. */
export async function removeEmptyJournals(
  entries: readonly JournalEntry[],
  { readText, remove }: EmptyJournalPorts,
): Promise<readonly JournalEntry[]> {
  const isEmpty = async (entry: JournalEntry) => (await readText(entry).catch(() => null))?.trim() === "";
  const empty: JournalEntry[] = [];
  await toastWhileSlow("Looking for empty journal files…", async () => {
    for (let at = 0; at < entries.length; at += READS_AT_ONCE) {
      const batch = entries.slice(at, at + READS_AT_ONCE);
      const found = await Promise.all(batch.map(isEmpty));
      empty.push(...batch.filter((_, index) => found[index]));
    }
  });
  if (empty.length === 0) {
    showToast({ message: "No empty journal files found." });
    return [];
  }
  const files = (count: number) => countOf(count, "empty journal file");
  const confirmed = await showConfirmDialog({
    heading: `Remove ${files(empty.length)}?`,
    message: `${countOf(empty.length, "journal file")} without any text will be moved to Trash.`,
    confirmText: `Remove ${empty.length}`,
    cancelText: "Cancel",
    danger: true,
  });
  if (!confirmed) return [];
  const removed: JournalEntry[] = [];
  try {
    for (const entry of empty) {
      // Somebody may have written in it since the question.
      if (!(await isEmpty(entry))) continue;
      await remove(entry);
      removed.push(entry);
    }
    showToast({
      message:
        removed.length === 0
          ? "No empty journal files were removed because their contents changed."
          : `Moved ${files(removed.length)} to Trash.`,
    });
  } catch (error) {
    showToast({
      message:
        removed.length > 0
          ? `Moved ${removed.length} to Trash before cleanup stopped: ${messageOf(error)}`
          : `Could not remove empty journals: ${messageOf(error)}`,
    });
  }
  return removed;
}
