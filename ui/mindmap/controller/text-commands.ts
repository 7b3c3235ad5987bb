/*
 * Moves or deletes a block of text by working out the note's whole new text first and then writing
 * it in one step. Planning changes no text and ends in a reason or a plan; running a command
 * begins it, plans, writes, sets what is revealed or selected, and publishes last. The capture
 * that a plan was made from travels with it to the write, so both speak of the same text.
 */
import type { MindmapCommandResult, MindmapNodeReference, MindmapPlacement } from "../contracts/controller";
import { PREVIEW_PREFIX } from "../contracts/ids";
import type { MindmapCapture, MindmapControllerInternals } from "../contracts/internals";
import type { MindmapTextBlock } from "../contracts/text-blocks";
import { blockSubtreeSpan, isMovableBlock, planBlockMove, removeLines } from "../text-blocks/block-moves";
import { beginCommand, commandResult, writeStep } from "./commands";

/** Moves a block of text, or takes it out of the note. */
export type TextBlockCommand = {
  readonly source: MindmapNodeReference;
  readonly expectedRevision?: number | undefined;
} & (
  | { readonly type: "delete" }
  | { readonly type: "move"; readonly destination: MindmapNodeReference; readonly placement: MindmapPlacement }
);

/**
 * A refusal has a reason and a plan has none, so testing `reason` tells them apart.
 */
export type TextBlockPlan =
  | { readonly reason: string }
  | {
      readonly reason?: undefined;
      readonly capture: MindmapCapture;
      readonly block: MindmapTextBlock;
      readonly content: string;
      /** Where the block begins now, or began. */
      readonly line: number;
    };

export function isTextReference(reference: MindmapNodeReference | null): boolean {
  if (typeof reference !== "object" || reference === null) return String(reference).startsWith(PREVIEW_PREFIX);
  // The kind alone is enough: a block reference counts as text even if its id lacks the preview
  // prefix.
  return reference.kind === "block" || String(reference.id).startsWith(PREVIEW_PREFIX);
}

export function planTextBlockCommand(map: MindmapControllerInternals, command: TextBlockCommand): TextBlockPlan {
  const capture = map.capture();
  if (!capture) return { reason: "stale-revision" };
  if (!capture.writable) return { reason: "read-only" };
  const { expectedRevision } = command;
  // Without an expected revision the command applies to whatever the note holds now.
  if (expectedRevision !== undefined && expectedRevision !== capture.revision) return { reason: "stale-revision" };
  const block = resolveTextBlock(map, capture.text, command.source);
  if (!block) return { reason: "stale-revision" };
  if (command.type === "delete") {
    if (!isMovableBlock(block)) return { reason: "unsupported-block" };
    // The span takes in the blocks nested in this one, so they are deleted with it.
    const span = blockSubtreeSpan(map.getTextBlocks(new Set()), block);
    return { capture, block, content: removeLines(capture.text, [span]), line: span.start };
  }
  const { destination, placement } = command;
  if (placement === "root") return { reason: "invalid-target" };
  if (isTextReference(destination)) {
    const target = resolveTextBlock(map, capture.text, destination);
    if (!target) return { reason: "stale-revision" };
    const plan = planBlockMove(capture.text, map.getTextBlocks(new Set()), block, target, placement);
    return "reason" in plan ? plan : { capture, block, ...plan };
  }
  const resolved = map.resolveHeading(destination);
  if (resolved?.kind !== "heading") return { reason: "invalid-target" };
  // The target heading's text may not have been read yet, so its key is asked for by name.
  const blocks = map.getTextBlocks(new Set([resolved.heading.key]));
  // That request can build a new list of blocks, so the moved block is looked up again by id, to
  // come from the same list as its target.
  const moved = blocks.find(({ id }) => id === block.id) ?? block;
  const plan = planBlockMove(capture.text, blocks, moved, resolved.heading, placement);
  return "reason" in plan ? plan : { capture, block, ...plan };
}

function resolveTextBlock(
  map: MindmapControllerInternals,
  text: string,
  reference: MindmapNodeReference,
): MindmapTextBlock | null {
  const named = typeof reference === "object" ? reference : { id: String(reference) };
  const id = named.id ?? ("key" in named ? named.key : undefined);
  // The empty set asks for no further heading and brings the blocks of those read before.
  const block = map.getTextBlocks(new Set()).find((one) => one.id === id);
  const seen = "previewSourceText" in named ? named.previewSourceText : undefined;
  if (!block || !seen) return block ?? null;
  // An id can outlive a change of its text. If the caller saw "Buy milk" and the range now holds
  // "Buy bread", the block counts as not found and the command ends as "stale-revision".
  return text.slice(block.displayRange.from, block.displayRange.to) === seen ? block : null;
}

export function runTextBlockCommand(
  map: MindmapControllerInternals,
  command: TextBlockCommand,
  label: string,
): MindmapCommandResult {
  const begun = beginCommand(map);
  if (begun.refusal) return begun.refusal;
  const plan = planTextBlockCommand(map, command);
  if (plan.reason !== undefined) {
    // A move that would leave the block where it is counts as nothing done, not as a failure.
    return commandResult(plan.reason === "no-change" ? "noop" : "failed", { reason: plan.reason });
  }
  const written = writeStep(map, label, plan.capture, plan.content);
  if (written.refusal) return written.refusal;
  map.closeGroup(written.groupId);
  const id = command.type === "move" ? map.revealTextLine(plan.line) : null;
  // Runs after the write, since it looks for neighbours in the new text, and before publishing, so
  // that listeners get text and selection together.
  if (command.type === "delete") selectBeside(map, plan.block, plan.line);
  map.publish();
  return commandResult("committed", { id, commandId: written.groupId });
}

/** Selects what takes the place of a deleted block: the next beside it, the one before, or what it was below. */
function selectBeside(map: MindmapControllerInternals, { parentId }: MindmapTextBlock, line: number): void {
  const beside = map.getTextBlocks(new Set()).filter((block) => block.parentId === parentId);
  const next =
    beside.find(({ displayRange }) => displayRange.lineStart >= line) ??
    beside.findLast(({ displayRange }) => displayRange.lineEnd <= line);
  // A parent that is a heading is given by key and needs its display id; a parent block's id is
  // used as it is.
  map.setState({ selectedId: next?.id ?? map.getIdentity().displayIds.get(parentId) ?? parentId });
}
