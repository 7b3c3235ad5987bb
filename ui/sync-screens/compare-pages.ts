import { countOf } from "../../shared/count-of";
import { jsonEqual } from "../../shared/json/values";
import type { InkSheet, InkTable } from "../records/ink/types";

/**
 * What differs between two versions of a handwritten page besides the strokes that only one of them has. Nobody sees by
 * looking that a link leads elsewhere. Null when there is no more.
 */
export function describePageDifferences(ours: InkSheet, theirs: InkSheet): string | null {
  const restyled = countChanged(ours.placements, theirs.placements, ({ styleId }, { styles }) => styles[styleId]);
  const placed = countChanged(ours.placements, theirs.placements, ({ styleId: _, ...place }) => place);
  const around = (["paragraphs", "items", "figures"] as const).some((table) => {
    return countChanged<object>(ours[table], theirs[table], (record) => record) > 0;
  });
  const links = countDifferent(ours.links, theirs.links);
  const bookmarks = countDifferent(ours.bookmarks, theirs.bookmarks);
  const parts = [
    jsonEqual(ours.page, theirs.page) ? [] : "the paper",
    restyled === 0 ? [] : `the look of ${countOf(restyled, "stroke")}`,
    placed === 0 && !around ? [] : "where words and drawings stand",
    links === 0 ? [] : countOf(links, "link"),
    bookmarks === 0 ? [] : countOf(bookmarks, "bookmark"),
  ].flat();
  const last = parts.pop();
  return last === undefined ? null : `What differs: ${[parts.join(", "), last].filter(Boolean).join(" and ")}.`;

  /** Of records that both have. */
  function countChanged<T>(
    mine: InkTable<T>,
    others: InkTable<T>,
    of: (record: T, sheet: InkSheet) => unknown,
  ): number {
    return Object.keys(mine).filter((id) => {
      return Object.hasOwn(others, id) && !jsonEqual(of(mine[id]!, ours), of(others[id]!, theirs));
    }).length;
  }
}

function countDifferent<T>(mine: InkTable<T> = {}, others: InkTable<T> = {}): number {
  return [...new Set([...Object.keys(mine), ...Object.keys(others)])].filter((id) => !jsonEqual(mine[id], others[id]))
    .length;
}
