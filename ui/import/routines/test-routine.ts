/*
 * Supplies a valid routine that tests can vary, built anew on each call. The members in the
 * argument are spread last and replace whole sections, so a partial source would lose its other
 * fields. The null assetPath is valid only together with filePerRun.
 */
import type { ImportRoutine } from "./routine";

/** For tests: customers from a file that is chosen for each run. */
export function testRoutine(change: Partial<ImportRoutine> = {}): ImportRoutine {
  return {
    version: 1,
    id: "r1",
    name: "Customers",
    revision: "rev-1",
    source: { kind: "csv", assetPath: null, filePerRun: true, encoding: "utf-8", delimiter: ",", headerRow: 1 },
    query: { query: "type:note" },
    provenance: null,
    identity: { sourceField: "ID", property: "customer", type: "string" },
    mappings: [
      { id: "m1", sourceField: "Amount", property: "amount", conversion: "number", blank: "ignore", audit: null },
    ],
    create: {
      enabled: true,
      folder: "Customers",
      titleTemplate: "{{Name}}",
      templateId: null,
      bodyTemplate: null,
      defaults: {},
    },
    automation: { watchSource: false, autoApply: false },
    ...change,
  };
}
