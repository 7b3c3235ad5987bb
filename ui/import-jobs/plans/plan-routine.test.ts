/*
 * Checks that planRoutine rejects, naming the column, when the table lacks one that the routine
 * needs or has it twice.
 */
import { expect, it } from "vitest";
import { testRoutine } from "../../import/routines/test-routine";
import type { VaultDataLayer } from "../../vault/data-layer/vault-data-layer";
import { planRoutine } from "./plan-routine";

it.each([
  ["lacks", ["ID", "Amount"], "missing-header-column"],
  ["has twice", ["ID", "Amount", "Name", "Name"], "duplicate-header"],
])("plans nothing for a table that %s a column of the titles", async (_, headers, code) => {
  const routine = testRoutine();
  // Only these two methods exist behind the cast. If planning called another one before it looked
  // at the headers, it would fail with a TypeError, which has no such code or field.
  const data = {
    getImportRoutine: async () => routine,
    getImportPropertyDefinitionSnapshot: async () => ({ version: 1, definitions: [], omitted: 0 }),
  } as unknown as VaultDataLayer;
  const table = { version: 1, headers, rows: [headers], source: { kind: "csv", sheet: null } } as const;
  const readSource = async () => ({ table, fingerprint: { algorithm: "sha256", value: "1" }, label: "list.csv" });
  const planning = planRoutine(data, routine, readSource, new AbortController().signal);
  await expect(planning).rejects.toMatchObject({ code, field: "Name" });
});
