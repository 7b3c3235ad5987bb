import { isPlainField, parseNumberFilterText } from "./field-values";
import { dateText } from "./field-words";
import { SearchQueryParser } from "./parser";
import { enclose, levelOf, type QueryLevel } from "./projection";
import type { QueryOperands, QueryOperator, SearchQueryNode } from "./query";
import { tokenizeSearchQuery, WORD_END } from "./tokenize";

/** The text of a query's tree, which reads back as an equivalent tree. */
export function serializeQueryAst(node: SearchQueryNode | null | undefined, parent: QueryLevel = 0): string {
  switch (node?.type) {
    case "text":
      return isPlainWord(node.value) ? node.value : phrase(node.value);
    case "phrase":
      return phrase(node.value);
    case "title":
    case "mention":
      return `${node.type}:${comparison(node)}`;
    case "predicate":
      return `where:${phrase(node.expression)}`;
    case "link":
      return `linkedfrom:${valueText(node.value, node.quoted)}`;
    case "presence":
      return `has:${valueText(node.field, node.quoted)}`;
    case "date-overlap":
      return `occurs:${comparison(node)}`;
    case "metadata":
      return `${fieldText(node.sourceField)}:${comparison(node)}`;
    case "not":
      return enclose(`NOT ${serializeQueryAst(node.child, 2)}`, node, parent);
    case "and":
    case "or": {
      const level = levelOf(node) ?? 0;
      const children = node.children.map((child) => serializeQueryAst(child, level));
      return enclose(children.join(node.type === "and" ? " AND " : " OR "), node, parent);
    }
    default:
      return "";
  }
}

interface Comparison extends QueryOperands {
  readonly op: QueryOperator;
  readonly value: string;
  readonly quoted?: boolean;
}

/** Operator and value. Dates are written in their one form, so `after:Today` comes back as `>today`. */
function comparison({ op, value, value2 = "", quoted = false, dateOperand, dateOperand2 }: Comparison): string {
  const first = dateOperand ? dateText(dateOperand, value) : valueText(value, quoted);
  if (op === "=") return first;
  if (op !== "..") return op + first;
  return `${first}..${dateOperand2 ? dateText(dateOperand2, value2) : valueText(value2, quoted)}`;
}

/** The name of a field as it stands before its colon. People give properties names with blanks and colons. */
export function fieldText(name: string): string {
  return isPlainField(name) ? name : phrase(name);
}

/**
 * A value as it stands behind a key, in quotes when it would end too early without, or be read as a comparison: "$$" is
 * a price, and "~Archive" a folder.
 */
export function quoteQueryValue(value: string): string {
  const { op, error } = parseNumberFilterText(value);
  return valueText(value, error !== undefined || /^[~^$]$/.test(op));
}

function valueText(value: string, quoted = false): string {
  return quoted || value === "" || WORD_END.test(value) ? phrase(value) : value;
}

function phrase(value: string): string {
  return `"${value.replace(/["\\]/g, "\\$&")}"`;
}

/** Whether a text stands for itself: it could also be several words, an operator or a field. */
function isPlainWord(value: string): boolean {
  const node = new SearchQueryParser(tokenizeSearchQuery(value, []), []).parse();
  return node?.type === "text" && node.value === value;
}
