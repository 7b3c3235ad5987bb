import type {
  InkFigure,
  InkLinkTarget,
  InkPage,
  InkParagraph,
  InkPlacement,
  InkSheet,
  InkStroke,
  InkStyle,
  InkWord,
} from "../../records/ink/types";
import type { InkChange } from "./change";

/** An id and an order key that the planner of a command reserved for a new record. */
export interface InkAllocation {
  readonly id: string;
  readonly orderKey: string;
}

/** What removing strokes leaves in the place of words that lost all of theirs. */
export interface InkGapOptions {
  /** Whether the rest of the row closes up. Otherwise a space keeps the place of an emptied word. */
  readonly closeGap?: boolean;
  /** The ids of those spaces, by the id of the word. */
  readonly spaceIds?: Readonly<Record<string, string>>;
  /** Breaks that keep two such spaces on their rows, by the id of the word or of the older space. */
  readonly rowBreaks?: Readonly<Record<string, InkAllocation>>;
}

export interface InkIndentTarget {
  readonly kind: "paragraph" | "rowBreak";
  readonly id: string;
}

/** A new paragraph. Without an indent it takes the one of the place where it starts. */
export type InkNewParagraph = Omit<InkParagraph, "indent"> & { readonly indent?: number };

/** The records whose order keys are compared with each other. */
export type InkSiblingScope =
  | { readonly kind: "paragraphs" | "figures" }
  | { readonly kind: "items"; readonly paragraphId: string }
  | { readonly kind: "placements"; readonly ownerId: string };

/** The fields of each command by its kind. New records bring their id and order key along. */
export interface InkCommandFields {
  addInk: {
    readonly styles?: readonly InkStyle[];
    readonly words?: readonly { readonly word: InkWord; readonly beforeId?: string | null }[];
    readonly figures?: readonly InkFigure[];
    readonly wordBoxes?: readonly { readonly id: string; readonly box: InkWord["box"] }[];
    readonly strokes: readonly InkStroke[];
    readonly placements: readonly InkPlacement[];
  };
  restyle: { readonly strokeIds: readonly string[]; readonly style?: InkStyle; readonly styleId?: string };
  eraseStrokes: InkGapOptions & { readonly strokeIds: readonly string[] };
  splitWord: {
    readonly wordId: string;
    readonly rightStrokeIds: readonly string[];
    readonly cut: number;
    readonly allocation: InkAllocation;
  };
  joinWords: { readonly leftId: string; readonly rightId: string };
  makeDrawing: InkGapOptions & { readonly strokeIds: readonly string[]; readonly figure: InkFigure };
  makeWriting: {
    readonly strokeIds: readonly string[];
    readonly word: InkWord;
    readonly beforeId?: string | null;
  };
  moveWords: {
    readonly wordIds: readonly string[];
    readonly carriedIds?: readonly string[];
    readonly paragraphId: string;
    readonly beforeId?: string | null;
    readonly orderKeys: Readonly<Record<string, string>>;
    readonly removeIds?: readonly string[];
    readonly leave?: InkAllocation & { readonly blankRowsAfter: number; readonly beforeId?: string | null };
    readonly gap?: {
      readonly breakId: string;
      readonly blankRowsAfter: number;
      readonly trailing?: InkAllocation & { readonly blankRowsAfter: number };
    };
    readonly rowBreak?: InkAllocation;
    readonly blankRows?: number;
    readonly indent?: number;
    readonly after?: InkAllocation & { readonly indent?: number };
  };
  splitParagraph: {
    readonly paragraphId: string;
    readonly beforeId?: string | null;
    readonly paragraph: InkNewParagraph;
  };
  joinParagraphs: {
    readonly firstId: string;
    readonly secondId: string;
    readonly orderKeys: Readonly<Record<string, string>>;
  };
  newParagraph: { readonly paragraph: InkParagraph; readonly afterId?: string | null };
  rekey: { readonly scope: InkSiblingScope; readonly keys: readonly InkAllocation[] };
  insertSpace: {
    readonly paragraphId: string;
    readonly beforeId?: string | null;
    readonly amount: number;
    readonly allocation?: InkAllocation;
    readonly leadingBreak?: InkAllocation;
  };
  deleteSpace: { readonly itemIds: readonly string[]; readonly amount: number };
  /** Either `breakId`, or `paragraphId` with the rest. */
  insertLine: {
    readonly breakId?: string;
    readonly paragraphId?: string;
    readonly beforeId?: string | null;
    readonly allocation?: InkAllocation;
  };
  removeLine: { readonly row: number };
  insertBreak: {
    readonly paragraphId: string;
    readonly beforeId?: string | null;
    readonly allocation: InkAllocation;
    readonly blankRowsAfter?: number;
    readonly indent?: number;
    readonly inferred?: boolean;
    readonly hang?: number;
  };
  removeBreak: { readonly id: string };
  /** `rows`: the other breaks of a paragraph that get another indent with it, so that their rows stay where they are. */
  setIndent: {
    readonly target: InkIndentTarget;
    readonly indent: number;
    readonly rows?: readonly { readonly id: string; readonly indent: number }[];
  };
  setHang: { readonly target: InkIndentTarget; readonly hang: number };
  inferBreak: { readonly id: string; readonly inferred: boolean };
  setGap: { readonly id: string; readonly gapBefore: number };
  writeBlankRow: {
    readonly row: number;
    readonly words: readonly InkWord[];
    readonly trailingBreak?: InkAllocation;
  };
  writeInSpace: {
    readonly spaceId: string;
    readonly offset: number;
    readonly words: readonly InkWord[];
    readonly leadingBreak?: InkAllocation;
    readonly trailingSpace?: InkAllocation;
  };
  setPage: { readonly page: InkPage };
  placeFigures: { readonly figures: readonly { readonly id: string; readonly x: number; readonly y: number }[] };
  addLink: { readonly id: string; readonly strokeIds: readonly string[]; readonly target: InkLinkTarget };
  setLinkTarget: { readonly id: string; readonly target: InkLinkTarget };
  removeLink: { readonly id: string };
  addBookmark: {
    readonly id: string;
    readonly name: string;
    readonly orderKey: string;
    readonly strokeIds: readonly string[];
  };
  renameBookmark: { readonly id: string; readonly name: string };
  orderBookmarks: { readonly orderKeys: Readonly<Record<string, string>> };
  removeBookmark: { readonly id: string };
}

export type InkCommandKind = keyof InkCommandFields;
export type InkCommandOf<Kind extends InkCommandKind> = { readonly kind: Kind } & InkCommandFields[Kind];

/** One structural edit of a sheet. Commands never invent ids or order keys. */
export type InkCommand = { [Kind in InkCommandKind]: InkCommandOf<Kind> }[InkCommandKind];

export interface InkEditResult {
  /** The very sheet that was given when nothing changed. */
  readonly sheet: InkSheet;
  readonly change: InkChange | null;
}
