type MovableParent = Element & { moveBefore?(node: Node, before: Node | null): void };

/**
 * Lets a parent hold these children, in this order. Children that stand right are not touched, since moving an
 * element may reset what it holds; others that the parent has are left for `removeStale`.
 */
export function placeElements(parent: Element, children: readonly Element[]): void {
  const wanted = new Set<Node>(children);
  let next: Node | null = parent.firstChild;
  const skipOthers = () => {
    while (next && !wanted.has(next)) next = next.nextSibling;
  };
  for (const child of children) {
    skipOthers();
    if (child === next) next = next.nextSibling;
    else moveKeepingState(parent, child, next);
  }
}

/** Removes the children that a parent should not have. */
export function removeStale(parent: Element, wanted: readonly Element[]): void {
  for (const child of [...parent.children]) if (!wanted.includes(child)) child.remove();
}

/** Moves an element with its frames, its focus and the places to which things inside were scrolled. */
function moveKeepingState(parent: MovableParent, child: Element, before: Node | null): void {
  if (!child.isConnected || !parent.isConnected || !parent.moveBefore) {
    parent.insertBefore(child, before);
    return;
  }
  const scrolled = [...child.querySelectorAll("*")]
    .filter((element) => element.scrollTop !== 0 || element.scrollLeft !== 0)
    .map((element) => ({ element, top: element.scrollTop, left: element.scrollLeft }));
  parent.moveBefore(child, before);
  for (const { element, top, left } of scrolled) element.scrollTo({ top, left, behavior: "instant" });
}
