import { blockLinks } from "./anchors/block-links";
import { clashBlocks } from "./clashes/clashes";
import type { NoteEditorEntries } from "./contracts";

export const noteEntries: NoteEditorEntries = {
  blockAnchors: ({ options }) => blockLinks(options.onOpenBlockBacklink),
  clashes: clashBlocks,
};
