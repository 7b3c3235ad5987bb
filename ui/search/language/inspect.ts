import type { SearchQueryNode } from "./query";
import { WORD_END } from "./tokenize";
import { walkQueryNodes } from "./walk";

/** The query for a search among names: its words are looked for in the titles, and no text is read. */
export function namesOnlySearchExpression<T extends SearchQueryNode | null | undefined>(node: T): T | SearchQueryNode {
  switch (node?.type) {
    case "text":
    case "phrase": {
      const { value, range } = node;
      const quoted = node.type === "phrase" || WORD_END.test(value);
      return { type: "title", op: "~", value, quoted, range };
    }
    case "not":
      return node.child ? { ...node, child: namesOnlySearchExpression(node.child) } : node;
    case "and":
    case "or":
      return { ...node, children: node.children.map((child) => namesOnlySearchExpression(child)) };
    default:
      return node;
  }
}

/** Whether the index of the vault can answer a query without any note's text. */
export function isMetadataOnlyExpression(node: SearchQueryNode | null | undefined): boolean {
  switch (node?.type) {
    case "metadata":
    case "date-overlap":
    case "presence":
    case "mention":
    case "predicate":
      return true;
    case "title":
      return node.op !== "=";
    case "not":
      return isMetadataOnlyExpression(node.child);
    case "and":
    case "or":
      return node.children.length > 0 && node.children.every(isMetadataOnlyExpression);
    default:
      return false;
  }
}

/** The tags and mentions that a query asks for, each once. */
export function collectPositiveTagsAndMentions(node: SearchQueryNode | null | undefined): {
  readonly tags: string[];
  readonly mentions: string[];
} {
  const tags = new Set<string>();
  const mentions = new Set<string>();
  walkQueryNodes(node, (leaf, { negated }) => {
    if (negated) return;
    if (leaf.type === "metadata" && leaf.field === "tag" && leaf.value !== "") tags.add(leaf.value);
    if (leaf.type === "mention" && leaf.value !== "") mentions.add(leaf.value);
  });
  return { tags: [...tags], mentions: [...mentions] };
}
