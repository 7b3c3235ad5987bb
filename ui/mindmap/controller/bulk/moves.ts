/*
 * Moves the selected nodes to a target, or shifts each of them one step in or out, as one step of
 * undo. Every write changes line numbers, so TrackedItems holds the place of each item and is told
 * after a write where things went; the next step looks its item up again there. A move writes the
 * texts first, all at once, and then the headings, together if one plan can be made for them and
 * otherwise one by one. Shifting goes item by item and remembers which ones failed, since that
 * decides what their neighbours may do.
 */
import { planMindmapCommand, planSectionMoves } from "../../commands/plan-command";
import type { MindmapBulkOperations, MindmapMoveCommand, MindmapPlacement } from "../../contracts/controller";
import { MINDMAP_ROOT_ID } from "../../contracts/ids";
import type { MindmapCapture, MindmapControllerInternals } from "../../contracts/internals";
import type { MindmapHeadingRecord } from "../../contracts/source";
import { countNodes } from "../../contracts/texts";
import { shiftListItemIndent } from "../../text-blocks/block-edits";
import { planBlockMoves } from "../../text-blocks/block-moves";
import { commandResult } from "../commands";
import { isTextReference } from "../text-commands";
import { type BulkSteps, runBulk } from "./run-bulk";
import { type BulkNode, outermostNodes } from "./selection";
import { type TrackedItem, TrackedItems } from "./tracked-items";

type Moves = Pick<MindmapBulkOperations, "canBulkMove" | "bulkMove" | "bulkIndent">;
type Target = Pick<MindmapMoveCommand, "destination" | "placement">;

/** Moves many nodes at once. They keep their order, whichever way they go. */
export function bulkMoves(map: MindmapControllerInternals): Moves {
  return {
    // One node that fits is enough, as bulkMove passes over those that don't. If none fits, the
    // reason of the first refusal is given, and an empty selection counts as an invalid target.
    canBulkMove({ destination, placement }) {
      let refused: string | null = null;
      for (const node of outermostNodes(map)) {
        const fitting = placementFor(map, node, { destination, placement });
        const { ok, reason } = map.canMove({ source: node, destination, placement: fitting });
        if (ok) return Object.freeze({ ok, reason: null });
        refused ??= reason;
      }
      return Object.freeze({ ok: false, reason: refused ?? "invalid-target" });
    },

    bulkMove(target) {
      const nodes = outermostNodes(map);
      if (nodes.length === 0) return commandResult("noop", { reason: "no-selection" });
      return runBulk(map, `Move ${countNodes(nodes.length)}`, (steps) => {
        const isRoot = map.resolveHeading(target.destination)?.kind === "root";
        // The centre is no line of the note, so there is no destination to track.
        const tracked = new TrackedItems(map, nodes, isRoot ? null : target.destination);
        // Each item lands directly behind the target, so the last must go first. Moving A, B and C
        // behind T gives T C, then T B C, then T A B C.
        const ordered = target.placement === "after" ? [...tracked.items].reverse() : tracked.items;
        const move = { map, steps, tracked, isRoot, placement: target.placement };
        const texts = ordered.filter(({ isHeading }) => !isHeading);
        if (texts.length > 0) moveTexts(move, texts);
        const headings = ordered.filter(({ isHeading }) => isHeading);
        // If the joint move gives false, nothing was written and the headings are still where they
        // were, so each can be tried alone.
        if (headings.length < 2 || !moveTogether(move, headings)) {
          for (const item of headings) moveToTarget(move, item);
        }
        tracked.select();
      });
    },

    bulkIndent(direction = "indent") {
      const nodes = outermostNodes(map);
      if (nodes.length === 0) return commandResult("noop", { reason: "no-selection" });
      const verb = direction === "indent" ? "Indent" : "Outdent";
      return runBulk(map, `${verb} ${countNodes(nodes.length)}`, (steps) => {
        const tracked = new TrackedItems(map, nodes);
        const failed = new Set<TrackedItem>();
        // The order keeps siblings side by side. If B and C follow A and are indented from the
        // top, both end up below A; from the end, C would go below B first and then sink with it.
        // Outdenting puts a section right behind its parent P, so C goes before B to give P, B, C;
        // the other way round they would swap.
        const ordered = direction === "indent" ? tracked.items : [...tracked.items].reverse();
        for (const item of ordered) {
          const shift = item.isHeading ? shiftHeading : shiftText;
          const reason = shift({ map, steps, tracked }, item, direction, failed);
          if (reason === null) continue;
          // Remembered for the siblings that follow, which must not be indented below this one.
          failed.add(item);
          steps.skip(reason);
        }
        tracked.select();
      });
    },
  };
}

/** Text always becomes the last below a heading, and headings come to the top beside the centre. */
function placementFor(map: MindmapControllerInternals, node: BulkNode, { destination, placement }: Target) {
  // A text as the target takes the placement as it was asked for.
  if (isTextReference(destination)) return placement;
  if (node.kind === "block") return "child-last";
  return map.resolveHeading(destination)?.kind === "root" ? "root" : placement;
}

interface Work {
  readonly map: MindmapControllerInternals;
  readonly steps: BulkSteps;
  readonly tracked: TrackedItems;
}

interface Move extends Work {
  readonly isRoot: boolean;
  readonly placement: MindmapPlacement;
}

/** Reads and writes the note once for all headings. False when it has to be tried with each. */
function moveTogether({ map, steps, tracked, isRoot, placement }: Move, items: readonly TrackedItem[]): boolean {
  const capture = items.every((item) => tracked.find(item)) && map.capture();
  if (!capture) return false;
  const headings = items.flatMap((item) => tracked.headingOf(capture, item) ?? []);
  // The target is looked up in the same capture as the headings, because the plan needs line
  // numbers of one revision.
  const target = isRoot || !tracked.find(tracked.destination) ? null : tracked.headingOf(capture, tracked.destination);
  // Headings that were not found make the list shorter. A missing target is a failure too, unless
  // the move goes to the centre.
  if (headings.length < items.length || (!isRoot && !target)) return false;
  const plan = planSectionMoves(capture.source, headings, target, isRoot ? "root" : placement);
  if (!plan) return false;
  if (target && placement === "child-last") map.expandToHeading(target);
  steps.write(plan.content, capture.revision, plan.mapping, items.length);
  // The tracked places still belong to the capture from before the write, so that capture is
  // passed along with the mapping.
  tracked.arrange(capture, plan.mapping);
  return true;
}

/**
 * Moves one heading, after finding it and the destination again, since an earlier item may have
 * shifted both. A lost item or destination counts as stale-revision; a destination that is still
 * there but is no heading counts as invalid-target.
 */
function moveToTarget(move: Move, item: TrackedItem): void {
  const { map, steps, tracked, isRoot, placement } = move;
  const capture = tracked.find(item);
  const heading = capture && tracked.headingOf(capture, item);
  const isThere = isRoot || tracked.find(tracked.destination) !== null;
  if (!heading || !isThere) {
    steps.skip("stale-revision");
    return;
  }
  const target = isRoot ? null : tracked.headingOf(capture, tracked.destination);
  if (!isRoot && !target) {
    steps.skip("invalid-target");
    return;
  }
  // Only with this placement does the section land inside the target.
  if (target && placement === "child-last") map.expandToHeading(target);
  const reason = moveHeading(move, capture, heading, target, isRoot ? "root" : placement);
  if (reason !== null) steps.skip(reason);
}

/** Moves one section, and lets all tracked lines follow. Gives why it stays where it is. */
function moveHeading(
  { steps, tracked }: Work,
  capture: MindmapCapture,
  heading: MindmapHeadingRecord,
  target: MindmapHeadingRecord | null,
  placement: MindmapPlacement,
): string | null {
  const plan = planMindmapCommand(capture.source, {
    type: "move",
    source: heading,
    destination: target ?? MINDMAP_ROOT_ID,
    placement,
  });
  // Nothing was written in this case, so the tracked lines remain right.
  if (!plan.changed) return plan.reason;
  steps.write(plan.content, capture.revision, plan.mapping);
  if (plan.mapping.kind === "move") {
    const { source, result } = plan.mapping;
    const length = source.lineEnd - source.lineStart;
    tracked.follow(
      capture,
      { start: source.lineStart, end: source.lineEnd },
      { start: result.lineStart, end: result.lineStart + length },
    );
  }
  return null;
}

/** Reads and writes the note once for all texts. */
function moveTexts({ map, steps, tracked, placement }: Move, items: readonly TrackedItem[]): void {
  const capture = map.capture();
  const { destination } = tracked;
  const heading = capture && tracked.headingOf(capture, destination);
  const blocks = map.getTextBlocks(new Set(heading ? [heading.key] : []));
  // Items are known by their line, so the blocks are looked up by the line they start on.
  const byLine = new Map(blocks.map((block) => [block.displayRange.lineStart, block]));
  // A text can be the target as well. Without a destination the lookup goes to line -1, where no
  // block starts.
  const target = heading ?? byLine.get(destination?.line ?? -1);
  const moved = items.flatMap(({ line }) => byLine.get(line) ?? []);
  if (!capture || !target || (!heading && placement === "root")) {
    steps.skip(capture ? "invalid-target" : "stale-revision", items.length);
    return;
  }
  // Items whose block was not found. A count of zero is harmless, as runBulk then adds nothing and
  // notes no reason.
  steps.skip("invalid-target", items.length - moved.length);
  // Below a heading, texts go to the end whatever was asked for; beside another text the placement
  // holds.
  const way = heading || placement === "root" ? "child-last" : placement;
  const { content, refusals, placeOf } = planBlockMoves(capture.text, blocks, moved, target, way);
  for (const reason of refusals) steps.skip(reason);
  // True when all were refused, and also when no block was found at all, so that no write without
  // a change opens a step of undo.
  if (refusals.length === moved.length) return;
  steps.write(content, capture.revision, undefined, moved.length - refusals.length);
  tracked.place(placeOf);
}

type Shift = (
  work: Work,
  item: TrackedItem,
  direction: "indent" | "outdent",
  failed: ReadonlySet<TrackedItem>,
) => string | null;

/**
 * Indenting puts the section below its previous sibling, outdenting right behind its parent. Gives
 * null when it was moved, otherwise the reason.
 */
const shiftHeading: Shift = (work, item, direction, failed) => {
  const { map, tracked } = work;
  const capture = tracked.find(item);
  if (!capture) return "stale-revision";
  const { headings } = capture.source;
  const heading = tracked.headingOf(capture, item);
  if (!heading) return "no-target";
  // Cut from the start of the list, so a parentIndex still fits as an index here. With A at 0 and
  // its children B at 1 and C at 2, indenting C finds B and outdenting it finds A. At the top
  // level the index becomes -1, which finds nothing.
  const above = headings.slice(0, heading.sourceIndex);
  const target =
    direction === "indent"
      ? above.findLast(({ parentIndex }) => parentIndex === heading.parentIndex)
      : above[heading.parentIndex ?? -1];
  // If the previous sibling was to be indented and could not be, this one stays beside it.
  // Otherwise a selected first child would end up as the parent of the one after it.
  if (!target || (direction === "indent" && isFailed(failed, target.lineStart))) return "no-target";
  if (direction === "indent") map.expandToHeading(target);
  return moveHeading(work, capture, heading, target, direction === "indent" ? "child-last" : "after");
};

/**
 * Does for a text what shiftHeading does for a section, but by changing its indent in place. Texts
 * that are not edited as one line are refused.
 */
const shiftText: Shift = ({ steps, tracked }, item, direction, failed) => {
  const capture = tracked.find(item);
  if (!capture) return "stale-revision";
  const { blocks, block } = tracked.blockOf(capture, item);
  if (!block?.edit || block.edit.multiline) return "unsupported-block";
  // The nearest block before it with the same parent, which an indented item would come to stand
  // below.
  const previous = blocks.slice(0, blocks.indexOf(block)).findLast(({ parentId }) => parentId === block.parentId);
  if (direction === "indent" && previous && isFailed(failed, previous.displayRange.lineStart)) return "no-target";
  const { from, to, prefix } = block.edit;
  const edit = { from, to, prefix, text: capture.text.slice(from, to), multiline: false, created: false };
  const rewrite = shiftListItemIndent(capture.text, blocks, edit, direction);
  if (!rewrite) return "no-target";
  steps.write(rewrite.content, capture.revision);
  // This write has no mapping that tells where lines went, so all the items are read anew before
  // the next one is shifted.
  for (const one of tracked.items) tracked.refresh(one);
  return null;
};

/**
 * Compares the lines as they are tracked now, so it must be asked with a line from the current
 * capture.
 */
function isFailed(failed: ReadonlySet<TrackedItem>, line: number): boolean {
  return [...failed].some((item) => item.line === line);
}
