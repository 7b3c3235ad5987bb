import type { ColorPair, ColumnWidths, PropertyDefinition } from "../../note/properties/definition";
import type { PropertyFieldType } from "../../note/properties/field-spec";
import type { BuiltinPropertyDefinition } from "../../note/properties/services";
import type { SearchColumn } from "../../records/search/search-config";
import type { RowGroup } from "../../search/filters/groups";
import type { ResolvedSpec } from "../../search/relations/spec";
import type { SearchResultRow } from "../../search/result";

/** A row as a view holds it. The view's own edits and later changes of the note are patched into it. */
export interface ViewRow extends SearchResultRow {
  /** Rises with each change of the note's text, while the view shows some of it. */
  readonly bodyChanges?: number;
}

export type ViewGroup = RowGroup<ViewRow>;

/** What a column key means: where its values stand, how they read and whether they can be edited. */
export interface SearchColumnDef extends ColumnWidths {
  /**
   * "due" names a built-in field, "custom:Author" or "Author" a property, "derived:" and an id one of the view's own
   * lookups and rollups.
   */
  readonly key: string;
  /** The name of the property, for all but built-in columns. */
  readonly dataKey?: string;
  readonly label: string;
  /** The label for screen readers, where signs in it would be read out. */
  readonly spokenLabel?: string;
  readonly source: "builtin" | "custom" | "calculated" | "derived";
  readonly definition?:
    | PropertyDefinition
    | BuiltinPropertyDefinition
    | { readonly key: string; readonly label: string };
  /** The control in which the values are edited. Absent when the column has none. */
  readonly editorType?: PropertyFieldType;
  /** The choices of a select, the empty one first. */
  readonly options?: readonly string[];
  readonly readOnly?: boolean;
  /** Lists the notes that a reference can name. */
  readonly referenceQuery?: string;
  readonly expression?: string;
  readonly dependencies?: readonly string[];
  readonly derivedId?: string;
  readonly derivedSpec?: ResolvedSpec | null;
  readonly sortable?: boolean;
  /** The text that the column shows of a row. */
  get(row: ViewRow): string;
}

/** A column of a table: what its key means, and what the view says of it. */
export interface TableColumn extends SearchColumnDef {
  readonly entry: SearchColumn;
  readonly labelOverride?: string;
  readonly align: "left" | "center" | "right";
  readonly pinned: boolean;
  /** Where a pinned column stays, in pixels. */
  readonly pinnedLeft?: number;
}

/** One property of a row, ready to stand on a card or in a list. */
export interface CardField {
  readonly key: string;
  readonly kind: "boolean-image" | "list" | "icon" | "image" | "media" | null;
  readonly label: string;
  readonly value: string;
  readonly style: ColorPair | null;
  /** Fills an element. Null when the value stands there as text, or there is none. */
  readonly render: ((element: HTMLElement) => void) | null;
}

/** The picture of a card. */
export interface CardCover {
  /** A path in the vault, or the address of a video's picture. */
  readonly target: string;
  readonly fit: "cover" | "contain";
  readonly external?: true;
  /** The link that the picture was taken from. */
  readonly source?: string;
}

export interface CardFieldOptions {
  readonly derivedColumns?: SearchDerivedColumns;
  readonly booleanImageSize?: { readonly width?: number; readonly height?: number };
  readonly onToggleBooleanValue?: (value: boolean) => void;
}

/** The lookups and rollups that a view defines for itself, by id. */
export type SearchDerivedColumns = Readonly<Record<string, unknown>> | null | undefined;

export interface FieldChoice {
  /** Null is the choice of no field. */
  readonly key: string | null;
  readonly label: string;
}
