import type { HeadingOutlineNode } from "../../note/text/headings";

export interface HeadingIdentityMap {
  readonly identityOf: ReadonlyMap<number, string>;
  readonly lineOf: ReadonlyMap<string, number>;
}

/**
 * Names each heading by the way to it from the top, so that it is found again after lines have moved. Of siblings
 * with the same text, each counts those before it.
 */
export function buildHeadingIdentityMap(tree: readonly HeadingOutlineNode[]): HeadingIdentityMap {
  const identityOf = new Map<number, string>();
  const lineOf = new Map<string, number>();
  const visit = (nodes: readonly HeadingOutlineNode[], way: readonly unknown[]) => {
    const seen = new Map<string, number>();
    for (const node of nodes) {
      const name = JSON.stringify([node.type, node.level, node.text]);
      const occurrence = seen.get(name) ?? 0;
      seen.set(name, occurrence + 1);
      const path = [...way, [node.level, node.text, occurrence]];
      const identity = JSON.stringify(path);
      identityOf.set(node.lineStart, identity);
      lineOf.set(identity, node.lineStart);
      visit(node.children, path);
    }
  };
  visit(tree, []);
  return { identityOf, lineOf };
}

/** Lets collapsed headings stay collapsed on the lines where they stand now. */
export function remapCollapsedHeadings(
  collapsed: Set<number>,
  before: readonly HeadingOutlineNode[],
  after: readonly HeadingOutlineNode[],
): void {
  if (collapsed.size === 0 || before.length === 0) return;
  const { identityOf } = buildHeadingIdentityMap(before);
  const { lineOf } = buildHeadingIdentityMap(after);
  const lines = [...collapsed].map((line) => lineOf.get(identityOf.get(line) ?? ""));
  collapsed.clear();
  for (const line of lines) if (line !== undefined) collapsed.add(line);
}
