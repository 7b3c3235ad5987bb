/*
 * Carries one CSV import from the settings to the stored status. `runCsvImportWorkflow` has the
 * configuration read, the file parsed, the notes looked up and the changes planned, and then
 * `applyPlan` decides whether to ask, to write or only to show. Expected failures come back as a
 * status with an outcome and a sentence, while an aborted signal is thrown on. The application is
 * reached only through the ports. Each run that isn't aborted replaces the status of the one
 * before.
 */
import type { JsonValue, PluginJobReason, PluginNotePropertiesDto } from "@quimbel/plugin-api";
import type { SandboxControllerApiV1 } from "@quimbel/plugin-sdk/sandbox";
import {
  CsvDecodeError,
  CsvParseError,
  decodeCsvBytes,
  MAX_IMPORT_PLANS,
  MAX_RAW_CSV_BYTES,
  normalizeHeaders,
  type PreparedTable,
  parseCsv,
  prepareHeaderlessTable,
  prepareTable,
  scalarKey,
  TableError,
  type TablePlanningResult,
  type TableUpdatePlan,
  type TabularDiagnostic,
} from "@quimbel/plugin-sdk/tables";
import { type CsvConfiguration, readConfiguration } from "./configuration";
import {
  type CsvApplyResult,
  type CsvPreviewRow,
  describePlans,
  planCsvImport,
  previewMarkdownOf,
  previewRowOf,
  summarizeApplyResults,
} from "./workflow-core";

/** Where the plug-in keeps how the last run went. */
export const CSV_STATUS_STORAGE_KEY = "csv-import-status";

/** As many as the application takes in one call. */
const LOOKUP_VALUES = 500;
const UPDATES = 100;

/**
 * Counted over all values and pages of a run, not for each value.
 */
const MAX_LOOKUP_MATCHES = 2 * MAX_IMPORT_PLANS;
/** Of what a run has to tell, so much is kept: a plug-in's storage is small. */
const KEPT_ROWS = 100;

type Api = SandboxControllerApiV1;

/** All that the import needs of the application. Tests hand in their own. */
export interface CsvWorkflowPorts {
  readonly assets: Pick<Api["assets"], "readBytes">;
  readonly metadata: Pick<Api["metadata"], "findByPropertyValues">;
  readonly notes: Pick<Api["notes"], "updatePropertiesBatch">;
  readonly settings: Pick<Api["settings"], "get">;
  readonly statusStorage: Pick<Api["storage"]["local"], "set">;
  /**
   * Gives the text that is stored as `finishedAt`.
   */
  now(): string;
  /** Whether the changes may be written. */
  confirmPreview?(preview: {
    readonly message: string;
    readonly markdown: string;
    readonly proposed: number;
  }): Promise<boolean>;
}

export interface CsvWorkflowOptions {
  readonly reason: PluginJobReason;
  readonly signal: AbortSignal;
  /** Somebody has agreed that runs which nobody asked for write without a question. */
  readonly scheduledAutoApplyConfirmed: boolean;
}

/**
 * "preview" means that nothing was written and nobody was asked. "cancelled" means that the
 * question wasn't agreed to. "partial" needs at least one updated note and one that couldn't be
 * changed.
 */
export type CsvWorkflowOutcome =
  "applied" | "preview" | "cancelled" | "configuration-error" | "invalid-csv" | "partial" | "failed";

/**
 * The type of the status's counts is taken from this object, so a new count has to be added here
 * with its zero.
 */
const NO_COUNTS = {
  ...{ sourceRecords: 0, actionableRecords: 0, blankRecords: 0, malformedRecords: 0 },
  ...{ missingIdentities: 0, invalidIdentities: 0, duplicateCsvIdentities: 0 },
  ...{ unmatchedIdentities: 0, duplicateNoteIdentities: 0 },
  ...{ proposed: 0, updated: 0, unchanged: 0, stale: 0, denied: 0, failed: 0 },
};

export interface CsvWorkflowStatus {
  readonly version: 1;
  readonly outcome: CsvWorkflowOutcome;
  readonly reason: PluginJobReason;
  readonly finishedAt: string;
  /** What happened, for the person. */
  readonly guidance: string | null;
  readonly assetPath: string | null;
  readonly counts: Readonly<typeof NO_COUNTS>;
  /** The first notes that would change, or have changed. */
  readonly previewMarkdown: string;
  readonly previewSourceNoteId: string | null;
  readonly previewRows: readonly CsvPreviewRow[];
  /** The first rows with which nothing could be done. */
  readonly diagnostics: readonly TabularDiagnostic[];
  /**
   * May be greater than the length of `diagnostics`, which is cut to the first rows.
   */
  readonly diagnosticCount: number;
  /**
   * Cut to the first ones too, unlike `retry`, which names all rows that are left.
   */
  readonly results: readonly CsvApplyResult[];
  /** The rows whose notes couldn't be changed. */
  readonly retry: readonly number[];
}

/**
 * What the import itself finds out. The version, the reason and the time are added in one place
 * afterwards.
 */
type Found = Omit<CsvWorkflowStatus, "version" | "reason" | "finishedAt">;

/**
 * The base of all results: each return spreads it first and sets only what it knows, so no field
 * of the status is ever missing.
 */
const NOTHING: Found = {
  ...{ outcome: "failed", guidance: null, assetPath: null, counts: NO_COUNTS },
  ...{ previewMarkdown: "", previewSourceNoteId: null, previewRows: [] },
  ...{ diagnostics: [], diagnosticCount: 0, results: [], retry: [] },
};

/** Reads the table, finds the notes of its rows, and changes them once somebody has agreed. */
export async function runCsvImportWorkflow(
  ports: CsvWorkflowPorts,
  options: CsvWorkflowOptions,
): Promise<CsvWorkflowStatus> {
  // If the run is aborted, this throws and nothing is stored, so the status of the run before
  // stays.
  const { outcome, ...found } = await importCsv(ports, options);
  const { reason } = options;
  const status: CsvWorkflowStatus = { version: 1, outcome, reason, finishedAt: ports.now(), ...found };
  await ports.statusStorage.set(CSV_STATUS_STORAGE_KEY, status as unknown as JsonValue);
  return status;
}

const guidanceOf = (error: unknown) => (error instanceof Error ? error.message : String(error));

async function importCsv(ports: CsvWorkflowPorts, options: CsvWorkflowOptions): Promise<Found> {
  const { signal } = options;
  let configuration: CsvConfiguration;
  try {
    // `get` is passed on without its object, so a port's `get` must not rely on `this`.
    configuration = await readConfiguration(ports.settings.get);
  } catch (error) {
    return { ...NOTHING, outcome: "configuration-error", guidance: guidanceOf(error) };
  }
  const { path: assetPath, mappings } = configuration;
  try {
    const bytes = await ports.assets.readBytes(assetPath, { maxBytes: MAX_RAW_CSV_BYTES, signal });
    const table = readTable(bytes, configuration);
    const planned = planCsvImport(table, await findNotes(ports, table, configuration, signal), mappings);
    return { ...(await applyPlan(ports, table, planned, configuration, options)), assetPath };
  } catch (error) {
    // Any error after an abort ends the run as an abort. Otherwise the abort would be stored as a
    // failed import.
    signal.throwIfAborted();
    if ((error as { readonly code?: unknown } | null)?.code === "not-found") {
      const guidance = `“${assetPath}” is no longer in the vault. Choose another file in the settings.`;
      return { ...NOTHING, outcome: "configuration-error", guidance, assetPath };
    }
    // Errors from decoding, parsing or preparing the table are the file's fault and give
    // "invalid-csv". Anything else, such as a failed lookup, gives "failed".
    const isOfFile = [CsvDecodeError, CsvParseError, TableError].some((kind) => error instanceof kind);
    return { ...NOTHING, outcome: isOfFile ? "invalid-csv" : "failed", guidance: guidanceOf(error), assetPath };
  }
}

function readTable(bytes: Uint8Array, configuration: CsvConfiguration): PreparedTable {
  const { encoding, delimiter, hasHeader, identity, mappings } = configuration;
  const rows = parseCsv(decodeCsvBytes(bytes, encoding), { delimiter });
  const columns = mappings.map(({ column }) => ({ sourceField: column }));
  if (!hasHeader) return prepareHeaderlessTable(rows, identity, columns);
  const source = { kind: "csv", sheet: null } as const;
  // `rows` still contains the header row, from which the headers are taken. An empty file gives no
  // headers instead of failing here.
  return prepareTable({ version: 1, headers: normalizeHeaders(rows[0] ?? []), rows, source }, identity, columns);
}

/** The notes of each row, by what identifies it. */
async function findNotes(
  { metadata }: CsvWorkflowPorts,
  { lookupValues }: PreparedTable,
  { identityProperty: property }: CsvConfiguration,
  signal: AbortSignal,
): Promise<ReadonlyMap<string, readonly PluginNotePropertiesDto[]>> {
  const found = new Map<string, PluginNotePropertiesDto[]>();
  let count = 0;
  // Asks for the values in slices, and for each slice page by page: 1,200 values make slices of
  // 500, 500 and 200. The cursor starts anew with each slice, since it belongs to that slice's
  // query.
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
        // The same value may come back on several pages, so its matches are added to those already
        // found.
        const key = scalarKey(value);
        found.set(key, [...(found.get(key) ?? []), ...matches]);
        count += matches.length;
      }
      // Checked after each page, so that a property shared by very many notes ends the run before
      // all its pages are fetched.
      if (count > MAX_LOOKUP_MATCHES) throw new Error(`Too many notes have the same “${property}”.`);
      cursor = page.cursor;
    } while (cursor !== null);
  }
  return found;
}

async function applyPlan(
  ports: CsvWorkflowPorts,
  table: PreparedTable,
  { plans, diagnostics, diagnosticCount, unmatchedValues, duplicateNoteValues }: TablePlanningResult,
  { autoApply }: CsvConfiguration,
  { reason, signal, scheduledAutoApplyConfirmed }: CsvWorkflowOptions,
): Promise<Found> {
  // The table's name for this count differs from the status's. It is taken out so that only the
  // status's own names are spread below.
  const { duplicateSourceIdentities: duplicateCsvIdentities, ...read } = table.counts;
  const previewRows = plans.slice(0, KEPT_ROWS).map(previewRowOf);
  // What all returns below have in common. It still says "failed" from the base, so each of them
  // has to set its own outcome.
  const preview = {
    ...NOTHING,
    counts: {
      ...{ ...NO_COUNTS, ...read, duplicateCsvIdentities, proposed: plans.length },
      ...{ unmatchedIdentities: unmatchedValues.length, duplicateNoteIdentities: duplicateNoteValues.length },
    },
    ...{ previewMarkdown: previewMarkdownOf(previewRows), previewSourceNoteId: plans[0]?.id ?? null, previewRows },
    ...{ diagnostics: diagnostics.slice(0, KEPT_ROWS), diagnosticCount },
  };
  // With 3 rows that can't be read and 2 without a note among 40, the sentence says "5 of 40
  // rows".
  const left = table.diagnosticCount + unmatchedValues.length;
  const skipped = left === 0 ? "" : ` ${left} of ${read.sourceRecords} rows have no note, or can’t be read.`;
  if (plans.length === 0) return { ...preview, outcome: "preview", guidance: `There is nothing to change.${skipped}` };
  const message = `${describePlans(plans)}${skipped}`;
  // Whatever isn't "manual" counts as scheduled, a changed file too.
  const isScheduled = reason !== "manual";
  // Nobody is asked out of nowhere, unless they wish so.
  if (isScheduled && !autoApply) return { ...preview, outcome: "preview", guidance: message };
  // A manual run always asks. A scheduled one gets here only with `autoApply`, and goes on without
  // a question only if that has been confirmed as well.
  if (!isScheduled || !scheduledAutoApplyConfirmed) {
    const question = { message, markdown: preview.previewMarkdown, proposed: plans.length };
    // Without a `confirmPreview` port the answer is undefined, which counts as a no.
    if (!(await ports.confirmPreview?.(question))) {
      return { ...preview, outcome: "cancelled", guidance: "Nothing was changed." };
    }
  }
  const results: CsvApplyResult[] = [];
  // Written in batches: 250 plans go as 100, 100 and 50. A batch that throws is recorded as failed
  // for all its notes, and the next one is still tried.
  for (let at = 0; at < plans.length; at += UPDATES) {
    const batch = plans.slice(at, at + UPDATES);
    const operations = batch.map(({ id, changes, expectedPropertiesRevision }) => {
      return { id, changes, expectedPropertiesRevision };
    });
    try {
      const answers = await ports.notes.updatePropertiesBatch(operations, { operation: "csv-import", signal });
      // Answers are matched to plans by position, so they have to come in the order of the
      // operations.
      results.push(...answers.map(({ status, error }, index) => resultOf(batch[index]!, status, error?.message)));
    } catch (error) {
      // An abort leaves the batches already written as they are, and no status tells of them.
      signal.throwIfAborted();
      // What was written before stays, and is told.
      results.push(...batch.map((plan) => resultOf(plan, "failed", guidanceOf(error))));
    }
  }
  const { counts, retry } = summarizeApplyResults(results);
  const { updated } = counts;
  // Only the first message is told, to stand for all. Without any, the notes are taken to have
  // changed since they were looked up.
  const why = results.find(({ message }) => message !== null)?.message ?? "They changed meanwhile.";
  const rest = retry.length === 0 ? "" : ` ${retry.length} couldn’t be: ${why} Import again.`;
  // With 8 notes updated and 2 stale, the outcome is "partial" and `retry` has two rows. If none
  // was updated and some are left, it is "failed". If all were unchanged, it is "applied" with 0
  // notes changed.
  return {
    ...preview,
    outcome: retry.length === 0 ? "applied" : updated > 0 ? "partial" : "failed",
    guidance: `${updated} ${updated === 1 ? "note was" : "notes were"} changed.${rest}`,
    ...{ counts: { ...preview.counts, ...counts }, results: results.slice(0, KEPT_ROWS), retry },
  };
}

/**
 * An answer without an error has the message undefined, which the default turns into null.
 */
const resultOf = ({ row }: TableUpdatePlan, status: CsvApplyResult["status"], message: string | null = null) => {
  return { row, status, message };
};
