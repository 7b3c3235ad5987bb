/*
 * Makes links to single blocks and puts them into the editor or on the clipboard. Picking a block
 * for selected words leads through insertBlockLink, which builds the link text and hands it to
 * insertWikilinkAtRange for the actual change. Copying shares the building step but ends at the
 * clipboard. Building can wait for the vault, and the document may be edited during that time, so
 * ranges are tracked and their text is compared before anything is replaced.
 */
import type { EditorView } from "@codemirror/view";
import { messageOf } from "../../../../shared/error-message";
import { showToast } from "../../../kit/toast";
import { type MarkdownBlock, scanMarkdownBlocks } from "../../../note/structure/markdown-blocks";
import type { TextRange } from "../contracts/view-modes";
import { selectedWords } from "../formatting/format-segments";
import { writeClipboard } from "../formatting/selection-actions";
import { editorSourceNoteId, editorVault, noteAround } from "../state-values";
import { trackRange } from "../tracked-range";
import { BlockPicker, type BlockPickerHandle, type BlockPickerOptions } from "./block-picker";
import type { BlockPickerItem } from "./block-picker-items";
import { linkForLine } from "./link-placement";
import { buildBlockWikilinkInner, cleanLinkAlias, linkTargetForNote } from "./link-text";
import type { LinkVault } from "./link-vault";

export interface InsertBlockLinkOptions {
  readonly noteTarget?: string | undefined;
  readonly alias?: string | undefined;
  readonly labelled?: boolean;
  readonly forceAnchor?: boolean;
  readonly range?: TextRange;
}

type LinkItem = Pick<BlockPickerItem, "noteId" | "block"> &
  Partial<Pick<BlockPickerItem, "noteTitle" | "noteSubdir">> & {
    readonly noteTarget?: string | undefined;
    readonly alias?: string | undefined;
  };

/** Puts a link in place of a range, and the caret behind it. */
export function insertWikilinkAtRange(
  view: EditorView | null,
  inner: string,
  range: TextRange | undefined = view?.state.selection.main,
): void {
  // Does nothing, without an error, when there is no view or the text is read-only.
  if (!view || !range || view.state.readOnly) return;
  const insert = `[[${linkForLine(view.state, range.from, inner)}]]`;
  // The caret's position counts in the changed document: a link of 9 characters put at 4 leaves it
  // at 13.
  view.dispatch({
    changes: { from: range.from, to: range.to, insert },
    selection: { anchor: range.from + insert.length },
    scrollIntoView: true,
    userEvent: "input.wikilink",
  });
  view.focus();
}

/** Links to a block of any note. The answer is what stands between the brackets. */
export async function insertBlockLink(
  view: EditorView,
  item: LinkItem,
  options: InsertBlockLinkOptions = {},
): Promise<string> {
  const dataModule = view.state.facet(editorVault);
  const { from, to } = options.range ?? view.state.selection.main;
  // Read before the first wait. A tracked range can survive an edit and yet hold other words,
  // which only this copy reveals.
  const source = view.state.sliceDoc(from, to);
  // The link's block may stand in this very note: its anchor moves the text that follows.
  const place = trackRange(view, { from, to });
  try {
    const { noteId, block } = item;
    // What the caller gives wins over what the item brings, and the vault is asked last. An empty
    // string counts as given.
    const noteTarget = options.noteTarget ?? item.noteTarget ?? (await noteTargetOf(item, dataModule));
    const alias = options.alias ?? item.alias;
    const { labelled, forceAnchor } = options;
    const inner = await buildBlockWikilinkInner({
      noteId,
      noteTarget,
      block,
      alias,
      labelled,
      forceAnchor,
      dataModule,
    });
    const range = place.read();
    // Fails rather than overwriting what was typed during the wait.
    if (!range || view.state.sliceDoc(range.from, range.to) !== source) throw new Error("The text changed meanwhile.");
    insertWikilinkAtRange(view, inner, range);
    return inner;
  } finally {
    // Runs after a failure too, so no tracked range is left behind.
    place.release();
  }
}

/**
 * Reads the note only if the item has no title. If the vault or the note is missing, the item
 * itself has to do, with its id and whatever else it holds.
 */
async function noteTargetOf(item: LinkItem, data: LinkVault | null): Promise<string> {
  const note = item.noteTitle ? null : await data?.get?.(item.noteId);
  return linkTargetForNote(note ? { ...note, id: item.noteId } : item, data);
}

/** Puts a link to the block at a position on the clipboard. Fails with a sentence for the person. */
export async function copyLinkToBlock(
  view: EditorView,
  position: number,
  options: {
    readonly clipboard?: Clipboard;
    readonly noteTarget?: string;
  } = {},
): Promise<string> {
  const { state } = view;
  const noteId = state.facet(editorSourceNoteId);
  if (!noteId) throw new Error("Copy link to block needs a saved note context.");
  const note = noteAround(state);
  // Gives the line within the whole note, counted from 0, while the editor counts from 1. On the
  // first line of a part with 4 lines before it, that is 4 + 1 - 1 = 4.
  const block = addressableBlockAt(note.text, note.linesBefore + state.doc.lineAt(position).number - 1);
  if (!block) throw new Error("No addressable block found for this line.");
  const dataModule = state.facet(editorVault);
  // Spreading a note that wasn't found adds nothing, so the target is then made from the id alone.
  const noteTarget =
    options.noteTarget ?? linkTargetForNote({ ...(await dataModule?.get?.(noteId)), id: noteId }, dataModule);
  const text = `[[${await buildBlockWikilinkInner({ noteId, noteTarget, block, dataModule })}]]`;
  await writeClipboard(text, options.clipboard);
  return text;
}

/**
 * Both ends of a block belong to it, and the first block that covers the line wins. A line between
 * blocks gives null.
 */
function addressableBlockAt(body: string, line: number): MarkdownBlock | null {
  return scanMarkdownBlocks(body).find(({ lineStart, lineEnd }) => lineStart <= line && line <= lineEnd) ?? null;
}

/** Lets the person choose a block of the vault, and makes the selected words a link to it. */
export function linkSelectionToBlock(
  view: EditorView | null,
  options: {
    readonly picker?: (options: BlockPickerOptions) => BlockPickerHandle;
    readonly heading?: string;
  } = {},
): BlockPickerHandle | null {
  const selection = view && selectedWords(view.state, view.state.selection.main);
  if (!view || !selection) return null;
  const alias = cleanLinkAlias(view.state.sliceDoc(selection.from, selection.to));
  // A selection without any words left after cleaning would make a link with nothing to show, so
  // no picker opens.
  if (alias === "") return null;
  const { picker = BlockPicker, heading = "Link to block" } = options;
  // The raw text, not the cleaned alias, because it is compared with the document later.
  const selected = view.state.sliceDoc(selection.from, selection.to);
  const place = trackRange(view, selection);
  return picker({
    scope: "vault",
    heading,
    message: "Choose a destination block.",
    dataModule: view.state.facet(editorVault),
    // Ends the tracking when the picker closes without a pick.
    onClose: () => place.release(),
    async onPick(item) {
      try {
        const range = place.read();
        if (!range || view.state.sliceDoc(range.from, range.to) !== selected) {
          throw new Error("The selected text changed meanwhile.");
        }
        // Passes the range as it stands now. insertBlockLink tracks it anew during its own waits,
        // so the check above covers only the time the picker was open.
        await insertBlockLink(view, item, { alias, range });
      } catch (error) {
        // Failures end here as a message, so the picker gets no rejected promise from a link that
        // couldn't be made.
        showToast({ message: `Could not link to block: ${messageOf(error)}` });
      } finally {
        place.release();
      }
    },
  });
}
