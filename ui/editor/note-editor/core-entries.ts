import { blockLinks } from "./anchors/block-links";
import type { NoteEditorEntries } from "./contracts";

export const noteEntries: NoteEditorEntries = {
  blockAnchors: ({ options }) => blockLinks(options.onOpenBlockBacklink),
};
