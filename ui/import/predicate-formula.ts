/*
 * Turns a conditional rule into the formula with which a spreadsheet tests one cell for the same
 * condition. Emptiness is settled first for every type; other operators go to a builder picked by
 * the column's value type. The builders read the rule's loosely typed values through small
 * converters, and a null for a value they need becomes the result, so the caller gets null instead
 * of a formula with a gap.
 */
import type { ConditionalRule } from "../note/properties/definition";
import type { TabularExportColumn } from "./tabular-export";

/** Spreadsheet programs call a workbook damaged when a text within a formula is longer. */
const MAX_FORMULA_TEXT = 255;

/**
 * The spreadsheet formula that holds for a cell (such as "A2") where the application itself applies the rule to its
 * value; null for rules that never apply or that no formula can express.
 */
export function predicateFormula(
  cell: string,
  column: Pick<TabularExportColumn, "valueType">,
  rule: Pick<ConditionalRule, "operator"> & { readonly value?: unknown; readonly value2?: unknown },
): string | null {
  // Joining the cell to an empty text makes LEN measure any value as text: 0 has length 1 and so
  // isn't empty.
  if (rule.operator === "is-empty") return `LEN(${cell}&"")=0`;
  if (rule.operator === "is-not-empty") return `LEN(${cell}&"")>0`;
  switch (column.valueType) {
    case "boolean":
      if (rule.operator === "checked") return `${cell}=TRUE`;
      return rule.operator === "unchecked" ? `OR(${cell}=FALSE,LEN(${cell}&"")=0)` : null;
    case "number":
      return numberFormula(cell, rule.operator, numberOf(rule.value), numberOf(rule.value2));
    case "date":
      return dateFormula(cell, rule.operator, rule.value, rule.value2);
    default:
      return textFormula(cell, rule.operator, rule.value);
  }
}

/** A text as a formula holds it; null when it is too long for one. */
export function formulaText(text: string): string | null {
  // The length is taken before quotes are doubled, since a doubled quote stands for one character:
  // a"b becomes "a""b".
  return text.length > MAX_FORMULA_TEXT ? null : `"${text.replaceAll('"', '""')}"`;
}

const COMPARISONS: Readonly<Record<string, string>> = { eq: "=", neq: "<>", gt: ">", gte: ">=", lt: "<", lte: "<=" };

function numberFormula(cell: string, operator: string, low: number | null, high: number | null): string | null {
  if (low === null) return null;
  const sign = COMPARISONS[operator];
  // Without ISNUMBER an empty cell would count as 0 and pass <5, and a text would pass >5.
  if (sign) return `AND(ISNUMBER(${cell}),${cell}${sign}${low})`;
  return operator === "between" && high !== null ? `AND(ISNUMBER(${cell}),${cell}>=${low},${cell}<=${high})` : null;
}

function dateFormula(cell: string, operator: string, value: unknown, value2: unknown): string | null {
  // INT cuts off the time of day, so that a cell is compared by its day alone.
  const day = `INT(${cell})`;
  // An empty cell counts as day 0, which lies before today, so ISNUMBER must keep it out.
  const where = (...conditions: string[]) => `AND(ISNUMBER(${cell}),${conditions.join(",")})`;
  switch (operator) {
    case "date-today":
      return `${day}=TODAY()`;
    case "date-before-today":
      return where(`${day}<TODAY()`);
    case "date-after-today":
      return where(`${day}>TODAY()`);
    case "date-before":
    case "date-after": {
      const date = dateOf(value);
      return date && where(`${day}${operator === "date-before" ? "<" : ">"}${date}`);
    }
    case "date-between": {
      const [from, to] = [dateOf(value), dateOf(value2)];
      return from && to && where(`${day}>=${from}`, `${day}<=${to}`);
    }
    case "date-past-days":
    case "date-next-days": {
      const days = numberOf(value);
      if (days === null || days < 0) return null;
      // Today counts in both directions: 7 past days on the 10th run from the 3rd to the 10th.
      return operator === "date-past-days"
        ? where(`${day}>=TODAY()-${days}`, `${day}<=TODAY()`)
        : where(`${day}>=TODAY()`, `${day}<=TODAY()+${days}`);
    }
    default:
      return null;
  }
}

function textFormula(cell: string, operator: string, value: unknown): string | null {
  const comparable = `LOWER(TRIM(${cell}&""))`;
  const wanted = String(value ?? "")
    .trim()
    .toLocaleLowerCase();
  const text = formulaText(wanted);
  if (text === null) return null;
  switch (operator) {
    case "is":
      return `${comparable}=${text}`;
    case "is-not":
      return `${comparable}<>${text}`;
    case "contains": {
      // SEARCH takes these signs for placeholders unless a tilde stands before them.
      const literal = formulaText(wanted.replace(/[~*?]/g, "~$&"));
      // The tildes lengthen the text, so literal can be null where text was not: 200 asterisks
      // become 400 characters.
      return literal && `ISNUMBER(SEARCH(${literal},${comparable}))`;
    }
    case "starts-with":
      return `LEFT(${comparable},LEN(${text}))=${text}`;
    default:
      return null;
  }
}

function numberOf(value: unknown): number | null {
  // Number() would read a blank text or null as 0, so only numbers and texts with content get
  // through.
  if (typeof value !== "number" && (typeof value !== "string" || value.trim() === "")) return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

function dateOf(value: unknown): string | null {
  const match = typeof value === "string" ? /^(\d{4})-(\d{2})-(\d{2})$/.exec(value) : null;
  return match && `DATE(${Number(match[1])},${Number(match[2])},${Number(match[3])})`;
}
