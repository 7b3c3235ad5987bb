import { Slices } from "../../../shared/slices";
import { prepareAhead } from "../../vault/index/prepare-ahead";
import { withSearchTimeout } from "../index/errors";
import { stripIndexMarkers } from "../index/strip-markers";
import type { SearchIndexHit } from "../index-port";
import { textOnlyFtsExpression } from "../language/projection";
import type { SearchQueryNode } from "../language/query";
import { fallbackTextMatch, textNodeMatches } from "./match-text";
import type { Evaluation, FoundText, SearchEvaluationState } from "./state";

/** Notes read at the same time when there is no index. */
const READ_AHEAD = 16;
const NOTHING: Evaluation = { ids: new Set(), textMatches: new Map() };

/** Whether a part of a query asks for nothing but text, so that the index can answer it as a whole. */
export function isTextNode(node: SearchQueryNode): boolean {
  if (node.type === "and" || node.type === "or") return node.children.length > 0 && node.children.every(isTextNode);
  return node.type === "text" || node.type === "phrase" || (node.type === "title" && node.op === "=");
}

/** Which of the candidates hold the words. Of what is no Markdown file, only the name is looked at. */
export async function evaluateTextNode(
  node: SearchQueryNode,
  ids: ReadonlySet<string>,
  state: SearchEvaluationState,
): Promise<Evaluation> {
  const expression = textOnlyFtsExpression(node);
  if (expression === null) return NOTHING;
  const { recordsById } = state.universe;
  const { notes, others } = splitCandidates(ids, state);
  const textMatches = await findInNotes(node, expression, notes, state);
  for (const id of others) {
    if (textNodeMatches(node, recordsById.get(id)?.title ?? "", "")) textMatches.set(id, { rank: 0, snippet: "" });
  }
  return { ids: new Set(textMatches.keys()), textMatches };
}

function splitCandidates(ids: ReadonlySet<string>, { universe }: SearchEvaluationState) {
  const { textIds, fileIds } = universe;
  // The same set each time lets the index see at once that it is asked about all notes.
  if (ids === universe.ids) return { notes: textIds, others: fileIds };
  const notes = new Set<string>();
  const others: string[] = [];
  for (const id of ids) {
    if (textIds.has(id)) notes.add(id);
    else others.push(id);
  }
  return { notes, others };
}

/** What the index knows, with the notes read that it doesn't hold. */
async function findInNotes(
  node: SearchQueryNode,
  expression: string,
  notes: ReadonlySet<string>,
  state: SearchEvaluationState,
): Promise<Map<string, FoundText>> {
  const { index, signal, universe } = state;
  const found = new Map<string, FoundText>();
  const take = (hits: readonly SearchIndexHit[]) => {
    for (const { noteId, rank, snippet } of hits) {
      if (notes.has(noteId) && !found.has(noteId)) found.set(noteId, { rank, snippet, expression });
    }
  };
  let unread: Iterable<string> = notes;
  if (index && notes.size > 0) {
    const hits = index.ready ? await index.query(expression, notes, signal).catch(() => null) : null;
    signal?.throwIfAborted();
    if (hits) {
      take(hits);
      unread = [...(index.unindexed?.keys() ?? []), ...universe.lockedIds].filter((id) => notes.has(id));
    } else {
      // Also when too much has changed for the index to catch up first.
      const known = await index.queryHeld?.(expression, notes, signal).catch(() => null);
      signal?.throwIfAborted();
      if (known) {
        take(known.hits);
        unread = [...notes].filter((id) => !known.held.has(id));
      }
    }
  }
  for (const [id, match] of await readNotes(node, unread, state)) found.set(id, match);
  return found;
}

async function readNotes(
  node: SearchQueryNode,
  notes: Iterable<string>,
  state: SearchEvaluationState,
): Promise<Map<string, FoundText>> {
  const { signal, universe } = state;
  const found = new Map<string, FoundText>();
  const slices = new Slices();
  const needsText = asksForText(node);
  const read = async (id: string) => (needsText ? readSearchBody(id, state) : "");
  let unreadable = 0;
  for await (const { item: id, result } of prepareAhead(notes, READ_AHEAD, read)) {
    signal?.throwIfAborted();
    const body = await result.catch(() => {
      signal?.throwIfAborted();
      // One note that can't be read must not hide all others.
      unreadable += 1;
      return null;
    });
    const match = body === null ? null : fallbackTextMatch(node, universe.recordsById.get(id)?.title ?? "", body);
    if (match) found.set(id, match);
    if (slices.due()) await slices.rest();
  }
  if (unreadable > 0) console.warn(`[search] ${unreadable} notes could not be read`);
  return found;
}

function asksForText(node: SearchQueryNode): boolean {
  if (node.type === "and" || node.type === "or") return node.children.some(asksForText);
  return node.type !== "title";
}

/** A note's text as searches see it. Null for what may not be searched. */
export function readSearchBody(
  noteId: string,
  { contentCache, data, universe, includePrivate, signal }: SearchEvaluationState,
): Promise<string | null> {
  let body = contentCache.get(noteId);
  if (!body) {
    const read = async () => {
      const record = universe.recordsById.get(noteId);
      if (!record || universe.noteMetaById.get(noteId)?.locked || (record.private && !includePrivate)) return null;
      const body = await withSearchTimeout(data.readNoteBody(noteId), signal);
      return body === null ? null : stripIndexMarkers(body);
    };
    body = read();
    contentCache.set(noteId, body);
  }
  return body;
}
