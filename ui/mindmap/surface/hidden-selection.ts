/*
 * Finds a displayed node to represent a selected heading that the current model doesn't show. It
 * looks the selection up in the source's headings, then climbs through the parents to the nearest
 * one on display.
 */
import type { MindmapControllerSnapshot } from "../contracts/controller";
import { ANCHOR_PREFIX, MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapHeadingRecord } from "../contracts/source";

export interface SelectionStandIn {
  readonly heading: MindmapHeadingRecord;
  /** The displayed node that stands for it. */
  readonly id: string;
}

/** What stands in for a selected heading that a fold or the focus hides; null when it needs no stand-in. */
export function resolveHiddenSelection(snapshot: MindmapControllerSnapshot): SelectionStandIn | null {
  const { selectedId, model, source, identity } = snapshot;
  if (selectedId === null || model.nodes.some(({ id }) => id === selectedId)) return null;
  const displayed = new Set(model.nodes.map(({ id }) => id));
  // The selected id may be written in several forms, so each form a heading can go by is compared.
  const heading = source.headings.find((one) =>
    [
      one.key,
      one.id,
      one.anchor.id,
      one.anchor.id && ANCHOR_PREFIX + one.anchor.id,
      String(one.sourceIndex),
      identity.displayIds.get(one.key),
    ].includes(selectedId),
  );
  if (!heading) return null;
  // Remembers visited headings, so that a loop among the parent indexes can't keep the climb going
  // forever.
  const seen = new Set<number>();
  for (let above: MindmapHeadingRecord | undefined = heading; above && !seen.has(above.sourceIndex); ) {
    seen.add(above.sourceIndex);
    const id = identity.displayIds.get(above.key);
    if (id !== undefined && displayed.has(id)) return { heading: above, id };
    above = above.parentIndex === null ? undefined : source.headings[above.parentIndex];
  }
  return { heading, id: MINDMAP_ROOT_ID };
}
