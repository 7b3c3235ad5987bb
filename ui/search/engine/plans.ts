/*
 * Works out before evaluation what date overlaps and links need beyond the records: a range of
 * days, and the link targets of the context note. Both maps are keyed by the node objects
 * themselves, so evaluation has to walk the same tree. A node that can't be answered may turn the
 * parsed query invalid, which callers must check afterwards.
 */
import type { SearchDateContext } from "../../records/search/date-groups";
import { fileKeyOf } from "../../vault/index/path-rules";
import type { SearchDateRange } from "../dates/operand";
import { resolveOccursRange } from "../dates/resolve";
import type { DateOverlapNode, LinkNode, ParsedSearchQuery, SearchQueryNode } from "../language/query";
import { walkQueryNodes } from "../language/walk";
import { assetIdOf } from "../result";
import type { SearchData } from "./state";

const REVERSED = "The occurs: range is reversed. Its end must be on or after its start.";
const NO_CONTEXT_NOTE = "linkedfrom:this works only in a search inside a note.";

/** The days of each `occurs:`. One without days makes the query invalid. */
export function buildDateOverlapPlan(
  root: SearchQueryNode | null,
  dateContext: SearchDateContext,
  parsed?: ParsedSearchQuery,
): ReadonlyMap<DateOverlapNode, SearchDateRange> {
  const plan = new Map<DateOverlapNode, SearchDateRange>();
  walkQueryNodes(root, (node) => {
    if (node.type !== "date-overlap") return;
    const range = resolveOccursRange(node, dateContext);
    // Without a parsed query to report to, a node that has no range is just left out of the plan.
    if (range) plan.set(node, range);
    else if (parsed) refuse(parsed, node, "invalid-date-range", REVERSED);
  });
  return plan;
}

/** Where the links of the note lead in which the search stands. */
export async function buildLinkPlan(
  root: SearchQueryNode | null,
  parsed: ParsedSearchQuery,
  contextNoteId: string | undefined,
  data: Pick<SearchData, "getOutgoingLinkTargets">,
): Promise<ReadonlyMap<LinkNode, ReadonlySet<string>>> {
  const leaves: LinkNode[] = [];
  walkQueryNodes(root, (node) => {
    if (node.type === "link") leaves.push(node);
  });
  if (leaves.length === 0) return new Map();
  if (!contextNoteId) {
    for (const leaf of leaves) refuse(parsed, leaf, "link-context-missing", NO_CONTEXT_NOTE);
    return new Map();
  }
  const { noteIds, paths } = await data.getOutgoingLinkTargets(contextNoteId);
  // Each path is entered both as a file key and as an asset id, so a candidate with either form of
  // id is found.
  const targets = new Set([...noteIds, ...paths.flatMap((path) => [fileKeyOf(path), assetIdOf(path)])]);
  // The targets depend on the context note alone, so they are fetched once and all link nodes
  // share one set.
  return new Map(leaves.map((leaf) => [leaf, targets]));
}

/**
 * Changes the parsed query in place. A node without a range is reported at 0 to 0.
 */
function refuse(parsed: ParsedSearchQuery, { range }: DateOverlapNode | LinkNode, code: string, message: string): void {
  parsed.diagnostics.push({ code, message, severity: "error", start: range?.start ?? 0, end: range?.end ?? 0 });
  parsed.execution = { mode: "invalid" };
}
