/*
 * Turns what a person types into writes of the whole note. An edit begins by ending the one that
 * is open; it then lives in the map's state as blockEdit or labelEdit, with the id of an undo
 * group that stays open. Each later key finds the block again with openBlock, computes the note's
 * new text, and hands it to applyBlockEdit or writeEdit. The group is closed when the edit ends,
 * so its writes are undone together. A heading's sign typed into a block passes the open group on
 * to a label edit.
 */
import { clamp } from "../../../shared/clamp";
import { newNodeAnchorId } from "../../note/structure/ensure-block-anchor";
import { usualLineEnd } from "../../note/text/line-ends";
import type { BlockEditSession, MindmapCommandResult, MindmapEditingOperations } from "../contracts/controller";
import { ANCHOR_PREFIX } from "../contracts/ids";
import type { EditingSteps, MindmapControllerInternals } from "../contracts/internals";
import type { MindmapHeadingRecord, MindmapSourceModel } from "../contracts/source";
import type { MindmapBlockRewrite, MindmapTextBlock } from "../contracts/text-blocks";
import {
  convertBlockKind,
  editableBlockText,
  replaceBlockText,
  shiftListItemIndent,
  splitBlockAtCaret,
} from "../text-blocks/block-edits";
import { liftBelowHeading } from "../text-blocks/block-moves";
import { headingFromBlock, withMapAnchor } from "../text-blocks/heading-lines";
import { endOfLine, textBehindCode } from "../text-blocks/typed-code";
import {
  applyBlockEdit,
  type BlockContext,
  finishBlockEdit,
  NEW_BLOCK_ID,
  openBlock,
  revalidateBlockEdit,
  withNewBlock,
  withoutEditedLine,
  writeEdit,
} from "./block-session";
import { commandResult, endSession, writeFailure } from "./commands";
import { finishLabelEdit } from "./label-session";
import { blocksAround, headingAbove, lineAt, showingBlock } from "./text-places";

const notEditing = () => commandResult("noop", { reason: "not-editing" });
const noGroup = () => commandResult("failed", { reason: "history-group-failed" });

/** Typing into headings and blocks of text. All that is typed in one go is one step of undo. */
export function editingOperations(map: MindmapControllerInternals): MindmapEditingOperations & EditingSteps {
  // Counts up as long as the map lives. The display makes an editor's key from this number, so a
  // repeated one could bring back an editor with old text in it.
  let sessions = 0;
  const nextSession = () => {
    sessions += 1;
    return sessions;
  };

  /** Runs on the open block if it is one line. */
  const editLine = (
    rewrite: (context: BlockContext) => MindmapBlockRewrite<BlockEditSession> | null,
    reason: string,
  ): MindmapCommandResult => {
    const context = openBlock(map);
    if (!context) return notEditing();
    // The rewrites below work on the one line between from and to, which a block of several lines
    // doesn't have.
    if (context.session.multiline) return commandResult("noop", { reason: "not-available" });
    const rewritten = rewrite(context);
    if (!rewritten) return commandResult("noop", { reason });
    const result = applyBlockEdit(map, context, rewritten);
    // The rewrite may have put a heading's sign at the start of the line. Then the edit goes on as
    // a label; otherwise the promotion gives null and the first result stands.
    return (result.ok && promoteTypedHeading(map)) || result;
  };

  const beginBlock = (id: string | null, label: string): MindmapCommandResult => {
    const { blockEdit } = map.state;
    // The block is open already. Opening it again would close its step of undo in the middle of
    // the typing.
    if (blockEdit && blockEdit.id === id) return commandResult("applied", { id, text: blockEdit.text });
    // These checks come before the open edit is ended, so that a refusal leaves it as it was.
    const known = findBlock(map.getTextBlocks(new Set()), id);
    if (!map.capture()?.writable) return commandResult("failed", { reason: "read-only" });
    if (!known?.edit) return commandResult("failed", { reason: "not-editable" });
    const unclosed = endSession(map);
    if (unclosed) return unclosed;
    // What was left empty before it is gone now.
    const blocks = map.getTextBlocks(new Set());
    const block = findBlock(blocks, id) ?? known;
    // Taken after the last edit has ended, like the blocks above, because a block's offsets count
    // only in the text that they were read from.
    const capture = map.capture();
    if (!capture || !block.edit) return commandResult("failed", { reason: "not-editable" });
    // Opened after the last refusal, so that no early return leaves a group open.
    const groupId = map.openGroup(label);
    if (groupId === null) return noGroup();
    const session = sessionOf(block, capture.text, { groupId, session: nextSession() });
    map.setState({ blockEdit: session, selectedId: block.id });
    map.publish();
    return commandResult("applied", { id: block.id, text: session.text });
  };

  return {
    beginLabelEdit(id = map.state.selectedId) {
      const { origin } = map.options.historyPort.bodyHistory;
      // Asked twice, because ending the open edit can take this very heading away, as when its
      // label was left empty.
      const isHeading = () => map.resolveHeading(id)?.kind === "heading";
      if (id === null || !isHeading() || !map.capture()?.writable) {
        return commandResult("failed", { reason: "read-only-or-not-heading" });
      }
      const { labelEdit } = map.state;
      // A heading that was typed into a block is being edited already. The caller gets the group
      // of that edit, so its typing stays in the same step of undo.
      if (labelEdit?.id === id) return commandResult("applied", { commandId: labelEdit.groupId, origin });
      const unclosed = endSession(map);
      if (unclosed) return unclosed;
      if (!isHeading()) return commandResult("failed", { reason: "read-only-or-not-heading" });
      const groupId = map.openGroup("Edit heading");
      if (groupId === null) return noGroup();
      map.setState({ labelEdit: { id, groupId }, selectedId: id });
      map.publish();
      return commandResult("applied", { commandId: groupId, origin });
    },

    endLabelEdit() {
      // A block edit counts too, since endSession ends either kind. It is read first because its
      // group is needed for the answer.
      const open = map.state.labelEdit ?? map.state.blockEdit;
      if (!open) return notEditing();
      return endSession(map) ?? commandResult("applied", { commandId: open.groupId });
    },

    beginBlockEdit: (id = map.state.selectedId) => beginBlock(id, "Edit text"),

    createBlock(headingId = map.state.selectedId) {
      const refusal = commandResult("failed", { reason: "read-only-or-not-heading" });
      if (map.resolveHeading(headingId)?.kind !== "heading" || !map.capture()?.writable) return refusal;
      const unclosed = endSession(map);
      if (unclosed) return unclosed;
      // Read again together with the heading, because ending the last edit may have changed the
      // text and moved everything below.
      const capture = map.capture();
      const resolved = map.resolveHeading(headingId);
      if (!capture || resolved?.kind !== "heading") return refusal;
      const { text } = capture;
      const { headingRange, key } = resolved.heading;
      const lineEnd = usualLineEnd(text);
      const end = endOfOwnText(capture.source, resolved.heading);
      // Right below the heading one line break will do. Behind other text it takes two, or the new
      // words would join the paragraph above.
      const separator = end === headingRange.to ? lineEnd : lineEnd + lineEnd;
      // Where the empty block begins and ends. In "# A", a line break and "one", the text ends at
      // 7; with two line breaks of one character each the block stands at 9.
      const from = end + separator.length;
      const content = text.slice(0, end) + separator + text.slice(end);

      const groupId = map.openGroup("Add text");
      if (groupId === null) return noGroup();
      // Kept because the state changes before the write, and has to be put back whole if the write
      // fails.
      const before = map.state;
      // The range is empty and counts in the new text, not in the captured one. The note before
      // and after the insertion is kept along with it until the block is split.
      const created: BlockEditSession = {
        id: NEW_BLOCK_ID,
        groupId,
        from,
        to: from,
        note: content,
        text: "",
        prefix: "",
        multiline: false,
        parentId: key,
        created: true,
        session: nextSession(),
        caret: "end",
        creation: { before: text, after: content },
      };
      map.setState({ ...showingBlock(map, key, []), selectedId: NEW_BLOCK_ID });
      const failure = writeEdit(map, capture, content, created);
      if (failure) {
        map.setState(before);
        // The group was opened for this block alone, so it is given up along with it.
        map.abandonGroup(groupId);
        map.publish();
        return failure;
      }
      // Comes after the write, so that a paragraph that couldn't be added causes no save of folds.
      map.scheduleFoldSave();
      return commandResult("applied", { id: map.state.blockEdit?.id ?? null });
    },

    setBlockText(text) {
      const context = openBlock(map);
      if (!context) return notEditing();
      const rewrite = replaceBlockText(context.capture.text, context.session, String(text));
      // The whole notes are compared, so input that comes out as the text already there causes no
      // write.
      if (rewrite.content === context.capture.text) return commandResult("noop", { reason: "no-change" });
      const result = applyBlockEdit(map, context, rewrite);
      return (result.ok && promoteTypedHeading(map)) || result;
    },

    splitBlock: (offset) =>
      editLine(({ session, capture }) => {
        const { content, edit } = splitBlockAtCaret(capture.text, session, offset);
        // The edit goes on in the lower part. Its new number makes a new editor, so the text of
        // the upper part doesn't stay in it.
        return { content, edit: { ...withoutCreation(edit), session: nextSession(), caret: "start" } };
      }, "not-available"),

    indentBlock: (direction = "indent") =>
      editLine(({ session, capture }) => {
        // How deep an item may go depends on its neighbours: the second of two items can go one
        // level in, and then no further.
        const blocks = blocksAround(map, capture.source, lineAt(capture.text, session.from));
        return shiftListItemIndent(capture.text, blocks, session, direction);
      }, "not-available"),

    setBlockKind: (kind) =>
      editLine((context) => {
        // A digit asks for a heading, which can't hold nested items, so these are lifted out
        // first. The text up to the end of the block stays the same, so the offsets of the edit
        // still fit.
        const text = /^\d$/.test(kind) ? textAroundHeading(map, context) : context.capture.text;
        return convertBlockKind(text, context.session, kind);
      }, "no-change"),

    makeHeading(id = map.state.selectedId, level) {
      // Tells whether this call opens the edit itself. A refusal closes just such an edit; one
      // that the person had open before goes on.
      const hasBegun = map.state.blockEdit?.id !== id;
      if (hasBegun) {
        const begun = beginBlock(id, "Make heading");
        if (!begun.ok) return begun;
      }
      const context = openBlock(map);
      if (!context) return commandResult("failed", { reason: "not-editing" });
      const refuse = (reason: string) => {
        if (hasBegun) endSession(map);
        return commandResult("failed", { reason });
      };
      const { session, capture } = context;
      if (session.multiline) return refuse("not-available");
      const line = lineAt(capture.text, session.from);
      // Without a whole number, the level of the heading above is taken, or 1 where there is none.
      // A given number isn't clamped, so 9 ends as "invalid-level" instead of becoming 6.
      const wanted = Number.isInteger(level) ? level! : clamp(headingAbove(capture.source, line)?.level ?? 1, 1, 6);
      const content = withBlockAsHeading(map, context, wanted);
      if (content === null) return refuse("invalid-level");
      const failure = writeEdit(map, capture, content, null);
      if (failure) return failure;
      try {
        // The write above was given no edit to go on with, so the group has to be closed here.
        map.closeGroup(session.groupId);
      } catch (error) {
        return commandResult("failed", { reason: "history-group-failed", error });
      }
      // Nothing above the block has changed, so the new heading stands in the line that the block
      // had.
      const heading = map.capture()?.source.headings.find(({ lineStart }) => lineStart === line);
      const headingId = heading ? map.displayIdOf(heading) : null;
      if (headingId !== null) map.setState({ selectedId: headingId });
      map.publish();
      return commandResult("applied", { id: headingId });
    },

    removeEmptyBlock() {
      const context = openBlock(map);
      if (!context) return notEditing();
      const { session, capture } = context;
      if (session.text !== "" || session.multiline) return commandResult("noop", { reason: "not-empty" });
      if (!capture.writable) return commandResult("failed", { reason: "read-only" });
      // The edited range begins behind the sign: with the prefix "- " and from at 12, the line
      // begins at 10.
      const lineStart = session.from - session.prefix.length;
      const blocks = map.getTextBlocks();
      // The nearest editable block that ends before this line. The search runs from the end, so
      // the first hit is the closest.
      const previous = blocks.findLast(({ edit }) => edit && edit.to < lineStart);
      if (previous) {
        const { groupId } = session;
        // It stands wholly above the line that goes, so removing that doesn't shift its range. It
        // takes over the open group, so the removal and further typing are one step of undo.
        const next = sessionOf(previous, capture.text, { groupId, session: nextSession() });
        const shown = { ...showingBlock(map, previous.parentId, blocks), selectedId: previous.id };
        const failure = writeEdit(map, capture, withoutEditedLine(context), next);
        if (failure) return failure;
        // The state is asked and not the edit built above, because the caret needs an edit that is
        // still open after the write.
        if (map.state.blockEdit) {
          map.setState({ ...shown, selectedId: map.state.blockEdit.id });
          map.publish();
          return commandResult("applied", { id: map.state.blockEdit.id, caret: "end" });
        }
        return commandResult("applied", { id: null });
      }
      // No text stands before the block, so the edit ends here and the selection goes to what the
      // block stood below.
      const failure = writeEdit(map, capture, withoutEditedLine(context), null);
      if (failure) return failure;
      const { parentId } = session;
      // A heading's key is exchanged for the id under which the map shows it. A parent without an
      // entry there is used as it stands.
      const selectedId = map.getIdentity().displayIds.get(parentId ?? "") ?? parentId ?? map.state.selectedId;
      map.setState({ selectedId });
      try {
        map.closeGroup(session.groupId);
      } catch (error) {
        return commandResult("failed", { reason: "history-group-failed", error });
      }
      map.publish();
      return commandResult("applied", { id: null });
    },

    endBlockEdit() {
      const { blockEdit } = map.state;
      if (!blockEdit) return notEditing();
      return endSession(map) ?? commandResult("applied", { commandId: blockEdit.groupId });
    },

    endOpenSession() {
      // Both are read before either is finished, because the answer has to tell whether something
      // was open. The caller publishes the map when it was.
      const { blockEdit, labelEdit } = map.state;
      if (blockEdit) finishBlockEdit(map);
      if (labelEdit) finishLabelEdit(map, labelEdit);
      return Boolean(blockEdit || labelEdit);
    },
    revalidateBlockEdit: () => revalidateBlockEdit(map),
    withNewBlock: (blocks) => withNewBlock(map, blocks),
  };
}

/** Where the text right below a heading ends. Markers of columns behind it part it from other text, and stay there. */
function endOfOwnText(
  { content, columnMarkers }: MindmapSourceModel,
  { headingRange, bodyRange }: MindmapHeadingRecord,
): number {
  // Blank space at the end doesn't count. With nothing else below the heading the result is the
  // heading's own end, by which createBlock knows that one line break is enough.
  const textEnd = (before: number) => headingRange.to + content.slice(headingRange.to, before).trimEnd().length;
  let end = textEnd(bodyRange.to);
  // Goes from the last marker to the first, because stepping back over one can bring the end onto
  // the marker before it.
  for (const { range } of columnMarkers.toReversed()) {
    // The text seems to end with a marker here, so the end moves to the last text in front of it.
    if (end > range.from && end <= range.to) end = textEnd(range.from);
  }
  return end;
}

function findBlock(blocks: readonly MindmapTextBlock[], id: string | null): MindmapTextBlock | undefined {
  return blocks.find((block) => block.id === id);
}

/** An edit of a block that stands in the text already. */
function sessionOf(
  { id, parentId, edit }: MindmapTextBlock,
  text: string,
  open: Pick<BlockEditSession, "groupId" | "session">,
): BlockEditSession {
  // The callers have made sure that the block can be edited. The text is kept along with the
  // offsets, as they count in it.
  const { from, to, prefix, multiline = false } = edit!;
  const words = editableBlockText(text, edit!);
  return { id, parentId, from, to, note: text, prefix, multiline, text: words, created: false, caret: "end", ...open };
}

/** A block that was split isn't the one that was created. */
function withoutCreation({ creation: _, ...session }: BlockEditSession): BlockEditSession {
  return session;
}

/** The note with the edited block's line as a heading; null for a level that none has. */
function withBlockAsHeading(map: MindmapControllerInternals, context: BlockContext, level: number): string | null {
  const { session } = context;
  const text = textAroundHeading(map, context);
  const start = session.from - session.prefix.length;
  // The whole line is taken and not just the words, so that a mark behind them, as in "fast ^id",
  // goes along into the heading.
  const end = endOfLine(text, session.to);
  // Counted from the start of the line: words from 12 to 16 behind a prefix of 2 lie at 2 to 6.
  const words = { from: session.prefix.length, to: session.to - start };
  const heading = headingFromBlock(text.slice(start, end), words, level);
  const { code } = session;
  const behind = code?.isInside ? text.slice(end) : textBehindCode(text, end, code);
  return heading === null ? null : text.slice(0, start) + heading + behind;
}

/** The note around an edited block that becomes a heading. Up to the end of the block it is as it was. */
function textAroundHeading(map: MindmapControllerInternals, { session, capture }: BlockContext): string {
  const { text, source } = capture;
  const blocks = blocksAround(map, source, lineAt(text, session.from));
  // Found by where its words begin. Without such a block there is nothing to lift, and the text
  // comes back unchanged.
  const block = blocks.find(({ edit }) => edit?.from === session.from);
  return block ? liftBelowHeading(text.split("\n"), blocks, block).join("\n") : text;
}

/** "# " at the start of a block makes a heading of it, whose label the typing goes on in. */
function promoteTypedHeading(map: MindmapControllerInternals): MindmapCommandResult | null {
  // Asked again after the write, because the text and the range of the edit are new.
  const context = openBlock(map);
  if (!context || context.session.multiline) return null;
  const { session, capture } = context;
  const { text, source } = capture;
  // "## " matches, but "##" without a space and seven signs in a row don't.
  if (!/^\s*#{1,6}[ \t]/.test(text.slice(session.from - session.prefix.length, session.to))) return null;
  const line = lineAt(text, session.from);
  const heading = source.headings.find(({ lineStart }) => lineStart === line);
  // A line of code can begin with the same sign. The note counts no heading there, so the typing
  // goes on as text.
  if (!heading) return null;
  // An anchor that occurs more than once can't tell which heading is meant, so a new one is
  // written unless the heading's own is unique.
  let anchorId = heading.anchor.status === "unique" ? heading.anchor.id : null;
  if (anchorId === null) {
    anchorId = newNodeAnchorId((id) => source.anchors.has(id));
    const { from, to } = heading.headingRange;
    // Just the heading's range is exchanged; the text before and behind it is carried over as it
    // is.
    const content = text.slice(0, from) + withMapAnchor(text.slice(from, to), anchorId) + text.slice(to);
    try {
      map.write(content, capture.revision);
    } catch (error) {
      return writeFailure(error);
    }
  }
  const id = ANCHOR_PREFIX + anchorId;
  const { groupId } = session;
  // Both change in one call, so the state never holds two edits or none in between. The label
  // takes over the open group, so one undo takes back the paragraph and the heading.
  map.setState({ blockEdit: null, labelEdit: { id, groupId, created: true, typed: true }, selectedId: id });
  map.publish();
  return commandResult("applied", { id });
}
