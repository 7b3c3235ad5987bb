import type { DocumentStructureIndex } from "../contracts/structure";
import type { FocusNode } from "../contracts/view-modes";

/** List items rank below every heading. */
const FIRST_BULLET_LEVEL = 7;

const BULLET = /^(\s*)([-*+]|\d+[.)]) (.*)$/;

type WritableNode = { -readonly [K in keyof FocusNode]: FocusNode[K] } & { children: FocusNode[] };

/** Each edit makes a new index, and what asks for the tree asks for it several times. */
const trees = new WeakMap<DocumentStructureIndex, readonly FocusNode[]>();

/** The headings and list items of a document, each with what stands below it. */
export function buildFocusTree(index: DocumentStructureIndex): readonly FocusNode[] {
  let roots = trees.get(index);
  if (!roots) {
    roots = nestNodes(listNodes(index), index);
    trees.set(index, roots);
  }
  return roots;
}

/** The node that begins on a line, counted from 0, with those around it, root first. */
export function findFocusNode(
  roots: readonly FocusNode[],
  lineStart: number,
): { readonly node: FocusNode; readonly ancestors: readonly FocusNode[] } | null {
  const ancestors: FocusNode[] = [];
  for (let node = nodeAround(roots, lineStart); node; node = nodeAround(node.children, lineStart)) {
    if (node.lineStart === lineStart) return { node, ancestors };
    ancestors.push(node);
  }
  return null;
}

/** The innermost node that holds a line, counted from 0. */
export function focusNodeAround(roots: readonly FocusNode[], line: number): FocusNode | null {
  let found: FocusNode | null = null;
  for (let node = nodeAround(roots, line); node; node = nodeAround(node.children, line)) found = node;
  return found;
}

/** The level of the list item that a line begins; null for other lines. */
export function bulletLevel(text: string): number | null {
  const bullet = BULLET.exec(text);
  return bullet && FIRST_BULLET_LEVEL + Math.floor(bullet[1]!.length / 2);
}

/** Whether a line, with the one above it, is text that an item with this indentation can't hold any more. */
export function endsItem(text: string, above: string, indent: number): boolean {
  return text.trim() !== "" && above.trim() === "" && text.length - text.trimStart().length <= indent;
}

function nodeAround(nodes: readonly FocusNode[], line: number): FocusNode | null {
  let low = 0;
  let high = nodes.length - 1;
  while (low <= high) {
    const middle = (low + high) >> 1;
    const node = nodes[middle]!;
    if (line < node.lineStart) high = middle - 1;
    else if (line > node.lineEnd) low = middle + 1;
    else return node;
  }
  return null;
}

function listNodes({ lines, fenced, headings }: DocumentStructureIndex): WritableNode[] {
  const nodes: WritableNode[] = [];
  let next = 0;
  lines.forEach((line, lineStart) => {
    if (fenced[lineStart]) return;
    const place = { lineStart, lineEnd: 0, children: [], parent: null };
    const heading = headings[next];
    if (heading?.lineStart === lineStart) {
      next += 1;
      nodes.push({ type: "heading", level: heading.level, text: heading.text, ...place });
      return;
    }
    const bullet = BULLET.exec(line);
    if (!bullet) return;
    const indent = bullet[1]!.length;
    nodes.push({
      type: "bullet",
      level: bulletLevel(line)!,
      indent,
      marker: bullet[2]!,
      text: bullet[3]!.trim(),
      ...place,
    });
  });
  return nodes;
}

function nestNodes(
  nodes: readonly WritableNode[],
  { lines, lineCount, fenced, classes }: DocumentStructureIndex,
): FocusNode[] {
  const roots: FocusNode[] = [];
  const open: WritableNode[] = [];
  let line = 0;
  /** Ends the open items that the lines before the next node leave. */
  const closeItemsBefore = (next: number) => {
    for (; line < next; line += 1) {
      if (fenced[line] && !classes.opens[line]) continue;
      for (let item = open.at(-1); item?.type === "bullet" && line > item.lineStart; item = open.at(-1)) {
        if (!endsItem(lines[line]!, lines[line - 1]!, item.indent ?? 0)) break;
        item.lineEnd = line - 1;
        open.pop();
      }
    }
  };
  for (const node of nodes) {
    closeItemsBefore(node.lineStart);
    // A heading ranks above all items, and so ends them too.
    while (open.length > 0 && open.at(-1)!.level >= node.level) open.pop()!.lineEnd = node.lineStart - 1;
    const parent = open.at(-1);
    node.parent = parent ?? null;
    (parent?.children ?? roots).push(node);
    open.push(node);
  }
  closeItemsBefore(lineCount);
  for (const node of open) node.lineEnd = lineCount - 1;
  return roots;
}
