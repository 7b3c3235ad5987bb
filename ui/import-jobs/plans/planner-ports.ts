/*
 * Connects the import planner to the open vault. Most ports hand the question on to the data
 * layer; the source and the abort signal come from the caller, while the clock and the check of
 * audit capacity are answered here.
 */
import type { ImportAuditCapacityRequest, ImportPlannerPorts } from "../../import/preview/contracts";
import { normalizePropertyAuditValue } from "../../records/audit/value";
import { expandTemplatePlaceholders } from "../../records/note-actions/placeholders";
import type { CompiledImportScope } from "../../vault/data-layer/operations/imports";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";

export type ImportVault = Pick<
  VaultDataLayer,
  | "getImportRoutine"
  | "getImportPropertyDefinitionSnapshot"
  | "createImportIdentityLookupSession"
  | "evaluateProposedFinalIndexedProperties"
>;

/** What the planner asks the open vault. Where the table comes from is the caller's. */
export function vaultPlannerPorts(
  data: ImportVault,
  source: ImportPlannerPorts["source"],
  signal: AbortSignal,
): ImportPlannerPorts<CompiledImportScope> {
  return {
    routine: { getRoutine: (routineId) => data.getImportRoutine(routineId) },
    properties: { getPropertyCatalogue: () => data.getImportPropertyDefinitionSnapshot() },
    source,
    identityLookup: {
      openLookup: (request) => data.createImportIdentityLookupSession(request),
      evaluateProposedFinalProperties: (...args) => data.evaluateProposedFinalIndexedProperties(...args),
    },
    auditCapacity: {
      // Gives one answer per request, in the same order and under its operationId, so a change
      // that doesn't fit is refused alone and the others stay allowed.
      preflightAuditCapacity: async (requests) =>
        requests.map((request) => ({ operationId: request.operationId, allowed: fitsInHistory(request) })),
    },
    templates: { fillIn: (text, title) => expandTemplatePlaceholders(text, { title }) },
    clock: { now: () => new Date().toISOString(), dateContext: null },
    cancellation: { signal },
  };
}

/**
 * Normalizes only to see whether that throws; the results are dropped. Both the old and the new
 * value have to pass, so an unfit current value refuses the operation even if the desired one is
 * fine.
 */
function fitsInHistory({ changes }: ImportAuditCapacityRequest): boolean {
  try {
    for (const { current, desired } of changes)
      for (const value of [current, desired]) normalizePropertyAuditValue(value);
    return true;
  } catch {
    return false;
  }
}
