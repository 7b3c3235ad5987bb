import { blockLinks } from "./anchors/block-links";
import { blockDrag } from "./block-drag/block-handle";
import { protectClashMarkers } from "./clashes/clash-markers";
import { clashBlocks } from "./clashes/clashes";
import { columnsExtension } from "./columns/columns-extension";
import type { NoteEditorEntries } from "./contracts";

export const noteEntries: NoteEditorEntries = {
  blockMove: ({ options }) => (options.presentationMode ? [] : blockDrag),
  blockAnchors: ({ options }) => blockLinks(options.onOpenBlockBacklink),
  clashes: [clashBlocks, protectClashMarkers],
  columns: ({ options }) => columnsExtension(options.columnsController ?? null),
};
