/*
 * Writes the same property values to many rows. The rows are patched locally first, so that the
 * view shows the new values without waiting; then each note is read for its old values and
 * written, a limited number at a time. The outcomes decide the counts, the selection and whether
 * an undo is offered, which writes the values read beforehand back through the same editing part.
 */
import { runWithConcurrency } from "../../../../shared/run-with-concurrency";
import type { FrontmatterValue } from "../../../note/text/records";
import { showToast } from "../../../shell/kit/toast";
import { BULK_WRITE_LIMIT, TOAST_FAILURE_MS } from "../constants";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";
import { countFiles } from "./words";

/** Gives rows the same values, and offers the way back. Those that could not be written stay selected. */
export async function applyBulkPropertyUpdate(
  view: SearchView,
  rows: readonly ViewRow[],
  changes: Readonly<Record<string, unknown>>,
): Promise<{ readonly updated: number; readonly failed: number }> {
  const entries = Object.entries(changes);
  const { editing, selection } = view.parts;
  if (!editing || entries.length === 0 || rows.length === 0) return { updated: 0, failed: 0 };
  // Tags are copied before the patch below, so that the old list is still there to compare with
  // when the writes run.
  const before = rows.map((row) => ({ id: row.id, tags: [...row.tags] }));
  for (const { id } of rows) for (const [key, value] of entries) editing.patchLocalRow(id, key, value);
  view.updateRows();
  // Keyed by the id of the note that was read. For a file that gets its id during the read, that
  // is the new id, which the undo has to write to.
  const headers = new Map<string, Readonly<Record<string, FrontmatterValue | undefined>>>();
  const outcomes = await runWithConcurrency(before, BULK_WRITE_LIMIT, async ({ id, tags }) => {
    // What can't be read tells so when it is written.
    const note = await readNote(view, id).catch(() => null);
    if (note) headers.set(note.id, note.frontmatter);
    // Values of one note are written in turn. The first that fails throws, so the rest of that
    // note is not tried and the row counts as failed.
    for (const [key, value] of entries) {
      // Tags that somebody else gives the note meanwhile are kept.
      await editing.commitCellValue(id, key, value, { throwOnError: true, ...(key === "tags" && { before: tags }) });
    }
  });
  // Outcomes are matched to rows by index, so `before` must keep the order in which it was handed
  // over.
  const failedIds = before.filter((_, index) => outcomes[index]?.status === "rejected").map(({ id }) => id);
  const updated = rows.length - failedIds.length;
  if (view.isDestroyed) return { updated, failed: failedIds.length };
  if (failedIds.length > 0) selection?.setSelection(failedIds);
  const properties = `${entries.length} propert${entries.length === 1 ? "y" : "ies"}`;
  const message =
    failedIds.length > 0
      ? `Updated ${updated}/${rows.length} files`
      : `Updated ${properties} on ${countFiles(rows.length)}`;
  // Undo needs the old values of every row: with 5 rows written but 4 headers read, a plain
  // message is shown instead.
  if (failedIds.length > 0 || headers.size < rows.length) view.showToast(message, TOAST_FAILURE_MS);
  else {
    const undo = () =>
      runWithConcurrency([...headers], BULK_WRITE_LIMIT, async ([id, header]) => {
        for (const [key, value] of entries) {
          // A property that the note didn't have is passed back as undefined.
          await editing.commitCellValue(id, key, header[propertyNameOf(key)], { before: value });
        }
      });
    showToast({ message, action: { label: "Undo", onClick: () => void undo() } });
  }
  view.updateRows();
  return { updated, failed: failedIds.length };
}

/** A file without an id gets it now, as it would with the first value. */
async function readNote(view: SearchView, id: string) {
  // With a `bareRef`, the id to read is the one that adoption returns.
  const bareRef = view.rowOf(id)?.bareRef;
  return view.data.get(bareRef ? await view.data.adoptAndOpen(bareRef) : id);
}
