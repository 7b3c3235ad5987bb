/** The outline that a note keeps beside its text. */
export interface OutlineDocument {
  readonly nodes: Readonly<Record<string, OutlineNode | undefined>>;
  readonly placements: Readonly<Record<string, OutlinePlacement | undefined>>;
  readonly rootChildren: readonly string[];
}

interface OutlineNode {
  readonly text: string;
  readonly meta?: { readonly done?: boolean | null };
}

interface OutlinePlacement {
  readonly nodeId: string;
  readonly children?: readonly string[];
}

/** An outline as a Markdown list. */
export function renderOutlineAsList({ nodes, placements, rootChildren }: OutlineDocument): string {
  const lines: string[] = [];
  /** The places above the one in hand: a damaged outline may lead back into itself. */
  const open = new Set<string>();
  const render = (id: string, depth: number) => {
    const placement = Object.hasOwn(placements, id) ? placements[id] : undefined;
    const node = placement && Object.hasOwn(nodes, placement.nodeId) ? nodes[placement.nodeId] : undefined;
    if (!placement || !node || open.has(id)) return;
    const done = node.meta?.done ?? null;
    lines.push(`${"  ".repeat(depth)}- ${done === null ? "" : done ? "[x] " : "[ ] "}${node.text}`);
    open.add(id);
    for (const child of placement.children ?? []) render(child, depth + 1);
    open.delete(id);
  };
  for (const id of rootChildren) render(id, 0);
  return lines.join("\n");
}
