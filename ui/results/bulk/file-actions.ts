/*
 * Moves and deletes the files of selected rows, from the question beforehand to the message
 * afterwards. Ids become rows first; a move then settles links and name clashes before any file is
 * touched, and keeps the old paths so that it can be undone. Single failures don't stop the rest:
 * they are collected, and `tellOutcome` reports them and refreshes the view. Notes are named by
 * their id and other files by their path with a prefix, which changes when they move.
 */
import { countUntilStop } from "../../../shared/count-of";
import { messageOf } from "../../../shared/error-message";
import { isErrorNamed } from "../../../shared/fs/errors";
import { splitPath } from "../../../shared/fs/paths";
import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { showToast, toastWhileSlow } from "../../kit/toast";
import { withDeletionProgress } from "../../note-actions/file-delete-confirmation";
import { agreeToMove } from "../../note-actions/places/agree-to-move";
import { confirmNameClashes, type FileWay, rememberNames } from "../../note-actions/places/name-clashes";
import type { MoveFilesOptions } from "../../vault/data-layer/operations/moves";
import { isWithheld } from "../../vault/index/withheld";
import { TOAST_FAILURE_MS } from "../constants";
import type { ViewRow } from "../contract/columns";
import type { SearchViewData } from "../contract/options";
import type { SearchView } from "../contract/view";
import { countFiles } from "./words";

/** Deletions of more files at a time would only wait for each other. */
const DELETED_AT_ONCE = 8;

/**
 * Ids without a row in the view are skipped, so the result can be shorter than the selection.
 */
export function rowsOf(view: SearchView, ids: Iterable<string>): ViewRow[] {
  return [...ids].flatMap((id) => view.rowOf(id) ?? []);
}

/** Asks for a folder and moves files there. */
export async function moveRowsToFolder(view: SearchView, ids: Iterable<string>): Promise<void> {
  const rows = rowsOf(view, ids);
  const [first] = rows;
  if (!first || !view.can.move) return;
  // Only a single file is named in the question. An empty name makes the message fall back to the
  // general one.
  const name = rows.length === 1 ? first.filename || first.title : "";
  const folder = await view.dialogs.pickFolder({
    heading: rows.length === 1 ? "Move file" : `Move ${countFiles(rows.length)}`,
    message: name ? `Choose a destination folder for “${name}”` : "Choose a destination folder",
    confirmText: "Move",
  });
  // Only null means that people cancelled.
  if (folder !== null) await moveRowsInto(view, rows, folder);
}

/** Moves files into a folder, and offers the way back. Their links follow. True when any was moved. */
export async function moveRowsInto(view: SearchView, rows: readonly ViewRow[], folder: string): Promise<boolean> {
  const { data } = view;
  const files = rows.map(({ id, path, title, filename }) => ({
    ...{ path, name: title || filename },
    isWithheld: isWithheld(data.getFile(id) ?? {}),
  }));
  const links = await agreeToMove(data, files, folder);
  if (!links) return false;
  // Has to be noted before the move, since undoing needs the old paths. A file at "img/a.png" gets
  // the key "raw:img/a.png", a note its id.
  const before = new Map(rows.map((row) => [row._asset ? `${RAW}${row.path}` : row.id, row.path]));
  const keys = [...before.keys()];
  const onConflict = await confirmNameClashes(data, keys, folder);
  // Null calls the move off, while undefined goes on and means that no name was taken.
  if (onConflict === null) return false;
  let moved: Moved;
  const failures: unknown[] = [];
  let giveNamesBack: Awaited<ReturnType<typeof rememberNames>>;
  try {
    // Comes before the move, while the names are still the old ones. If this fails, no file has
    // been moved.
    giveNamesBack = await rememberNames(data, keys, folder, onConflict);
    // `failures` is filled along the way and read once the move is over.
    const moveAll = (signal: AbortSignal) => moveKeys(data, keys, folder, { onConflict, failures, signal, links });
    // Where names are taken, others have made way for files that would stay.
    const canCancel = rows.length > 1 && onConflict === undefined;
    moved = await toastWhileSlow(`Moving ${countFiles(rows.length)}…`, moveAll, { canCancel });
  } catch (error) {
    view.showToast(`Could not move: ${messageOf(error)}`, TOAST_FAILURE_MS);
    return false;
  }
  const undo = async () => {
    try {
      const files: FileWay[] = [];
      let stuck = 0;
      // A move has one destination, so files go back folder by folder: one from "x" and two from
      // "y" take two moves.
      for (const home of new Set([...before.values()].map((path) => splitPath(path).subdir))) {
        // `moved` holds only what did move, so files that failed stay out of the way back.
        const those = [...moved].filter(([key]) => splitPath(before.get(key)!).subdir === home);
        // Asks for the files by their present names, because the key of a file that is no note
        // went out of date with its path.
        const back = await moveKeys(
          data,
          those.map(([, now]) => now),
          home,
          // Others have read the old names before.
          { links },
        );
        // What doesn't come back is counted and doesn't stop the other folders.
        stuck += those.length - back.size;
        for (const [key, now] of those) {
          const path = back.get(now);
          // Pairs the old path with the one the file has come back to. Notes keep their id as key
          // and need no pair.
          if (path?.startsWith(RAW)) files.push([before.get(key)!, path.slice(RAW.length)]);
        }
      }
      // Names are given back once all folders have had their turn.
      await giveNamesBack(files);
      if (stuck > 0) showToast({ message: `${countFiles(stuck)} could not be moved back.` });
    } catch (error) {
      showToast({ message: `Could not move everything back: ${messageOf(error)}` });
    }
  };
  // The way back is offered even after a partial move, but not when nothing was moved.
  tellOutcome(view, "Moved", rows.length, failures, moved.size > 0 ? undo : undefined);
  return moved.size > 0;
}

/** How moves name a file that is no note, before its path. */
const RAW = "raw:";

/** What was moved, as moves named it before and name it now. */
type Moved = ReadonlyMap<string, string>;

async function moveKeys(
  data: SearchViewData,
  keys: readonly string[],
  folder: string,
  {
    failures,
    ...options
  }: Pick<MoveFilesOptions, "onConflict" | "signal" | "links"> & { readonly failures?: unknown[] } = {},
): Promise<Moved> {
  // Each key begins as its own new name, which stays right for notes. The callback overwrites it
  // for files whose path is their name.
  const moved = new Map(keys.map((key) => [key, key]));
  const onFileMoved = (key: string, path: string) => moved.set(key, RAW + path);
  for (const { item, reason } of await data.moveFiles(keys, folder, { ...options, onFileMoved })) {
    // Failures are taken out after the move has ended, so a key that is reported as failed is gone
    // even if the callback had set it.
    moved.delete(item);
    failures?.push(reason);
  }
  return moved;
}

/** Asks, and moves files into the trash. */
export async function deleteRows(view: SearchView, ids: Iterable<string>): Promise<void> {
  const rows = rowsOf(view, ids);
  // Nobody is asked when there is nothing to delete or no permission to do so.
  if (rows.length === 0 || !view.can.trash || !(await view.dialogs.confirmDeletion(rows))) return;
  const targeted = new Set(rows.map(({ id }) => id));
  const displayed = view.displayedRows();
  const at = displayed.findIndex(({ id }) => targeted.has(id));
  const isLeft = ({ id }: ViewRow) => !targeted.has(id);
  // Looks for the next row that stays, then for the nearest one above. Of a, b, c, d, deleting b
  // and c leads to d, and deleting c and d leads to b.
  const neighbour = displayed.slice(at).find(isLeft) ?? displayed.slice(0, Math.max(0, at)).findLast(isLeft);
  const { selection, table } = view.parts;
  // The bar with the button goes away with the selection: the keyboard goes on in the table, from the next key on.
  if (neighbour && view.root.contains(document.activeElement)) {
    // Happens only if the focus was inside this view, so it isn't taken from elsewhere, and
    // without scrolling the table.
    table.cellOf(neighbour.id, "title")?.focus({ preventScroll: true });
  }
  // Tells rows whose deletion was started from those that a cancel left untouched.
  const begun = new Set<string>();
  const deleteAll = (signal: AbortSignal) =>
    runWithConcurrency(rows, DELETED_AT_ONCE, async (row) => {
      // Has to come before the row is noted as begun, or rows skipped by a cancel would lose their
      // selection.
      signal.throwIfAborted();
      begun.add(row.id);
      await (row._asset ? view.data.deleteVaultFile(row.path) : view.data.delete_(row.id));
    });
  const message = `Deleting ${countFiles(rows.length)}…`;
  const outcomes = await withDeletionProgress(deleteAll, { message, canCancel: rows.length > 1 });
  // The selection is read again after the wait, so changes made meanwhile survive. Rows that were
  // never begun stay selected for another try.
  selection?.setSelection([...selection.selectedIds].filter((id) => !begun.has(id)));
  const failures = outcomes.flatMap((outcome) => (outcome.status === "rejected" ? [outcome.reason as unknown] : []));
  tellOutcome(view, "Deleted", rows.length, failures);
}

function tellOutcome(
  view: SearchView,
  verb: string,
  count: number,
  failures: readonly unknown[],
  undo?: () => Promise<void>,
): void {
  // Cancelled files count as not done, but not as faults. Of 10 files with 3 cancelled and 1
  // failed, the message says 6/10 and 1 failed, with the reason of the first fault.
  const faults = failures.filter((reason) => !isErrorNamed(reason, "AbortError"));
  const { length: failed } = failures;
  const done = count - failed;
  const message =
    failed === 0
      ? `${verb} ${countFiles(count)}`
      : faults.length === 0
        ? `${verb} ${countUntilStop(done, countFiles(count))}.`
        : `${verb} ${done}/${count} files (${faults.length} failed). ${messageOf(faults[0])}`;
  // Undo and failures are told even if the view is gone by now.
  if (undo) showToast({ message, action: { label: "Undo", onClick: () => void undo() } });
  else if (failed > 0) showToast({ message });
  // A plain success and the refresh need a view that is still there.
  if (view.isDestroyed) return;
  if (failed === 0 && !undo) view.showToast(message, TOAST_FAILURE_MS);
  view.refresh();
}
