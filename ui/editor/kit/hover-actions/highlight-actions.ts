/*
 * Shows two buttons for the highlight under the pointer, one to recolour and one to remove it, and
 * hands the choice to the caller's callbacks without changing the document itself. The hover popup
 * holds the current highlight, whose range is read from its data attributes. The text in that
 * range is taken when a button is pressed and goes along as `expectedSource`, so that the caller
 * can tell whether it is still the same.
 */
import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import type { TextRange } from "../contracts/view-modes";
import { type HighlightColorPicker, openHighlightColorPicker } from "../highlights/color-picker";
import { normalizeHighlightColor } from "../markdown/highlight-markup";
import { installHoverPopup } from "./hover-popup";

/** A highlight on the screen, and the text that stood there when the person looked at it. */
export interface HighlightAction extends TextRange {
  readonly expectedSource: string;
  readonly highlight: HTMLElement;
}

export interface HighlightActionsOptions {
  /** The editor whose highlights these are. Those of editors inside it are not. */
  readonly getView: () => EditorView | null | undefined;
  readonly selector?: string;
  readonly onChange: (action: HighlightAction & { readonly color: string | null }) => void;
  readonly onRemove: (action: HighlightAction) => void;
}

/** Offers another colour, or none, for the highlight below the pointer. The answer takes that away. */
export function installHighlightActions(root: unknown, options: HighlightActionsOptions): () => void {
  if (!(root instanceof HTMLElement)) return () => {};
  const { selector = ".cm-highlight", getView } = options;
  let picker: HighlightColorPicker | null = null;

  const dot = buildElement("span", { class: "cm-highlight-actions__dot", "aria-hidden": "true" });
  // `changeColor` and `remove` are hoisted, and they use `popup` only at a click, when it has been
  // set.
  const colorButton = actionButton("cm-highlight-actions__color", "Change highlight colour", dot, changeColor);
  const clearButton = actionButton("cm-highlight-actions__clear", "Remove highlight", createIcon("close", 14), remove);
  const popup = installHoverPopup(root, {
    element: buildElement("div", { class: "cm-highlight-actions" }, colorButton, clearButton),
    // The picker hangs at the colour button inside the popup, so the popup has to know while it is
    // open.
    isInUse: () => picker !== null,
    findTarget(node) {
      const view = getView();
      const highlight = node.closest<HTMLElement>(selector);
      // The nearest editor has to be this one, which leaves out editors nested in it. Without a
      // view the right side is undefined, which equals neither an element nor null, so nothing
      // matches.
      const isOwn = highlight && root.contains(highlight) && highlight.closest(".cm-editor") === view?.dom;
      return isOwn && !view?.state.readOnly ? highlight : null;
    },
    onShow(highlight) {
      dot.style.background = normalizeHighlightColor(highlight.dataset.highlightColor) ?? "var(--color-mark)";
    },
  });

  function currentAction(): HighlightAction | null {
    const highlight = popup.current;
    const range = highlight && readHighlightRange(highlight);
    const state = getView()?.state;
    return range && state ? { ...range, expectedSource: state.sliceDoc(range.from, range.to), highlight } : null;
  }

  function changeColor(): void {
    const action = currentAction();
    if (!action) return;
    // This has to come before the new picker opens: the old one's `onClose` sets `picker` to null
    // and would otherwise wipe out the new one.
    picker?.close();
    picker = openHighlightColorPicker(colorButton, {
      initialColor: normalizeHighlightColor(action.highlight.dataset.highlightColor),
      allowDefault: true,
      restoreFocus: () => getView()?.focus(),
      // `action` was taken when the picker opened, so the colour goes to that highlight even if
      // the pointer has moved to another since.
      onSelect: (color) => options.onChange({ ...action, color }),
      onClose: () => {
        picker = null;
        popup.scheduleHide();
      },
    });
  }

  function remove(): void {
    const action = currentAction();
    if (action) options.onRemove(action);
    popup.hide();
  }

  return () => {
    // The picker goes first, because its `onClose` still calls the popup. A colour already picked
    // is reported even now.
    picker?.close();
    popup.destroy();
  };
}

/** Where a drawn highlight stands in its document. */
export function readHighlightRange({ dataset }: HTMLElement): TextRange | null {
  // `Number("")` is 0, so an empty attribute would pass for the start of the document; NaN makes
  // it fail the check below. The text "0" is truthy and stays a valid position.
  const from = Number(dataset.highlightFrom || Number.NaN);
  const to = Number(dataset.highlightTo || Number.NaN);
  return Number.isInteger(from) && Number.isInteger(to) && from >= 0 && to > from ? { from, to } : null;
}

function actionButton(className: string, label: string, content: Element, run: () => void): HTMLButtonElement {
  return buildElement(
    "button",
    {
      type: "button",
      class: className,
      title: label,
      "aria-label": label,
      // The editor keeps the focus.
      onPointerdown: (event: PointerEvent) => event.button === 0 && event.preventDefault(),
      onMousedown: (event: MouseEvent) => event.preventDefault(),
      onClick: (event: MouseEvent) => {
        event.preventDefault();
        // Handlers further up do not get to hear this click.
        event.stopPropagation();
        run();
      },
    },
    content,
  );
}
