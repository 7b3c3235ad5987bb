import { inkSheetOrder } from "../../records/ink/sheet-order";
import type { InkSourceSnapshot } from "../../vault/data-layer/operations/ink";
import type { InkEditorPort } from "../contracts/editor-port";
import type { InkRecoveryRecord } from "../contracts/recovery";
import type { InkReadOnlyReason, InkSessionConflict } from "../contracts/session";
import { joinSheets, PENDING_REVIEW } from "./conflicts";
import type { InkSessionEngine } from "./engine";
import { SheetContent } from "./sheet-content";

/** A sheet as its first editor finds it, with what a crash has left of it on this device. */
export interface OpenedSheet {
  readonly content: SheetContent;
  readonly blocked: InkReadOnlyReason | null;
  readonly conflict: InkSessionConflict | null;
  /** The checkpoint that the edits came from. */
  readonly checkpoint: { readonly checkpointId: string; readonly generation: number } | null;
}

/** Rejects when the note has no handwriting to edit. */
export async function openSheet(
  port: InkEditorPort,
  engine: InkSessionEngine,
  signal?: AbortSignal,
): Promise<OpenedSheet> {
  const mayWrite = await port.prepareEditing();
  signal?.throwIfAborted();
  const read = await port.read(signal && { signal });
  if (read.status !== "ready") throw new Error(`This ink can't be opened now (${read.status}).`);
  const blocked = mayWrite ? null : "writer-unavailable";
  const recovering = port.recovery.read(read.sheet.id).catch((error) => {
    // Where this device can store nothing, the note's file still takes what is written.
    console.warn("Unsaved handwriting could not be looked for", error);
    return null;
  });
  // The layout of a long page needs it next, and would take too long with it.
  inkSheetOrder(read.sheet);
  const found = await recovering;
  signal?.throwIfAborted();
  // One that can't be read is kept aside by the next checkpoint.
  if (found?.status !== "ready") return { content: new SheetContent(read), blocked, conflict: null, checkpoint: null };
  return { ...resume(port, engine, read, found.record), blocked };
}

/** Puts unsaved ink back onto the page. */
function resume(
  port: InkEditorPort,
  engine: InkSessionEngine,
  disk: InkSourceSnapshot,
  record: InkRecoveryRecord,
): Omit<OpenedSheet, "blocked"> {
  const { checkpointId, generation, base, baseBytes, baseRevision } = record;
  const before: InkSourceSnapshot = {
    status: "ready",
    sheet: base,
    bytes: baseBytes,
    revision: baseRevision,
    // The note may have moved since. Where it is now, the ink belongs.
    lifecycleRevision: disk.lifecycleRevision,
  };
  const content = new SheetContent(before);
  content.recover(record.sheet, record.changes);
  const checkpoint = { checkpointId, generation };
  if (record.run) {
    const idPrefix = port.allocateCheckpointId();
    let count = 0;
    const { sheet, change, state } = engine.restoreRun(content.sheet, record.run, () => `${idPrefix}:${count++}`);
    content.edit(sheet, change, state, content.lastGestureId);
  }
  if (record.reviewRequired) return { content, conflict: PENDING_REVIEW, checkpoint };
  const joined =
    baseRevision === disk.revision
      ? ({ status: "merged", sheet: content.sheet } as const)
      : joinSheets(engine, base, content.sheet, disk.sheet);
  if (joined.status === "conflict") {
    const { reasons, truncated = false } = joined;
    return { content, conflict: { status: "conflict", source: "recovery", reasons, truncated }, checkpoint };
  }
  content.rebase(disk, joined.sheet);
  return { content, conflict: null, checkpoint };
}
