import type { DateOperand } from "../dates/operand";

/** Offsets into the query's text in UTF-16 code units; the end is not included. */
export interface TextRange {
  readonly start: number;
  readonly end: number;
}

/** What is wrong with a query, and where. A query with an error is not run. */
export interface QueryDiagnostic extends TextRange {
  readonly code: string;
  readonly severity: "error" | "warning";
  readonly message: string;
}

/** Contains, starts with, ends with, and comparisons; ".." is a range with both ends. */
export type QueryOperator = "=" | "~" | "^" | "$" | ">" | ">=" | "<" | "<=" | "..";

interface Leaf {
  readonly range: TextRange;
}

interface Comparison extends Leaf {
  readonly op: QueryOperator;
  /** As written, without operator and quotes. */
  readonly value: string;
  readonly quoted: boolean;
}

export interface DateOperands {
  readonly dateOperand?: DateOperand;
  readonly dateOperand2?: DateOperand;
}

/** The operands of a comparison beyond its value; each is there only when the query has it. */
export interface QueryOperands extends DateOperands {
  readonly value2?: string;
  readonly numberOperand?: number;
  readonly numberOperand2?: number;
}

export interface TextNode extends Leaf {
  readonly type: "text";
  readonly value: string;
}
export interface PhraseNode extends Leaf {
  readonly type: "phrase";
  readonly value: string;
}
/** With "=" a full-text match in the title, else a comparison of the title. */
export interface TitleNode extends Comparison {
  readonly type: "title";
}
export interface MentionNode extends Comparison {
  readonly type: "mention";
}
export interface MetadataNode extends Comparison, QueryOperands {
  readonly type: "metadata";
  /** A built-in field in lower case, or "custom:" and the property's key. */
  readonly field: string;
  /** The key as the person wrote it. */
  readonly sourceField: string;
  readonly custom: boolean;
}
/** `occurs:`, which events match whose time touches the days. */
export interface DateOverlapNode extends Comparison, DateOperands {
  readonly type: "date-overlap";
  readonly field: "occurs";
  readonly value2?: string;
}
export interface PresenceNode extends Leaf {
  readonly type: "presence";
  readonly field: string;
  readonly quoted: boolean;
}
/** `linkedfrom:this`: the notes that the note with the search links to. */
export interface LinkNode extends Leaf {
  readonly type: "link";
  readonly value: string;
  readonly quoted: boolean;
}
/** `where:"formula"` */
export interface PredicateNode extends Leaf {
  readonly type: "predicate";
  readonly expression: string;
  /** Written in the one form that is run, `where:"…"`. */
  readonly quoted: boolean;
  readonly closed: boolean;
  readonly expressionRange: TextRange;
}

export type SearchQueryLeaf =
  | TextNode
  | PhraseNode
  | TitleNode
  | MentionNode
  | MetadataNode
  | DateOverlapNode
  | PresenceNode
  | LinkNode
  | PredicateNode;

export interface JunctionNode {
  readonly type: "and" | "or";
  readonly children: readonly SearchQueryNode[];
}
export interface NotNode extends Leaf {
  readonly type: "not";
  readonly child: SearchQueryNode;
}

export type SearchQueryNode = JunctionNode | NotNode | SearchQueryLeaf;

/** One comparison of a plain query, in the flat form that metadata matching reads. */
export interface LegacyFilter extends QueryOperands {
  readonly field: string;
  readonly op: QueryOperator;
  readonly value: string;
  readonly negate: boolean;
}

export interface LegacyProjectionInfo {
  readonly compatible: boolean;
  readonly mode: "lossless" | "ast-required" | "invalid";
  readonly reason: "metadata-boolean-expression" | "parse-diagnostics" | null;
}

/** "legacy": the flat lists say everything. "ast-required": only the tree does. "invalid": nothing may run. */
export type QueryExecutionMode = "legacy" | "ast-required" | "invalid";

export const SEARCH_SORTS = ["relevance", "modified", "created", "start", "end", "title"] as const;
export type SearchSort = Exclude<(typeof SEARCH_SORTS)[number], "relevance">;

/** The flat form of a query. It says all of it only when `execution.mode` is "legacy". */
export interface LegacyQuery {
  readonly filters: readonly LegacyFilter[];
  readonly has: readonly string[];
  readonly notHas: readonly string[];
  readonly execution?: { readonly mode: QueryExecutionMode };
}

/**
 * A query's text taken apart. Whoever plans its run may add diagnostics and set `execution` to "invalid",
 * never back.
 */
export interface ParsedSearchQuery extends LegacyQuery {
  readonly raw: string;
  /** Null for a query without terms, which everything matches. */
  readonly expression: SearchQueryNode | null;
  /** The same root under its second name. */
  readonly ast: SearchQueryNode | null;
  /** Null for the order by relevance. */
  readonly sort: SearchSort | null;
  readonly diagnostics: QueryDiagnostic[];
  readonly ftsExpr: string | null;
  legacyProjection: LegacyProjectionInfo;
  execution: { readonly mode: QueryExecutionMode };
}
