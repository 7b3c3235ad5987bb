import { cleanHeadingText, type HeadingOutlineNode, parseHeadingOutline } from "../text/headings";

export interface HeadingRename {
  readonly oldText: string;
  readonly newText: string;
}

/**
 * The headings that got another text while the outline kept its shape. A text that two headings share, or that
 * was already there, could mean that headings were moved, and then no link may follow.
 */
export function detectHeadingRenames(oldBody: string, newBody: string): HeadingRename[] {
  const before = flattenOutline(parseHeadingOutline(oldBody));
  const after = flattenOutline(parseHeadingOutline(newBody));
  if (before.length !== after.length || before.some(({ place }, index) => place !== after[index]!.place)) return [];
  const oldCounts = countTexts(before);
  const newCounts = countTexts(after);
  return before
    .map(({ text }, index) => ({ oldText: text, newText: after[index]!.text }))
    .filter(
      ({ oldText, newText }) =>
        oldCounts.get(oldText) === 1 &&
        newCounts.get(newText) === 1 &&
        !newCounts.has(oldText) &&
        !oldCounts.has(newText),
    );
}

interface HeadingPlace {
  readonly text: string;
  /** The level, and the position among its siblings and those of its parents. */
  readonly place: string;
}

function flattenOutline(nodes: readonly HeadingOutlineNode[], path = ""): HeadingPlace[] {
  return nodes.flatMap((node, index) => {
    const place = `${path}/${node.level}.${index}`;
    return [{ text: cleanHeadingText(node.text), place }, ...flattenOutline(node.children, place)];
  });
}

function countTexts(headings: readonly HeadingPlace[]): Map<string, number> {
  const counts = new Map<string, number>();
  for (const { text } of headings) counts.set(text, (counts.get(text) ?? 0) + 1);
  return counts;
}
