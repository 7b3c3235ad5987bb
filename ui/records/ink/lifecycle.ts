import { sha256Hex } from "../../../shared/json/digest";
import { checkInkRecord } from "./check-record";
import { INK_LIFECYCLE_FOLDER } from "./constants";
import { InkFileOperationError } from "./errors";
import { readInkJson } from "./read-json";

/**
 * Which operation moved the files of an ink note last, or is moving them. An edit that was prepared before the last
 * one is refused, so that handwriting never lands where the note no longer is.
 */
export interface InkLifecycleRecord {
  readonly version: 1;
  readonly noteId: string;
  /** "legacy" until a first operation is done, then that of the last one. Edits name the one they began with. */
  readonly generation: string;
  readonly phase: "active" | "pending" | "deleted";
  /** The running operation, or the last one. */
  readonly operationId: string | null;
}

const KEYS = ["version", "noteId", "generation", "phase", "operationId"];

/** Operations are named by random UUIDs in lower case, which are safe as names of files. */
export function isInkOperationId(value: unknown): value is string {
  return typeof value === "string" && /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/.test(value);
}

/** Ids of notes may hold what no file name can, so the file is named by their hash. */
export function inkLifecyclePath(noteId: string): string {
  return `${INK_LIFECYCLE_FOLDER}/${sha256Hex(noteId)}.json`;
}

/** Reads a note's record; null stands for a missing file. Throws for one that can't be trusted. */
export function parseInkLifecycleRecord(bytes: Uint8Array | null, noteId: string): InkLifecycleRecord {
  if (!bytes) return { version: 1, noteId, generation: "legacy", phase: "active", operationId: null };
  try {
    const record = checkInkRecord(readInkJson(bytes, { maxStringLength: 4096 }), KEYS) as unknown as InkLifecycleRecord;
    const { version, generation, phase, operationId } = record;
    const isSound =
      version === 1 &&
      record.noteId === noteId &&
      isGeneration(generation) &&
      ["active", "pending", "deleted"].includes(phase) &&
      (operationId === null ? phase === "active" : isInkOperationId(operationId)) &&
      (phase === "pending" || operationId === null || generation === operationId);
    if (isSound) return { version, noteId, generation, phase, operationId };
  } catch {
    // Whatever is wrong with the file, its reader learns the same.
  }
  throw new InkFileOperationError("operation-conflict");
}

export function encodeInkLifecycleRecord(record: InkLifecycleRecord): Uint8Array<ArrayBuffer> {
  const { version, noteId, generation, phase, operationId } = record;
  return new TextEncoder().encode(JSON.stringify({ version, noteId, generation, phase, operationId }));
}

/** The record while an operation runs. One that is already so is given back itself, and needs no writing. */
export function beginInkLifecycle(
  current: InkLifecycleRecord,
  operationId: string,
  expectedGeneration: string,
): InkLifecycleRecord {
  if (!isInkOperationId(operationId) || !isGeneration(expectedGeneration)) {
    throw new InkFileOperationError("invalid-input");
  }
  const { phase, generation } = current;
  if (phase === "pending" && current.operationId === operationId && generation === expectedGeneration) return current;
  if (phase === "pending" || generation !== expectedGeneration || current.operationId === operationId) {
    throw new InkFileOperationError("source-changed");
  }
  return { ...current, phase: "pending", operationId };
}

/** The record after an operation. One that is already so is given back itself, and needs no writing. */
export function finishInkLifecycle(
  current: InkLifecycleRecord,
  operationId: string,
  phase: "active" | "deleted",
): InkLifecycleRecord {
  if (current.operationId !== operationId) throw new InkFileOperationError("source-changed");
  if (current.phase === phase && current.generation === operationId) return current;
  if (current.phase !== "pending") throw new InkFileOperationError("source-changed");
  return { ...current, generation: operationId, phase };
}

function isGeneration(value: unknown): boolean {
  return value === "legacy" || isInkOperationId(value);
}
