/*
 * Moves or deletes the files behind a set of rows. Ids are first turned into rows, then the view's
 * permission is checked, then a dialog asks, and the data layer is called after that. Rows marked
 * `_bare` or `_asset` are addressed by path, the others by id. Both actions close with the same
 * step, which tells the counts in a toast and refreshes the view.
 */
import { messageOf } from "../../../../shared/error-message";
import { runWithConcurrency } from "../../../../shared/run-with-concurrency";
import { confirmNameClashes } from "../../../shell/navigation-drawer/name-clashes";
import { TOAST_FAILURE_MS } from "../constants";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { countFiles } from "./words";

/** Deletions of more files at a time would only wait for each other. */
const DELETED_AT_ONCE = 8;

/**
 * Ids that have no row drop out: if "b" has none, ["a", "b"] gives one row. Later counts are
 * therefore of rows, not of the ids passed in.
 */
export function rowsOf(view: SearchView, ids: Iterable<string>): ViewRow[] {
  return [...ids].flatMap((id) => view.rowOf(id) ?? []);
}

/** Asks for a folder and moves files there. */
export async function moveRowsToFolder(view: SearchView, ids: Iterable<string>): Promise<void> {
  const rows = rowsOf(view, ids);
  const [first] = rows;
  if (!first || !view.can.move) return;
  const name = rows.length === 1 ? first.filename || first.title : "";
  const folder = await view.dialogs.pickFolder({
    heading: rows.length === 1 ? "Move file" : `Move ${countFiles(rows.length)}`,
    message: name ? `Choose a destination folder for “${name}”` : "Choose a destination folder",
    confirmText: "Move",
  });
  if (folder !== null) await moveRowsInto(view, rows, folder);
}

/** Moves files into a folder. Their links follow. True when any was moved. */
export async function moveRowsInto(view: SearchView, rows: readonly ViewRow[], folder: string): Promise<boolean> {
  const keys = rows.map((row) => (row._bare || row._asset ? `raw:${row.path}` : row.id));
  const onConflict = await confirmNameClashes(view.data, keys, folder);
  // Null stops the whole move before anything is touched.
  if (onConflict === null) return false;
  let failed: number;
  try {
    // The length of the answer is taken as the number of failures, so a partial failure doesn't
    // throw. A throw ends here, without the refresh.
    failed = (await view.data.moveFiles(keys, folder, onConflict && { onConflict })).length;
  } catch (error) {
    view.showToast(`Could not move: ${messageOf(error)}`, TOAST_FAILURE_MS);
    return false;
  }
  tellOutcome(view, "Moved", rows.length, failed);
  return failed < rows.length;
}

/** Asks, and moves files into the trash. */
export async function deleteRows(view: SearchView, ids: Iterable<string>): Promise<void> {
  const rows = rowsOf(view, ids);
  if (rows.length === 0 || !view.can.trash || !(await view.dialogs.confirmDeletion(rows))) return;
  const outcomes = await runWithConcurrency(rows, DELETED_AT_ONCE, (row) =>
    row._bare || row._asset ? view.data.deleteVaultFile(row.path) : view.data.delete_(row.id),
  );
  const { selection } = view.parts;
  if (selection) {
    const targeted = new Set(rows.map(({ id }) => id));
    // The selection is read after the deletions, so ids selected meanwhile stay. Targeted rows
    // leave it, whatever their outcome.
    selection.setSelection([...selection.selectedIds].filter((id) => !targeted.has(id)));
  }
  tellOutcome(view, "Deleted", rows.length, outcomes.filter(({ status }) => status === "rejected").length);
}

function tellOutcome(view: SearchView, verb: string, count: number, failed: number): void {
  // The view may have been closed while the files were being worked on.
  if (view.isDestroyed) return;
  // With 5 files and 2 failures this reads "Moved 3/5 files (2 failed)".
  const text =
    failed === 0 ? `${verb} ${countFiles(count)}` : `${verb} ${count - failed}/${count} files (${failed} failed)`;
  view.showToast(text, TOAST_FAILURE_MS);
  view.refresh();
}
