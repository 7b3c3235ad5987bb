import type { SearchQueryNode } from "./query";

export interface QueryPlace {
  /** Under an odd number of negations. */
  readonly negated: boolean;
  readonly parent: SearchQueryNode | null;
}

/** Calls the visitor for a node and all below it, parents first. What is no node is left out. */
export function walkQueryNodes(
  node: SearchQueryNode | null | undefined,
  visitor: (node: SearchQueryNode, place: QueryPlace) => void,
  place: QueryPlace = { negated: false, parent: null },
): void {
  if (typeof node !== "object" || node === null || typeof node.type !== "string") return;
  visitor(node, place);
  if (node.type === "not") {
    walkQueryNodes(node.child, visitor, { negated: !place.negated, parent: node });
  } else if (node.type === "and" || node.type === "or") {
    for (const child of node.children ?? []) walkQueryNodes(child, visitor, { negated: place.negated, parent: node });
  }
}
