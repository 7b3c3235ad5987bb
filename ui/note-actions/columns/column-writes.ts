import { type ColumnsEditResult, reorderColumns } from "../../note/structure/column-edits";
import type { Column, ColumnsDocument } from "../../note/structure/columns-document";
import { diffTextToEdits } from "../../note/text/diff-text";
import { applyTextEdits } from "../../vault/live/text-edits";
import { applyEdits, type BodyEdit, findColumn, replaceColumnText } from "./column-moves";
import type { ColumnsOperationResult, ColumnsSession } from "./contracts";

export interface ColumnWritesPorts {
  readonly session: ColumnsSession;
  /** The columns of the note as it is now. */
  readonly document: () => ColumnsDocument;
  readonly textOf: (column: Column) => string;
  /** Why nothing may be written, if so. */
  readonly refusal: () => "released" | "read-only" | null;
}

const STALE = "stale-plan";
/** The editor of the note undoes changes of this origin along with its own. */
const UNDOABLE = { origin: null };

/** Every change that columns make to their note. Each holds only for the text that it was made from. */
export class ColumnWrites {
  constructor(private readonly ports: ColumnWritesPorts) {}

  /** Judged by the text that it leaves: a listener that fails afterwards undoes nothing. */
  applyColumnsTransaction(
    expected: string,
    edits: readonly BodyEdit[],
    options: { readonly origin?: unknown } = UNDOABLE,
  ): ColumnsOperationResult {
    // Whoever types in a column of a long note has no time for its whole text: it is put together only after a failure.
    const planned = () => applyEdits(expected, edits);
    const [edit] = edits;
    const removed = edits.length === 1 ? edit?.removed : undefined;
    if (removed === undefined ? planned() === expected : removed === edit!.insert) {
      return { ok: true, status: "unchanged" };
    }
    const { session } = this.ports;
    const length = edits.reduce((all, { from, to, insert }) => all + insert.length - (to - from), expected.length);
    let caught: { readonly error: unknown } | null = null;
    try {
      session.transact((text) => {
        if (session.getCurrent().body !== expected || text.length !== expected.length) throw new Error(STALE);
        let body = expected;
        for (const [index, edit] of edits.entries()) {
          // Only what differs is written, so that carets and the edits of others around it stay in place.
          const old = edit.removed ?? body.slice(edit.from, edit.to);
          const changes = diffTextToEdits(old, edit.insert);
          applyTextEdits(
            text,
            changes.map((change) => ({ ...change, position: change.position + edit.from })),
          );
          if (index < edits.length - 1) body = applyEdits(body, [edit]);
        }
      }, options);
    } catch (error) {
      caught = { error };
    }
    const { body } = session.getCurrent();
    if (caught ? body === planned() : body.length === length) {
      return { ok: true, status: "applied", recoveredObserverError: caught !== null };
    }
    const isStale = caught?.error instanceof Error && caught.error.message === STALE;
    return { ok: false, status: isStale ? "stale" : "failed", error: caught?.error };
  }

  applyColumnsEdit(plan: ColumnsEditResult): ColumnsOperationResult {
    const refusal = this.ports.refusal();
    if (refusal) return { ok: false, status: refusal };
    if (!plan.ok) return { ok: false, status: "invalid", reason: plan.invalidReason || "invalid-plan" };
    if (this.ports.session.getCurrent().body !== plan.expectedSource) return { ok: false, status: "stale" };
    const edits = [...plan.edits].sort((a, b) => b.from - a.from || b.to - a.to);
    const result = this.applyColumnsTransaction(plan.expectedSource, edits);
    return result.ok ? { ...result, plan } : result;
  }

  setColumnText(regionId: string, columnId: string, text: string, expected?: string): ColumnsOperationResult {
    if (this.ports.refusal()) return { ok: false, status: "read-only" };
    if (typeof text !== "string") return { ok: false, status: "invalid" };
    const document = this.ports.document();
    const column = findColumn(document, regionId, columnId);
    if (!column) return { ok: false, status: "missing" };
    const current = this.ports.textOf(column);
    if (expected !== undefined && expected !== current) return { ok: false, status: "stale" };
    if (text === current) return { ok: true, status: "unchanged" };
    return this.applyColumnsTransaction(document.source, [
      { ...replaceColumnText(column, text), removed: current + column.framing },
    ]);
  }

  moveColumn(
    regionId: string,
    columnId: string,
    targetColumnId: string,
    placement: "before" | "after",
  ): ColumnsOperationResult {
    const document = this.ports.document();
    const region = document.regions.find(({ id }) => id === regionId);
    if (!region) return { ok: false, status: "missing" };
    const ids = region.columns.map(({ id }) => id);
    if (columnId === targetColumnId || !ids.includes(columnId) || !ids.includes(targetColumnId)) {
      return { ok: true, status: "unchanged" };
    }
    const columnIds = ids.filter((id) => id !== columnId);
    columnIds.splice(columnIds.indexOf(targetColumnId) + (placement === "after" ? 1 : 0), 0, columnId);
    return this.applyColumnsEdit(reorderColumns({ document, regionId, columnIds }));
  }
}
