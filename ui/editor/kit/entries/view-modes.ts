/*
 * Assigns folding, focus, content filter, structure mode and the command keys to named positions
 * of the editor. Only the filter is made from the host's options; the other entries are given as
 * they are.
 */
import type { NoteEditorEntries } from "../../note-editor/contracts";
import { blockCommands, lineCommandKeys } from "../commands/command-keys";
import type { KitEntries } from "../positions";
import { createContentFilterExtension } from "../view-modes/content-filter";
import { focusMode } from "../view-modes/focus-mode";
import { foldToggles } from "../view-modes/folding";
import { structureMode } from "../view-modes/structure-mode";

// Folding, focus, filter, structure mode and the text commands.

export const kitEntries: KitEntries = {
  commandKeys: lineCommandKeys,
  blockCommandKeys: blockCommands,
};

export const noteEntries: NoteEditorEntries = {
  // A missing callback leaves its key out altogether, as spreading undefined adds nothing. A
  // missing criterion becomes null.
  contentFilter: ({ options }) =>
    createContentFilterExtension({
      initialState: { criterion: options.initialContentFilter ?? null },
      ...(options.onContentFilterChange && { onChange: options.onContentFilterChange }),
      ...(options.onContentFilterBlockedEdit && { onBlockedEdit: options.onContentFilterBlockedEdit }),
    }),
  focusMode,
  structureMode,
  folding: foldToggles,
};
