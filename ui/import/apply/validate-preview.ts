/*
 * Checks a preview of unknown origin step by step, first its token and lists, then each operation
 * with its changes, and the rows last. The work is a generator that pauses after each operation,
 * so a caller can spread a long check out or give it up. Only the value returned at the end has
 * passed; a pause says nothing of what follows. Whatever goes wrong on the way ends as one
 * InvalidPreviewError.
 */
import { isPlainJsonValue } from "../../../shared/json/bounds";
import { isPlainObject } from "../../../shared/json/values";
import {
  IMPORT_CLASSIFICATIONS,
  type ImportPreviewChange,
  type ImportPreviewClassification,
  type ImportPreviewV1,
} from "../preview/contracts";
import { isOperationId } from "../preview/ids";
import { previewIdOf } from "../preview/plan-preview";
import { foldedName } from "../routines/names";
import { isAuditSelection } from "../routines/validate-routine";

export class InvalidPreviewError extends Error {
  override readonly name = "InvalidPreviewError";
  readonly code = "invalid-preview";

  constructor() {
    super("The import preview is invalid.");
  }
}

/** Makes sure that a preview is one, whoever hands it over: each of its operations is going to be written. */
export function* validateImportPreviewSteps(value: unknown): Generator<void, ImportPreviewV1> {
  const preview = value as ImportPreviewV1;
  try {
    // The id is computed anew from the rest of the token and must come out the same.
    const { id, ...token } = preview.token;
    const { mappings, operations, rows, identity } = preview;
    const isSound =
      preview.version === 1 && previewIdOf(token) === id && [mappings, operations, rows].every(Array.isArray);
    if (!isSound) throw new InvalidPreviewError();
    const mappingIds = new Set(mappings.map((mapping) => mapping.id));
    const ids = new Set<string>();
    for (const { operationId, kind, changes } of operations) {
      // A repeated operation id is refused, since selections and answers find operations by it.
      const isKnown = isOperationId(operationId) && !ids.has(operationId) && (kind === "update" || kind === "create");
      if (!isKnown) throw new InvalidPreviewError();
      ids.add(operationId);
      for (const change of changes) validateChange(change, mappingIds, identity.property);
      yield;
    }
    if (!rows.every(({ classification }) => isImportPreviewClassification(classification))) {
      throw new InvalidPreviewError();
    }
    return preview;
  } catch {
    // Reading a field of null or undefined throws a TypeError above; here it becomes the same
    // error as a failed check.
    throw new InvalidPreviewError();
  }
}

export function isImportPreviewClassification(value: unknown): value is ImportPreviewClassification {
  return typeof value === "string" && Object.hasOwn(IMPORT_CLASSIFICATIONS, value);
}

/** No change may touch what identifies the note. */
export function validateChange(change: unknown, mappingIds: ReadonlySet<string>, identityProperty: string): void {
  // Null fails at this line with a TypeError, before the checks below; the generator turns that
  // into its own error.
  const { mappingId, property, current, currentPresent, desired, desiredPresent, audit } =
    change as ImportPreviewChange;
  const isSound =
    isPlainObject(change) &&
    mappingIds.has(mappingId) &&
    typeof property === "string" &&
    foldedName(property) !== foldedName(identityProperty) &&
    typeof currentPresent === "boolean" &&
    typeof desiredPresent === "boolean" &&
    isPlainJsonValue(current) &&
    isPlainJsonValue(desired) &&
    (audit === null || isAuditSelection(audit));
  if (!isSound) throw new InvalidPreviewError();
}
