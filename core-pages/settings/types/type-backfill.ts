/*
 * Adds missing properties to the notes of one type. A run plans, shows the plan for confirmation,
 * writes, tries again where notes conflicted, and reports the result. A button in the report
 * starts the same path for the unresolved notes alone, preview included. Runs share one counter:
 * only the newest may speak on the tab, and an older one ends at its next check.
 */
import { countOf, nameOfRest } from "../../../shared/count-of";
import {
  type BackfillPreview,
  type BackfillRunResult,
  planNoteTypeBackfill,
  retryNoteTypeBackfill,
  runNoteTypeBackfill,
} from "../../../ui/editor/pane/note-type-backfill";
import { buildElement } from "../../../ui/kit/build-element";
import { createButton } from "../../../ui/kit/controls";
import { showConfirmDialog } from "../../../ui/kit/dialogs";
import { showToast } from "../../../ui/kit/toast";
import { getNoteTypeRegistry } from "../../../ui/note/types/shared-registry";
import type { VaultDataLayer } from "../../../ui/vault/data-layer/vault-data-layer";

export interface BackfillPorts {
  readonly data: VaultDataLayer;
  labelOf(type: string): string;
  /** Shows a sentence on the tab, with what can be done about it. */
  say(text: string, options?: { readonly isError?: boolean; readonly action?: HTMLElement }): void;
  /**
   * Asked again after the long waits, because the tab can be gone by then.
   */
  isDestroyed(): boolean;
  /**
   * Awaited before the report, and only when at least one note was changed.
   */
  onCommitted(): Promise<void>;
}

/** Notes that are being written all the time are left to the person. */
const MAX_REPEATS = 3;

/**
 * The number of the newest run, whatever its type: a run for a second type silences that for the
 * first.
 */
let latest = 0;

/** Gives the notes of a type the properties that they lack, once the person has seen which ones those are. */
export async function runTypeBackfill(type: string, ports: BackfillPorts, retryIds?: readonly string[]): Promise<void> {
  const run = ++latest;
  const { data } = ports;
  // Progress can still come in from an overtaken run; dropped here, it can't write over the
  // sentence of the newer one.
  const say: BackfillPorts["say"] = (...args) => {
    if (run === latest && !ports.isDestroyed()) ports.say(...args);
  };
  const isOvertaken = () => run !== latest || ports.isDestroyed();
  // The signal goes only to the writing steps, so the button is shown only once those begin.
  const stop = new AbortController();
  const stopButton = createButton({ label: "Stop", small: true, onClick: () => stop.abort() });
  const { signal } = stop;
  say(retryIds ? "Preparing unresolved notes…" : "Finding indexed notes…");
  try {
    // With ids from an earlier report the plan is limited to those notes.
    const preview = await planNoteTypeBackfill(type, {
      data,
      ...(retryIds && { candidateIds: retryIds }),
      onProgress: ({ done, total }) => say(`Looking at ${done} of ${countOf(total, "note")}…`),
    });
    if (isOvertaken()) return;
    const { total, missingNoteCount, unresolvedIds, candidateIds } = preview;
    // Unresolved notes are reason enough to go on, even when no note is known to lack something.
    if (missingNoteCount === 0 && unresolvedIds.length === 0) {
      say(
        total === 1 ? "The note has all properties of its type." : `All ${countOf(total, "note")} have them already.`,
      );
      return;
    }
    const isSure = await showConfirmDialog({
      heading: `Add missing properties to ${ports.labelOf(type)} notes?`,
      message: "They are added empty. What the notes hold stays as it is.",
      bodyNode: renderBackfillPreview(preview, ports.labelOf),
      confirmText: "Add missing properties",
      cancelText: "Cancel",
    });
    if (isOvertaken()) return;
    if (!isSure) {
      say("");
      return;
    }
    // When no note is known to lack a property, only the unresolved ones are tried; otherwise all
    // candidates go in.
    const ids = missingNoteCount > 0 ? candidateIds : unresolvedIds;
    const action = stopButton;
    say(`Adding missing properties… 0 of ${ids.length}`, { action });
    const options = {
      data,
      signal,
      onProgress: (progress: { readonly done: number; readonly total: number }) =>
        say(`Adding missing properties… ${progress.done} of ${progress.total}`, { action }),
    };
    let result = retryIds
      ? await retryNoteTypeBackfill(type, { unresolvedIds: ids }, options)
      : await runNoteTypeBackfill(type, { ...options, candidateIds: ids });
    // Files without an id get one now, and may bring properties that were unknown: then no plan holds any more.
    for (let round = 0; round < MAX_REPEATS && result.conflicted > 0 && !result.cancelled; round += 1) {
      // The registry has to take in the newly known properties first, or the next round would plan
      // with the old ones.
      await getNoteTypeRegistry().settle();
      const { committed, skipped } = result;
      const next = await retryNoteTypeBackfill(type, result, options);
      // Written and skipped notes add up over the rounds, while the other numbers are those of the
      // last one. Two written and one in conflict, then one written, gives three written and none
      // in conflict.
      result = { ...next, committed: committed + next.committed, skipped: skipped + next.skipped };
    }
    if (isOvertaken()) return;
    if (result.committed > 0) await ports.onCommitted();
    reportBackfillResult(type, result, say, ports);
  } catch (error) {
    // An overtaken run keeps its error to itself, toast included.
    if (isOvertaken()) return;
    const text = (error instanceof Error && error.message) || "The missing properties could not be added.";
    say(text, { isError: true });
    showToast({ message: text });
  }
}

function reportBackfillResult(
  type: string,
  { committed, skipped, conflicted, failed, unresolvedIds, cancelled }: BackfillRunResult,
  say: BackfillPorts["say"],
  ports: BackfillPorts,
): void {
  // For the person, a conflict that is left over and a failure come to the same: the note wasn't
  // changed.
  const undone = conflicted + failed;
  // Whoever stops it leaves others, too.
  const names = cancelled ? [] : unresolvedIds.map((id) => ports.data.getFile(id)?.title ?? "");
  // Parts that don't apply are false and are filtered out below. Two written and one skipped reads
  // "Added to 2 notes. 1 note had them already."
  const told = [
    `${cancelled ? "Stopped. " : ""}${committed === 0 ? "No note was changed" : `Added to ${countOf(committed, "note")}`}.`,
    skipped > 0 && `${countOf(skipped, "note")} had them already.`,
    undone > 0 && `${names.length > 0 ? nameOfRest(names, "note") : countOf(undone, "note")} could not be changed.`,
  ];
  const retry = createButton({
    label: "Retry unresolved",
    small: true,
    // Starts a run with a new number, so the plan is made afresh and has to be confirmed again.
    onClick: () => void runTypeBackfill(type, ports, unresolvedIds),
    attributes: { "data-type-backfill-retry": type },
  });
  say(told.filter(Boolean).join(" "), unresolvedIds.length > 0 ? { action: retry } : {});
}

function renderBackfillPreview(preview: BackfillPreview, labelOf: (type: string) => string): HTMLElement {
  const { missingNoteCount, total, targetTypes, byType, failedCount } = preview;
  const lines = targetTypes.map((type) => {
    // A type without an entry counts as zero and reads "no notes".
    const { candidateCount = 0, missingNoteCount: missing = 0, missingKeyCounts = {} } = byType[type] ?? {};
    const keys = Object.entries(missingKeyCounts)
      .sort(([a], [b]) => a.localeCompare(b))
      .map(([key, count]) => `${key} (${count})`);
    const notes = countOf(candidateCount, "note");
    const rest = missing > 0 ? `without ${keys.join(", ")}` : "nothing is missing";
    // Three notes of which two lack `pages` read "Book: 3 notes, without pages (2)".
    return buildElement("li", { text: `${labelOf(type)}: ${candidateCount === 0 ? "no notes" : `${notes}, ${rest}`}` });
  });
  return buildElement(
    "div",
    { class: "type-backfill-preview" },
    buildElement("p", {
      text: `${missingNoteCount} of ${countOf(total, "note")} ${missingNoteCount === 1 ? "lacks" : "lack"} properties of the type.`,
    }),
    buildElement("ul", null, lines),
    failedCount > 0 &&
      buildElement("p", {
        class: "settings-hint",
        text: `${countOf(failedCount, "note")} can't be read, and ${failedCount === 1 ? "stays as it is" : "stay as they are"}.`,
      }),
  );
}
