import type { Extension } from "@codemirror/state";
import { kitEntries as previewEntries } from "../live-preview/entries";
import { kitEntries as surfaceEntries } from "../surfaces/entries";
import type { EditorKitOptions } from "./contracts/kit-options";
import { kitEntries as coreEntries } from "./core-entries";
import { kitEntries as interactionEntries } from "./entries/interactions";
import { kitEntries as menuEntries } from "./entries/menus";
import { kitEntries as viewModeEntries } from "./entries/view-modes";
import { KIT_POSITIONS, type KitEntries, type KitPosition } from "./positions";
import "./menu-tooltips.css";

const ENTRIES: KitEntries = {
  ...coreEntries,
  ...viewModeEntries,
  ...menuEntries,
  ...interactionEntries,
  ...previewEntries,
  ...surfaceEntries,
};

/**
 * What every Markdown editor of the application has, in order. Editors put it first and their own
 * extensions after it, among them `editorSourceNoteId`. Whoever brings another history leaves out this one.
 */
export function buildEditorKitExtensions(
  options: EditorKitOptions = {},
  without: readonly KitPosition[] = [],
): Extension[] {
  return KIT_POSITIONS.filter((position) => !without.includes(position)).map((position) => {
    if (position === "listGuides" && !options.blockMarkdown) return [];
    const entry = ENTRIES[position] ?? [];
    return typeof entry === "function" ? entry(options) : entry;
  });
}
