import { foldText } from "../fold-text";
import { cutSnippet } from "../index/snippet";
import type { SearchQueryNode } from "../language/query";
import { placeOfTerm } from "../term-place";

/** How well a text matches. */
export interface TextMatch {
  /** The smaller, the better. */
  readonly rank: number;
  /** Plain text in which `<mark>` tags stand around the terms. */
  readonly snippet: string;
}

/** Whether a part of a query that asks for text alone matches. Terms match anywhere, also within words. */
export function textNodeMatches(node: SearchQueryNode, title: string, body: string): boolean {
  return matches(node, foldText(title), foldText(`${title}\n${body}`));
}

/** Both texts are folded. */
function matches(node: SearchQueryNode, title: string, whole: string): boolean {
  switch (node.type) {
    case "text":
    case "phrase":
      return placeOfTerm(whole, foldText(node.value)) !== null;
    case "title":
      return node.op === "=" && title.includes(foldText(node.value));
    case "and":
      return node.children.every((child) => matches(child, title, whole));
    case "or":
      return node.children.some((child) => matches(child, title, whole));
    default:
      return false;
  }
}

/** The match of a note that was read for the search, or null. */
export function fallbackTextMatch(node: SearchQueryNode, title: string, body: string): TextMatch | null {
  const titleText = foldText(title);
  const whole = foldText(`${title}\n${body}`);
  if (!matches(node, titleText, whole)) return null;
  const term = firstTerm(node, whole);
  const place = term === null ? null : placeOfTerm(foldText(body), term);
  if (!place) return { rank: 0, snippet: "" };
  return { rank: place.position, snippet: cutSnippet(body, place.position, place.length) };
}

function firstTerm(node: SearchQueryNode, whole: string): string | null {
  if (node.type === "text" || node.type === "phrase") {
    const term = foldText(node.value);
    return placeOfTerm(whole, term) ? term : null;
  }
  if (node.type !== "and" && node.type !== "or") return null;
  for (const child of node.children) {
    const term = firstTerm(child, whole);
    if (term !== null) return term;
  }
  return null;
}
