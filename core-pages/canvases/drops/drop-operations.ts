/*
 * The board takes two kinds of drags: those of the browser, read from their DataTransfer, and
 * blocks from an editor, which arrive as custom events. A browser drop is tried as vault items,
 * then as files or a picture's address, then as plain text, and the first match decides. A block
 * either moves into the note of the card under the pointer or becomes a card that points to it.
 * Pointer positions are turned into board coordinates before cards are placed. The same object
 * also gives cards their hover previews and stores changes to their search settings.
 */
import { messageOf } from "../../../shared/error-message";
import { asPlainObject } from "../../../shared/json/values";
import { runWithConcurrency } from "../../../shared/run-with-concurrency";
import { agreeToCarry } from "../../../ui/editor/kit/agree-to-carry";
import { createHoverWikilinkCallback } from "../../../ui/editor/kit/interactions/link-hover";
import { imageUrlFromTransfer } from "../../../ui/editor/kit/paste/transfers";
import {
  filterVaultDragTargets,
  resolveSavedViewDragWidgets,
  resolveVaultDragTargets,
  unavailableDragItems,
} from "../../../ui/editor/kit/paste/vault-drag-targets";
import { showToast, toastWhileSlow } from "../../../ui/kit/toast";
import type { MarkdownBlock } from "../../../ui/note/structure/markdown-blocks";
import {
  makeBlockCardNode,
  makeItemCardNode,
  makeSearchWidgetNodeFromConfig,
} from "../../../ui/records/canvas/node-factories";
import type { CanvasNode, CanvasPoint } from "../../../ui/records/canvas/types";
import type { ItemTarget } from "../../../ui/records/item-card/targets";
import { readVaultDragItems, VAULT_DRAG_TYPE, type VaultDragItem } from "../../../ui/records/navigation/vault-drag";
import { cardTargetOf } from "../cards/note-targets";
import type { CanvasEditorInternals, DropOperations } from "../contracts/editor";
import { withProps } from "../editor/node-operations";
import { resolveCanvasBlockDropTarget } from "./block-drop-target";
import { type BlockMove, dropTextIntoCanvasNote, moveCanvasBlockBetweenNotes } from "./block-moves";
import { createCardSettingsOpener } from "./card-settings";
import { cleanMarkdownLine } from "./clean-markdown-line";
import { addFileCards, addText, dropPosition } from "./dropped-cards";
import { droppedFiles, fetchDroppedImage } from "./dropped-images";
import "./drops.css";

/** So many notes of other programs get their ids side by side: each waits for the disk. */
const NOTES_AT_ONCE = 32;

const MOVED_IN_PART = "The block was inserted, but the original could not be removed.";

/** Types of notes whose cards show a preview when the pointer rests on them. */
const PREVIEWED_TYPES: readonly string[] = ["note", "task", "journal"];

/** What is dropped on the board, and what its cards show and offer. */
export function dropOperations(editor: CanvasEditorInternals): DropOperations {
  // One reader serves both block events. It keeps nothing between them, so each event must carry
  // the whole drag.
  const blocks = new BlockDrops(editor);
  return {
    handleCanvasDragOver(event) {
      if (editor.isReadOnly() || isForEditor(event) || !takesDrop(event.dataTransfer)) return;
      // The browser fires a drop only where dragover was cancelled, so returning earlier leaves
      // the drag refused or to the text editor.
      event.preventDefault();
      if (event.dataTransfer) event.dataTransfer.dropEffect = "copy";
      editor.element()?.classList.add("is-drop-target");
    },
    handleCanvasDragLeave(event) {
      // Leaving is also reported when the pointer moves onto a child of the board. The highlight
      // goes only if the next element lies outside, or if there is none, as when the pointer
      // leaves the window.
      const next = event.relatedTarget;
      if (!(next instanceof Node && editor.element()?.contains(next))) endDragOver(editor);
    },
    handleCanvasDrop: (event) => handleDrop(editor, event),
    handleCanvasBlockDrag: (event) => blocks.preview(event),
    handleCanvasBlockDrop: (event) => blocks.drop(event),

    onOpenCardSettings: createCardSettingsOpener(editor),
    onHoverOpen(target, anchorRect, title = "") {
      if (target.kind !== "meta") return;
      // A note without a type gets a preview too; only a type that is set and not listed is turned
      // away.
      const meta = editor.data.getFile(target.id);
      // A deleted note has nothing to show.
      if (!meta || (meta.type && !PREVIEWED_TYPES.includes(meta.type))) return;
      // Not all targets carry a line, and without one the key is left out of the request
      // altogether.
      const lineNumber = "lineNumber" in target ? target.lineNumber : undefined;
      editor.page.openHoverFloat?.(title || meta.title || "", anchorRect, {
        noteId: target.id,
        ...(lineNumber !== undefined && { lineNumber }),
        highlightLine: "highlightLine" in target && target.highlightLine === true,
      });
    },
    onHoverWikilink: createHoverWikilinkCallback(
      (...request) => editor.page.openHoverFloat?.(...request),
      () => editor.page.scheduleTopHoverDismiss?.(),
    )!,
    onSearchConfigChange: (nodeId, search) => setProp(editor, nodeId, { search }),
    onAggregateConfigChange: (nodeId, aggregate) => setProp(editor, nodeId, { aggregate }),
  };
}

function setProp(editor: CanvasEditorInternals, nodeId: string, patch: Readonly<Record<string, unknown>>): void {
  // The patch is laid over the present props, so the others survive: a new search leaves the title
  // alone. Nodes with another id are returned unchanged.
  editor.edit((nodes) =>
    nodes.map((node) => (node.id === nodeId ? withProps(node, { ...node.data.props, ...patch }) : node)),
  );
}

function takesDrop(transfer: DataTransfer | null): boolean {
  // While a drag is under way the browser reveals its types but not its data. This is therefore a
  // first guess, and handleDrop may still turn the content down.
  const types = transfer?.types ?? [];
  return [VAULT_DRAG_TYPE, "Files", "text/uri-list", "text/plain"].some((type) => types.includes(type));
}

/** The text that is being written in a card takes drops itself. */
function isForEditor({ target, defaultPrevented }: DragEvent): boolean {
  // A cancelled event already belongs to another handler. Dragover and drop ask the same question,
  // so the board does not highlight what it would then ignore.
  return defaultPrevented || (target instanceof Element && target.closest(".cm-editor") !== null);
}

function endDragOver(editor: CanvasEditorInternals): void {
  editor.element()?.classList.remove("is-drop-target");
}

async function handleDrop(editor: CanvasEditorInternals, event: DragEvent): Promise<void> {
  endDragOver(editor);
  if (editor.isReadOnly() || isForEditor(event)) return;
  const transfer = event.dataTransfer;
  const position = editor.screenToFlow({ x: event.clientX, y: event.clientY });
  const dragged = readVaultDragItems(transfer);
  const items = filterVaultDragTargets(dragged, { includeSavedViews: true });
  // This has to run before the first await, since afterwards the browser has already done its own
  // thing, such as opening the file. Branches that use nothing do not call it.
  const take = () => {
    event.preventDefault();
    event.stopPropagation();
  };
  if (items.length > 0) {
    take();
    return addDraggedItems(editor, items, position);
  }
  // Reached only when no dragged item fits. If at least one does, the branch above adds it and the
  // rest are passed over without this message.
  if (dragged.length > 0) {
    take();
    showToast({
      message: "Only notes, files and saved views can be put on a canvas.",
    });
    return;
  }

  // A transfer is empty once its event is over, so all of it is read before anything else.
  const files = droppedFiles(transfer);
  // An image tag in the HTML shows that a picture was dragged from a page, so its address may
  // count even without a file extension.
  const hasPicture = /<img\b/i.test(transfer?.getData("text/html") ?? "");
  // Files win over an address, so a drag that carries both is not stored twice.
  const url = files.length > 0 ? null : imageUrlFromTransfer(transfer, { allowExtensionless: hasPicture });
  const text = transfer?.getData("text/plain") ?? "";
  if (files.length === 0 && url === null) {
    // With neither picture nor words the event is left untouched. A picture without a usable
    // address gets a message instead of a card with its text.
    if (!hasPicture && text.trim() === "") return;
    take();
    if (hasPicture) showToast({ message: "Could not read the dropped image URL." });
    else await addDroppedText(editor, event, text);
    return;
  }
  take();
  try {
    // A fetched picture becomes a list of one file and takes the same way as dropped files. Files
    // saved before a failure still get their cards, so the message can appear beside new cards.
    await addFileCards(editor, url === null ? files : [await fetchDroppedImage(url)], position);
  } catch (error) {
    showToast({ message: `Could not save dropped ${url === null ? "file" : "image"}: ${messageOf(error)}` });
  }
}

/** Words that are dropped on a note's card go into the note, an address becomes a card, and all else stands on the board. */
async function addDroppedText(editor: CanvasEditorInternals, event: DragEvent, text: string): Promise<void> {
  const position = editor.screenToFlow({ x: event.clientX, y: event.clientY });
  // Null means that the pointer is not at a place in a note's card that takes the text, so it goes
  // on the board.
  const target = resolveCanvasBlockDropTarget(event, text);
  if (!target) {
    addText(editor, text, position);
    return;
  }
  const drop = { targetNoteId: target.noteId, targetLine: target.blockLine, intent: target.intent };
  try {
    const outcome = await dropTextIntoCanvasNote({ ...drop, dataApi: editor.data, sourceText: text });
    showToast({ message: outcome.changed ? "Text added to the note." : "The text can't go there." });
  } catch (error) {
    showToast({ message: `The text could not be added: ${messageOf(error)}` });
  }
}

async function addDraggedItems(
  editor: CanvasEditorInternals,
  items: readonly VaultDragItem[],
  position: CanvasPoint,
): Promise<void> {
  const { data } = editor;
  // The two lookups do not depend on each other and run side by side; each reports how many items
  // it could not find.
  const [found, views] = await Promise.all([
    resolveVaultDragTargets(items, {
      getMetaById: (id) => data.getFile(id),
      getFilePlacements: () => data.getFilePlacements(),
      statFile: (path) => data.statFile(path),
    }),
    resolveSavedViewDragWidgets(items, { getSavedView: (id) => data.getSavedView(id) }),
  ]);
  // The tasks below finish in no fixed order. Keeping their results by key lets the later loop
  // follow the order of the drag.
  const targets = new Map<string, ItemTarget>();
  const { length } = found.resolvedItems;
  await toastWhileSlow(length === 1 ? "Adding a card…" : `Adding ${length} cards…`, () =>
    runWithConcurrency(found.resolvedItems, NOTES_AT_ONCE, async ({ item, target }) => {
      targets.set(keyOf(item), await cardTargetOf(data, target, editor.canvasId));
    }),
  );
  const widgets = new Map(views.targets.map((widget) => [widget.id, widget]));
  const added: CanvasNode[] = [];
  for (const item of items) {
    // The place counts cards added, not items seen, so a missing item leaves no gap. If the second
    // of three is gone, the third gets index 1 and lies 344 to the right of the first; index 4
    // would start a new row 244 lower.
    const place = dropPosition(position, added.length);
    const widget = item.kind === "saved-view" ? widgets.get(item.id) : undefined;
    const target = targets.get(keyOf(item));
    if (widget) added.push(makeSearchWidgetNodeFromConfig(widget.config, place, { title: widget.title }));
    else if (target) added.push(makeItemCardNode(target, place));
  }
  // One call for all cards, so that the whole drop is selected together.
  if (added.length > 0) editor.addNodes(added, { select: true });
  const problem = unavailableDragItems(found.unavailable + views.unavailable);
  if (problem) showToast({ message: problem });
}

function keyOf(item: VaultDragItem): string {
  // The kind in front keeps items of different kinds apart even if an id equals a path.
  return `${item.kind}:${"path" in item ? item.path : item.id}`;
}

interface DraggedBlock {
  readonly noteId: string;
  readonly mode: "paragraph" | "section";
  readonly sourceText: string;
  /**
   * Null when the event names no range. Nothing can then be cut from the source, so even a drop on
   * a note's card adds a card to the board.
   */
  readonly sourceRange: { readonly from: number; readonly to: number } | null;
  /**
   * Handed on as it came to moveCanvasBlockBetweenNotes; nothing here calls it.
   */
  readonly removeSource: BlockMove["removeSource"];
  /** Absent while it is still being dragged. */
  readonly block: MarkdownBlock | null;
  readonly clientX: number;
  readonly clientY: number;
}

/** Blocks that are dragged out of an editor: onto the board, or into the note of a card. */
class BlockDrops {
  constructor(private readonly editor: CanvasEditorInternals) {}

  preview(event: CustomEvent): void {
    const { editor } = this;
    const dragged = this.read(event);
    // Without a note, the drag has left the board.
    if (!dragged) {
      editor.view.set({ blockDropPreview: null });
      return;
    }
    const { clientX, clientY, mode, sourceText } = dragged;
    // Over a note's card the block would go into the text, so the preview of a new card is hidden
    // there.
    const isOnCard = resolveCanvasBlockDropTarget(dragged, sourceText) !== null;
    editor.view.set({
      blockDropPreview: isOnCard
        ? null
        : {
            position: editor.screenToFlow({ x: clientX, y: clientY }),
            mode,
            text: cleanMarkdownLine(sourceText, mode === "section"),
          },
    });
  }

  async drop(event: CustomEvent): Promise<void> {
    const { editor } = this;
    const dragged = this.read(event);
    // A preview can do without the block itself, but a drop needs it, for the card's anchor and
    // its text.
    if (!dragged?.block || editor.isReadOnly()) return;
    editor.view.set({ blockDropPreview: null });
    const { noteId, sourceRange, sourceText } = dragged;
    const target = resolveCanvasBlockDropTarget(dragged, sourceText);
    // Moves within a note are its editor's.
    if (target?.noteId === noteId) return;
    try {
      // Both ways are awaited inside the try, or their failures would pass by the message below.
      if (target && sourceRange) await this.moveIntoNote(dragged, target, sourceRange);
      else await this.addCard(dragged, dragged.block);
    } catch (error) {
      showToast({ message: `The block could not be dropped here: ${messageOf(error)}` });
    }
  }

  private async moveIntoNote(
    { noteId, removeSource }: DraggedBlock,
    target: NonNullable<ReturnType<typeof resolveCanvasBlockDropTarget>>,
    sourceRange: { readonly from: number; readonly to: number },
  ): Promise<void> {
    const { data } = this.editor;
    // Without an agreement the move ends silently and both notes stay as they are. Otherwise its
    // fields are spread into the move first, so the ones named after them take precedence.
    const agreement = await agreeToCarry(data, noteId, target.noteId);
    if (!agreement) return;
    const outcome = await moveCanvasBlockBetweenNotes({
      ...agreement,
      dataApi: data,
      sourceNoteId: noteId,
      sourceRange,
      removeSource,
      targetNoteId: target.noteId,
      targetLine: target.blockLine,
      intent: target.intent,
    });
    // A partial outcome means that the text now stands in both notes, which the user has to be
    // told. The partial flag is looked at only if something changed.
    const moved = outcome.changed && outcome.partial ? MOVED_IN_PART : "Block moved.";
    showToast({ message: outcome.changed ? moved : "The block can't go there." });
  }

  private async addCard(dragged: DraggedBlock, block: MarkdownBlock): Promise<void> {
    const { editor } = this;
    const { noteId, mode, clientX, clientY } = dragged;
    // Taken before the waiting starts: if the board is panned or zoomed meanwhile, the card still
    // lands where the block was dropped.
    const position = editor.screenToFlow({ x: clientX, y: clientY });
    const blockId = await editor.data.ensureBlockAnchor(noteId, block);
    // The block is read again under its new id, so the remembered text is the current one. If that
    // fails, the text from the drag serves.
    const current = await editor.data.resolveBlock(noteId, blockId).catch(() => null);
    const lastKnownText = cleanMarkdownLine((current ?? block).text, mode === "section");
    const target: ItemTarget = { kind: "block", id: noteId, blockId };
    editor.addNodes([makeBlockCardNode(target, position, { mode, lastKnownText })], { select: true });
  }

  /** Null for an event of another board, or one that names no note. */
  private read(event: CustomEvent): DraggedBlock | null {
    const board = this.editor.element();
    const detail = asPlainObject(event.detail);
    const { noteId, clientX, clientY, sourceRange } = detail;
    if (!board || !(event.target instanceof Node && board.contains(event.target))) return null;
    if (typeof noteId !== "string" || noteId === "") return null;
    // The type of null is "object" as well, so an explicit null passes through and anything that
    // is no object becomes null.
    const block = typeof detail["block"] === "object" ? (detail["block"] as MarkdownBlock | null) : null;
    // A heading counts as a section whatever the event's mode says.
    const isSection = detail["mode"] === "section" || block?.kind === "heading";
    return {
      noteId,
      mode: isSection ? "section" : "paragraph",
      sourceText: typeof detail["sourceText"] === "string" ? detail["sourceText"] : (block?.text ?? ""),
      sourceRange: (sourceRange as DraggedBlock["sourceRange"]) ?? null,
      removeSource: detail["removeSource"] as DraggedBlock["removeSource"],
      block,
      clientX: Number.isFinite(clientX) ? (clientX as number) : window.innerWidth / 2,
      clientY: Number.isFinite(clientY) ? (clientY as number) : window.innerHeight / 2,
    };
  }
}
