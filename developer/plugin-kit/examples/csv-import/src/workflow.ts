import type { JsonValue, PluginJobReason, PluginNotePropertiesDto } from "@quimbel/plugin-api";
import type { SandboxControllerApiV1 } from "@quimbel/plugin-sdk/sandbox";
import {
  CsvDecodeError,
  CsvParseError,
  decodeCsvBytes,
  MAX_RAW_CSV_BYTES,
  normalizeHeaders,
  type PreparedTable,
  parseCsv,
  prepareTable,
  scalarKey,
  TableError,
} from "@quimbel/plugin-sdk/tables";
import { type CsvConfiguration, readConfiguration } from "./configuration";
import { type CsvNotePlan, type CsvPlan, planCsvImport } from "./plan";

/** Where the plug-in keeps how the last run went. */
export const CSV_STATUS_STORAGE_KEY = "csv-import-status";

/** As many as the application takes in one call. */
const LOOKUP_VALUES = 500;
const UPDATES = 100;
/** Of the notes to be changed, so many are named before somebody agrees. */
const NAMED_NOTES = 10;

type Api = SandboxControllerApiV1;

/** All that the import needs of the application. Tests hand in their own. */
export interface CsvWorkflowPorts {
  readonly assets: Pick<Api["assets"], "readBytes">;
  readonly metadata: Pick<Api["metadata"], "findByPropertyValues">;
  readonly notes: Pick<Api["notes"], "updatePropertiesBatch">;
  readonly settings: Pick<Api["settings"], "get">;
  readonly statusStorage: Pick<Api["storage"]["local"], "set">;
  now(): string;
  /** Whether the changes may be written. */
  confirmPreview(preview: { readonly message: string; readonly proposed: number }): Promise<boolean>;
}

export interface CsvWorkflowOptions {
  readonly reason: PluginJobReason;
  readonly signal: AbortSignal;
}

export type CsvWorkflowOutcome =
  "applied" | "preview" | "cancelled" | "configuration-error" | "invalid-csv" | "partial" | "failed";

export interface CsvWorkflowStatus {
  readonly version: 1;
  readonly outcome: CsvWorkflowOutcome;
  readonly reason: PluginJobReason;
  readonly finishedAt: string;
  /** What happened, for the person. */
  readonly guidance: string;
  readonly counts: Readonly<Record<string, number>>;
}

type Ending = Pick<CsvWorkflowStatus, "outcome" | "guidance" | "counts">;

/** Reads the table, finds the notes of its rows, and changes them once somebody has agreed. */
export async function runCsvImportWorkflow(
  ports: CsvWorkflowPorts,
  { reason, signal }: CsvWorkflowOptions,
): Promise<CsvWorkflowStatus> {
  const ending = await importCsv(ports, signal);
  const status: CsvWorkflowStatus = { version: 1, reason, finishedAt: ports.now(), ...ending };
  await ports.statusStorage.set(CSV_STATUS_STORAGE_KEY, status as unknown as JsonValue);
  return status;
}

async function importCsv(ports: CsvWorkflowPorts, signal: AbortSignal): Promise<Ending> {
  const fail = (outcome: CsvWorkflowOutcome, error: unknown): Ending => {
    return { outcome, guidance: error instanceof Error ? error.message : String(error), counts: {} };
  };
  let configuration: CsvConfiguration;
  try {
    configuration = await readConfiguration(ports.settings.get);
  } catch (error) {
    return fail("configuration-error", error);
  }
  try {
    const bytes = await ports.assets.readBytes(configuration.path, { maxBytes: MAX_RAW_CSV_BYTES, signal });
    const table = readTable(bytes, configuration);
    const plan = planCsvImport(table, await findNotes(ports, table, configuration, signal), configuration.mappings);
    return await applyPlan(ports, table, plan, signal);
  } catch (error) {
    signal.throwIfAborted();
    const isOfFile = [CsvDecodeError, CsvParseError, TableError].some((kind) => error instanceof kind);
    return fail(isOfFile ? "invalid-csv" : "failed", error);
  }
}

function readTable(bytes: Uint8Array, { encoding, delimiter, hasHeader, ...needed }: CsvConfiguration): PreparedTable {
  const records = parseCsv(decodeCsvBytes(bytes, encoding), { delimiter });
  const names = (records[0] ?? []).map((_, index) => `column${index + 1}`);
  const rows = hasHeader || records.length === 0 ? records : [names, ...records];
  const source = { kind: "csv", sheet: null } as const;
  const table = { version: 1, headers: normalizeHeaders(rows[0] ?? []), rows, source } as const;
  const columns = needed.mappings.map(({ column }) => ({ sourceField: column }));
  return prepareTable(table, needed.identity, columns);
}

/** The notes of each row, by what identifies it. */
async function findNotes(
  { metadata }: CsvWorkflowPorts,
  { lookupValues }: PreparedTable,
  { identityProperty: property }: CsvConfiguration,
  signal: AbortSignal,
): Promise<ReadonlyMap<string, readonly PluginNotePropertiesDto[]>> {
  const found = new Map<string, PluginNotePropertiesDto[]>();
  for (let at = 0; at < lookupValues.length; at += LOOKUP_VALUES) {
    const values = lookupValues.slice(at, at + LOOKUP_VALUES);
    let cursor: string | null = null;
    do {
      const page = await metadata.findByPropertyValues({
        property,
        values,
        ...(cursor !== null && { cursor }),
        signal,
      });
      for (const { value, matches } of page.rows) {
        const key = scalarKey(value);
        found.set(key, [...(found.get(key) ?? []), ...matches]);
      }
      cursor = page.cursor;
    } while (cursor !== null);
  }
  return found;
}

async function applyPlan(
  ports: CsvWorkflowPorts,
  table: PreparedTable,
  { plans, unmatched, ambiguous }: CsvPlan,
  signal: AbortSignal,
): Promise<Ending> {
  const counts: Record<string, number> = { ...table.counts, unmatched, ambiguous, proposed: plans.length };
  const left = table.diagnosticCount + unmatched;
  const skipped = left === 0 ? "" : ` ${left} of ${table.counts.sourceRecords} rows have no note, or can’t be read.`;
  if (plans.length === 0) {
    return { outcome: "preview", guidance: `There is nothing to change.${skipped}`, counts };
  }
  const message = `${describe(plans)}${skipped}`;
  if (!(await ports.confirmPreview({ message, proposed: plans.length }))) {
    return { outcome: "cancelled", guidance: "Nothing was changed.", counts };
  }
  for (let at = 0; at < plans.length; at += UPDATES) {
    const operations = plans.slice(at, at + UPDATES).map(({ noteId, changes, expectedPropertiesRevision }) => {
      return { id: noteId, changes, expectedPropertiesRevision };
    });
    const results = await ports.notes.updatePropertiesBatch(operations, { operation: "csv-import", signal });
    for (const { status } of results) counts[status] = (counts[status] ?? 0) + 1;
  }
  const { updated = 0, unchanged = 0 } = counts;
  const isComplete = updated + unchanged === plans.length;
  const rest = isComplete
    ? ""
    : ` ${plans.length - updated - unchanged} couldn’t be, or changed meanwhile. Import again.`;
  return {
    outcome: isComplete ? "applied" : updated > 0 ? "partial" : "failed",
    guidance: `${updated} ${updated === 1 ? "note was" : "notes were"} changed.${rest}`,
    counts,
  };
}

function describe(plans: readonly CsvNotePlan[]): string {
  const names = plans.slice(0, NAMED_NOTES).map(({ title, changes }) => {
    return `${title.slice(0, 60)} (${Object.keys(changes).join(", ").slice(0, 60)})`;
  });
  const more = plans.length > NAMED_NOTES ? `, and ${plans.length - NAMED_NOTES} more` : "";
  return `${plans.length} ${plans.length === 1 ? "note" : "notes"} would change: ${names.join(", ")}${more}.`;
}
