/*
 * Builds and checks the answers given for single import operations, and sums them up for a whole
 * run. Successes, refusals and errors all pass through importOperationResult, which gives them one
 * frozen shape with bounded labels and property lists. Answers from a batch are held against the
 * operations that were asked for before anyone relies on them. At the end buildRunDetail turns the
 * collected answers into counts, a status and a shortened list.
 */
import { isErrorNamed } from "../../../shared/fs/errors";
import { asPlainObject, compareText } from "../../../shared/json/values";
import type { ImportPreviewOperation } from "../preview/contracts";
import {
  MAX_IMPORT_APPLY_CHANGED_PROPERTIES,
  MAX_IMPORT_APPLY_RETAINED_STATUSES,
  MAX_IMPORT_APPLY_SAFE_LABEL_CODE_UNITS,
} from "../routines/limits";
import { isPropertyName } from "../routines/names";
import {
  IMPORT_OUTCOMES,
  type ImportApplyMutationResult,
  type ImportApplyOperationOutcome,
  type ImportApplyRunCountsV1,
  type ImportApplyRunDetailV1,
  isSuccess,
} from "./contracts";

type Operation = Pick<ImportPreviewOperation, "operationId" | "kind">;

export interface OutcomeDetails {
  readonly retryable?: boolean;
  readonly code?: string | null;
  readonly changedProperties?: readonly string[];
  readonly label?: string | null;
}

export function importOperationResult(
  { operationId, kind }: Operation,
  outcome: ImportApplyOperationOutcome,
  { retryable = false, code = null, changedProperties = [], label = null }: OutcomeDetails = {},
): ImportApplyMutationResult {
  const properties = Object.freeze(sortedNames(changedProperties));
  // A label of null stays null; only a text with something in it is shortened.
  return Object.freeze({
    operationId,
    kind,
    outcome,
    retryable,
    code,
    label: label && shortLabel(label),
    changedProperties: properties,
  });
}

/** What an error says of the operation that it ended. */
export function importOperationFailure(operation: Operation, error: unknown): ImportApplyMutationResult {
  // Comes first, so that a stopped write counts as cancelled and not as failed.
  if (isErrorNamed(error, "AbortError")) return cancelledOperation(operation);
  // Anything can be thrown, even null, so the code is read with care and becomes an empty text
  // where there is none.
  const code = String((error as { readonly code?: unknown } | null)?.code ?? "");
  if (isErrorNamed(error, "WorkspacePolicyError")) {
    return importOperationResult(operation, "denied", { code: `workspace-${code}` });
  }
  // An error of an unknown kind gets a fixed code, so nothing of its own text enters the result.
  if (!isErrorNamed(error, "PropertyAuditError")) {
    return importOperationResult(operation, "failed", { retryable: true, code: "import-write-failed" });
  }
  // With "property-audit-record-limit" the outcome is audit-capacity; any other code of this error
  // gives failed. Both keep the code and may be tried again.
  const isFull = /^property-audit-(?:value|record|allocation)-limit$/.test(code);
  return importOperationResult(operation, isFull ? "audit-capacity" : "failed", { retryable: true, code });
}

/** The same for a whole batch that failed: nobody knows which of its operations have happened. */
export function mutationPortFailure(operation: Operation, error: unknown, code: string): ImportApplyMutationResult {
  if (isErrorNamed(error, "AbortError")) return cancelledOperation(operation);
  return importOperationResult(operation, "failed", { retryable: true, code });
}

export function cancelledOperation(operation: Operation): ImportApplyMutationResult {
  return importOperationResult(operation, "cancelled", { retryable: true, code: "cancelled" });
}

/** Makes sure that each operation of a batch has its own answer. */
export function assertMutationResults(
  batch: readonly Operation[],
  results: unknown,
): asserts results is readonly ImportApplyMutationResult[] {
  // Each accepted answer takes its id out of the map. For a batch of a and b, the answers a and a
  // fail at the second, whose kind is no longer found. Together with the equal lengths this leaves
  // exactly one answer for each operation, in whatever order they come.
  const kinds = new Map(batch.map(({ operationId, kind }) => [operationId, kind]));
  const isAnswer = (result: unknown) => {
    if (!isMutationResult(result) || kinds.get(result.operationId) !== result.kind) return false;
    return kinds.delete(result.operationId);
  };
  const isSound = Array.isArray(results) && results.length === batch.length && results.every(isAnswer);
  if (!isSound) throw new Error("import-apply-result-invalid");
}

/**
 * Takes any value, as the answer may come from elsewhere. Object.hasOwn keeps inherited names such
 * as "toString" from passing as outcomes.
 */
export function isMutationResult(value: unknown): value is ImportApplyMutationResult {
  const { operationId, kind, outcome, retryable, code, label, changedProperties } = asPlainObject(value);
  return (
    typeof operationId === "string" &&
    (kind === "update" || kind === "create") &&
    typeof outcome === "string" &&
    Object.hasOwn(IMPORT_OUTCOMES, outcome) &&
    typeof retryable === "boolean" &&
    (code === null || (typeof code === "string" && /^[a-z0-9][a-z0-9._:-]{0,127}$/.test(code))) &&
    (label === null || typeof label === "string") &&
    Array.isArray(changedProperties) &&
    changedProperties.every(isPropertyName)
  );
}

export interface RunProgress {
  readonly selected: number;
  readonly checkpointed: number;
  readonly attempted: number;
  readonly statuses: readonly ImportApplyMutationResult[];
  readonly sourceLabel: string;
  /** How the run ended, where no operation says so. */
  readonly terminal?: "failed" | "cancelled" | undefined;
}

/** What a run tells of itself. */
export function buildRunDetail(
  { selected, checkpointed, attempted, statuses, sourceLabel, terminal }: RunProgress,
  maxStatuses = MAX_IMPORT_APPLY_RETAINED_STATUSES,
): ImportApplyRunDetailV1 {
  const outcomes = Object.fromEntries(Object.values(IMPORT_OUTCOMES).map((name) => [name, 0]));
  const changed = new Set<string>();
  // Runs over all statuses, before the list is cut, so the counts also cover those that are left
  // out below.
  for (const { outcome, changedProperties } of statuses) {
    outcomes[IMPORT_OUTCOMES[outcome]]! += 1;
    for (const property of changedProperties) changed.add(property);
  }
  const succeeded = statuses.reduce((sum, { outcome }) => sum + (isSuccess(outcome) ? 1 : 0), 0);
  const { cancelled = 0, failed = 0 } = outcomes;
  // The order decides. One cancelled operation makes the run cancelled, even beside successes. Of
  // three selected, two updated and one failed give partial, while three failed give failed. Three
  // stale ones give partial, since none failed and none succeeded. An empty selection without
  // statuses is applied, as 0 equals 0.
  const status =
    terminal ??
    (cancelled > 0
      ? "cancelled"
      : failed > 0 && succeeded === 0
        ? "failed"
        : succeeded === selected
          ? "applied"
          : "partial");
  // Counts the end of the run itself, so the outcome counts can add up to one more than there are
  // statuses.
  if (terminal) outcomes[terminal]! += 1;
  return Object.freeze({
    status,
    sourceLabel: shortLabel(sourceLabel),
    counts: Object.freeze({ selected, checkpointed, attempted, ...outcomes } as ImportApplyRunCountsV1),
    changedProperties: Object.freeze(sortedNames(changed)),
    statuses: Object.freeze(statuses.slice(0, maxStatuses)),
    omittedStatuses: Math.max(0, statuses.length - maxStatuses),
  });
}

/**
 * Sorts before it cuts, so the names that remain don't depend on the order in which they came.
 */
function sortedNames(names: Iterable<string>): readonly string[] {
  return [...new Set(names)].sort(compareText).slice(0, MAX_IMPORT_APPLY_CHANGED_PROPERTIES);
}

function shortLabel(label: string): string {
  return label.slice(0, MAX_IMPORT_APPLY_SAFE_LABEL_CODE_UNITS);
}
