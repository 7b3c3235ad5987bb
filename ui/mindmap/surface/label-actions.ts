import { keepTyping } from "../../kit/keep-typing";
import { newNodeAnchorId } from "../../note/structure/ensure-block-anchor";
import type { MindmapLayoutNode } from "../contracts/layout";
import type { LabelAction } from "./label-edit";
import { type LabelPlace, placeOf, type SurfaceSession } from "./surface-session";

/** Creates a heading beside or below a node, and starts to write in it. */
export async function createHeading(
  session: SurfaceSession,
  node: MindmapLayoutNode | undefined,
  relation: "child" | "sibling",
): Promise<void> {
  if (!node || !session.mayWrite()) return;
  // The title in the centre has no siblings, and in focus the centre's would be out of sight.
  const isChild = relation === "child" || !node.capabilities.createSibling;
  if (isChild && !node.capabilities.createChild) {
    if (node.kind === "heading") session.notify("Headings go six levels deep.");
    return;
  }
  const { content } = session.snapshot.source;
  const newBlockId = newNodeAnchorId((id) => content.includes(id));
  const handOverTyping = keepTyping();
  const created = session.props.onCreateHeading
    ? session.props.onCreateHeading(node, isChild ? "child" : "sibling", newBlockId)
    : session.controller.create({
        source: node,
        destination: node,
        relation: isChild ? "child" : "sibling",
        title: "",
        newBlockId,
      });
  await session.report(created);
  await continueEdit(session);
  handOverTyping(true);
}

/** Starts to write below a heading. */
export function createText(session: SurfaceSession, node: MindmapLayoutNode | undefined): void {
  if (!node || !session.mayWrite()) return;
  const result = session.controller.createBlock(node.id);
  void session.report(result);
  if (result.status === "failed") session.focusSoon(node.id);
}

/** What a key in a label asked for. The label's own edit is over by now. */
export async function runLabelAction(session: SurfaceSession, place: LabelPlace, action: LabelAction): Promise<void> {
  const node = session.node(place.id);
  if (action === "text" || action === "child") {
    if (action === "text") createText(session, node);
    else await createHeading(session, node, "child");
    return;
  }
  if (!node) {
    await createElsewhere(session, place, action);
    return;
  }
  const handOverTyping = keepTyping();
  await shiftHeading(session, node, action);
  await continueEdit(session);
  handOverTyping(true);
}

/** Puts a heading one level deeper, below the one before it, or one level up, behind its parent. */
export async function shiftHeading(
  session: SurfaceSession,
  node: MindmapLayoutNode,
  direction: "indent" | "outdent",
): Promise<void> {
  if (!session.mayWrite()) return;
  const { previousId, parentId } = placeOf(session, node);
  const destination = session.node(direction === "indent" ? previousId : parentId);
  if (destination?.kind !== "heading") return;
  const { revision } = session.snapshot.source;
  const placement = direction === "indent" ? "child-last" : "after";
  const moved = session.controller.move({ source: node, destination, placement, expectedRevision: revision });
  await session.report(moved);
}

/** A new heading that has no name yet is gone with its edit. It is made anew where it was to go. */
async function createElsewhere(session: SurfaceSession, { previousId, parentId }: LabelPlace, action: LabelAction) {
  const previous = session.node(previousId);
  const parent = session.node(parentId);
  if (action === "indent" && previous) await createHeading(session, previous, "child");
  else if (action === "outdent" && parent?.kind === "heading") await createHeading(session, parent, "sibling");
  else await createHeading(session, parent, "child");
}

/** Goes on writing in the heading that is selected by now, or gives it the keys. */
async function continueEdit(session: SurfaceSession): Promise<void> {
  await new Promise(requestAnimationFrame);
  const { selectedId } = session.snapshot;
  session.reveal(session.node(selectedId));
  session.editLabel(selectedId);
  if (!session.state.edit) session.focusNode(selectedId);
  // Its editor is drawn by then.
  else await new Promise(requestAnimationFrame);
}
