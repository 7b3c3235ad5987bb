import { isMarkdownPath } from "../../shared/fs/paths";
import { syncedFileKind } from "../../ui/records/sync/path-kinds";
import type { TrashEntry } from "../../ui/vault/data-layer/operations/history";

/** What the list shows as one, and brings back as one. */
export interface TrashItem extends TrashEntry {
  readonly others?: readonly TrashEntry[];
}

/** All that comes back with an item. */
export function entriesOf(item: TrashItem): readonly TrashEntry[] {
  return [item, ...(item.others ?? [])];
}

/**
 * Joins the old texts that one change has replaced in several notes: a rename may change the links in hundreds. Of
 * reports, only those are left that somebody has deleted.
 */
export function joinCopies(entries: readonly TrashEntry[]): readonly TrashItem[] {
  const items: TrashItem[] = [];
  const othersByTime = new Map<number, TrashEntry[]>();
  for (const entry of entries) {
    if (isSettledReport(entry)) continue;
    const { cause, originalPath = "", deletedAt = 0 } = entry;
    const isText = cause === "replaced" && isMarkdownPath(originalPath);
    const joined = isText ? othersByTime.get(deletedAt) : undefined;
    if (joined) {
      joined.push(entry);
      continue;
    }
    const others: TrashEntry[] = [];
    if (isText) othersByTime.set(deletedAt, others);
    items.push({ ...entry, others });
  }
  return items;
}

/** Whether sync took a report away once somebody had chosen. Back in the vault, it would ask about nothing. */
function isSettledReport({ kind, cause, originalPath = "" }: TrashEntry): boolean {
  return kind === "sync-trash" && cause !== "deleted" && syncedFileKind(originalPath) === "conflict-report";
}
