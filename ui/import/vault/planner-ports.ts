/*
 * Joins an open vault, a table source and a signal into the one object that the import planner
 * works with. Questions about routines, properties and identities go on to the vault, while the
 * history check, templates and the clock are answered by small functions here.
 */
import { expandTemplatePlaceholders } from "../../note-actions/records/placeholders";
import { normalizePropertyAuditValue } from "../../vault/audit/records/value";
import type { VaultDataLayer } from "../../vault/data-layer/internals";
import type { CompiledImportScope } from "../../vault/data-layer/operations/imports";
import type { ImportAuditCapacityRequest, ImportPlannerPorts } from "../preview/contracts";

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
  // The vault's methods are called through arrow functions so that they keep data as their this;
  // handed over bare, they would lose it.
  return {
    routine: { getRoutine: (routineId) => data.getImportRoutine(routineId) },
    properties: { getPropertyCatalogue: () => data.getImportPropertyDefinitionSnapshot() },
    source,
    identityLookup: {
      openLookup: (request) => data.createImportIdentityLookupSession(request),
      evaluateProposedFinalProperties: (...args) => data.evaluateProposedFinalIndexedProperties(...args),
    },
    auditCapacity: {
      // Gives one answer for each request, in the same order. A request that doesn't fit gets
      // allowed: false and doesn't fail the others.
      preflightAuditCapacity: async (requests) =>
        requests.map((request) => ({ operationId: request.operationId, allowed: fitsInHistory(request) })),
    },
    templates: { fillIn: (text, title) => expandTemplatePlaceholders(text, { title }) },
    clock: { now: () => new Date().toISOString(), dateContext: null },
    cancellation: { signal },
  };
}

/**
 * Uses normalizePropertyAuditValue as a test: its result is dropped, and only whether it throws
 * counts. One such value, current or desired, refuses the whole request.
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
