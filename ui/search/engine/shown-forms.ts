/*
 * Explains an empty result by looking for conditions whose value differs from a stored one only in
 * the way it is written. `warnOfShownForms` collects the plain equality conditions of the query
 * and runs each alone over the whole universe. For those that find nothing, `findWorkingForm`
 * compares the value with the built-in statuses and then with the records, both sides reduced by
 * `shownKey`. The first stored value that agrees becomes the advice.
 */
import { Slices } from "../../../shared/slices";
import { itemsOf } from "../../note/properties/join-lists";
import { withoutHash } from "../../note/text/inline-tags";
import { TASK_STATUSES } from "../../note/types/builtins";
import type { MetadataNode, QueryDiagnostic, SearchQueryNode } from "../language/query";
import { queryError } from "../language/tokenize";
import { walkQueryNodes } from "../language/walk";
import { fieldText, quoteQueryValue } from "../language/write";
import { customValue } from "../matching/fields";
import type { SearchRecord } from "../result";
import { foldPath } from "../title-entries";
import { evaluateSearchNode } from "./evaluate";
import type { SearchEvaluationState } from "./state";

/**
 * Warns of conditions that find nothing because their value is written as the application shows it, such as
 * `status:"In progress"`, and names the form that works. For queries without results.
 */
export async function warnOfShownForms(
  root: SearchQueryNode,
  query: string,
  state: SearchEvaluationState,
): Promise<QueryDiagnostic[]> {
  const leaves: MetadataNode[] = [];
  // Negated conditions are passed over, since finding nothing isn't what empties a result there.
  walkQueryNodes(root, (node, { negated }) => {
    if (!negated && node.type === "metadata" && node.op === "=" && !node.dateOperand) leaves.push(node);
  });
  const warnings: QueryDiagnostic[] = [];
  for (const leaf of leaves) {
    // A condition that finds something by itself isn't to blame, even if the query as a whole is
    // empty.
    if ((await evaluateSearchNode(leaf, state.universe.ids, state)).ids.size > 0) continue;
    const written = query.slice(leaf.range.start, leaf.range.end);
    const meant = await findWorkingForm(leaf, written, state);
    // `status:in-progress` may find nothing just now, but it is already the right form, so there
    // is nothing to advise.
    if (meant === null || meant === written) continue;
    const message = `${written} finds nothing. Write ${meant}`;
    warnings.push({ ...queryError("shown-form", message, leaf.range), severity: "warning" });
  }
  return warnings;
}

async function findWorkingForm(
  { field, sourceField, value }: MetadataNode,
  written: string,
  { universe, match, signal }: SearchEvaluationState,
): Promise<string | null> {
  const isTag = field === "tag" || /^custom:tags$/i.test(field);
  // Tags are always advised as `tag`, so `Tags:home` becomes `tag:home`. Other fields keep the
  // name from the query.
  const key = isTag ? "tag" : fieldText(sourceField);
  // Fields that aren't listed here have no values to compare, and so get no advice from the
  // records.
  const valuesOf = (record: SearchRecord): readonly unknown[] => {
    if (isTag) return [...(record.tags ?? []), ...(match.getInlineTags?.(record.id) ?? [])].map(withoutHash);
    if (field === "path") return [record.subdir];
    if (field === "status") return [record.status];
    return field.startsWith("custom:") ? itemsOf(customValue(record.custom, sourceField) as never) : [];
  };
  const sought = shownKey(isTag ? withoutHash(value) : value);
  // Gives the condition for a stored value, or null if it doesn't agree. `[[Places/Road]]` is
  // compared as "Road" and leads to `source:~Road`, while a query such as `#Home` keeps its short
  // form and becomes `#home`.
  const formOf = (stored: unknown): string | null => {
    if (typeof stored !== "string" || stored === "") return null;
    const name = LINK.exec(stored)?.[1];
    if (shownKey(name ?? stored) !== sought) return null;
    if (written.startsWith("#")) return `#${stored}`;
    return name === undefined ? `${key}:${quoteQueryValue(stored)}` : `${key}:~${quoteQueryValue(name)}`;
  };
  const first = (values: readonly unknown[]) => values.map(formOf).find((form) => form !== null);
  // No task may be in progress just now.
  const known = field === "status" ? first(TASK_STATUSES) : undefined;
  if (known !== undefined) return known;
  const slices = new Slices();
  for (const [at, record] of universe.records.entries()) {
    // The first check comes at index 255, and from then on after every 256 records.
    if (at % 256 === 255 && slices.due()) {
      await slices.rest();
      signal?.throwIfAborted();
    }
    const form = first(valuesOf(record));
    if (form !== undefined) return form;
  }
  return null;
}

/** A value that is a single link shows the name in it. */
const LINK = /^\[\[(?:[^\]|#]*[/|])?([^\]|#/]+)\]\]$/;

/** The same for a value as it is stored and as it is shown: "in-progress" and "In progress". */
function shownKey(text: string): string {
  return foldPath(text).replace(/[\s_-]+|\/+$/g, "");
}
