/*
 * Leads a change of type for the selected rows from the first question to the closing message.
 * Read-only rows and assets are left out; then a type is chosen or made, the change is planned,
 * the person is asked about properties that the new type doesn't know, and the notes are written.
 * No selected note is changed before the last answer. Until then a destroyed view ends the run;
 * afterwards leaving the view only changes how the result is told.
 */
import { failureMessage } from "../../../shared/error-message";
import { NEW_NOTE_TYPE } from "../../editor/pane/property-selection-bar";
import { keepTyping } from "../../kit/keep-typing";
import { showToast, toastWhileSlow } from "../../kit/toast";
import { getNoteTypeRegistry } from "../../note/types/shared-registry";
import { noteTypeFieldOptions } from "../../note/types/type-field-options";
import type { ViewRow } from "../contract/columns";
import type { TypeChangePolicy } from "../contract/dialogs";
import type { SearchView } from "../contract/view";
import { rowsOf } from "./file-actions";
import { createNoteTypeFromFiles, inventoryCustomProperties, parentTypeOptions } from "./new-type";
import {
  type ApplyTypeChangeOptions,
  applyBulkTypeChange,
  type BulkTypeChangePlan,
  type BulkTypeChangeResult,
  planBulkTypeChange,
  summarizeBulkTypeChange,
} from "./type-change";
import { countFiles } from "./words";

const SUMMARY_MS = 5000;
const PROBLEM_MS = 4000;

/** Gives the selected notes another type: asks which, plans, asks what becomes of their values, and changes them. */
export async function runBulkTypeChange(view: SearchView): Promise<void> {
  const { data, dialogs, parts } = view;
  const registry = getNoteTypeRegistry();
  const rows = rowsOf(view, parts.selection?.selectedIds ?? []).filter(
    (row) => !view.isRowReadOnly(row) && !row._asset,
  );
  if (rows.length === 0) return;
  const answer = await dialogs.chooseNoteType({
    count: rows.length,
    typeOptions: noteTypeFieldOptions("note"),
    allowNewType: true,
  });
  // The answer can be a marker that asks for a new type. A null from either dialog ends the run at
  // the next line.
  const type = answer === NEW_NOTE_TYPE ? await createTypeFromSelection(view, rows) : answer;
  if (!type || view.isDestroyed) return;

  view.showToast(`Checking ${countFiles(rows.length)}…`);
  // A key for the question that may follow must not press the button under it.
  const handOverTyping = keepTyping();
  // Stays undefined when planning throws, by which `finally` can tell failure from success.
  let plan: BulkTypeChangePlan | undefined;
  try {
    const ids = rows.map(({ id }) => id);
    // Planning gets the view's signal. The writing below gets the signal of its toast instead, so
    // that it doesn't hang on the view.
    plan = await planBulkTypeChange(ids, type, { data, registry, signal: view.signal });
  } catch (error) {
    view.showToast(failureMessage("Could not prepare the type change.", error), PROBLEM_MS);
    return;
  } finally {
    // Runs after the `return` in `catch` too, and then passes false. It passes true exactly when
    // `removalPolicyFor` is going to ask.
    handOverTyping(plan !== undefined && plan.entries.length > 0 && plan.hasRemovals);
  }
  if (plan.entries.length === 0) {
    view.showToast(summarizeBulkTypeChange(plan), PROBLEM_MS);
    return;
  }
  view.dismissToast(0);
  const removalPolicy = await removalPolicyFor(view, plan);
  if (!removalPolicy || view.isDestroyed) return;
  // What was agreed to is done to the end, also when somebody leaves the view meanwhile.
  const { entries, newLabel } = plan;
  const result = await toastWhileSlow(
    `Changing ${countFiles(entries.length)} to ${newLabel}…`,
    (signal) => changeAll(plan, { data, registry, removalPolicy, signal }),
    { canCancel: entries.length > 1 },
  );
  if (view.isDestroyed) {
    showToast({ message: summarizeBulkTypeChange(plan, result, { isLeft: true }) });
    return;
  }
  // What stays selected are the notes that still lack the type; if all were changed, the selection
  // is emptied.
  parts.selection?.setSelection(result.unresolvedIds);
  view.showToast(summarizeBulkTypeChange(plan, result), SUMMARY_MS);
  view.refresh();
}

/**
 * Files that get an id with their type may bring properties that the vault hasn't known, and each keeps others from
 * changing for a moment. Those have another turn once it is quiet.
 */
async function changeAll(plan: BulkTypeChangePlan, options: ApplyTypeChangeOptions): Promise<BulkTypeChangeResult> {
  const first = await applyBulkTypeChange(plan, options);
  if (first.conflicted === 0 || first.cancelled) return first;
  // Everything unresolved goes again, failures as well as conflicts, so the second result can
  // replace the first except for the two sums.
  const entries = plan.entries.filter(({ id }) => first.unresolvedIds.includes(id));
  const second = await applyBulkTypeChange({ ...plan, entries }, options);
  // If 26 of 30 notes are committed first and 3 of the other 4 in the second turn, this gives a
  // total of 30 and 29 committed. The unresolved ids are those of the second turn.
  return { ...second, total: first.total, committed: first.committed + second.committed };
}

/**
 * Without removals there is nothing to ask and the answer is “keep”. Null means that the person
 * dismissed the question.
 */
async function removalPolicyFor(
  { dialogs }: SearchView,
  { entries, newLabel, emptyKeys, valuedKeys, hasRemovals }: BulkTypeChangePlan,
): Promise<TypeChangePolicy | null> {
  if (!hasRemovals) return "keep";
  return dialogs.decideTypeChange({
    oldLabel: countFiles(entries.length),
    newLabel,
    emptyRemovals: emptyKeys.map((key) => ({ key })),
    valuedRemovals: valuedKeys.map((key) => ({ key })),
  });
}

async function createTypeFromSelection(view: SearchView, rows: readonly ViewRow[]): Promise<string | null> {
  const registry = getNoteTypeRegistry();
  // One snapshot serves the parents, the inventory and the known property definitions, so what the
  // dialog shows fits together while it is open.
  const snapshot = await registry.ensureLoaded();
  const { propertyDefinitions, definitions } = snapshot;
  return view.dialogs.createNoteType({
    count: rows.length,
    parentOptions: parentTypeOptions(definitions),
    // Called again for each parent that is chosen, since the parent decides which properties count
    // as inherited.
    inventory: (parent) => inventoryCustomProperties(rows, { parent, snapshot }),
    onCreate: (request) => createNoteTypeFromFiles(request, { data: view.data, propertyDefinitions, registry }),
  });
}
