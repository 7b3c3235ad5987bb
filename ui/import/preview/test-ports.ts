/*
 * Builds the ports of the planner in memory from a routine, rows and notes, so that a whole
 * preview can be planned without a vault or a file. Lookups compare the identities asked for with
 * the values of the notes and answer page by page. The clock and the fingerprint are fixed, so the
 * same world gives the same answers each time.
 */
import { normalizeHeaders } from "../normalized-table";
import type { ImportRoutine } from "../routines/routine";
import { scalarKey, type TabularValue } from "../tables/values";
import type { ImportIdentityLookupRow, ImportPlannerPorts } from "./contracts";

export interface TestNote {
  readonly id: string;
  readonly values: Readonly<Record<string, TabularValue>>;
  readonly isOutside?: boolean;
}

const DATE_CONTEXT = { now: "2026-01-01T00:00:00.000Z", weekStart: "monday", timeZone: "UTC" };
/**
 * Small enough that three identities already need a second page.
 */
const PAGE = 2;

/** For tests: a world with these rows and notes. Notes stay in scope for as long as their `status` isn't "gone". */
export function testPlannerPorts(
  routine: ImportRoutine,
  rows: readonly (readonly string[])[],
  notes: readonly TestNote[] = [],
): ImportPlannerPorts<null> {
  const lookUp = (value: string | number | boolean): ImportIdentityLookupRow => {
    const identityKey = scalarKey(value);
    const found = notes.filter(({ values }) => {
      const own = values[routine.identity.property];
      // Keys are compared, not raw values. Lists and null are objects to `typeof` and so identify
      // no note.
      return typeof own !== "object" && own !== undefined && scalarKey(own) === identityKey;
    });
    // The number of notes is looked at first: two with the same identity are duplicates even if
    // one is outside.
    const [first] = found;
    return {
      value,
      identityKey,
      classification: !first
        ? "no-admitted-match"
        : found.length > 1
          ? "duplicate-admitted-match"
          : first.isOutside
            ? "out-of-scope-conflict"
            : "unique-in-scope",
      matches: found.slice(0, 2).map(({ id, values, isOutside }) => ({
        scope: isOutside ? "out-of-scope" : "in-scope",
        note: { id, title: id, path: `${id}.md`, values, propertiesRevision: `rev-${id}`, updatedAt: "" },
      })),
      matchesTruncated: false,
    };
  };
  const properties = ["customer", "amount", "status", "since"];
  return {
    routine: { getRoutine: async () => routine },
    properties: {
      // All four properties can be written, and "amount" alone is a number. Tests use other names,
      // such as "gone", for what can't be written.
      getPropertyCatalogue: async () => ({
        version: 1,
        definitions: properties.map((id) => ({ id, writable: true, type: id === "amount" ? "number" : "text" })),
        omitted: 0,
      }),
    },
    source: {
      // The fingerprint doesn't depend on the rows, so different tables look like the same source.
      readSource: async ({ kind }) => ({
        table: {
          version: 1,
          headers: normalizeHeaders(rows[0] ?? []),
          rows,
          source: { kind, sheet: null },
        },
        fingerprint: { algorithm: "sha256", value: "f".repeat(64) },
        label: "customers.csv",
      }),
    },
    identityLookup: {
      async openLookup({ values }) {
        // The cursor holds the index of the next row: with three values, the first page ends with
        // "page 2", and `loadAfter` reads the 2 from its sixth character on.
        const page = (from: number) => ({
          rows: values.slice(from, from + PAGE).map(lookUp),
          total: values.length,
          cursor: from + PAGE < values.length ? `page ${from + PAGE}` : null,
          dateContext: DATE_CONTEXT,
        });
        return {
          firstPage: page(0),
          scope: null,
          loadAfter: async (cursor) => page(Number(cursor.slice(5))),
          destroy() {},
        };
      },
      // Both answers come from the same status, which keeps them opposites, as `planMatchedRow`
      // demands.
      evaluateProposedFinalProperties: (_scope, _note, { status }) => ({
        matchesScope: status !== "gone",
        willLeaveScope: status === "gone",
      }),
    },
    auditCapacity: {
      // A desired value of 13 stands for a note whose audit has no room, so a test can choose this
      // outcome by a cell.
      preflightAuditCapacity: async (requests) =>
        requests.map(({ operationId, changes }) => ({
          operationId,
          allowed: !changes.some(({ desired }) => desired === 13),
        })),
    },
    clock: { now: () => DATE_CONTEXT.now, dateContext: null },
    cancellation: {},
  };
}
