import type { DateOperand } from "../dates/operand";
import { isRelativeOperand, parseDateOperand } from "../dates/parse-operand";
import type { SearchPredicatePlan } from "./parse";
import type { SearchQueryNode } from "./query";
import { walkQueryNodes } from "./walk";

/** What a change of a note must touch to change a query's results. */
export interface QueryDependencies {
  /** Names as the index reports them with a change: fields of a note's record, and keys of properties. */
  readonly keys: ReadonlySet<string>;
  /** Tags and mentions count that stand in a note's text. */
  readonly bodySensitive: boolean;
  /** So does every word of it. */
  readonly bodyTextSensitive: boolean;
  readonly titleSensitive: boolean;
  /** The links of the note that holds the search count. */
  readonly contextLinkSensitive: boolean;
}

/** Fields that the index keeps under another name, or under several. */
const KEYS_OF_FIELD: ReadonlyMap<string, readonly string[]> = new Map([
  ["tag", ["tags"]],
  ["mention", ["tags", "mentions"]],
  ["task", ["type"]],
  ["path", ["subdir", "filename"]],
  ["folder", ["subdir"]],
  ["filemodified", ["updated"]],
  ["lastmodified", ["updated"]],
]);

/** The names under which the index tells of changes of a field. */
export function keysOfField(field: string): readonly string[] {
  const name = field.replace(/^custom:/, "");
  return KEYS_OF_FIELD.get(name.toLowerCase()) ?? [name];
}

export function collectDependencyKeys(
  root: SearchQueryNode | null | undefined,
  plan: SearchPredicatePlan,
): QueryDependencies {
  const keys = new Set<string>();
  const add = (names: readonly string[]) => {
    for (const name of names) keys.add(name);
  };
  let bodySensitive = false;
  let bodyTextSensitive = false;
  let contextLinkSensitive = false;
  walkQueryNodes(root, (node) => {
    switch (node.type) {
      case "text":
      case "phrase":
        keys.add("title");
        bodySensitive = true;
        bodyTextSensitive = true;
        break;
      case "title":
        keys.add("title");
        break;
      case "mention":
        add(keysOfField("mention"));
        bodySensitive = true;
        break;
      case "presence":
      case "metadata":
        add(keysOfField(node.field));
        if (node.field === "tag" || node.field === "mention") bodySensitive = true;
        break;
      case "link":
        keys.add("title");
        contextLinkSensitive = true;
        break;
      case "date-overlap":
        add(["start", "end", "allDay"]);
        break;
      case "predicate":
        for (const name of plan.get(node.expression)?.dependencies ?? []) add([name, ...keysOfField(name)]);
        break;
    }
  });
  return { keys, bodySensitive, bodyTextSensitive, titleSensitive: keys.has("title"), contextLinkSensitive };
}

/** Whether the results can change at midnight. */
export function isRelativeDateSensitive(root: SearchQueryNode | null | undefined, plan: SearchPredicatePlan): boolean {
  let found = someOperand(root, isRelativeOperand);
  walkQueryNodes(root, (node) => {
    if (node.type === "predicate" && plan.get(node.expression)?.dependsOnCurrentDay) found = true;
  });
  return found;
}

/** Whether the results depend on the day on which weeks begin. */
export function isWeekStartSensitive(root: SearchQueryNode | null | undefined): boolean {
  return someOperand(root, (operand) => operand?.base.value === "thisweek");
}

function someOperand(
  root: SearchQueryNode | null | undefined,
  test: (operand: DateOperand | undefined) => boolean,
): boolean {
  let found = false;
  walkQueryNodes(root, (node) => {
    if (node.type !== "metadata" && node.type !== "date-overlap") return;
    // The value of a property may be a date, or a text that reads like one.
    const operand = node.type === "metadata" && node.custom ? parseDateOperand(node.value) : node.dateOperand;
    if (test(operand ?? undefined) || test(node.dateOperand2)) found = true;
  });
  return found;
}
