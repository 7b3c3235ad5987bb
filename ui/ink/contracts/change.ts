import type {
  InkFigure,
  InkItem,
  InkPage,
  InkParagraph,
  InkPlacement,
  InkSheet,
  InkStroke,
  InkStyle,
  InkTableName,
} from "../../records/ink/types";

/** A record of a sheet before and after an edit, null where there is none. The page counts as a record of its own. */
export type InkChangeEntry =
  | {
      [Table in InkTableName]: {
        readonly table: Table;
        readonly id: string;
        readonly before: InkRecordOf<Table> | null;
        readonly after: InkRecordOf<Table> | null;
      };
    }[InkTableName]
  | { readonly table: "page"; readonly id: string; readonly before: InkPage; readonly after: InkPage };

export type InkRecordOf<Table extends InkTableName> = NonNullable<InkSheet[Table]>[string];

/** What an edit depends on. Lists are in code-unit order. */
export interface InkChangeScope {
  readonly paragraphIds: readonly string[];
  /** Words and drawings. */
  readonly ownerIds: readonly string[];
  /** Items and paragraphs to which drawings may be tied. */
  readonly anchorIds: readonly string[];
  readonly styleIds: readonly string[];
  readonly allItems: boolean;
  readonly allFigures: boolean;
}

/** The part of a sheet that a scope selects. */
export interface InkChangeGuard {
  readonly page: InkPage;
  readonly paragraphs: readonly InkParagraph[];
  readonly items: readonly InkItem[];
  readonly placements: readonly InkPlacement[];
  readonly strokes: readonly InkStroke[];
  readonly styles: readonly (InkStyle | null)[];
  readonly figures: readonly InkFigure[];
}

/**
 * One edit of a sheet. It can be done again or taken back on a later sheet, as long as nothing that it depends on has
 * changed there.
 */
export interface InkChange {
  readonly sheetId: string;
  readonly changes: readonly InkChangeEntry[];
  readonly scope: InkChangeScope;
  readonly beforeGuard: InkChangeGuard;
  readonly afterGuard: InkChangeGuard;
}
