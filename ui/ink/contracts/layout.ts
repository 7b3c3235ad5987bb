import type { InkBounds, InkPoint, InkRenderIndex } from "./geometry";

/** What opens or ends a row: a paragraph, a row break, the empty rows of a break, or an item that didn't fit. */
export interface InkRowEdge {
  readonly kind: "paragraph" | "break" | "blank" | "soft";
  /** Of the paragraph, the break, or the item that wrapped. */
  readonly id: string;
}

/** One ruled row. In `InkParagraphLayout` its position counts from the top of the paragraph. */
export interface InkRow {
  readonly row: number;
  /** Where the first item starts. */
  readonly left: number;
  readonly top: number;
  readonly baseline: number;
  /** From `left` to the right margin. */
  readonly width: number;
  /** Where rows start that wrap after this one. */
  readonly wrapLeft: number;
  /** The words and spaces in order. */
  readonly itemIds: readonly string[];
  readonly opening: InkRowEdge;
  readonly ending: InkRowEdge;
}

export interface InkSheetRow extends InkRow {
  readonly paragraphId: string;
}

export interface InkParagraphLayout {
  readonly id: string;
  readonly startRow: number;
  readonly rowCount: number;
  readonly rows: readonly InkRow[];
}

export interface InkItemLayout {
  readonly id: string;
  readonly paragraphId: string;
  readonly row: number;
  readonly origin: InkPoint;
  readonly width: number;
  /** The item's width by the height of its row. */
  readonly bounds: InkBounds;
}

/** Where everything of a sheet stands when its rows wrap at some width. Layouts never change. */
export interface InkLayout {
  readonly wrapWidth: number;
  readonly rowCount: number;
  readonly height: number;
  readonly paragraphs: readonly InkParagraphLayout[];
  readonly rows: readonly InkSheetRow[];
  /** Words, spaces and row breaks by id. */
  readonly items: ReadonlyMap<string, InkItemLayout>;
  /** Of every paragraph, item and drawing, by id. */
  readonly origins: ReadonlyMap<string, InkPoint>;
  /** The ink of each word and drawing that has some, by id. */
  readonly ownerBounds: ReadonlyMap<string, InkBounds>;
  readonly flowBounds: InkBounds;
  /** Null without a stroke. */
  readonly inkBounds: InkBounds | null;
  readonly bounds: InkBounds;
  readonly renderIndex: InkRenderIndex;
  readonly stats: {
    readonly recomputedItems: number;
    readonly reusedParagraphs: number;
    readonly reusedRows: number;
  };
}
