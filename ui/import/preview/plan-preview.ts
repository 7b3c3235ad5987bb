/*
 * Plans an import without carrying it out. The routine, the property catalogue and the source are
 * fetched and checked, the table is prepared, and rows that fail early are refused on the spot.
 * The others are looked up in chunks, matched to notes and gathered in one shared list, in which
 * rows that share a note and rows beyond the audit capacity are then refused. Only a list with as
 * many entries as there are source records becomes the frozen preview. Loops over rows pause now
 * and then, and a cancelled planning ends with an error rather than a partial result.
 */
import { canonicalJson } from "../../../shared/json/canonical-json";
import { sha256Hex } from "../../../shared/json/digest";
import { SHORT_SLICE_MS, Slices } from "../../../shared/slices";
import { normalizeHeaders } from "../normalized-table";
import {
  IMPORT_PLANNER_AUDIT_BATCH_SIZE,
  IMPORT_PLANNER_LOOKUP_CHUNK_SIZE,
  IMPORT_PLANNER_LOOKUP_PAGE_SIZE,
  MAX_IMPORT_DIAGNOSTICS,
  MAX_IMPORT_PREVIEW_OPERATIONS,
  MAX_IMPORT_PREVIEW_ROWS,
  MAX_IMPORT_SOURCE_LABEL_CODE_UNITS,
} from "../routines/limits";
import { isTitleIdentity } from "../routines/names";
import type { ImportRoutine } from "../routines/routine";
import { materialConfigurationSignature } from "../routines/signature";
import { type PreparedTableRowIssue, prepareTableSteps, type TypedRow } from "../tables/prepare-table";
import { hasPointsInThousands } from "../tables/thousands";
import {
  IMPORT_CLASSIFICATIONS,
  type ImportAuditCapacityRequest,
  type ImportDateContext,
  type ImportPlannerPorts,
  type ImportPreviewOperation,
  type ImportPreviewRow,
  type ImportPreviewToken,
  type ImportPreviewV1,
  type PlannedProperty,
} from "./contracts";
import { collectLookupRows } from "./lookup-rows";
import {
  type ConvertedMapping,
  convertMappedCells,
  type PlanContext,
  type PlannedRow,
  placeOf,
  planMatchedRow,
  type RowRefusal,
  refusedRow,
} from "./plan-row";
import { ImportPlannerError } from "./planner-error";

/** Works out what an import would do, row by row. It writes nothing, and never holds up its thread. */
export async function planImportRoutinePreview<Scope>(
  request: string | { readonly routineId: string },
  ports: ImportPlannerPorts<Scope>,
): Promise<ImportPreviewV1> {
  // A null request passes undefined on, which plan refuses as an invalid routine id instead of
  // failing on the property access.
  return new Planning(ports).plan(typeof request === "string" ? request : request?.routineId);
}

interface ReadableRow {
  readonly record: TypedRow;
  readonly converted: readonly ConvertedMapping[];
}

class Planning<Scope> {
  private readonly slices = new Slices(SHORT_SLICE_MS);
  private readonly options: { readonly signal?: AbortSignal };

  constructor(private readonly ports: ImportPlannerPorts<Scope>) {
    const { signal } = ports.cancellation;
    this.options = signal ? { signal } : {};
  }

  async plan(routineId: unknown): Promise<ImportPreviewV1> {
    if (typeof routineId !== "string" || routineId === "") throw new ImportPlannerError("invalid-routine-id");
    const { ports, options } = this;
    this.checkCancelled();
    const createdAt = ports.clock.now();
    const routine = await ports.routine.getRoutine(routineId, options);
    this.checkCancelled();
    // The optional chaining lets one test refuse both a missing routine and one that bears another
    // id.
    if (routine?.id !== routineId) throw new ImportPlannerError("routine-not-found");
    const properties = indexProperties(await ports.properties.getPropertyCatalogue(options));
    const source = await ports.source.readSource(routine.source, options);
    this.checkCancelled();
    assertSourceSnapshot(source, routine);
    const prepared = await this.inSlices(prepareTableSteps(source.table, routine.identity, routine.mappings));
    // What each row is judged by. isCreateProtected is true as soon as one property that a new
    // note needs, its identity or a default, is unknown or not writable; an identity held in the
    // title needs no property. partedColumns names source fields of number mappings only, as other
    // conversions are filtered out first.
    const context: PlanContext = {
      routine,
      properties,
      fingerprint: source.fingerprint,
      signature: materialConfigurationSignature(routine),
      templates: ports.templates,
      partedColumns: new Set(
        routine.mappings
          .filter(({ conversion }) => conversion === "number")
          .map(({ sourceField }) => sourceField)
          .filter((field) => hasPointsInThousands(source.table, field)),
      ),
      isCreateProtected: [
        ...(isTitleIdentity(routine.identity) ? [] : [routine.identity.property]),
        ...Object.keys(routine.create.defaults),
      ].some((property) => !properties.get(property)?.writable),
    };
    const rows = prepared.rowIssues.map((issue) => issueRow(context, issue));
    const readable: ReadableRow[] = [];
    // One mapped property that is unknown or not writable refuses every prepared record, since a
    // row would otherwise be imported in part.
    const locked = routine.mappings.find(({ property }) => !properties.get(property)?.writable);
    for (const record of prepared.records) {
      const converted: readonly ConvertedMapping[] | RowRefusal = locked
        ? { classification: "protected-mapping", code: "protected-mapping", mappingId: locked.id }
        : convertMappedCells(context, record);
      // The list of converted cells is an array and has no code; only a refusal has one.
      if ("code" in converted) {
        const { identity, identityKey, coordinate } = record;
        rows.push(
          refusedRow(context, { sourceRow: placeOf(context, coordinate.row), identity, identityKey }, converted),
        );
      } else readable.push({ record, converted });
      await this.pause();
    }
    const dateContext = await this.matchRows(context, readable, rows);
    // The limit counts operations before the two steps below refuse some, so it isn't the final
    // number that decides.
    if (rows.filter(({ operation }) => operation).length > MAX_IMPORT_PREVIEW_OPERATIONS) {
      throw new ImportPlannerError("preview-operation-limit");
    }
    const planned = await this.withinAuditCapacity(context, withoutSharedNotes(context, rows));
    // Each source record must end as one row, whether refused or planned; a difference in number
    // means that one was lost or counted twice.
    if (planned.length !== prepared.counts.sourceRecords) throw new ImportPlannerError("row-classification-incomplete");
    // Rows were gathered by outcome, with issues first. Sorting comes before previewOf because its
    // shortened lists keep this order.
    planned.sort((a, b) => a.row.sourceRow - b.row.sourceRow);
    await this.pause();
    return previewOf(context, planned, { createdAt, label: source.label, dateContext });
  }

  /** Looks the rows' notes up, and adds what becomes of each row. All of them are judged at one moment. */
  private async matchRows(
    context: PlanContext,
    readable: readonly ReadableRow[],
    rows: PlannedRow[],
  ): Promise<ImportDateContext> {
    const { identity, query } = context.routine;
    const { identityLookup, clock } = this.ports;
    // Null until the first chunk is answered. Later chunks ask for the moment that the first one
    // reported, and collectLookupRows refuses an answer for another.
    let dateContext: ImportDateContext | null = null;
    // Without a row to look up, a lookup still tells the moment.
    for (let at = 0; at === 0 || at < readable.length; at += IMPORT_PLANNER_LOOKUP_CHUNK_SIZE) {
      const chunk = readable.slice(at, at + IMPORT_PLANNER_LOOKUP_CHUNK_SIZE);
      this.checkCancelled();
      const session = await identityLookup.openLookup({
        identity: { property: identity.property, type: identity.type },
        values: chunk.map(({ record }) => record.identity),
        query,
        pageSize: IMPORT_PLANNER_LOOKUP_PAGE_SIZE,
        dateContext: dateContext ?? clock.dateContext,
        ...this.options,
      });
      // The session stays open until the chunk's rows are planned, because the scope check uses
      // session.scope; finally closes it on errors and cancellation too.
      try {
        const found = await collectLookupRows(
          session,
          new Set(chunk.map(({ record }) => record.identityKey)),
          IMPORT_PLANNER_LOOKUP_PAGE_SIZE,
          dateContext,
          this.options.signal,
        );
        dateContext = found.dateContext;
        for (const { record, converted } of chunk) {
          const match = found.rows.get(record.identityKey);
          if (!match) throw new ImportPlannerError("identity-lookup-incomplete");
          rows.push(
            planMatchedRow(context, record, converted, match, (note, values) =>
              identityLookup.evaluateProposedFinalProperties(session.scope, note, values),
            ),
          );
          await this.pause();
        }
      } finally {
        session.destroy();
      }
    }
    // The loop body runs even without readable rows, and either sets the context or throws; this
    // test narrows the type.
    if (!dateContext) throw new ImportPlannerError("identity-date-context-missing");
    return dateContext;
  }

  /** Takes back the operations whose changes the history of properties could not keep. */
  private async withinAuditCapacity(context: PlanContext, rows: readonly PlannedRow[]): Promise<PlannedRow[]> {
    // Operations without an audited change give no request, so they are neither asked about nor
    // denied.
    const requests = rows.flatMap(({ operation }) => (operation ? (capacityRequest(operation) ?? []) : []));
    const denied = new Set<string>();
    for (let at = 0; at < requests.length; at += IMPORT_PLANNER_AUDIT_BATCH_SIZE) {
      this.checkCancelled();
      const batch = requests.slice(at, at + IMPORT_PLANNER_AUDIT_BATCH_SIZE);
      const answers = await this.ports.auditCapacity.preflightAuditCapacity(batch, this.options);
      this.checkCancelled();
      // Set.delete is true only the first time, so with equal lengths each request has exactly one
      // answer. Asked for a and b, the answers a and a fail at the second a.
      const asked = new Set(batch.map(({ operationId }) => operationId));
      const isSound =
        answers.length === batch.length &&
        answers.every(({ operationId, allowed }) => typeof allowed === "boolean" && asked.delete(operationId));
      if (!isSound) throw new ImportPlannerError("audit-capacity-result-invalid");
      for (const { operationId, allowed } of answers) if (!allowed) denied.add(operationId);
    }
    const code = "audit-capacity-failure";
    // A denied row is replaced in its place, not removed, so the number of rows still matches the
    // source records.
    return rows.map((planned) =>
      planned.operation && denied.has(planned.operation.operationId)
        ? refusedRow(context, planned.row, { classification: code, code })
        : planned,
    );
  }

  /**
   * Drives a generator to its end: each yield is a chance to pause, and the value it returns is
   * the result.
   */
  private async inSlices<Result>(steps: Generator<void, Result>): Promise<Result> {
    for (let step = steps.next(); ; step = steps.next()) {
      if (step.done) return step.value;
      await this.pause();
    }
  }

  /**
   * Returns at once unless a rest is due. The signal may be aborted during the rest, so it is
   * checked again afterwards.
   */
  private async pause(): Promise<void> {
    if (!this.slices.due()) return;
    await this.slices.rest();
    this.checkCancelled();
  }

  private checkCancelled(): void {
    if (this.options.signal?.aborted) throw new ImportPlannerError("cancelled");
    this.ports.cancellation.throwIfCancelled?.();
  }
}

type Catalogue = Awaited<ReturnType<ImportPlannerPorts["properties"]["getPropertyCatalogue"]>>;

function indexProperties({ version, definitions, omitted }: Catalogue): ReadonlyMap<string, PlannedProperty> {
  // Equal ids fall together in the map, so a size below the number of definitions reveals a
  // duplicate: three definitions with two ids give size 2.
  const properties = new Map(definitions.map((definition) => [definition.id, definition]));
  const isSound =
    version === 1 &&
    definitions.length <= 512 &&
    properties.size === definitions.length &&
    Number.isSafeInteger(omitted) &&
    omitted >= 0 &&
    definitions.every(({ id, writable }) => typeof id === "string" && typeof writable === "boolean");
  if (!isSound) throw new ImportPlannerError("property-catalogue-invalid");
  return properties;
}

type ReadSource = Awaited<ReturnType<ImportPlannerPorts["source"]["readSource"]>>;

function assertSourceSnapshot({ table, fingerprint, label }: ReadSource, { source }: ImportRoutine): void {
  const isText = (text: unknown, maxLength: number) =>
    typeof text === "string" && text !== "" && text.length <= maxLength;
  // The table must come from the configured kind and sheet, with a null sheet for anything but
  // xlsx. The headers are worked out again from the first row and compared as JSON, since two
  // separate arrays are never equal by reference.
  const isSound =
    table.version === 1 &&
    table.source.kind === source.kind &&
    table.source.sheet === (source.kind === "xlsx" ? source.sheet : null) &&
    isText(label, MAX_IMPORT_SOURCE_LABEL_CODE_UNITS) &&
    isText(fingerprint.algorithm, 64) &&
    isText(fingerprint.value, 512) &&
    canonicalJson(normalizeHeaders(table.rows[0] ?? [])) === canonicalJson(table.headers);
  if (!isSound) throw new ImportPlannerError("source-result-invalid");
}

/** Two rows may mean one note, as 7 and 007 do. Nobody can tell which of them counts. */
function withoutSharedNotes(context: PlanContext, rows: readonly PlannedRow[]): readonly PlannedRow[] {
  // The first pass must finish before any row is refused, or the first of a pair would slip
  // through. Rows with notes n1, n1 and n2 leave only n1 in shared, and both of its rows are
  // refused.
  const seen = new Set<string>();
  const shared = new Set<string>();
  for (const { row } of rows) {
    if (row.note && seen.has(row.note.id)) shared.add(row.note.id);
    if (row.note) seen.add(row.note.id);
  }
  const field = context.routine.identity.sourceField;
  return rows.map((planned) =>
    planned.row.note && shared.has(planned.row.note.id)
      ? refusedRow(context, planned.row, {
          classification: "source-duplicate",
          code: "duplicate-source-identity",
          field,
        })
      : planned,
  );
}

function issueRow(
  context: PlanContext,
  { row, code, field, identity, identityKey }: PreparedTableRowIssue,
): PlannedRow {
  const classification =
    code === "duplicate-source-identity" ? "source-duplicate" : code === "blank-record" ? "blank-error" : "diagnostic";
  const place = {
    sourceRow: placeOf(context, row),
    identity: identity ?? null,
    identityKey: identityKey ?? null,
  };
  return refusedRow(context, place, { classification, code, field });
}

function capacityRequest(operation: ImportPreviewOperation): ImportAuditCapacityRequest | null {
  // Changes without an audit selection are dropped; for the rest, the fields of the selection take
  // the place of the nested audit.
  const changes = operation.changes.flatMap(({ audit, ...change }) => (audit ? [{ ...change, ...audit }] : []));
  if (changes.length === 0) return null;
  const { operationId, kind } = operation;
  return { operationId, kind, noteId: kind === "update" ? operation.note.id : null, changes };
}

function previewOf(
  { routine, signature, fingerprint }: PlanContext,
  planned: readonly PlannedRow[],
  given: { readonly createdAt: string; readonly label: string; readonly dateContext: ImportDateContext },
): ImportPreviewV1 {
  const { createdAt, label, dateContext } = given;
  const { id, revision, source, query, identity, mappings } = routine;
  const sheet = source.kind === "xlsx" ? source.sheet : null;
  const { kind, headerRow } = source;
  // All that the id of the preview is worked out from. createdAt and the planned rows aren't among
  // it, so they don't alter the id.
  const named = {
    version: 1,
    routineId: id,
    routineRevision: revision,
    materialConfigurationSignature: signature,
    sourceFingerprint: fingerprint,
    sourceKind: kind,
    sourceLabel: label,
    sheet,
    headerRow,
    query: query.query,
    dateContext,
  } as const;
  const token: ImportPreviewToken = { ...named, id: previewIdOf(named) };
  // Operations are sorted by identity key, while rows and diagnostics keep the order of the
  // source.
  const operations = planned.flatMap(({ operation }) => operation ?? []).sort(compareOperations);
  const diagnostics = planned.flatMap(({ diagnostic }) => diagnostic ?? []);
  // Each counter starts at 0, so that classifications without rows appear too. Rows that the
  // preview omits are counted as well.
  const classifications = Object.fromEntries(Object.values(IMPORT_CLASSIFICATIONS).map((name) => [name, 0]));
  for (const { row } of planned) classifications[IMPORT_CLASSIFICATIONS[row.classification]]! += 1;
  // All that stands in the lists is frozen already.
  return Object.freeze({
    version: 1,
    token: Object.freeze(token),
    createdAt,
    routine: Object.freeze({ id, revision, materialConfigurationSignature: signature }),
    source: Object.freeze({ kind, label, fingerprint, sheet, headerRow }),
    scope: Object.freeze({ query: query.query, dateContext }),
    identity,
    mappings,
    operations: Object.freeze(operations),
    rows: Object.freeze(listedRows(planned)),
    omittedRows: Math.max(0, planned.length - MAX_IMPORT_PREVIEW_ROWS),
    diagnostics: Object.freeze(diagnostics.slice(0, MAX_IMPORT_DIAGNOSTICS)),
    diagnosticCount: diagnostics.length,
    counts: Object.freeze({
      sourceRecords: planned.length,
      operations: operations.length,
      classifications: Object.freeze(classifications) as ImportPreviewV1["counts"]["classifications"],
    }),
  });
}

/**
 * As many rows as a preview lists. Nobody consents to a change that isn't among them, and an automatic run leaves alone
 * what people change later in the notes that it found: other rows give way.
 */
function listedRows(planned: readonly PlannedRow[]): readonly ImportPreviewRow[] {
  const changing = planned.filter(({ operation }) => operation);
  const unchanged = planned.filter(({ operation, row }) => !operation && row.note);
  const others = planned.filter(({ operation, row }) => !operation && !row.note);
  // Were the limit 3, two changing, two unchanged and one other row would leave both changing rows
  // and the first unchanged one. Filtering planned again then restores the order of the source.
  const listed = new Set([...changing, ...unchanged, ...others].slice(0, MAX_IMPORT_PREVIEW_ROWS));
  return planned.filter((each) => listed.has(each)).map(({ row }) => row);
}

/** The id of a preview follows from all that its token names. */
export function previewIdOf(token: Omit<ImportPreviewToken, "id">): string {
  // The token's id must be left out: hashed with it, the result would differ from the id.
  return `tip1:${sha256Hex(canonicalJson(token))}`;
}

function compareOperations(a: ImportPreviewOperation, b: ImportPreviewOperation): number {
  // No identity has two rows.
  return a.identityKey < b.identityKey ? -1 : 1;
}
