import type { SearchDateContext } from "../records/search/date-groups";
import type {
  AllHabitFields,
  CustomProperties,
  HabitFields,
  NoteMeta,
  TaskAndEventFields,
} from "../vault/index/records";
import type { ParsedSearchQuery, QueryDiagnostic } from "./language/query";
import type { AggregateCalculation, DerivedValue } from "./relations/spec";

/** A Markdown file without a note's identity. Its id is "bare:" and its path. */
export interface BareRef {
  readonly subdir: string;
  readonly filename: string;
}

/** Any other file. Its id is "asset:" and its path. */
export interface AssetRef extends BareRef {
  readonly path: string;
}

const ASSET = "asset:";

export function assetIdOf(path: string): string {
  return ASSET + path;
}

/** The path in the id of a file that is no note; null for notes. */
export function pathOfAssetId(id: string): string | null {
  return id.startsWith(ASSET) ? id.slice(ASSET.length) : null;
}

/** What a search looks at: the index record of a note, or one made of a file's. Matching reads these fields alone. */
export interface SearchRecord
  extends TaskAndEventFields,
    HabitFields,
    Partial<
      Pick<
        NoteMeta,
        "filename" | "lastModified" | "tags" | "created" | "updated" | "mealPlanning" | "custom" | "innerKeys"
      >
    > {
  readonly id: string;
  readonly type: string;
  readonly title: string;
  readonly subdir?: string;
  readonly private?: boolean;
  readonly folder?: string;
  readonly path?: string;
  readonly _bare?: true;
  readonly bareRef?: BareRef;
  readonly _asset?: true;
  readonly assetRef?: AssetRef;
  readonly derived?: Readonly<Record<string, DerivedValue>>;
}

/** A line of a note with a tag or mention that was asked for, between `<mark>` tags: split them, never parse. */
export interface MatchLine {
  /** Counted from 0 in the note's body. */
  readonly lineNumber: number;
  readonly text: string;
}

type Nullable<T> = { readonly [Key in keyof T]-?: Exclude<T[Key], undefined> | null };

/** A result as every consumer receives it: notes, bare Markdown files and assets alike. */
export interface SearchResultRow
  extends Nullable<Omit<TaskAndEventFields, TextFields | "attendees" | Repeats>>,
    AllHabitFields {
  readonly id: string;
  readonly _bare?: true;
  readonly bareRef?: BareRef;
  readonly _asset?: true;
  readonly assetRef?: AssetRef;
  readonly title: string;
  readonly type: string;
  readonly tags: NonNullable<NoteMeta["tags"]>;
  readonly subdir: string;
  readonly folder: string;
  readonly path: string;
  readonly filename: string;
  readonly fileModified: number | null;
  /** 0 for a row that no text matched. */
  readonly score: number;
  readonly snippet: string;
  readonly excerpt: string;
  readonly matchLines: readonly MatchLine[];
  readonly status: string;
  readonly priority: string;
  readonly due: string;
  readonly date: string;
  readonly start: string;
  readonly end: string;
  readonly attendees: readonly string[];
  readonly isRecurring?: boolean;
  readonly repeatFrequency?: string;
  readonly mealPlanning: NoteMeta["mealPlanning"] | null;
  readonly custom: CustomProperties;
  readonly innerKeys?: readonly string[];
  readonly firstBodyImage: string | null;
  readonly created: string;
  readonly updated: string;
  /** The values of the search's derived columns, by column id. */
  readonly derived?: Readonly<Record<string, DerivedValue>>;
}
type TextFields = "status" | "priority" | "due" | "date" | "start" | "end";
type Repeats = "isRecurring" | "repeatFrequency";

export interface SearchTotal {
  readonly calc: AggregateCalculation;
  readonly value: unknown;
  /** Some rows could not be counted in. */
  readonly partial: boolean;
}

export interface SearchFailure {
  readonly code: string;
  readonly message?: string;
  readonly diagnostics?: readonly QueryDiagnostic[];
}

/** The one shape in which a run of a query reaches its consumers. */
export interface SearchResult<Row = SearchResultRow> {
  readonly rows: readonly Row[];
  /** All that match, on this page or not. */
  readonly total: number;
  readonly parsed: ParsedSearchQuery | null;
  readonly diagnostics: readonly QueryDiagnostic[];
  readonly error: SearchFailure | null;
  /** The clock that relative dates were counted from. */
  readonly dateContext: SearchDateContext | null;
  readonly cursor: string | null;
  readonly totals?: Readonly<Record<string, SearchTotal>>;
  readonly pagination?: { readonly pageIndex: number; readonly pageSize: number; readonly pageCount: number };
  /** The state of the vault's index that the result was worked out from. */
  readonly generation?: number;
}
