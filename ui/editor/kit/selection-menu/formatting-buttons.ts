import type { EditorView, TooltipView } from "@codemirror/view";
import { Bold, Highlighter, type IconNode, Italic, RemoveFormatting, Strikethrough } from "lucide";
import { buildElement } from "../../../kit/build-element";
import { clearSelectionFormatting, toggleInlineMarker } from "../formatting/inline-formatting";
import { highlightSelectionWithColour } from "../formatting/selection-actions";
import { createMenuButton, onActivate, selectionMenuTooltipView } from "./menu-parts";
import { wireSubmenus } from "./submenus";

type Format = readonly [label: string, icon: IconNode, run: (view: EditorView, button: HTMLElement) => void];

const FORMATS: readonly Format[] = [
  ["Bold", Bold, thenFocus((view) => toggleInlineMarker(view, "bold"))],
  ["Italic", Italic, thenFocus((view) => toggleInlineMarker(view, "italic"))],
  ["Strikethrough", Strikethrough, thenFocus((view) => toggleInlineMarker(view, "strikethrough"))],
  ["Highlight", Highlighter, highlightSelectionWithColour],
  ["Clear formatting", RemoveFormatting, thenFocus(clearSelectionFormatting)],
];

function thenFocus(run: (view: EditorView) => void) {
  return (view: EditorView) => {
    run(view);
    view.focus();
  };
}

/** The buttons that format the selected words. */
export function createFormattingButtons(view: EditorView): HTMLButtonElement[] {
  return FORMATS.map(([label, icon, run]) => {
    const button = createMenuButton({ label, icon, leaf: true });
    onActivate(button, () => run(view, button));
    return button;
  });
}

/** The whole menu of small editors, which hold a value rather than a note. */
export function buildFormattingToolbar(view: EditorView): TooltipView {
  const menu = buildElement(
    "div",
    {
      class: "kit-raised cm-selection-menu cm-selection-menu-formatting",
      role: "toolbar",
      "aria-label": "Text formatting",
    },
    createFormattingButtons(view),
  );
  wireSubmenus(menu);
  return selectionMenuTooltipView(menu);
}
