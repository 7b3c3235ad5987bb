import { copyOperands } from "./field-words";
import type { LegacyFilter, LegacyProjectionInfo, SearchQueryNode } from "./query";

/** A query in flat lists, if it is a plain list of conditions. */
export interface LegacyProjection {
  readonly filters: readonly LegacyFilter[];
  readonly has: readonly string[];
  readonly notHas: readonly string[];
  /** What the full-text index is asked for, or null. */
  readonly ftsExpr: string | null;
  readonly info: LegacyProjectionInfo;
}

const LOSSLESS: LegacyProjectionInfo = { compatible: true, mode: "lossless", reason: null };

export function projectLegacyQuery(root: SearchQueryNode | null | undefined): LegacyProjection {
  const filters: LegacyFilter[] = [];
  const has: string[] = [];
  const notHas: string[] = [];
  const texts: SearchQueryNode[] = [];
  for (const conjunct of root ? conjunctsOf(root) : []) {
    const negated = conjunct.type === "not";
    if (projectLeafIntoFilters(negated ? conjunct.child : conjunct, negated, filters, has, notHas)) continue;
    if (!isTextOnly(conjunct)) {
      const info = { compatible: false, mode: "ast-required", reason: "metadata-boolean-expression" } as const;
      return { filters: [], has: [], notHas: [], ftsExpr: null, info };
    }
    texts.push(conjunct);
  }
  const [first] = texts;
  const text = first && texts.length === 1 ? first : { type: "and" as const, children: texts };
  return { filters, has, notHas, ftsExpr: first ? ftsExpressionText(text) : null, info: LOSSLESS };
}

function conjunctsOf(node: SearchQueryNode): readonly SearchQueryNode[] {
  return node.type === "and" ? node.children.flatMap(conjunctsOf) : [node];
}

function isTextOnly(node: SearchQueryNode): boolean {
  switch (node.type) {
    case "and":
    case "or":
      return node.children.every(isTextOnly);
    case "not":
      return isTextOnly(node.child);
    case "title":
      return node.op === "=";
    default:
      return node.type === "text" || node.type === "phrase";
  }
}

/** Adds a leaf that says something of metadata alone to the lists. False for every other node. */
export function projectLeafIntoFilters(
  leaf: SearchQueryNode,
  negated: boolean,
  filters: LegacyFilter[],
  has: string[],
  notHas: string[],
): boolean {
  if (leaf.type === "presence") {
    (negated ? notHas : has).push(leaf.field);
    return true;
  }
  if (leaf.type === "metadata") {
    filters.push({ field: leaf.field, op: leaf.op, value: leaf.value, negate: negated, ...copyOperands(leaf) });
    return true;
  }
  if (leaf.type === "mention" || (leaf.type === "title" && leaf.op !== "=")) {
    filters.push({ field: leaf.type, op: leaf.op, value: leaf.value, negate: negated });
    return true;
  }
  return false;
}

/** How tightly a node holds together. A looser one inside a tighter one needs parentheses. */
export type QueryLevel = 0 | 1 | 2;

/** Null for leaves, which never need any. */
export function levelOf(node: SearchQueryNode): QueryLevel | null {
  return node.type === "or" ? 0 : node.type === "and" ? 1 : node.type === "not" ? 2 : null;
}

export function enclose(text: string, node: SearchQueryNode, parent: QueryLevel): string {
  return (levelOf(node) ?? parent) < parent ? `(${text})` : text;
}

/** The text conditions of a query as the full-text index reads them; null when there are none. */
export function ftsExpressionText(node: SearchQueryNode | null | undefined, parent: QueryLevel = 0): string | null {
  return writeExpression(node, parent, false);
}

/** The same for a part of a query that the index alone can answer. It knows no negation. */
export function textOnlyFtsExpression(node: SearchQueryNode | null | undefined, parent: QueryLevel = 0): string | null {
  return writeExpression(node, parent, true);
}

function writeExpression(
  node: SearchQueryNode | null | undefined,
  parent: QueryLevel,
  isTextOnly: boolean,
): string | null {
  switch (node?.type) {
    case "text":
    case "phrase":
      return term(node.value);
    case "title": {
      const value = isTextOnly && node.op !== "=" ? null : term(node.value);
      return value && `title : ${value}`;
    }
    case "not": {
      const child = isTextOnly ? null : writeExpression(node.child, 2, isTextOnly);
      return child && enclose(`NOT ${child}`, node, parent);
    }
    case "and":
    case "or": {
      const level = levelOf(node) ?? 0;
      const parts = node.children.map((child) => writeExpression(child, level, isTextOnly)).filter(Boolean);
      if (parts.length < 2) return parts[0] ?? null;
      return enclose(parts.join(node.type === "and" ? " AND " : " OR "), node, parent);
    }
    default:
      return null;
  }
}

/** Always in quotes: outside them `foo-bar` and `c++` are errors, and `near` is an operator. */
function term(value: string): string | null {
  return value.trim() === "" ? null : `"${value.replaceAll("\0", " ").replaceAll('"', '""')}"`;
}
