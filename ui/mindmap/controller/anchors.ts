/*
 * Looks up the heading a reference means and answers with its anchor's id, asking the anchor port
 * for one when the heading has no unique id yet. Each outcome passes through `settle`, and an
 * error from the port becomes a reason instead of a rejection.
 */
import type { MindmapNodeReference } from "../contracts/controller";
import type { AnchorOutcome, MindmapControllerInternals } from "../contracts/internals";
import { reasonOf } from "./commands";

/** Gives a heading an anchor, by which its position and its folds are kept. Writes nothing when it has one. */
export async function ensureAnchorFor(
  map: MindmapControllerInternals,
  reference: MindmapNodeReference | null,
): Promise<AnchorOutcome> {
  const capture = map.capture();
  const resolved = map.resolveHeading(reference);
  if (!capture || resolved?.kind !== "heading") return settle(map, { reason: "missing-heading" });
  const { heading } = resolved;
  const { status, id } = heading.anchor;
  if (status === "unique" && id !== null) {
    return settle(map, { heading, anchorId: id, requiredBodyWrite: false });
  }
  if (!capture.writable) return settle(map, { reason: "read-only" });
  map.setState({ pending: "anchor", error: null });
  map.publish();
  try {
    const anchored = await map.options.anchorPort.ensureHeadingAnchor(capture.source, heading);
    // The note may have changed during the wait, so its revision is read afresh: the answer counts
    // only for the revision the port left behind.
    if (anchored.source.revision !== map.capture()?.revision) return settle(map, { reason: "stale-revision" });
    return settle(map, { heading: anchored.heading, anchorId: anchored.blockId, requiredBodyWrite: id === null });
  } catch (error) {
    return settle(map, { reason: reasonOf(error, "anchor-failed"), error });
  }
}

/**
 * Early refusals come through here too; without a pending mark nothing is published.
 */
function settle(map: MindmapControllerInternals, outcome: AnchorOutcome): AnchorOutcome {
  if (map.state.pending) {
    map.setState({ pending: null });
    map.publish();
  }
  return outcome;
}
