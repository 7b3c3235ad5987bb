/*
 * Reads, replaces and deletes the lines of the note that stand behind the selected nodes. Reading
 * turns the nodes into line spans and hands them out together with the revision they were read
 * from; replacing takes such a selection back and refuses it once the note has another revision.
 * Deleting may first ask for consent, then goes through the note from its end in runs of headings
 * or of texts, each run in one write if that can be planned, otherwise item by item. Both changes
 * go through runBulk, so that their writes make up one step of undo.
 */
import { movableSection } from "../../commands/column-limits";
import { hasTextBelow, planMindmapCommand, planSectionDeletions } from "../../commands/plan-command";
import type { MindmapCommandPlan } from "../../contracts/commands";
import type { MindmapBulkOperations } from "../../contracts/controller";
import { MINDMAP_ROOT_ID } from "../../contracts/ids";
import type { MindmapCapture, MindmapControllerInternals } from "../../contracts/internals";
import type { MindmapSourceModel } from "../../contracts/source";
import type { WrittenLines } from "../../contracts/text-blocks";
import { countNodes } from "../../contracts/texts";
import { blockSubtreeSpan, isMovableBlock, removeLines, writtenLines } from "../../text-blocks/block-moves";
import { commandResult } from "../commands";
import { askFirst } from "../heading-commands";
import { type BulkSteps, runBulk } from "./run-bulk";
import { type BulkNode, outermostNodes, selectedNodes } from "./selection";
import { type TrackedItem, TrackedItems } from "./tracked-items";

type Extraction = Pick<MindmapBulkOperations, "bulkSelectionText" | "bulkReplaceSelection" | "bulkDelete">;

/** Takes the text of many nodes out of the note, or reads it. */
export function bulkExtraction(map: MindmapControllerInternals): Extraction {
  return {
    bulkSelectionText() {
      const capture = map.capture();
      if (!capture) return null;
      const blocks = map.getTextBlocks(new Set());
      // The line ends are dropped here, so the text handed out is joined with plain line feeds
      // even when the note uses carriage returns.
      const lines = capture.text.split(/\r?\n/);
      const several = selectedNodes(map);
      // Without a selection of several nodes, the single selected node is read instead.
      const parts = (several.length > 0 ? several : selectedNodes(map, [map.state.selectedId]))
        .flatMap((node) => {
          if (node.kind === "heading") {
            const resolved = map.resolveHeading(node);
            // The centre and a heading that can't be resolved give no part.
            if (resolved?.kind !== "heading") return [];
            const { lineStart, lineEnd } = movableSection(capture.source, resolved.heading);
            return [writtenLines(lines, lineStart, lineEnd)];
          }
          const block = blocks.find(({ id }) => id === node.id);
          return block && isMovableBlock(block) ? [blockSubtreeSpan(blocks, block)] : [];
        })
        .sort((a, b) => a.start - b.start);
      // What lies in another part comes along with it. Below a heading on the map, it may also lie in the next column.
      let taken = 0;
      // The parts are sorted by start, so one that ends at or before the furthest end so far adds
      // nothing new. With the spans 2 to 10, 4 to 6 and 10 to 12, the first sets taken to 10, the
      // second is dropped, and the third is kept. A span that occurs twice is dropped the second
      // time in the same way.
      const items = parts.filter(({ end }) => {
        const isOwn = end > taken;
        taken = Math.max(taken, end);
        return isOwn;
      });
      if (items.length === 0) return null;
      const text = items.reduce((joined, { start, end }, index) => {
        const part = lines.slice(start, end).join("\n").trimEnd();
        if (index === 0) return part;
        // What stood together stays together.
        return joined + (items[index - 1]!.end === start ? "\n" : "\n\n") + part;
      }, "");
      // The spans are line numbers of this one revision and mean nothing in another, which is why
      // the revision travels with them.
      return Object.freeze({ text, items: Object.freeze(items), revision: capture.revision, count: items.length });
    },

    bulkReplaceSelection(selection, replacement = "", takeBack) {
      const capture = map.capture();
      if (!capture || selection?.revision !== capture.revision) {
        return commandResult("failed", { reason: "stale-revision" });
      }
      if (!capture.writable) return commandResult("failed", { reason: "read-only" });
      const result = runBulk(map, `Extract ${countNodes(selection.count)}`, ({ write, skip }) => {
        // runBulk ends an open session before this runs, so the revision is checked once more
        // against the note as it is now.
        const now = map.capture();
        if (now?.revision !== selection.revision) {
          skip("stale-revision");
          return;
        }
        // The items are sorted by start, so the first one lies above the others. Taking those out
        // beforehand leaves its line numbers valid, and the replacement goes where the selection
        // began.
        const [first, ...others] = selection.items;
        const content =
          first && replacement !== ""
            ? replaceLines(removeLines(now.text, others), first, replacement)
            : removeLines(now.text, selection.items);
        write(content, now.revision, undefined, selection.count);
        map.setState({ selectionIds: [] });
      });
      // There is a command id only if a write opened a step of undo; without one there is nothing
      // to take back.
      if (takeBack && result.commandId) map.options.historyPort.journal.whenUndone(result.commandId, takeBack);
      return result;
    },

    async bulkDelete() {
      // Checked before the question is asked; runBulk checks it again after the answer.
      if (map.state.pending) return commandResult("ignored", { reason: "pending" });
      const nodes = outermostNodes(map).filter(({ capabilities }) => capabilities.delete);
      if (nodes.length === 0) return commandResult("noop", { reason: "no-selection" });
      const capture = map.capture();
      if (!capture) return commandResult("failed", { reason: "stale-revision" });
      if (!capture.writable) return commandResult("failed", { reason: "read-only" });
      // This plan only serves the question. The deletions are planned anew below, each from the
      // note as it stands then.
      const plan = planToConfirm(map, capture.source, nodes);
      if (plan) {
        const request = { type: "mindmap-delete", plan, source: capture.source, count: nodes.length } as const;
        const refusal = await askFirst(map, request);
        if (refusal) return refusal;
      }
      return runBulk(map, `Delete ${countNodes(nodes.length)}`, (steps) => {
        const tracked = new TrackedItems(map, nodes);
        // The selected node may be about to go, so the selection moves to the parent of the first
        // one, or to the centre if it has none.
        map.setState({ selectedId: nodes[0]!.parentId ?? MINDMAP_ROOT_ID });
        // From the end, so that nothing shifts the lines of what is still to go.
        for (const run of runsOf(tracked.items).reverse()) {
          // A false answer means that nothing was written, so the run can still be taken item by
          // item. A run of one skips the attempt.
          if (run.length > 1 && deleteTogether(tracked, steps, run)) continue;
          for (const item of run.toReversed()) deleteItem(tracked, steps, item);
        }
        map.setState({ selectionIds: [] });
      });
    },
  };
}

/** Headings that follow each other without a text between them, and texts without a heading between them. */
function runsOf(items: readonly TrackedItem[]): TrackedItem[][] {
  const runs: TrackedItem[][] = [];
  for (const item of items) {
    const run = runs.at(-1);
    // At the start there is no run, and undefined equals neither true nor false, so the first item
    // opens one. Heading, heading, text, heading becomes three runs of two, one and one.
    if (run?.[0]?.isHeading === item.isHeading) run.push(item);
    else runs.push([item]);
  }
  return runs;
}

/** Reads and writes the note once for a whole run. False when it has to be tried with each. */
function deleteTogether(tracked: TrackedItems, { write }: BulkSteps, items: readonly TrackedItem[]): boolean {
  // One item that can't be found again is enough to give up the joint write; the others then get
  // their own turn in deleteItem.
  const now = items.every((item) => tracked.find(item)) && tracked.find(items[0]!);
  if (!now) return false;
  if (!items[0]!.isHeading) {
    const content = withoutTexts(tracked, now, items);
    if (content !== null) write(content, now.revision, undefined, items.length);
    return content !== null;
  }
  const headings = items.flatMap((item) => tracked.headingOf(now, item) ?? []);
  // Items without a heading fall out of the list above, so a shorter list means that the run can't
  // be planned as a whole.
  const deletion = headings.length === items.length && planSectionDeletions(now.source, headings);
  if (!deletion) return false;
  write(deletion.content, now.revision, deletion.mapping, items.length);
  return true;
}

/**
 * Gives the note without the texts, or null as soon as one of them can't be moved. Null sends the
 * run to deleteItem, where that one is skipped and the rest can still go.
 */
function withoutTexts(tracked: TrackedItems, now: MindmapCapture, items: readonly TrackedItem[]): string | null {
  const spans: WrittenLines[] = [];
  for (const item of items) {
    const { blocks, block } = tracked.blockOf(now, item);
    if (!block || !isMovableBlock(block)) return null;
    spans.push(blockSubtreeSpan(blocks, block));
  }
  return removeLines(now.text, spans);
}

/**
 * Looks for a heading first and for a block only if there is none. An item that is lost counts as
 * stale-revision, one that is found but is neither a heading nor a movable block as
 * unsupported-block.
 */
function deleteItem(tracked: TrackedItems, { write, skip }: BulkSteps, item: TrackedItem): void {
  const now = tracked.find(item);
  const heading = now && tracked.headingOf(now, item);
  const { blocks, block } = now && !heading ? tracked.blockOf(now, item) : {};
  if (heading) {
    const deletion = planMindmapCommand(now.source, { type: "delete", source: heading });
    if (deletion.changed) write(deletion.content, now.revision, deletion.mapping);
    else skip(deletion.reason);
  } else if (now && blocks && block && isMovableBlock(block)) {
    write(removeLines(now.text, [blockSubtreeSpan(blocks, block)]), now.revision);
  } else skip(now ? "unsupported-block" : "stale-revision");
}

/** The first deletion that the person must agree to. One answer counts for all. */
function planToConfirm(
  map: MindmapControllerInternals,
  source: MindmapSourceModel,
  nodes: readonly BulkNode[],
): MindmapCommandPlan | null {
  for (const node of nodes) {
    const resolved = node.kind === "heading" ? map.resolveHeading(node) : null;
    // Texts, and headings with no text below them, never lead to a question.
    if (resolved?.kind !== "heading" || !hasTextBelow(source, resolved.heading)) continue;
    const plan = planMindmapCommand(source, { type: "delete", source: resolved.heading });
    if (plan.changed && plan.requiresConfirmation) return plan;
  }
  return null;
}

/**
 * Puts the replacement in place of the lines from start up to, but not including, end. Splitting
 * at line feeds leaves a carriage return on each line that had one, so the new lines take theirs
 * from the first replaced line. In a note with the lines a, b and c and such line ends, replacing
 * b by x and y gives a, x, y and c, each but c with its carriage return.
 */
function replaceLines(text: string, { start, end }: WrittenLines, replacement: string): string {
  const lines = text.split("\n");
  const lineEnd = lines[start]!.endsWith("\r") ? "\r" : "";
  const added = replacement.split(/\r?\n/).map((line, index, all) => {
    // The last line of the note has no line feed behind it, so a carriage return there would be
    // left standing alone.
    const isLastOfNote = end === lines.length && index === all.length - 1;
    return isLastOfNote ? line : line + lineEnd;
  });
  return lines.toSpliced(start, end - start, ...added).join("\n");
}
