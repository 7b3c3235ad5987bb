import type { LabelEditSession } from "../contracts/controller";
import { MINDMAP_ROOT_ID } from "../contracts/ids";
import type { MindmapControllerInternals } from "../contracts/internals";
import { removeLine } from "../text-blocks/block-moves";

/** Ends the typing of a label. Throws when its step of undo can't be closed. */
export function finishLabelEdit(map: MindmapControllerInternals, session: LabelEditSession): void {
  map.setState({ labelEdit: null });
  if (session.created) removeEmptyHeading(map, session);
  map.closeGroup(session.groupId);
}

/** Takes back a heading that was made and never named, and selects what stands before it. */
function removeEmptyHeading(map: MindmapControllerInternals, { id, typed, creation }: LabelEditSession): void {
  const capture = map.capture();
  const resolved = map.resolveHeading(id);
  if (!capture?.writable || resolved?.kind !== "heading" || resolved.heading.text !== "") return;
  const { heading } = resolved;
  const { from, to } = { from: heading.bodyRange.from, to: heading.fullSectionRange.to };
  if (!typed && capture.text.slice(from, to).trim() !== "") return;
  const siblings = capture.source.headings.filter(({ parentIndex }) => parentIndex === heading.parentIndex);
  const before = siblings[siblings.indexOf(heading) - 1];
  const parent = heading.parentIndex === null ? undefined : capture.source.headings[heading.parentIndex];
  const next = before ?? parent;
  const nextId = next ? map.displayIdOf(next) : MINDMAP_ROOT_ID;
  const { lineStart } = heading;
  const isUntouched = creation?.after === capture.text;
  const content = isUntouched ? creation.before : removeLine(capture.text, lineStart);
  try {
    map.write(content, capture.revision);
    map.setState({ selectedId: nextId });
  } catch (error) {
    // An empty heading is all that stays behind.
    console.error("An empty heading could not be removed:", error);
  }
}
