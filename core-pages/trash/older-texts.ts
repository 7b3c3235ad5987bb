/*
 * Finds out, before anything is restored, which entries would replace the text of an existing
 * file, and has the person decide. Each entry of a kind that can do so is looked up, and the hits
 * are split by whether the file was written in since. That split leads to no question at all, to
 * one about putting texts beside the files, or to one about giving files an older text. The result
 * holds the same entry objects that came in, so a caller can test them by identity.
 */
import { countOf } from "../../shared/count-of";
import { compareNames } from "../../shared/name-order";
import { buildElement, type ElementChild } from "../../ui/kit/build-element";
import { showConfirmDialog } from "../../ui/kit/dialogs";
import { formatHistoryTime } from "../../ui/note-actions/history-text";
import type { ReplacedByRestore, TrashEntry } from "../../ui/vault/data-layer/operations/history";
import { titleOf } from "./entry-text";
import { entriesOf, type TrashItem } from "./joined-copies";

interface OlderText extends ReplacedByRestore {
  readonly entry: TrashEntry;
}

/** Copies come from files that may still be there. */
export function mayReplace({ kind }: TrashEntry): boolean {
  return kind === "sync-trash" || kind === "duplicate-trash";
}

/**
 * Finds what of the items would turn back a file that nobody deleted, and asks. Gives the entries that may come back: not
 * those in whose files somebody has written since. Null when the person changed their mind.
 */
export async function askForOlderTexts(
  items: readonly TrashItem[],
  whatRestoreReplaces: (entry: TrashEntry) => Promise<ReplacedByRestore | null>,
): Promise<ReadonlySet<TrashEntry> | null> {
  const entries = items.flatMap(entriesOf);
  const found: OlderText[] = [];
  // Lookups run one after another, and a failing one rejects the whole call before any question is
  // shown.
  for (const entry of entries.filter(mayReplace)) {
    const replaced = await whatRestoreReplaces(entry);
    if (replaced) found.push({ ...replaced, entry });
  }
  const older = found.filter(({ isWrittenSince }) => !isWrittenSince);
  const written = found.filter(({ isWrittenSince }) => isWrittenSince);
  if (found.length === 0) return new Set(entries);
  // Compares with all entries, not just with those found. If two of three were written in since,
  // the third can still come back, so this branch is passed over.
  if (written.length === entries.length) {
    const isWanted = await showConfirmDialog({
      heading: "Put the older text beside?",
      bodyNode: questionOf(listOf("Somebody has written here since then. The file stays as it is:", written)),
      confirmText: "Put it beside",
      cancelText: "Cancel",
    });
    return isWanted === true ? new Set(entries) : null;
  }
  // Without older texts to bring back there is nothing to confirm, and the rest goes ahead at
  // once.
  const isWanted =
    older.length === 0 ||
    (await showConfirmDialog({
      heading: `Give ${countOf(older.length, "file")} an older text?`,
      bodyNode: questionOf(
        listOf(
          older.length === 1
            ? "Nobody deleted this one. It gets the text of that time, and the trash or its History keeps the present one:"
            : "Nobody deleted these. They get the text of that time, and the trash or their History keeps the present one:",
          older,
        ),
        written.length > 0 && listOf("These were written in since then, and stay as they are:", written),
      ),
      confirmText: "Bring back the older text",
      cancelText: "Cancel",
      danger: true,
    }));
  // Entries that replace nothing are not in this set, so they come back together with the
  // confirmed ones.
  const leftAlone = new Set(written.map(({ entry }) => entry));
  return isWanted === true ? new Set(entries.filter((entry) => !leftAlone.has(entry))) : null;
}

/**
 * Takes a false in place of a list, which is what the caller's condition gives when no file was
 * written in since.
 */
function questionOf(...lists: readonly ElementChild[]): HTMLElement {
  return buildElement("div", { class: "trash-question" }, ...lists);
}

function listOf(heading: string, files: readonly OlderText[]): HTMLElement {
  // Sorts a copy, because sort would reorder the caller's array.
  const sorted = [...files].sort((a, b) => compareNames(a.path, b.path));
  const rows = sorted.map(({ path, entry }) =>
    buildElement(
      "li",
      {},
      buildElement("span", { text: titleOf(entry), title: path }),
      buildElement("span", {
        class: "trash-question-time",
        text: formatHistoryTime(new Date(entry.deletedAt ?? 0).toISOString()),
      }),
    ),
  );
  return buildElement("div", {}, buildElement("p", { text: heading }), buildElement("ul", {}, rows));
}
