/*
 * Draws live blocks in place of the code fences that name them. For such a fence, the block is
 * looked up in the note's stored blocks while the view's code loads, and the two meet in a mount
 * on the fence's element. What was mounted is handed to the rendering's cleanup, and a failure on
 * the way is written into the element as a message. The abort signal marks a rendering that has
 * been replaced, whose late results are dropped.
 */
import { buildElement } from "../../../kit/build-element";
import type { BlockFence } from "../../../note/structure/block-fences";
import { readBlockAnchorBody } from "../../../records/editor/block-anchors";
import { BLOCK_KINDS } from "../../../records/editor/block-kinds";
import { type NoteBlock, normalizeNoteBlocks } from "../../../records/editor/note-blocks";
import { serializeSearchConfig } from "../../../records/search/search-config";
import type { MountedBlock } from "../../kit/preview/ports";
import type { CodeBlockRenderer } from "../../kit/preview/render-blocks";
import { previewServices } from "../../kit/preview/services";
import type { BlockStore } from "../../note-editor/stored-blocks/stored-block";

export interface WidgetPreviewOptions {
  readonly store: BlockStore | null;
  readonly sourceNoteId: string;
  readonly signal: AbortSignal;
  /** Hears what to do when the rendering ends. */
  readonly onCleanup: (cleanup: () => void) => void;
}

interface BlockPreview {
  /** Names the block in messages. */
  readonly name: string;
  /** Loads what shows it. */
  readonly load: (sourceNoteId: string) => Promise<Mount>;
}

/** What a preview shows of each kind of block. Null leaves it to the renderer: the plug-ins' host, or the code as it stands. */
const BLOCK_PREVIEWS: Readonly<Record<BlockFence, BlockPreview | null>> = {
  "quimbel-region": null,
  "quimbel-search": {
    name: "Search",
    async load(sourceNoteId) {
      const { mountSearchView } = await loaded(previewServices().loadSearchView);
      return (element, { id, props }) => {
        // An empty id is left out of the settings altogether rather than passed as an empty
        // string.
        const settings = { ...(sourceNoteId && { noteId: sourceNoteId }), includePrivate: true, readOnly: true };
        const mounted = mountSearchView(element, props, null, serializeSearchConfig(props), settings);
        element.dataset.widgetId = id;
        return mounted;
      };
    },
  },
  "quimbel-aggregate": {
    name: "Aggregate",
    async load(sourceNoteId) {
      const { mountAggregateWidget } = await loaded(previewServices().loadAggregateView);
      const [noteId, hostKind] = [sourceNoteId || null, "canvas-preview"] as const;
      return (element, { id, props }) =>
        mountAggregateWidget(element, { config: props, noteId, widgetId: id, hostKind });
    },
  },
  "quimbel-plugin": null,
};

/** Shows the live searches and figures of a note, which its text names by their ids. */
export function createWidgetPreviewRenderers(
  options: WidgetPreviewOptions,
): Readonly<Record<string, CodeBlockRenderer>> {
  const renderers = (Object.keys(BLOCK_PREVIEWS) as BlockFence[]).flatMap((fence) => {
    const preview = BLOCK_PREVIEWS[fence];
    // Kinds with null drop out here, so the result has no renderer for regions and plug-ins.
    return preview ? [[fence, previewRenderer(options, BLOCK_KINDS[fence].type, preview)] as const] : [];
  });
  return Object.fromEntries(renderers);
}

/** The block that a fence names, from the note's blocks file. Both are null for a fence that names none. */
export async function resolveWidgetBlock(
  store: BlockStore | null,
  sourceNoteId: string,
  body: string,
  type: string | null,
): Promise<{ readonly anchor: { readonly id: string } | null; readonly block: NoteBlock | null }> {
  const anchor = readBlockAnchorBody(body);
  // Comes before the check of the source note, so a fence without an anchor gives nulls even where
  // no note is known, and the caller words the message.
  if (!anchor) return { anchor: null, block: null };
  if (!sourceNoteId) throw new Error("The source note is unavailable");
  const { blocks } = normalizeNoteBlocks(await store?.getNoteBlocks(sourceNoteId));
  // The id is taken from the note's text. Without the check for an own key, an id such as
  // "constructor" would find something inherited.
  const block = Object.hasOwn(blocks, anchor.id) ? blocks[anchor.id] : undefined;
  // A block of another type counts as not found: a search fence can't show an aggregate through
  // its id.
  if (!block || block.type !== type) throw new Error(`Widget "${anchor.id}" was not found`);
  return { anchor, block };
}

type Mount = (element: HTMLElement, block: NoteBlock) => MountedBlock | null;

function previewRenderer(
  { store, sourceNoteId, signal, onCleanup }: WidgetPreviewOptions,
  type: string | null,
  { name, load }: BlockPreview,
): CodeBlockRenderer {
  // The element may leave the document without the signal being aborted, so both are asked.
  const isWanted = (element: HTMLElement) => !signal.aborted && element.isConnected;
  const show = async (element: HTMLElement, body: string) => {
    // Both run at the same time, and the first to fail decides the message.
    const [{ block }, mount] = await Promise.all([
      resolveWidgetBlock(store, sourceNoteId, body, type),
      load(sourceNoteId),
    ]);
    // Time has passed since the call, so this is asked before anything is mounted.
    if (!isWanted(element)) return;
    if (!block) throw new Error(`${name} widget anchor is invalid`);
    const mounted = mount(element, block);
    if (!mounted?.destroy) return;
    // Mounting may itself end the rendering. The cleanups have then already run, and one added now
    // would not be called, so the view is destroyed directly.
    if (signal.aborted) mounted.destroy();
    else onCleanup(() => mounted.destroy());
  };
  // Returns at once and fills the element later, which is why errors are caught here and not left
  // to the caller.
  return (element, body) => {
    show(element, body).catch((error: unknown) => {
      if (!isWanted(element)) return;
      // A thrown value that isn't an Error is shown as text, and an empty one as "Preview
      // unavailable".
      const reason = error instanceof Error ? error.message : String(error || "Preview unavailable");
      element.classList.add("md-widget-preview-error");
      element.replaceChildren(buildElement("div", { text: `${name} preview unavailable: ${reason}` }));
    });
  };
}

async function loaded<T>(load: (() => Promise<T>) | undefined): Promise<T> {
  // Being async, this turns a missing loader into a rejection, which the reader sees as "Search
  // preview unavailable: Live results can't be shown here".
  if (!load) throw new Error("Live results can't be shown here");
  return load();
}
