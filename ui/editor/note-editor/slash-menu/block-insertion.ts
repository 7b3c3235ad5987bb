/*
 * Creates blocks whose content is stored with the note while the text holds only an anchor with
 * their id. The search, aggregate, region and plug-in variants each build a block and pass it to
 * `insertBlock`, which waits for the store before it writes the anchor. The plug-in variant first
 * asks which kind is wanted. Without a source note nothing is inserted.
 */
import type { EditorView } from "@codemirror/view";
import { showConfirmDialog } from "../../../kit/dialogs";
import type { BlockFence } from "../../../note/structure/block-fences";
import { createAggregateWidgetConfig } from "../../../records/canvas/aggregate-widget";
import { writeBlockAnchor } from "../../../records/editor/block-anchors";
import { AGGREGATE_BLOCK, SEARCH_BLOCK } from "../../../records/editor/constants";
import { freshBlockId } from "../../../records/editor/ids";
import { createPluginBlock, type NoteBlock } from "../../../records/editor/note-blocks";
import { createRegionBlock } from "../../../records/editor/regions";
import { createSearchWidgetConfig } from "../../../records/search/widget-config";
import { withSearchQuery } from "../../../search/query-columns";
import { insertAtCaret } from "../../kit/commands/insertions";
import type { RegionLayoutChoice } from "../../kit/contracts/slash-services";
import { editorServices } from "../../kit/services";
import { editorSourceNoteId, editorVault } from "../../kit/state-values";
import { changeStoredBlock } from "../stored-blocks/stored-block";

export function insertSearchBlock(view: EditorView, query?: string): Promise<void> {
  const config = createSearchWidgetConfig();
  // Only undefined keeps the config as created; an empty query still goes through
  // `withSearchQuery`.
  const props = { ...(query === undefined ? config : withSearchQuery(config, query)) };
  return insertBlock(view, "quimbel-search", { id: freshBlockId("block"), type: SEARCH_BLOCK, props });
}

export function insertAggregateBlock(view: EditorView, query?: string): Promise<void> {
  const props = { ...createAggregateWidgetConfig(query) };
  return insertBlock(view, "quimbel-aggregate", { id: freshBlockId("block"), type: AGGREGATE_BLOCK, props });
}

export function insertRegionBlock(view: EditorView, layout: RegionLayoutChoice): Promise<void> {
  return insertBlock(view, "quimbel-region", createRegionBlock(layout));
}

/** Lets the person choose among the blocks of plug-ins. */
export async function insertPluginBlock(view: EditorView): Promise<void> {
  // Stops before any dialog opens, because `insertBlock` would silently drop the choice without a
  // note to store it in.
  if (!view.state.facet(editorSourceNoteId)) return;
  const { pluginBlocks, pickItem } = editorServices();
  // An application without `pluginBlocks` is treated like one whose list is empty: both lead to
  // the offer to open the settings.
  const kinds = (await pluginBlocks?.()) ?? [];
  if (kinds.length === 0) {
    const wantsSettings = await showConfirmDialog({
      heading: "No plugin blocks yet",
      message: "Turn on a plugin that adds note blocks, or ask the Assistant to make one.",
      confirmText: "Open plugin settings",
      cancelText: "Close",
    });
    const detail = { pageId: "settings", params: { section: "plugins" } };
    if (wantsSettings) window.dispatchEvent(new CustomEvent("quimbel:navigate", { detail }));
    return;
  }
  // A kind with an empty title is listed by its id. The kind travels with its item, so the choice
  // brings its `configSchema` along.
  const items = kinds.map((kind) => ({ title: kind.title || kind.globalId, detail: kind.pluginId, kind }));
  const chosen = await pickItem?.(items, { heading: "Insert plugin block", placeholder: "Filter plugin blocks…" });
  // Covers a dismissed picker as well as a missing `pickItem` service.
  if (!chosen) return;
  const { globalId, configSchema } = chosen.kind;
  await insertBlock(view, "quimbel-plugin", createPluginBlock(globalId, configSchema));
}

/** Stores a block, and only then names it in the text: a name without its block would be an error for the reader. */
async function insertBlock(view: EditorView, fence: BlockFence, block: NoteBlock): Promise<void> {
  const noteId = view.state.facet(editorSourceNoteId);
  if (!noteId) return;
  // If this rejects, the anchor is not written and the error reaches the caller. For a slash
  // command that is `report`, which shows it as a toast.
  await changeStoredBlock(view.state.facet(editorVault), noteId, block.id, () => block);
  insertBlockAnchor(view, fence, block.id);
}

/** Names a block in the text, at the caret. */
export function insertBlockAnchor(view: EditorView, fence: BlockFence, blockId: string): void {
  // The leading line break keeps the anchor off the line that the caret is in.
  insertAtCaret(view, `\n${writeBlockAnchor(fence, blockId)}`);
}
