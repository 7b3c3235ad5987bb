/*
 * Fills those places of a note editor that are listed here, some with a fixed extension, others
 * with a function that makes one from the editor's options.
 */
import { blockLinks } from "./anchors/block-links";
import { blockDrag } from "./block-drag/block-handle";
import { calendarLines } from "./calendar-block";
import { protectClashMarkers } from "./clashes/clash-markers";
import { clashBlocks } from "./clashes/clashes";
import { columnsExtension } from "./columns/columns-extension";
import type { NoteEditorEntries } from "./contracts";
import { blockInteraction, interactionOf } from "./stored-blocks/interaction-options";
import { storedBlocks } from "./stored-blocks/stored-blocks";

export const noteEntries: NoteEditorEntries = {
  // A presentation shows finished text, so its blocks get no handle.
  blockMove: ({ options }) => (options.presentationMode ? [] : blockDrag),
  blockAnchors: ({ options }) => blockLinks(options.onOpenBlockBacklink),
  clashes: [clashBlocks, protectClashMarkers],
  calendarLines,
  storedBlocks: ({ options }) => [blockInteraction.of(interactionOf(options)), storedBlocks],
  // Options may lack a controller, as in embedded notes; the extension then gets null.
  columns: ({ options }) => columnsExtension(options.columnsController ?? null),
};
