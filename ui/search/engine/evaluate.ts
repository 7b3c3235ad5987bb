/*
 * Narrows a set of candidate ids to those that a query tree matches. Each node gets the candidates
 * still in play and answers with some of them, along with the text matches that later give ranks
 * and snippets. A part that asks for text alone goes to evaluateTextNode as a whole; other nodes
 * are tested on records or put together from the answers of their children. keepsOrder must agree
 * with how the sets are built here, because a sort is left out on its word.
 */
import { Slices } from "../../../shared/slices";
import type { SearchQueryNode } from "../language/query";
import { createLeafTest } from "../matching/match-node";
import { evaluateTextNode, isTextNode } from "./evaluate-text";
import type { Evaluation, FoundText, SearchEvaluationState } from "./state";

const NO_TEXTS: ReadonlyMap<string, FoundText> = new Map();

/** Which of the candidates a query finds. */
export async function evaluateSearchNode(
  node: SearchQueryNode,
  ids: ReadonlySet<string>,
  state: SearchEvaluationState,
): Promise<Evaluation> {
  state.signal?.throwIfAborted();
  if (ids.size === 0) return { ids, textMatches: NO_TEXTS };
  if (isTextNode(node)) return evaluateTextNode(node, ids, state);
  switch (node.type) {
    case "and":
      return evaluateAll(node.children, ids, state);
    case "or": {
      const found = new Set<string>();
      const textMatches = new Map<string, FoundText>();
      for (const child of node.children) {
        const part = await evaluateSearchNode(child, ids, state);
        for (const id of part.ids) found.add(id);
        // The first child that has a text match for a note provides its rank and snippet; later
        // ones don't replace it.
        for (const [id, match] of part.textMatches) if (!textMatches.has(id)) textMatches.set(id, match);
      }
      return { ids: found, textMatches };
    }
    case "not": {
      if (!node.child) return { ids, textMatches: NO_TEXTS };
      const excluded = (await evaluateSearchNode(node.child, ids, state)).ids;
      // Text matches of the excluded part are dropped, as they belong to notes that aren't in the
      // result.
      return { ids: keep(ids, (id) => !excluded.has(id)), textMatches: NO_TEXTS };
    }
    case "link": {
      // A link node that has no entry in the plan finds nothing.
      const targets = state.linkPlan.get(node);
      return { ids: keep(ids, (id) => targets?.has(id) ?? false), textMatches: NO_TEXTS };
    }
    default:
      return { ids: await evaluateLeafOverRecords(node, ids, state), textMatches: NO_TEXTS };
  }
}

/** Whether what a query finds stands in the order of the candidates: most parts of a query only leave some out. */
export function keepsOrder(node: SearchQueryNode): boolean {
  if (node.type === "and") return node.children.every(keepsOrder);
  // An "or" adds ids child by child: if the first child finds c and the second a, the set runs c,
  // a. Text parts add hits as they arrive. A "not" keeps the order even around text, since it only
  // filters the candidates.
  return node.type !== "or" && !isTextNode(node);
}

/** What the records alone can tell comes first, so that fewer texts are looked at; and all texts are one question. */
async function evaluateAll(
  children: readonly SearchQueryNode[],
  ids: ReadonlySet<string>,
  state: SearchEvaluationState,
): Promise<Evaluation> {
  const texts = children.filter(isTextNode);
  // filter makes a new array, so sorting leaves the query itself untouched. Equal costs stay in
  // the order of the query.
  const others = children.filter((child) => !isTextNode(child)).sort((a, b) => costOf(a) - costOf(b));
  const text: SearchQueryNode[] = texts.length > 1 ? [{ type: "and", children: texts }] : texts;
  let found = ids;
  const textMatches = new Map<string, FoundText>();
  for (const child of [...others, ...text]) {
    // Each child sees only what the ones before it have left, so the order changes the work but
    // not which ids are found.
    const part = await evaluateSearchNode(child, found, state);
    found = part.ids;
    for (const [id, match] of part.textMatches) textMatches.set(id, match);
    if (found.size === 0) break;
  }
  // A nested "or" may have brought text matches for notes that a later child has ruled out.
  for (const id of textMatches.keys()) if (!found.has(id)) textMatches.delete(id);
  return { ids: found, textMatches };
}

function costOf(node: SearchQueryNode): number {
  switch (node.type) {
    case "and":
    case "or":
      // A group costs more than its dearest child. An "or" of a text and a plain field comes to 1
      // + 100 = 101, so it runs after a predicate with 3.
      return 1 + Math.max(0, ...node.children.map((child) => (isTextNode(child) ? 100 : costOf(child))));
    case "not":
      return isTextNode(node.child) ? 100 : costOf(node.child);
    case "predicate":
      return 3;
    default:
      return node.type === "metadata" && node.dateOperand ? 2 : 0;
  }
}

async function evaluateLeafOverRecords(
  leaf: SearchQueryNode,
  ids: ReadonlySet<string>,
  { universe, match, signal }: SearchEvaluationState,
): Promise<ReadonlySet<string>> {
  // Tags in texts are copied for each row, which only some questions need.
  const needsTags = leaf.type === "mention" || leaf.type === "presence" || ("field" in leaf && leaf.field === "tag");
  const { getInlineTags, ...withoutTags } = match;
  const matches = createLeafTest(leaf, needsTags ? match : withoutTags);
  const found = new Set<string>();
  const slices = new Slices();
  let count = 0;
  // For the whole vault the records are walked directly, without a lookup for each id. Otherwise
  // an id without a record gives undefined, which the loop skips.
  const records = ids === universe.ids ? universe.records : Array.from(ids, (id) => universe.recordsById.get(id));
  for (const record of records) {
    // The clock is looked at once in 256 records. The signal is checked only after a rest, as it
    // can't change while the loop holds the thread.
    if (++count % 256 === 0 && slices.due()) {
      await slices.rest();
      signal?.throwIfAborted();
    }
    if (record && matches(record)) found.add(record.id);
  }
  return found;
}

function keep(ids: ReadonlySet<string>, test: (id: string) => boolean): ReadonlySet<string> {
  const kept = new Set<string>();
  for (const id of ids) if (test(id)) kept.add(id);
  return kept;
}
