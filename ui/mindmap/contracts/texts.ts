import { countOf } from "../../../shared/count-of";

/** How many nodes something is about, as toolbars, messages and the steps of undo say it. */
export function countNodes(count: number): string {
  return countOf(count, "node");
}
