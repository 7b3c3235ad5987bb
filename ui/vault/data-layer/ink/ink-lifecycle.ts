/*
 * Reads and writes the record that says whether an operation on an ink note is under way. Begin
 * and finish each read it afresh, let the record rules work out the next state, and write that
 * only if it differs. Nothing is kept in memory between them, so a finish can follow in a later
 * run of the application.
 */
import { INK_LIFECYCLE_MAX_BYTES } from "../../../records/ink/constants";
import {
  beginInkLifecycle,
  encodeInkLifecycleRecord,
  finishInkLifecycle,
  type InkLifecycleRecord,
  inkLifecyclePath,
  parseInkLifecycleRecord,
} from "../../../records/ink/lifecycle";
import type { DataLayerInternals } from "../internals";
import { readFileExactly } from "../writing/exact-files";

type Files = Pick<DataLayerInternals, "fs">;

/** `check` throws to end the work, as in everything here. */
export async function readInkLifecycleRecord(
  { fs }: Files,
  noteId: string,
  check: () => void,
): Promise<InkLifecycleRecord> {
  // A missing file doesn't stop here: its null goes on to the parser together with the note id.
  const bytes = await readFileExactly(fs, inkLifecyclePath(noteId), INK_LIFECYCLE_MAX_BYTES, check);
  return parseInkLifecycleRecord(bytes, noteId);
}

/** Marks the note: until the operation is finished, its record holds the truth about the note's files. */
export async function beginInkLifecycleOperation(
  files: Files,
  noteId: string,
  operationId: string,
  expectedGeneration: string,
  check: () => void,
): Promise<void> {
  const current = await readInkLifecycleRecord(files, noteId, check);
  await replace(files, current, beginInkLifecycle(current, operationId, expectedGeneration));
  // A stop at this point comes after the write, so the note stays marked as pending until the
  // operation is resumed.
  check();
}

export async function finishInkLifecycleOperation(
  files: Files,
  noteId: string,
  operationId: string,
  phase: "active" | "deleted",
  check: () => void,
): Promise<void> {
  const current = await readInkLifecycleRecord(files, noteId, check);
  await replace(files, current, finishInkLifecycle(current, operationId, phase));
}

async function replace({ fs }: Files, current: InkLifecycleRecord, next: InkLifecycleRecord): Promise<void> {
  // Compares the objects themselves. When the rules hand back the record they were given, there is
  // nothing to write, and repeating a step costs no change on disk.
  if (next !== current) await fs.write(inkLifecyclePath(next.noteId), encodeInkLifecycleRecord(next));
}

/**
 * A note that is pending for another operation gives false, just like one that isn't pending.
 */
export function isPendingFor({ phase, operationId }: InkLifecycleRecord, operation: string): boolean {
  return phase === "pending" && operationId === operation;
}
