import { history } from "@codemirror/commands";
import { EditorView, tooltips } from "@codemirror/view";
import { closingMarkerEscape } from "./closing-marker";
import { editContextCaret } from "./edit-context-caret";
import { editorKeyBindings } from "./key-bindings";
import { lastingWidgets } from "./lasting-widgets";
import { manyAccents } from "./long-runs";
import { noteMarkdown } from "./markdown/language";
import type { KitEntries } from "./positions";
import { keepReadOnlyText } from "./read-only";
import { structureIndexField } from "./structure/structure-index";
import { typeOverSelection } from "./type-over-selection";

export const kitEntries: KitEntries = {
  closingMarkerEscape,
  editContextCaret,
  typeOverSelection,
  history: () => history(),
  keyBindings: editorKeyBindings,
  markdownLanguage: [noteMarkdown, structureIndexField, keepReadOnlyText],
  lastingWidgets,
  lineWrapping: [EditorView.lineWrapping, manyAccents],
  tooltips: () => [tooltips({ position: "fixed", parent: document.body, tooltipSpace: spaceForMenus }), aboveWindows],
};

/**
 * Menus of an editor lie above the floating window that it may be in. What follows the typing also lies above a dialog,
 * for it is open only while one writes there.
 */
const aboveWindows = EditorView.theme({
  ".cm-tooltip": { zIndex: "calc(var(--z-dialog) - 1)" },
  ".cm-tooltip[role=listbox]": { zIndex: "var(--z-popover)" },
});

const SIDE_MARGIN = 8;

function spaceForMenus() {
  const { innerWidth, innerHeight } = window;
  return { top: 0, bottom: innerHeight, left: SIDE_MARGIN, right: innerWidth - SIDE_MARGIN };
}
