import type { BlockEditSession, MindmapCommandResult } from "../contracts/controller";
import { MINDMAP_ROOT_ID, PREVIEW_PREFIX } from "../contracts/ids";
import type { MindmapCapture, MindmapControllerInternals } from "../contracts/internals";
import type { MindmapBlockRewrite, MindmapTextBlock } from "../contracts/text-blocks";
import { followPrefixChange, retargetBlockEdit } from "../text-blocks/block-edits";
import { removeLine } from "../text-blocks/block-moves";
import { withCodeEnd } from "../text-blocks/typed-code";
import { commandResult, wasCommitted, writeFailure } from "./commands";
import { blocksAround, lineAt, showingBlock } from "./text-places";

/** The block that is being typed while the note's text doesn't show it yet: an empty line is no block. */
export const NEW_BLOCK_ID = `${PREVIEW_PREFIX}new`;

/** The open edit of a block, where its text stands now. */
export interface BlockContext {
  readonly session: BlockEditSession;
  readonly capture: MindmapCapture;
}

export function openBlock(map: MindmapControllerInternals): BlockContext | null {
  const { blockEdit } = map.state;
  const capture = blockEdit && map.capture();
  const session = capture && retargetBlockEdit(capture.text, blockEdit, blockEdit.note);
  return session && { session, capture };
}

/** Writes what an edit makes of the note. When that fails, the edit is as it was, and the person goes on typing. */
export function applyBlockEdit(
  map: MindmapControllerInternals,
  { capture }: BlockContext,
  rewrite: MindmapBlockRewrite<BlockEditSession>,
): MindmapCommandResult {
  if (!capture.writable) return commandResult("failed", { reason: "read-only" });
  const { content, edit } = withCodeEnd(rewrite);
  const failure = writeEdit(map, capture, content, edit);
  if (failure) return failure;
  const { blockEdit } = map.state;
  return commandResult("applied", { id: blockEdit?.id ?? null, text: blockEdit?.text ?? edit.text });
}

/** Writes a text in which `next` is the open edit, or none is any more. Gives the failure, after which all is as before. */
export function writeEdit(
  map: MindmapControllerInternals,
  capture: MindmapCapture,
  content: string,
  next: BlockEditSession | null,
): MindmapCommandResult | null {
  const { blockEdit, selectedId } = map.state;
  // The note tells of the new text while it is written, and the edit must be found in it by then.
  map.setState({ blockEdit: next && { ...next, note: content } });
  try {
    map.write(content, capture.revision);
    return null;
  } catch (error) {
    if (!wasCommitted(error)) map.setState({ blockEdit, selectedId });
    map.publish();
    return wasCommitted(error) ? null : writeFailure(error);
  }
}

/** The note without the edited block's line, and without the blank line that came with it. */
export function withoutEditedLine({ session, capture }: BlockContext): string {
  const { creation, from } = session;
  if (creation && capture.text === creation.after) return creation.before;
  const line = lineAt(capture.text, from);
  return removeLine(capture.text, line);
}

/** Ends the typing into a block. One that was left empty goes. Throws when its step of undo can't be closed. */
export function finishBlockEdit(map: MindmapControllerInternals): void {
  const context = openBlock(map);
  const { blockEdit } = map.state;
  if (!blockEdit) return;
  // What is nested in an item stays with it. A new one only took that from the item before, which gets it back.
  const isHolding =
    !blockEdit.created && map.getTextBlocks(new Set()).some(({ parentId }) => parentId === blockEdit.id);
  map.setState({ blockEdit: null });
  const isLeftEmpty =
    context?.session.from === blockEdit.from && blockEdit.text === "" && !blockEdit.multiline && !isHolding;
  if (context && isLeftEmpty && context.capture.writable) {
    const next = blockBefore(map, context.session);
    // Nothing is lost if the empty line stays.
    const failure = writeEdit(map, context.capture, withoutEditedLine(context), null);
    if (!failure && map.state.selectedId === blockEdit.id) map.setState({ selectedId: next });
  }
  map.closeGroup(blockEdit.groupId);
}

/** What is selected in place of a block that was left empty: the one before it, or what both are below. */
function blockBefore(map: MindmapControllerInternals, { parentId, from }: BlockEditSession): string | null {
  const beside = map
    .getTextBlocks(new Set())
    .filter((block) => block.parentId === parentId && block.displayRange.to < from);
  return beside.at(-1)?.id ?? map.getIdentity().displayIds.get(parentId ?? "") ?? parentId;
}

/** Lets the open edit follow the note. Where its text is gone, so is the edit, and the person hears of it. */
export function revalidateBlockEdit(map: MindmapControllerInternals): void {
  const { blockEdit } = map.state;
  const capture = blockEdit && map.capture();
  if (!capture) return;
  const found = retargetBlockEdit(capture.text, blockEdit, blockEdit.note);
  if (!found) {
    map.setState({ blockEdit: null });
    try {
      map.closeGroup(blockEdit.groupId);
    } catch (error) {
      console.error("A step of undo could not be closed:", error);
    }
    map.notify({ level: "info", reason: "stale-block", message: "The text changed elsewhere; editing stopped." });
    return;
  }
  const around = blocksAround(map, capture.source, lineAt(capture.text, found.from));
  const blocks = around.filter(({ id }) => id !== NEW_BLOCK_ID);
  const session = followPrefixChange(found, blocks) ?? found;
  const block = blocks.find(({ edit }) => edit?.from === session.from);
  const id = block?.id ?? NEW_BLOCK_ID;
  const parentId = block?.parentId ?? session.parentId;
  const { selectedId, expandedTextIds } = map.state;
  const isSame = session === blockEdit && id === blockEdit.id && parentId === blockEdit.parentId;
  if (isSame && blockEdit.note === capture.text) return;
  map.setState({
    blockEdit: { ...session, id, parentId, note: capture.text },
    ...(selectedId === blockEdit.id && { selectedId: id }),
    // Typing into a block gives it another id, and what is nested in it stays in view.
    ...(expandedTextIds.has(blockEdit.id) && { expandedTextIds: new Set([...expandedTextIds, id]) }),
  });
  map.setState(showingBlock(map, parentId, blocks));
}

export function withNewBlock(
  map: MindmapControllerInternals,
  blocks: readonly MindmapTextBlock[],
): readonly MindmapTextBlock[] {
  const { blockEdit } = map.state;
  if (blockEdit?.id !== NEW_BLOCK_ID) return blocks;
  const { from, to, prefix, text, parentId } = blockEdit;
  const start = from - prefix.length;
  const lineStart = lineAt(map.options.projection.getCurrent().text ?? "", from);
  const kept = blocks.filter(({ edit, kind, displayRange }) => {
    const isSameLine = !edit && displayRange.from === start;
    return !isSameLine && !(kind === "quote" && displayRange.from <= start && start <= displayRange.to);
  });
  const next = kept.findIndex(({ displayRange }) => displayRange.from > start);
  return kept.toSpliced(next < 0 ? kept.length : next, 0, {
    id: NEW_BLOCK_ID,
    kind: "paragraph",
    label: "Paragraph",
    text,
    parentId: parentId ?? MINDMAP_ROOT_ID,
    displayRange: { from, to, lineStart, lineEnd: lineStart + 1 },
    edit: { from, to, prefix, lineStart },
    children: [],
  });
}
