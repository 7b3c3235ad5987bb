import type { NormalizedTable } from "../normalized-table";
import type { AuditSelection, ImportIdentity, ImportMapping, ImportRoutine, ImportSource } from "../routines/routine";
import type { RowIssueCode } from "../tables/prepare-table";
import type { SourceFingerprint } from "../tables/read-source";
import type { IdentityType, TabularScalar, TabularValue } from "../tables/values";

// What an import will do, and all that is asked to find out.

/** The moment and the calendar by which scopes such as "due:today" are read. */
export interface ImportDateContext {
  readonly now: string;
  readonly weekStart: string;
  readonly timeZone: string;
}

/** The answers that the person, or an approved run, consents to. It names all that they depend on. */
export interface ImportPreviewToken {
  readonly version: 1;
  readonly id: string;
  readonly routineId: string;
  readonly routineRevision: string;
  readonly materialConfigurationSignature: string;
  readonly sourceFingerprint: SourceFingerprint;
  readonly sourceKind: ImportSource["kind"];
  readonly sourceLabel: string;
  readonly sheet: string | null;
  readonly headerRow: number;
  readonly query: string;
  readonly dateContext: ImportDateContext;
}

export interface ImportSourceSnapshot {
  readonly kind: ImportSource["kind"];
  readonly label: string;
  readonly fingerprint: SourceFingerprint;
  readonly sheet: string | null;
  readonly headerRow: number;
}

/** All that an import would do, from one state of its source and its notes. It never changes. */
export interface ImportPreviewV1 {
  readonly version: 1;
  readonly token: ImportPreviewToken;
  readonly createdAt: string;
  readonly routine: Pick<ImportRoutine, "id" | "revision"> & { readonly materialConfigurationSignature: string };
  readonly source: ImportSourceSnapshot;
  readonly scope: { readonly query: string; readonly dateContext: ImportDateContext };
  readonly identity: ImportIdentity;
  readonly mappings: readonly ImportMapping[];
  readonly operations: readonly ImportPreviewOperation[];
  /** In the order of the source. */
  readonly rows: readonly ImportPreviewRow[];
  readonly omittedRows: number;
  readonly diagnostics: readonly ImportPreviewDiagnostic[];
  readonly diagnosticCount: number;
  readonly counts: {
    readonly sourceRecords: number;
    readonly operations: number;
    readonly classifications: ImportClassificationCounts;
  };
}

export type ImportPreviewOperation = ImportUpdateOperation | ImportCreateOperation;

interface OperationBase {
  /** The same whenever the same file is planned with the same configuration. */
  readonly operationId: string;
  readonly rowId: string;
  /** Counts from 1, as the person's spreadsheet does. */
  readonly sourceRow: number;
  readonly identity: TabularScalar;
  readonly identityKey: string;
  readonly changes: readonly ImportPreviewChange[];
}

export interface ImportUpdateOperation extends OperationBase {
  readonly kind: "update";
  readonly note: ImportNoteReference & { readonly propertiesRevision: string; readonly updatedAt: string };
  /** After the change, the next import won't find the note any more. */
  readonly willLeaveScope: boolean;
}

export interface ImportCreateOperation extends OperationBase {
  readonly kind: "create";
  readonly destination: { readonly folder: string; readonly title: string; readonly body: string | null };
  readonly identityProperty: string;
  /** All that the new note begins with, beside its identity. */
  readonly properties: Readonly<Record<string, TabularValue>>;
}

export interface ImportNoteReference {
  readonly id: string;
  readonly title: string;
  readonly path: string;
}

export interface ImportPreviewChange {
  readonly mappingId: string;
  readonly property: string;
  readonly current: TabularValue;
  readonly currentPresent: boolean;
  readonly desired: TabularValue;
  /** False takes the property away. */
  readonly desiredPresent: boolean;
  readonly audit: AuditSelection | null;
}

/** What becomes of a row. The counters of a preview bear the names on the right. */
export const IMPORT_CLASSIFICATIONS = {
  unchanged: "unchanged",
  update: "update",
  create: "create",
  "source-duplicate": "sourceDuplicate",
  "note-duplicate": "noteDuplicate",
  "out-of-scope-match": "outOfScopeMatch",
  "conversion-error": "conversionError",
  "blank-error": "blankError",
  "protected-mapping": "protectedMapping",
  "audit-capacity-failure": "auditCapacityFailure",
  diagnostic: "diagnostic",
} as const;
export type ImportPreviewClassification = keyof typeof IMPORT_CLASSIFICATIONS;
export type ImportClassificationCounts = Readonly<
  Record<(typeof IMPORT_CLASSIFICATIONS)[ImportPreviewClassification], number>
>;

export type ImportDiagnosticCode =
  | RowIssueCode
  | "protected-mapping"
  | "invalid-blank-value"
  | "invalid-conversion"
  | "doubtful-number"
  | "duplicate-note-match"
  | "out-of-scope-match"
  | "create-disabled"
  | "protected-create-property"
  | "invalid-create-destination"
  | "invalid-create-title"
  | "invalid-create-body"
  | "audit-capacity-failure";

export interface ImportPreviewRow {
  readonly rowId: string;
  readonly sourceRow: number;
  /** Null for a row that was refused before it was read. */
  readonly identity: TabularScalar | null;
  readonly identityKey: string | null;
  readonly classification: ImportPreviewClassification;
  readonly diagnosticCode: ImportDiagnosticCode | null;
  readonly operationId: string | null;
  readonly note: ImportNoteReference | null;
  /** The notes because of which nothing happens. */
  readonly conflicts: readonly ImportNoteReference[];
  readonly changedProperties: readonly string[];
  readonly willLeaveScope: boolean;
}

/** Why a row does nothing. */
export interface ImportPreviewDiagnostic {
  readonly code: ImportDiagnosticCode;
  readonly rowId: string;
  readonly sourceRow: number;
  readonly field: string | null;
  readonly mappingId: string | null;
}

/** A note as it was when it was looked up. */
export interface ImportPlanningNoteSnapshot extends ImportNoteReference {
  readonly values: Readonly<Record<string, TabularValue>>;
  readonly propertiesRevision: string;
  readonly updatedAt: string;
}

export type ImportLookupClassification =
  "unique-in-scope" | "no-admitted-match" | "out-of-scope-conflict" | "duplicate-admitted-match";

export interface ImportIdentityLookupRow {
  readonly value: TabularScalar;
  readonly identityKey: string;
  readonly classification: ImportLookupClassification;
  /** Two at most. */
  readonly matches: readonly {
    readonly scope: "in-scope" | "out-of-scope";
    readonly note: ImportPlanningNoteSnapshot;
  }[];
  readonly matchesTruncated: boolean;
}

export interface ImportIdentityLookupPage {
  readonly rows: readonly ImportIdentityLookupRow[];
  readonly total: number;
  /** Leads to the next page, once. */
  readonly cursor: string | null;
  readonly dateContext: ImportDateContext;
}

export interface ImportIdentityLookupRequest {
  readonly identity: { readonly property: string; readonly type: IdentityType };
  readonly values: readonly TabularScalar[];
  readonly query: { readonly query: string };
  readonly pageSize: number;
  /** The present moment by default. */
  readonly dateContext: ImportDateContext | null;
  readonly signal?: AbortSignal;
}

export interface ImportIdentityLookupSession<Scope> {
  readonly firstPage: ImportIdentityLookupPage;
  readonly scope: Scope;
  loadAfter(cursor: string, signal?: AbortSignal): Promise<ImportIdentityLookupPage>;
  destroy(): void;
}

export interface ImportAuditCapacityRequest {
  readonly operationId: string;
  readonly kind: "update" | "create";
  readonly noteId: string | null;
  readonly changes: readonly (Omit<ImportPreviewChange, "audit"> & AuditSelection)[];
}

export interface PlannedProperty {
  readonly id: string;
  readonly writable: boolean;
  readonly type: string;
}

type Cancellable = { readonly signal?: AbortSignal };

/** All that the planner knows of the world. */
export interface ImportPlannerPorts<Scope = unknown> {
  readonly routine: { getRoutine(routineId: string, options: Cancellable): Promise<ImportRoutine | null> };
  readonly properties: {
    getPropertyCatalogue(options: Cancellable): Promise<{
      readonly version: 1;
      readonly definitions: readonly PlannedProperty[];
      readonly omitted: number;
    }>;
  };
  readonly source: {
    readSource(
      source: ImportSource,
      options: Cancellable,
    ): Promise<{ readonly table: NormalizedTable; readonly fingerprint: SourceFingerprint; readonly label: string }>;
  };
  readonly identityLookup: {
    openLookup(request: ImportIdentityLookupRequest): Promise<ImportIdentityLookupSession<Scope>>;
    /** Whether a note with these values would be found again. */
    evaluateProposedFinalProperties(
      scope: Scope,
      note: ImportPlanningNoteSnapshot,
      values: Readonly<Record<string, TabularValue>>,
    ): { readonly matchesScope: boolean; readonly willLeaveScope: boolean };
  };
  readonly auditCapacity: {
    preflightAuditCapacity(
      requests: readonly ImportAuditCapacityRequest[],
      options: Cancellable,
    ): Promise<readonly { readonly operationId: string; readonly allowed: boolean }[]>;
  };
  /** Fills in the title of a new note, the date and the time where a text asks for them. */
  readonly templates?: { fillIn(text: string, title: string): string };
  readonly clock: { now(): string; readonly dateContext: ImportDateContext | null };
  readonly cancellation: { readonly signal?: AbortSignal; throwIfCancelled?(): void };
}
