/*
 * Reads the structure index for two views of the headings: which sections can fold and which are
 * folded, and each heading's chain of parents. Both results hold positions in the given state, so
 * an edit can make them stale.
 */
import type { EditorState } from "@codemirror/state";
import type { FoldRange } from "../contracts/structure";
import { listFoldedRanges } from "../hidden-ranges";
import { sectionFoldRange } from "../structure/heading-fold-range";
import { getStructureIndex } from "../structure/structure-index";

export interface HeadingFoldEntry {
  readonly level: number;
  readonly foldRange: FoldRange;
  readonly folded: boolean;
}

/** The headings that have something to fold. */
export function headingFoldEntries(state: EditorState): HeadingFoldEntry[] {
  const folded = new Set(listFoldedRanges(state).map(({ from }) => from));
  return getStructureIndex(state).headings.flatMap((heading) => {
    const foldRange = sectionFoldRange(state, heading);
    return foldRange ? [{ level: heading.level, foldRange, folded: folded.has(foldRange.from) }] : [];
  });
}

/** For the start of each heading's line the way to it, as "# A > ## B". */
export function headingPathMap(state: EditorState): Map<number, string> {
  const paths = new Map<number, string>();
  const open: { readonly level: number; readonly path: string }[] = [];
  for (const { level, text, from } of getStructureIndex(state).headings) {
    // What stays on top is the nearest heading above with a smaller level number. After "# A" and
    // "### B", "## C" drops B and becomes "# A > ## C".
    while (open.length > 0 && open.at(-1)!.level >= level) open.pop();
    const own = `${"#".repeat(level)} ${text}`;
    const above = open.at(-1);
    const path = above ? `${above.path} > ${own}` : own;
    open.push({ level, path });
    paths.set(from, path);
  }
  return paths;
}
