/*
 * Assigns the extensions for pointer work, pasting, images, tables and the slash menu to named
 * positions of the editor. Entries that need nothing from the host are given as they are; the
 * others are functions that get the note editor's options.
 */
import type { NoteEditorEntries } from "../../note-editor/contracts";
import { draggedWords } from "../../note-editor/dragged-words";
import { slashMenu } from "../../note-editor/slash-menu/slash-menu";
import { tables } from "../../note-editor/tables/tables";
import { imageEmbeds } from "../images/image-embeds";
import { linkAliasButton, linkPreviews, pressesInText } from "../interactions/interaction-extensions";
import { openLinkKey } from "../interactions/open-pressable";
import { editorPasteDropHandlers } from "../paste/paste-drop";
import type { KitEntries } from "../positions";
import { editorPropertyRow } from "../state-values";

// Clicks, paste and drop, images, tables, the slash menu and column regions.

export const kitEntries: KitEntries = { draggedWords, linkAliasButton: [linkAliasButton, openLinkKey] };

export const noteEntries: NoteEditorEntries = {
  slashMenu,
  // Without a handler from the host the value is null, not undefined.
  tables: ({ options }) => [tables, editorPropertyRow.of(options.onFocusPropertyPanelRow ?? null)],
  images: imageEmbeds,
  pasteAndDrop: editorPasteDropHandlers(),
  // Null stands for a host that offers no `onAskAi`.
  interactions: ({ options }) => pressesInText(options.onAskAi ?? null),
  linkHover: ({ options }) => linkPreviews(options.onHoverWikilink),
};
