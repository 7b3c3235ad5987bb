import type { CsvEncoding } from "../csv";
import type { BlankPolicy, CellConversion } from "../tables/convert-cell";
import type { IdentityType, TabularValue } from "../tables/values";

/** A table that comes again and again, and what becomes of its rows. */
export interface ImportRoutine {
  readonly version: 1;
  readonly id: string;
  readonly name: string;
  /** Another one after every change. It isn't stored. */
  readonly revision: string;
  readonly source: ImportSource;
  /** The notes that may be changed, in the search language. */
  readonly query: { readonly query: string };
  /** Where that query came from, for people. */
  readonly provenance: ImportProvenance | null;
  readonly identity: ImportIdentity;
  readonly mappings: readonly ImportMapping[];
  readonly create: ImportCreation;
  readonly automation: { readonly watchSource: boolean; readonly autoApply: boolean };
}

export type ImportSource = CsvImportSource | XlsxImportSource;

interface ImportFile {
  /** A file of the vault. Null where the person chooses one for every run. */
  readonly assetPath: string | null;
  readonly filePerRun: boolean;
  /** Counts from 1. */
  readonly headerRow: number;
}

export interface CsvImportSource extends ImportFile {
  readonly kind: "csv";
  readonly encoding: CsvEncoding;
  readonly delimiter: string;
}

export interface XlsxImportSource extends ImportFile {
  readonly kind: "xlsx";
  readonly sheet: string;
}

export interface ImportProvenance {
  readonly label: string;
  readonly sourceKind: "search-view" | "saved-view" | "manual";
}

/** The column and the property whose equal values make a row and a note belong together. */
export interface ImportIdentity {
  readonly sourceField: string;
  readonly property: string;
  readonly type: IdentityType;
}

/** The property's history keeps this many of the changes that came this way. */
export interface AuditSelection {
  readonly policyId: string;
  readonly keepLatest: number;
}

export interface ImportMapping {
  readonly id: string;
  readonly sourceField: string;
  readonly property: string;
  readonly conversion: CellConversion;
  readonly blank: BlankPolicy;
  readonly audit: AuditSelection | null;
}

/** The notes that are made for rows without one. */
export interface ImportCreation {
  readonly enabled: boolean;
  readonly folder: string;
  readonly titleTemplate: string;
  /** The note that body and defaults were taken from. */
  readonly templateId: string | null;
  readonly bodyTemplate: string | null;
  readonly defaults: Readonly<Record<string, TabularValue>>;
}

/** What may be done with a property of the vault; null for one that isn't defined. */
export type PropertyClassifier = (property: string) => {
  readonly writable: boolean;
  readonly calculated: boolean;
  readonly secret: boolean;
} | null;

export type ImportRoutineErrorCode =
  | "import-routine-invalid"
  | "import-routine-limit"
  | "import-routine-document-invalid"
  | "import-routine-document-future"
  | "import-routine-not-found"
  | "import-routine-stale"
  | "import-routine-exists";

export class ImportRoutineError extends Error {
  override readonly name = "ImportRoutineError";

  constructor(
    readonly code: ImportRoutineErrorCode,
    message: string,
    /** Of a change that came too late: the routine as it is now. */
    readonly current: ImportRoutine | null = null,
  ) {
    super(message);
  }
}
