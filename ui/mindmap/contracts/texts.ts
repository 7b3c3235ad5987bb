/** How many nodes something is about, as toolbars, messages and the steps of undo say it. */
export function countNodes(count: number): string {
  return count === 1 ? "1 node" : `${count} nodes`;
}
