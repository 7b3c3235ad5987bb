/*
 * Offers the operations on a single node of the map and sorts them by what the node is. References
 * to text go to the text commands; moving, creating and deleting headings goes through
 * runHeadingCommand, which is given a function that builds the command from the capture. makeText
 * and setBranchColor rewrite one heading line themselves: they begin a command, write one step,
 * close its group and publish. The last two operations unfold what hides a heading or a line of
 * text, and leave publishing to their callers.
 */
import { newNodeAnchorId } from "../../note/structure/ensure-block-anchor";
import { usualLineEnd, withLineEnds } from "../../note/text/line-ends";
import { planMindmapCommand } from "../commands/plan-command";
import type { MindmapMoveCheck, MindmapMoveCommand, MindmapNodeOperations } from "../contracts/controller";
import { ANCHOR_PREFIX } from "../contracts/ids";
import type { MindmapCapture, MindmapControllerInternals, NodeSteps } from "../contracts/internals";
import { normalizeBranchColour, textFromHeading, withBranchColour } from "../text-blocks/heading-lines";
import { beginCommand, commandResult, writeStep } from "./commands";
import { evidenceOf, runHeadingCommand } from "./heading-commands";
import { isTextReference, planTextBlockCommand, runTextBlockCommand } from "./text-commands";
import { blocksAround, showingBlock } from "./text-places";

/** Commands on one heading or one block of text. */
export function nodeOperations(map: MindmapControllerInternals): MindmapNodeOperations & NodeSteps {
  // Shared by move and canMove, so a drag is checked with the same command that dropping it would
  // run. Without an expected revision the capture's own is taken; a drag that passes an older one
  // can be recognised as stale.
  const moveCommand = (
    { source, destination, placement, expectedRevision }: MindmapMoveCommand,
    { revision }: MindmapCapture,
  ) =>
    ({
      type: "move",
      source: evidenceOf(map, source),
      destination: evidenceOf(map, destination),
      placement,
      expectedRevision: expectedRevision ?? revision,
    }) as const;

  return {
    async move(command) {
      if (isTextReference(command.source)) return runTextBlockCommand(map, { type: "move", ...command }, "Move text");
      return runHeadingCommand(map, (capture) => moveCommand(command, capture));
    },

    // Without a destination the source is the place to create at. A new id is checked against the
    // anchors of the same capture that the plan is made from, so it can't repeat one of them.
    async create({ source, destination = source, relation, title, newBlockId, expectedRevision }) {
      return runHeadingCommand(map, (capture) => ({
        type: relation === "child" ? "create-child" : "create-sibling",
        destination: evidenceOf(map, destination),
        newBlockId: newBlockId ?? newNodeAnchorId((id) => capture.source.anchors.has(id)),
        expectedRevision: expectedRevision ?? capture.revision,
        ...(title !== undefined && { title }),
      }));
    },

    canMove: (command) => Object.freeze(checkMove(map, command, moveCommand)),

    // Swaps a block with its neighbour under the same parent. With blocks A, B and C, moving B
    // down finds C at index 1 + 1 and places B after it; moving A up asks for index -1, finds
    // nothing and gives "no-target".
    moveBlock(id = map.state.selectedId, direction = "down") {
      const blocks = map.getTextBlocks(new Set());
      const block = blocks.find((one) => one.id === id);
      if (!block) return commandResult("noop", { reason: "not-a-block" });
      const siblings = blocks.filter(({ parentId }) => parentId === block.parentId);
      const sibling = siblings[siblings.indexOf(block) + (direction === "up" ? -1 : 1)];
      if (!sibling) return commandResult("noop", { reason: "no-target" });
      const placement = direction === "up" ? "before" : "after";
      const command = { type: "move", source: block.id, destination: sibling.id, placement } as const;
      return runTextBlockCommand(map, command, "Move text");
    },

    // The id decides the route: text is removed by the text commands, a heading with a plan that
    // may ask the person first.
    async deleteNode(id = map.state.selectedId) {
      if (id === null) return commandResult("noop", { reason: "no-selection" });
      if (isTextReference(id)) return runTextBlockCommand(map, { type: "delete", source: id }, "Delete text");
      return runHeadingCommand(map, ({ revision }) => ({
        type: "delete",
        source: evidenceOf(map, id),
        expectedRevision: revision,
      }));
    },

    makeText(id = map.state.selectedId) {
      const begun = beginCommand(map);
      if (begun.refusal) return begun.refusal;
      const { capture } = begun;
      const resolved = map.resolveHeading(id);
      if (resolved?.kind !== "heading") return commandResult("failed", { reason: "not-heading" });
      const { sourceIndex, headingRange, lineStart } = resolved.heading;
      // The text would have no heading to belong to.
      if (sourceIndex === 0) return commandResult("failed", { reason: "no-heading-above" });
      const lines = capture.text.split("\n");
      const heading = capture.text.slice(headingRange.from, headingRange.to);
      // The lines above and below decide whether blank lines are needed around the new paragraph.
      // On the last line of the note there is no line below, and undefined is passed.
      const text = textFromHeading(heading, lines[lineStart - 1], lines[lineStart + 1]);
      if (text === "") return commandResult("failed", { reason: "empty-heading" });
      // The new text is built with plain "\n", and is brought to the note's usual line end before
      // it goes in.
      const content = replaceRange(capture.text, headingRange, withLineEnds(text, usualLineEnd(capture.text)));
      const written = writeStep(map, "Make text", capture, content);
      if (written.refusal) return written.refusal;
      map.closeGroup(written.groupId);
      const blockId = map.revealTextLine(text.startsWith("\n") ? lineStart + 1 : lineStart);
      map.publish();
      return commandResult("applied", { id: blockId });
    },

    setBranchColor(id = map.state.selectedId, color = null) {
      const begun = beginCommand(map);
      if (begun.refusal) return begun.refusal;
      const { capture } = begun;
      const resolved = map.resolveHeading(id);
      if (resolved?.kind !== "heading") return commandResult("failed", { reason: "not-heading" });
      const { heading } = resolved;
      const { headingRange, sourceIndex } = heading;
      const wanted = normalizeBranchColour(color);
      const line = capture.text.slice(headingRange.from, headingRange.to);
      const usedIds = new Set(capture.source.anchors.keys());
      // When the colour is the one the heading already has, the line is left as it is, which leads
      // to the noop below.
      const coloured = wanted === heading.color ? line : withBranchColour(line, wanted, usedIds);
      if (coloured === line) return commandResult("noop", { reason: "no-change" });
      // Read before the write, because colouring can give the heading an anchor and with it
      // another display id.
      const before = map.displayIdOf(heading);
      const hadSelected = map.state.selectedId === before;
      const written = writeStep(map, "Branch colour", capture, replaceRange(capture.text, headingRange, coloured));
      if (written.refusal) return written.refusal;
      map.closeGroup(written.groupId);
      // Just the heading's own line was rewritten, so the heading is found again at the same
      // index.
      const now = map.capture()?.source.headings[sourceIndex];
      // For example, "# A" gets a marker with a new id and is known by that anchor from then on.
      // The selection has to follow, or it would point to an id that is gone.
      const isNew = heading.anchor.status !== "unique" && now?.anchor.status === "unique";
      const colouredId = isNew ? ANCHOR_PREFIX + now.anchor.id : id;
      if (isNew && hadSelected) map.setState({ selectedId: colouredId });
      map.publish();
      return commandResult("applied", { id: colouredId });
    },

    expandToHeading(heading) {
      const { headings } = map.getIdentity().source;
      const folded = new Set(map.state.collapsedIds);
      // Climbs from the heading to the top. A top heading has a null parentIndex, which reads
      // headings[-1], and that undefined ends the loop.
      for (let above = heading; above; above = headings[above.parentIndex ?? -1]!)
        folded.delete(map.displayIdOf(above));
      // Ids are only taken out of the copy, so an equal size means that nothing on the way was
      // folded and no save is due.
      if (folded.size === map.state.collapsedIds.size) return;
      map.setState({ collapsedIds: folded });
      map.scheduleFoldSave();
    },

    revealTextLine(line) {
      const capture = map.capture();
      const blocks = capture ? blocksAround(map, capture.source, line) : [];
      // Matches the first line of a block, so a line further down in a paragraph gives null.
      const block = blocks.find(({ displayRange }) => displayRange.lineStart === line);
      if (!block) return null;
      // The selection is written after the spread, so it holds whatever showingBlock returns.
      map.setState({ ...showingBlock(map, block.parentId, blocks), selectedId: block.id });
      map.scheduleFoldSave();
      return block.id;
    },
  };
}

/**
 * Plans a move without writing it. For text, a missing reason means that the move is possible; for
 * a heading the plan itself tells.
 */
function checkMove(
  map: MindmapControllerInternals,
  command: MindmapMoveCommand,
  moveCommand: (command: MindmapMoveCommand, capture: MindmapCapture) => Parameters<typeof planMindmapCommand>[1],
): MindmapMoveCheck {
  if (isTextReference(command.source)) {
    const { reason } = planTextBlockCommand(map, { type: "move", ...command });
    return reason === undefined
      ? { ok: true, reason: null, plan: { changed: true } }
      : { ok: false, reason, plan: null };
  }
  const capture = map.capture();
  if (!capture) return { ok: false, reason: "stale-revision" };
  if (!capture.writable) return { ok: false, reason: "read-only" };
  const plan = planMindmapCommand(capture.source, moveCommand(command, capture));
  return { ok: plan.changed, reason: plan.reason, plan };
}

/**
 * Puts a line in place of the range; the character at to is kept.
 */
function replaceRange(
  text: string,
  { from, to }: { readonly from: number; readonly to: number },
  line: string,
): string {
  return text.slice(0, from) + line + text.slice(to);
}
