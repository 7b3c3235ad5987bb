/*
 * Names, builds and checks the stored record of how far an import run has come. The same
 * validation serves for writing and for reading, so a record that couldn't be read back isn't
 * handed out for storage. Its key is derived from the routine, the run and the source it belongs
 * to, and is derived again on each check, which ties a record to its place. The helpers at the end
 * test unknown values and report with a boolean; the validators turn that into an error.
 */
import { utf8Length } from "../../../shared/fs/paths";
import { canonicalJson } from "../../../shared/json/canonical-json";
import { sha256Hex } from "../../../shared/json/digest";
import { cloneJson, deepFreeze } from "../../../shared/json/values";
import type { ImportPreviewV1 } from "../preview/contracts";
import { derivedId, isOperationId } from "../preview/ids";
import {
  MAX_CHECKPOINT_BYTES,
  MAX_IMPORT_APPLY_CHANGED_PROPERTIES,
  MAX_IMPORT_APPLY_CHECKPOINT_OPERATIONS,
  MAX_IMPORT_APPLY_RETAINED_STATUSES,
  MAX_IMPORT_APPLY_SAFE_LABEL_CODE_UNITS,
} from "../routines/limits";
import { isIdentifier, isPropertyName } from "../routines/names";
import type { ImportRoutine } from "../routines/routine";
import { hasExactly } from "../routines/validate-routine";
import type { SourceFingerprint } from "../tables/read-source";
import {
  IMPORT_OUTCOMES,
  type ImportApplyCheckpointV1,
  type ImportApplyOperationStatusV1,
  type ImportApplyRunDetailV1,
} from "./contracts";
import { isMutationResult } from "./results";

/** What is stored of a run can't be believed. */
export class ImportApplyCheckpointError extends Error {
  override readonly name = "ImportApplyCheckpointError";

  /**
   * The code also serves as the message.
   */
  constructor(readonly code: "invalid-checkpoint" | "invalid-checkpoint-key" | "checkpoint-size-limit") {
    super(code);
  }
}

/** How the name of a run begins that nobody has started by hand. */
export const AUTOMATIC_RUN_PREFIX = "auto-";

/** Names what an import writes, the same on every device: this file, by this routine as it is. */
export function importWorkId({ routine, source }: Pick<ImportPreviewV1, "routine" | "source">): string {
  // The revision is left out: as long as id, signature and fingerprint stay the same, so does the
  // name of the work.
  const { id: routineId, materialConfigurationSignature } = routine;
  const sourceFingerprint = source.fingerprint;
  const digest = sha256Hex(canonicalJson({ routineId, materialConfigurationSignature, sourceFingerprint }));
  return AUTOMATIC_RUN_PREFIX + digest;
}

export interface CheckpointIdentity {
  readonly routineId: string;
  readonly runId: string;
  readonly sourceFingerprint: SourceFingerprint;
}

/**
 * The same three values give the same key, which is how a later try finds the checkpoint. The
 * order in the list is part of the key.
 */
export function importApplyCheckpointKey({ routineId, runId, sourceFingerprint }: CheckpointIdentity): string {
  return derivedId("tic1:", [routineId, runId, sourceFingerprint]);
}

export function checkpointFor(given: {
  readonly key: string;
  readonly routine: Pick<ImportRoutine, "id">;
  readonly runId: string;
  readonly preview: ImportPreviewV1;
  readonly successful: ReadonlySet<string>;
  readonly detail: ImportApplyRunDetailV1;
  readonly now: string;
}): ImportApplyCheckpointV1 {
  // Throws if the result isn't valid or too large, so a caller has to be ready for that when
  // saving. The ids are sorted so that the order in which operations succeeded doesn't show, and
  // the time is brought into the one form that isInstant accepts.
  const { key, routine, runId, preview, successful, detail, now } = given;
  return validateImportApplyCheckpoint({
    version: 1,
    key,
    routineId: routine.id,
    runId,
    sourceFingerprint: preview.source.fingerprint,
    materialConfigurationSignature: preview.routine.materialConfigurationSignature,
    lastPreviewId: preview.token.id,
    succeededOperationIds: [...successful].sort(),
    updatedAt: new Date(now).toISOString(),
    detail,
  });
}

/**
 * Exactly these fields must be there. One that is added to the type but not here makes every
 * checkpoint that carries it invalid.
 */
const FIELDS = [
  "version",
  "key",
  "routineId",
  "runId",
  "sourceFingerprint",
  "materialConfigurationSignature",
  "lastPreviewId",
  "succeededOperationIds",
  "updatedAt",
  "detail",
];

/** Reads what may be a checkpoint, and gives a copy that nobody can change. */
export function validateImportApplyCheckpoint(value: unknown): ImportApplyCheckpointV1 {
  const invalid = () => new ImportApplyCheckpointError("invalid-checkpoint");
  if (!hasExactly(value, FIELDS)) throw invalid();
  const { version, key, routineId, runId, sourceFingerprint, succeededOperationIds, updatedAt, detail } = value;
  // The key, the ids and the fingerprint are checked here first, because the key is derived from
  // them afterwards. The s flag lets a fingerprint hold line breaks, so only its length counts.
  const isSound =
    version === 1 &&
    isIdentifier(key) &&
    isIdentifier(routineId) &&
    isIdentifier(runId) &&
    isMatch(value["materialConfigurationSignature"], /^sha256:[0-9a-f]{64}$/) &&
    isMatch(value["lastPreviewId"], /^tip1:[0-9a-f]{64}$/) &&
    isInstant(updatedAt) &&
    isDistinctList(succeededOperationIds, MAX_IMPORT_APPLY_CHECKPOINT_OPERATIONS, isOperationId) &&
    hasExactly(sourceFingerprint, ["algorithm", "value"]) &&
    isMatch(sourceFingerprint["algorithm"], /^.{1,64}$/s) &&
    isMatch(sourceFingerprint["value"], /^.{1,512}$/s);
  if (!isSound) throw invalid();
  // The cast rests on the checks above. A record with a sound shape but a run id from elsewhere
  // fails here, with a code of its own.
  const identity = { routineId, runId, sourceFingerprint } as unknown as CheckpointIdentity;
  if (importApplyCheckpointKey(identity) !== key) throw new ImportApplyCheckpointError("invalid-checkpoint-key");
  validateDetail(detail);
  // Measured in UTF-8 bytes, not in the length of the string: a letter such as “é” counts as two.
  if (utf8Length(JSON.stringify(value)) > MAX_CHECKPOINT_BYTES) {
    throw new ImportApplyCheckpointError("checkpoint-size-limit");
  }
  // Cloned before it is frozen, so that the caller's own object stays changeable.
  return deepFreeze(cloneJson(value)) as unknown as ImportApplyCheckpointV1;
}

/**
 * The counters follow from the outcomes. A new outcome with its own counter makes details stored
 * without it invalid.
 */
const COUNTERS = ["selected", "checkpointed", "attempted", ...Object.values(IMPORT_OUTCOMES)];
const STATUS_FIELDS = ["operationId", "kind", "outcome", "retryable", "code", "label", "changedProperties"];

/**
 * The exact fields are tested first, since the conditions after it read them. Kept and omitted
 * statuses together may not exceed the operations a checkpoint can hold, and no operation may have
 * two statuses.
 */
export function validateDetail(value: unknown): asserts value is ImportApplyRunDetailV1 {
  const fields = ["status", "sourceLabel", "counts", "changedProperties", "statuses", "omittedStatuses"];
  // Number.isSafeInteger converts nothing, so the string "3" fails as well as -1 or 1.5.
  const isWhole = (number: unknown) => Number.isSafeInteger(number) && Number(number) >= 0;
  const isSound =
    hasExactly(value, fields) &&
    ["applied", "partial", "cancelled", "failed"].includes(value["status"] as string) &&
    isLabel(value["sourceLabel"]) &&
    isDistinctList(value["changedProperties"], MAX_IMPORT_APPLY_CHANGED_PROPERTIES, isPropertyName) &&
    Array.isArray(value["statuses"]) &&
    value["statuses"].length <= MAX_IMPORT_APPLY_RETAINED_STATUSES &&
    isWhole(value["omittedStatuses"]) &&
    Number(value["omittedStatuses"]) + value["statuses"].length <= MAX_IMPORT_APPLY_CHECKPOINT_OPERATIONS &&
    hasExactly(value["counts"], COUNTERS) &&
    Object.values(value["counts"]).every(isWhole) &&
    value["statuses"].every(isStatus) &&
    new Set(value["statuses"].map(({ operationId }) => operationId)).size === value["statuses"].length;
  if (!isSound) throw new ImportApplyCheckpointError("invalid-checkpoint");
}

function isStatus(value: unknown): value is ImportApplyOperationStatusV1 {
  return (
    hasExactly(value, STATUS_FIELDS) &&
    isMutationResult(value) &&
    isOperationId(value.operationId) &&
    (value.label === null || isLabel(value.label)) &&
    isDistinctList(value.changedProperties, MAX_IMPORT_APPLY_CHANGED_PROPERTIES, isPropertyName)
  );
}

/**
 * Compares the size of a set with the length: ["a", "a"] gives 1 against 2 and is refused. An
 * empty list passes.
 */
function isDistinctList(value: unknown, maxLength: number, test: (item: unknown) => boolean): boolean {
  return Array.isArray(value) && value.length <= maxLength && value.every(test) && new Set(value).size === value.length;
}

/**
 * The type is tested first, because a pattern would turn another value into a string and might
 * then match it.
 */
function isMatch(value: unknown, pattern: RegExp): boolean {
  return typeof value === "string" && pattern.test(value);
}

/**
 * Counts UTF-16 code units, and lets an empty label pass.
 */
function isLabel(value: unknown): boolean {
  return typeof value === "string" && value.length <= MAX_IMPORT_APPLY_SAFE_LABEL_CODE_UNITS;
}

/**
 * Date.parse takes many spellings, so the time is written out again and compared.
 * “2026-01-01T00:00:00Z” comes back with “.000Z” and is refused.
 */
function isInstant(value: unknown): boolean {
  if (typeof value !== "string") return false;
  const time = Date.parse(value);
  return !Number.isNaN(time) && new Date(time).toISOString() === value;
}
