import { countUntilStop } from "../../../shared/count-of";
import { isDayKey } from "../../../shared/day-keys";
import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { OTHERS_STAY } from "../../editor/pane/note-property-write";
import { toStoredDay } from "../../editor/properties/date-times";
import { showToast, toastWhileSlow } from "../../kit/toast";
import { currentPropertyDefinitions } from "../../note/properties/services";
import { describeDoneOccurrences, tellOfDoneOccurrence, undoOccurrences } from "../../note-actions/done-occurrences";
import { fieldKind } from "../../search/filters/rows";
import type { DoneTaskOccurrence } from "../../vault/data-layer/operations/tasks";
import { unsavedCell } from "../cells/unsaved-cells";
import { mergeTags } from "../cells/write-cell";
import { BULK_WRITE_LIMIT } from "../constants";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";
import { propertyNameOf } from "../group-values";
import { countFiles } from "./words";

/** What a row is to hold. Items of a list that others change meanwhile are kept where `before` is what it had. */
export interface RowEdit {
  readonly id: string;
  readonly values: readonly { readonly key: string; readonly value: unknown; readonly before?: unknown }[];
}

interface UpdateOutcome {
  readonly updated: number;
  readonly failed: number;
}

/** Gives rows the same values. Tags in `added` come to those that each row has. */
export async function applyBulkPropertyUpdate(
  view: SearchView,
  rows: readonly ViewRow[],
  changes: Readonly<Record<string, unknown>>,
  added: ReadonlySet<string> = new Set(),
  onProgress?: (done: number) => boolean,
): Promise<UpdateOutcome> {
  const keys = Object.keys(changes);
  const { editing } = view.parts;
  if (!editing || keys.length === 0 || rows.length === 0) return { updated: 0, failed: 0 };
  const fields = { defs: currentPropertyDefinitions(), derived: null };
  const edits = rows.map((row): RowEdit => {
    const { id, tags } = row;
    const before = [...tags];
    const valueFor = (key: string) => {
      const value = changes[key];
      // Another day leaves each note its time.
      if (isDayKey(value) && fieldKind(key, fields) === "date") {
        return toStoredDay(value, view.parts.columns.rawValue(row, key));
      }
      return key === "tags" && added.has(key) && Array.isArray(value) ? mergeTags(before, [], value) : value;
    };
    const values = keys.map((key) => ({ key, value: valueFor(key), ...(key === "tags" && { before }) }));
    return { id, values };
  });
  for (const { id, values } of edits) for (const { key, value } of values) editing.patchLocalRow(id, key, value);
  view.updateRows();
  return writeRowEdits(view, edits, keys, onProgress);
}

/**
 * Writes what the rows show already, and offers the way back. `onProgress` answers false to leave the rest as it is. Rows
 * that were not written stay selected.
 */
export async function writeRowEdits(
  view: SearchView,
  edits: readonly RowEdit[],
  keys: readonly string[],
  onProgress: (done: number) => boolean = () => true,
): Promise<UpdateOutcome> {
  const { editing, selection } = view.parts;
  const showAll = () => {
    if (view.isDestroyed) return;
    for (const key of keys) editing.rerenderAfterEdit(key);
    view.updateRows();
  };
  /** How each value that was written is taken back, by note and property. */
  const waysBack = new Map<string, Map<string, () => Promise<void>>>();
  const occurrences: DoneTaskOccurrence[] = [];
  let isAnyKept = false;
  const onKeep = () => {
    isAnyKept = true;
  };
  let done = 0;
  let goesOn = true;
  const untouched: string[] = [];
  const outcomes = await runWithConcurrency(edits, BULK_WRITE_LIMIT, async ({ id, values }) => {
    if (!goesOn) {
      untouched.push(id);
      return;
    }
    const those = new Map<string, () => Promise<void>>();
    waysBack.set(id, those);
    for (const { key, value, before } of values) {
      await editing.commitCellValue(id, key, value, {
        throwOnError: true,
        isOneOfMany: true,
        before,
        onReplace(old) {
          const undoes = { written: value, onKeep };
          those.set(key, () => editing.commitCellValue(id, key, old, { undoes, isOneOfMany: true }));
        },
        onOccurrenceDone(occurrence) {
          occurrences.push(occurrence);
          those.set(key, () => undoOccurrences([occurrence]));
        },
      });
    }
    done += 1;
    goesOn &&= onProgress(done);
  });
  const failedIds = edits.filter((_, index) => outcomes[index]?.status === "rejected").map(({ id }) => id);
  const updated = edits.length - failedIds.length - untouched.length;
  if (view.isDestroyed) {
    for (const occurrence of occurrences) tellOfDoneOccurrence(occurrence);
    return { updated, failed: failedIds.length };
  }
  const undo = async () => {
    // What could not be written so far must not come after all.
    for (const id of failedIds) for (const key of keys) unsavedCell(id, propertyNameOf(key))?.drop();
    const takeBack = () =>
      runWithConcurrency([...waysBack.values()], BULK_WRITE_LIMIT, async (those) => {
        // The last one first: a repeating task that is done also has another date.
        for (const goBack of [...those.values()].reverse()) await goBack();
      });
    await toastWhileSlow(`Taking back the change to ${countFiles(waysBack.size)}…`, takeBack);
    if (isAnyKept) showToast({ message: OTHERS_STAY });
    showAll();
  };
  const properties = `${keys.length} propert${keys.length === 1 ? "y" : "ies"}`;
  const leftIds = [...failedIds, ...untouched];
  if (leftIds.length > 0) selection?.setSelection(leftIds);
  const outcome =
    untouched.length > 0
      ? `Updated ${countUntilStop(updated, countFiles(edits.length))}.`
      : failedIds.length > 0
        ? `Updated ${updated}/${edits.length} files`
        : `Updated ${properties} on ${countFiles(edits.length)}`;
  showToast({
    message:
      occurrences.length > 0 ? `${outcome.replace(/\.$/, "")}. ${describeDoneOccurrences(occurrences)}` : outcome,
    action: { label: "Undo", onClick: () => void undo() },
  });
  showAll();
  // The rows show the new values ahead.
  for (const id of untouched) for (const key of keys) editing.forgetLocalValue(id, key);
  if (untouched.length > 0) view.refresh();
  return { updated, failed: failedIds.length };
}
