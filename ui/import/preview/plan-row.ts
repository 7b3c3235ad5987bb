/*
 * Turns one row of a source table into a frozen preview row, with an operation if the row is to
 * change something, or a diagnostic if it is refused. The cells go through `convertMappedCells`
 * first; what it returns is either the list of values that `planMatchedRow` needs or a refusal
 * that fits `refusedRow`. `planMatchedRow` then weighs those values against the notes found for
 * the row's identity and creates, updates, leaves alone or refuses. Nothing is written here, and
 * what rows share comes in through the context.
 */
import { dayKeyOfValue } from "../../../shared/day-keys";
import { deepFreeze } from "../../../shared/json/values";
import { MAX_IMPORT_CREATE_BODY_CODE_UNITS, MAX_IMPORT_CREATE_TITLE_CODE_UNITS } from "../routines/limits";
import { isDestinationFolder, isTitleIdentity } from "../routines/names";
import type { ImportMapping, ImportRoutine } from "../routines/routine";
import { convertCell } from "../tables/convert-cell";
import type { TypedRow } from "../tables/prepare-table";
import type { SourceFingerprint } from "../tables/read-source";
import { isDoubtfulNumber } from "../tables/thousands";
import { sameTabularValue, type TabularScalar, type TabularValue } from "../tables/values";
import type {
  ImportCreateOperation,
  ImportDiagnosticCode,
  ImportIdentityLookupRow,
  ImportPlannerPorts,
  ImportPlanningNoteSnapshot,
  ImportPreviewChange,
  ImportPreviewClassification,
  ImportPreviewDiagnostic,
  ImportPreviewOperation,
  ImportPreviewRow,
  PlannedProperty,
} from "./contracts";
import { derivedId, importOperationId } from "./ids";
import { ImportPlannerError } from "./planner-error";
import { renderTemplate } from "./template";

/** What becomes of one row: an operation, nothing because all is as it should be, or nothing for a reason. */
export interface PlannedRow {
  readonly row: ImportPreviewRow;
  readonly operation: ImportPreviewOperation | null;
  readonly diagnostic: ImportPreviewDiagnostic | null;
}

/** What all rows of a plan have in common. */
export interface PlanContext {
  readonly routine: ImportRoutine;
  readonly signature: string;
  readonly fingerprint: SourceFingerprint;
  readonly properties: ReadonlyMap<string, PlannedProperty>;
  readonly templates: ImportPlannerPorts["templates"];
  /** The columns of numbers whose points part thousands. */
  readonly partedColumns: ReadonlySet<string>;
  /** Why no note can be created, whatever the row says. */
  readonly isCreateProtected: boolean;
}

/** A cell that becomes a value of a property; null takes the property away. */
export interface ConvertedMapping {
  readonly mapping: ImportMapping;
  readonly value: TabularScalar | null;
}

export interface RowRefusal {
  readonly classification: ImportPreviewClassification;
  readonly code: ImportDiagnosticCode;
  readonly field?: string | undefined;
  readonly mappingId?: string | undefined;
}

type RowPlace = Pick<ImportPreviewRow, "sourceRow" | "identity" | "identityKey">;
type ReadRowPlace = Pick<ImportPreviewOperation, "sourceRow" | "identity" | "identityKey">;

/**
 * The table counts its header as row 1, whatever stands above it in the source. With the header in
 * row 4, the first record is row 2 of the table, and 4 + 2 - 1 = 5 is its row in the source.
 */
export function placeOf({ routine }: PlanContext, row: number): number {
  return routine.source.headerRow + row - 1;
}

/**
 * The diagnostic takes its row id and place from the finished row, so the two can be matched
 * later. A refusal that concerns no single cell leaves `field` and `mappingId` out, and they
 * become null.
 */
export function refusedRow(
  context: PlanContext,
  place: RowPlace,
  { classification, code, field, mappingId }: RowRefusal,
  conflicts: ImportPreviewRow["conflicts"] = [],
): PlannedRow {
  const row = rowOf(context, place, { classification, diagnosticCode: code, conflicts });
  const diagnostic = {
    code,
    rowId: row.rowId,
    sourceRow: row.sourceRow,
    field: field ?? null,
    mappingId: mappingId ?? null,
  };
  return { row, operation: null, diagnostic };
}

/** The values that a row gives its note, or the first cell that can't be read as what the mapping says. */
export function convertMappedCells(
  { routine, properties, partedColumns }: PlanContext,
  { fields }: TypedRow,
): readonly ConvertedMapping[] | RowRefusal {
  const converted: ConvertedMapping[] = [];
  // One bad cell refuses the whole row, so that a note doesn't get half of what its row says.
  for (const mapping of routine.mappings) {
    const { id: mappingId, sourceField: field, conversion, blank } = mapping;
    const text = fields[field];
    // A property that the catalogue doesn't have counts as "unknown", which may hold an empty
    // text, so the check below lets it pass.
    const type = properties.get(mapping.property)?.type ?? "unknown";
    if (text === "" && blank === "set-empty" && !HOLDS_EMPTY_TEXT.includes(type)) {
      return { classification: "blank-error", code: "invalid-blank-value", field, mappingId };
    }
    // This has to come before the conversion, which would take "2.500" for a number without
    // complaint. In a column that also has "1.234,50", it could mean 2500 as well as 2.5.
    if (partedColumns.has(field) && conversion === "number" && isDoubtfulNumber(text)) {
      return { classification: "conversion-error", code: "doubtful-number", field, mappingId };
    }
    const cell = convertCell(text, conversion, blank);
    if (cell.kind === "invalid") {
      return { classification: "conversion-error", code: "invalid-conversion", field, mappingId };
    }
    // A cell that is neither invalid nor a value adds nothing, so its property stays as it is.
    // That differs from a value of null, which takes the property away.
    if (cell.kind === "value") converted.push({ mapping, value: cell.value });
  }
  return converted;
}

const HOLDS_EMPTY_TEXT = ["text", "list", "reference", "image", "unknown"];

/** Decides on a row that could be read, from the notes that its identity has found. */
export function planMatchedRow<Scope>(
  context: PlanContext,
  record: TypedRow,
  converted: readonly ConvertedMapping[],
  { classification, matches }: ImportIdentityLookupRow,
  evaluate: (
    note: ImportPlanningNoteSnapshot,
    values: Readonly<Record<string, TabularValue>>,
  ) => ReturnType<ImportPlannerPorts<Scope>["identityLookup"]["evaluateProposedFinalProperties"]>,
): PlannedRow {
  const { identity, identityKey } = record;
  const place = { sourceRow: placeOf(context, record.coordinate.row), identity, identityKey };
  // Refusals made here list the found notes as conflicts, cut down to id, title and path, without
  // the values of their properties.
  const refuse = (refused: ImportPreviewClassification, code: ImportDiagnosticCode) =>
    refusedRow(
      context,
      place,
      { classification: refused, code },
      matches.map(({ note: { id, title, path } }) => ({ id, title, path })),
    );
  switch (classification) {
    case "duplicate-admitted-match":
      return refuse("note-duplicate", "duplicate-note-match");
    case "out-of-scope-conflict":
      return refuse("out-of-scope-match", "out-of-scope-match");
    case "no-admitted-match": {
      // This comes before the check for protected properties: where no notes are made at all, a
      // protected default doesn't matter.
      if (!context.routine.create.enabled) return refuse("diagnostic", "create-disabled");
      if (context.isCreateProtected) return refuse("protected-mapping", "protected-create-property");
      const created = createOperation(context, record, converted, place);
      // A string is the code of a refusal, an object the finished operation.
      return typeof created === "string" ? refuse("diagnostic", created) : operationRow(context, created);
    }
  }
  // What is left is a match that can be updated. If the lookup has no note to go with it, its
  // answer contradicts itself, and the whole preview fails instead of this row alone.
  const note = matches[0]?.note;
  if (!note) throw new ImportPlannerError("identity-lookup-invalid");
  const { id, title, path, propertiesRevision, updatedAt } = note;
  const reference = { id, title, path };
  const changes = updateChanges(converted, note);
  if (changes.length === 0) {
    const row = rowOf(context, place, { classification: "unchanged", note: reference });
    return { row, operation: null, diagnostic: null };
  }
  // Scope is judged by the note as it will be with all changes made, so they go into a copy
  // together. A property that is taken away must be missing from it, not null.
  const values: Record<string, TabularValue> = { ...note.values };
  for (const { property, desired, desiredPresent } of changes) {
    if (desiredPresent) values[property] = desired;
    else delete values[property];
  }
  const { matchesScope, willLeaveScope } = evaluate(note, values);
  // The two answers must be opposites. If both are true or both false, the evaluation can't be
  // relied on, and planning stops.
  if (willLeaveScope !== !matchesScope) throw new ImportPlannerError("scope-evaluation-invalid");
  // A note that will leave the scope is still updated; the flag merely tells of it. The revision
  // and time are those of the snapshot from which the changes were worked out.
  return operationRow(context, {
    kind: "update",
    ...idsOf(context, place, "update", id),
    ...place,
    note: { ...reference, propertiesRevision, updatedAt },
    changes,
    willLeaveScope,
  });
}

function updateChanges(
  converted: readonly ConvertedMapping[],
  { values }: ImportPlanningNoteSnapshot,
): readonly ImportPreviewChange[] {
  return converted.flatMap(({ mapping: { id: mappingId, property, conversion, audit }, value }) => {
    const currentPresent = Object.hasOwn(values, property);
    // A property that is there but null and one that is missing both read as null here.
    // `currentPresent` keeps them apart.
    const current = (currentPresent ? values[property] : null) ?? null;
    const desired =
      Array.isArray(current) && typeof value === "string" && value !== "" ? itemsOf(value, current) : value;
    const desiredPresent = desired !== null;
    // For a date, the day is enough: "2026-05-03T14:30" in the note and "2026-05-03" in the cell
    // are the same, while "2026-05-04" is a change.
    const isSame =
      sameTabularValue(current, desired) ||
      // An exported table has the days alone. Written back, they would take the times away.
      (conversion === "date" && typeof current === "string" && dayKeyOfValue(current) === desired);
    // Equal values aren't enough. A property that is present but null still changes when it is to
    // be taken away, whereas one that is missing already gives no change.
    if (currentPresent === desiredPresent && isSame) return [];
    return [{ mappingId, property, current, currentPresent, desired, desiredPresent, audit }];
  });
}

/** A table has the items of a list in one cell. Those that the note holds stay what they are, commas and all. */
function itemsOf(cell: string, held: readonly TabularValue[]): readonly TabularValue[] {
  // Without this, a list that was merely exported could come back altered: ["a", ""] gives "a, ",
  // which the loop below would read as ["a"].
  if (held.join(", ") === cell) return held;
  // The map leads from the text of an item back to the item itself, so a held 2 stays a number and
  // doesn't become "2".
  const known = new Map(held.map((item) => [String(item), item]));
  // Longer texts are tried first, or "Road" would match the beginning of "Road, Inc." and cut it
  // in two.
  const longestFirst = [...known.keys()].filter((text) => text !== "").sort((a, b) => b.length - a.length);
  const items: TabularValue[] = [];
  // From "Road, Inc., b, new", the held "Road, Inc." is taken whole, then "b"; "new" isn't held
  // and ends at the next comma or the end. Each turn cuts off the text and one more place for its
  // comma, so the loop ends even with ",,".
  for (let rest = cell.trim(); rest !== ""; ) {
    const text = longestFirst.find((each) => rest === each || rest.startsWith(`${each},`)) ?? rest.split(",", 1)[0]!;
    const item = text.trim();
    if (item !== "") items.push(known.get(text) ?? item);
    rest = rest.slice(text.length + 1).trim();
  }
  return items;
}

/**
 * Returns a code instead of throwing, since a bad title or body concerns this row alone. The title
 * has to be settled before the body and the defaults, because `fill` needs it.
 */
function createOperation(
  context: PlanContext,
  { fields }: TypedRow,
  converted: readonly ConvertedMapping[],
  place: ReadRowPlace,
): ImportCreateOperation | ImportDiagnosticCode {
  const { create, identity } = context.routine;
  const { folder, titleTemplate, bodyTemplate } = create;
  if (!isDestinationFolder(folder)) return "invalid-create-destination";
  const title = isTitleIdentity(identity)
    ? String(place.identity)
    : renderTemplate(titleTemplate, fields, MAX_IMPORT_CREATE_TITLE_CODE_UNITS);
  // A title is null when its template can't be rendered or the result is too long. Control
  // characters and slashes are refused rather than replaced, so "a/b" makes no note.
  if (title === null || title.trim() === "" || /[\u0000-\u001f\u007f/\\]/.test(title)) return "invalid-create-title";
  const { templates } = context;
  // Without templates there is no `fill`, and "{{ date}}" in a body is then looked up as a column.
  const fill = templates && ((text: string) => templates.fillIn(text, title));
  const body =
    bodyTemplate === null ? null : renderTemplate(bodyTemplate, fields, MAX_IMPORT_CREATE_BODY_CODE_UNITS, fill);
  // Null means two things: no template, so no body is wanted, or a template that couldn't be
  // rendered. Only the second refuses the row.
  if (body === null && bodyTemplate !== null) return "invalid-create-body";
  // A copy, because the defaults belong to the routine that all rows share.
  const properties: Record<string, TabularValue> = { ...create.defaults };
  // Placeholders are filled in before the mapped values are added, so a cell that happens to
  // contain such signs is kept as it stands.
  for (const [name, value] of Object.entries(properties)) {
    if (fill && typeof value === "string") properties[name] = fill(value);
  }
  const changes: ImportPreviewChange[] = [];
  for (const { mapping, value: desired } of converted) {
    const { id: mappingId, property, audit } = mapping;
    // An empty cell can take away a default too. Nothing goes into `changes` for it, as a new note
    // has nothing to lose.
    if (desired === null) delete properties[property];
    else {
      properties[property] = desired;
      changes.push({
        mappingId,
        property,
        current: null,
        currentPresent: false,
        desired,
        desiredPresent: true,
        audit,
      });
    }
  }
  // `properties` is all that the mappings and defaults give the note; `changes` has the mapped
  // values alone.
  return {
    kind: "create",
    ...idsOf(context, place, "create", folder),
    ...place,
    destination: { folder, title, body },
    identityProperty: identity.property,
    properties,
    changes,
  };
}

/**
 * The row takes over both ids of the operation, which links the two.
 */
function operationRow(context: PlanContext, operation: ImportPreviewOperation): PlannedRow {
  const isUpdate = operation.kind === "update";
  const row = rowOf(context, operation, {
    rowId: operation.rowId,
    classification: operation.kind,
    operationId: operation.operationId,
    changedProperties: operation.changes.map(({ property }) => property),
    ...(isUpdate && {
      note: { id: operation.note.id, title: operation.note.title, path: operation.note.path },
      willLeaveScope: operation.willLeaveScope,
    }),
  });
  return { row, operation: deepFreeze(operation), diagnostic: null };
}

/**
 * The fields in `rest` come last and so replace the defaults above them.
 */
function rowOf(
  context: PlanContext,
  { sourceRow, identity, identityKey }: RowPlace,
  rest: Pick<ImportPreviewRow, "classification"> & Partial<ImportPreviewRow>,
): ImportPreviewRow {
  return deepFreeze({
    rowId: rest.rowId ?? rowIdOf(context, { sourceRow, identityKey }),
    sourceRow,
    identity,
    identityKey,
    diagnosticCode: null,
    operationId: null,
    note: null,
    conflicts: [],
    changedProperties: [],
    willLeaveScope: false,
    ...rest,
  });
}

/**
 * What becomes of the row has no part in its id, so a refused row and a planned one are named in
 * the same way.
 */
function rowIdOf({ routine, signature, fingerprint }: PlanContext, { sourceRow, identityKey }: Partial<RowPlace>) {
  return derivedId("tir1:", [routine.id, fingerprint, signature, sourceRow, identityKey]);
}

/**
 * The target is the id of the note for an update and the folder for a create.
 */
function idsOf(context: PlanContext, place: RowPlace, kind: "update" | "create", target: string) {
  const rowId = rowIdOf(context, place);
  return { rowId, operationId: importOperationId(rowId, kind, target) };
}
