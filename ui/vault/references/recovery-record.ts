import { normalizePathSegments } from "../../../shared/fs/paths";
import { isPlainObject } from "../../../shared/json/values";
import type { PathMove } from "../../records/workspace/navigation-paths";
import { MAX_INK_OPERATION_MOVES, MAX_INK_OPERATIONS, MAX_MOVES, MAX_REPAIR_PLANS } from "./limits";
import { orderMoves, planReferenceRepair, type ReferenceRepairPlan } from "./repair-plan";
import { readReferenceRecords } from "./stored-records";

/** Stands for the user's saved navigation among the repaired sources. */
export const NAVIGATION_STEP = "@navigation";

/**
 * "prepared": whether the files moved is not known yet. "moved": they did, and the references can follow.
 * "repair-needed": some have, or could not.
 */
export type ReferenceRepairStage = "prepared" | "moved" | "repair-needed" | "complete";

/** The state of the repair that follows some moves, on disk from before the first file moves. */
export interface ReferenceRecoveryRecord {
  readonly version: 1;
  readonly id: string;
  stage: ReferenceRepairStage;
  /** Longest `from` first. */
  moves: readonly PathMove[];
  /** The notes among the files, by their paths before the moves. */
  readonly notes?: Readonly<Record<string, string>>;
  plans: readonly ReferenceRepairPlan[];
  /** The repaired sources, by their paths before the moves. */
  completed: readonly string[];
  /** Those that the last run couldn't repair. */
  failures: readonly string[];
  inkRecovery?: InkReferenceRecovery;
}

export interface InkReferenceRecovery {
  readonly requested: readonly PathMove[];
  readonly confirmed: readonly PathMove[];
  readonly operations: readonly InkReferenceReceipt[];
}

/** Names a move of ink notes, which has a journal of its own. */
export interface InkReferenceReceipt {
  readonly operationId: string;
  readonly kind: "pair" | "folder";
  readonly moves: readonly PathMove[];
}

const STAGES = new Set<unknown>(["prepared", "moved", "repair-needed", "complete"]);

/**
 * Reads a stored record. Its edits are worked out anew from what the sources held: what the file says about them could
 * have been changed by anybody.
 */
export function parseReferenceRecoveryRecord(value: unknown): ReferenceRecoveryRecord {
  if (!isPlainObject(value)) throw new Error("Invalid reference recovery record");
  const { version, id, stage, moves: storedMoves, plans: storedPlans, completed, failures, inkRecovery, notes } = value;
  if (
    version !== 1 ||
    !isOperationId(id) ||
    !STAGES.has(stage) ||
    !isList(storedMoves, MAX_MOVES) ||
    !isList(storedPlans, MAX_REPAIR_PLANS) ||
    !Array.isArray(completed) ||
    !Array.isArray(failures)
  ) {
    throw new Error("Invalid reference recovery record");
  }
  const moves = readMoves(storedMoves);
  const ink = inkRecovery === undefined ? null : readInkRecovery(inkRecovery);
  const records = readReferenceRecords({
    version: 1,
    records: storedPlans.map((plan) => (isPlainObject(plan) ? plan["record"] : null)),
  });
  // A plan that can't be read is a source that would never be repaired, and counted as if it were.
  if (records.length !== storedPlans.length) throw new Error("Invalid reference recovery record");
  const receipts = new Set([NAVIGATION_STEP, ...records.map(({ source }) => source.path)]);
  return {
    version,
    id,
    stage: stage as ReferenceRepairStage,
    moves,
    plans: records.map((record) => planReferenceRepair(record, moves)),
    completed: readReceipts(completed, receipts),
    failures: readReceipts(failures, receipts),
    ...(isPlainObject(notes) && {
      notes: Object.fromEntries(
        Object.entries(notes).filter((entry): entry is [string, string] => typeof entry[1] === "string"),
      ),
    }),
    ...(ink && { inkRecovery: ink }),
  };
}

function readMoves(value: unknown): PathMove[] {
  if (!isList(value, MAX_MOVES)) throw new Error("Invalid recovery moves");
  const moves = value.map((move) => {
    const { from, to } = isPlainObject(move) ? move : {};
    if (!isMovablePath(from) || !isMovablePath(to)) throw new Error("Invalid recovery move");
    return { from, to };
  });
  return orderMoves(moves);
}

function isMovablePath(path: unknown): path is string {
  return (
    typeof path === "string" && path !== "" && normalizePathSegments(path) === path && !path.startsWith(".quimbel/")
  );
}

function readInkRecovery(value: unknown): InkReferenceRecovery {
  const { requested, confirmed, operations } = isPlainObject(value) ? value : {};
  if (!isList(operations, MAX_INK_OPERATIONS)) throw new Error("Invalid ink reference recovery");
  const known = new Set<string>();
  return {
    requested: readMoves(requested),
    confirmed: readMoves(confirmed),
    operations: operations.map((operation) => {
      const { operationId, kind, moves } = isPlainObject(operation) ? operation : {};
      if (!isOperationId(operationId) || known.has(operationId) || (kind !== "pair" && kind !== "folder")) {
        throw new Error("Invalid ink reference receipt");
      }
      known.add(operationId);
      const paths = readMoves(moves);
      if (paths.length === 0 || paths.length > MAX_INK_OPERATION_MOVES) throw new Error("Invalid ink reference paths");
      return { operationId, kind, moves: paths };
    }),
  };
}

function readReceipts(values: readonly unknown[], allowed: ReadonlySet<unknown>): string[] {
  if (values.length > allowed.size || !values.every((value) => allowed.has(value))) {
    throw new Error("Invalid reference recovery receipt");
  }
  return [...new Set(values as string[])];
}

function isOperationId(value: unknown): value is string {
  return typeof value === "string" && /^[0-9a-f-]{36}$/.test(value);
}

function isList(value: unknown, limit: number): value is unknown[] {
  return Array.isArray(value) && value.length <= limit;
}
