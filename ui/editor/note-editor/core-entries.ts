import { blockLinks } from "./anchors/block-links";
import { protectClashMarkers } from "./clashes/clash-markers";
import { clashBlocks } from "./clashes/clashes";
import { columnsExtension } from "./columns/columns-extension";
import type { NoteEditorEntries } from "./contracts";

export const noteEntries: NoteEditorEntries = {
  blockAnchors: ({ options }) => blockLinks(options.onOpenBlockBacklink),
  clashes: [clashBlocks, protectClashMarkers],
  columns: ({ options }) => columnsExtension(options.columnsController ?? null),
};
