import { buildElement } from "../../../kit/build-element";
import { enhanceColorInput } from "../../properties/color-picker";
import { normalizeHighlightColor } from "../markdown/highlight-markup";

/** What the picker hangs at: an element, or a place in the text. */
export interface PickerAnchor {
  readonly isConnected: boolean;
  getBoundingClientRect(): DOMRect;
  focus(options?: FocusOptions): void;
}

export interface HighlightColorPickerOptions {
  /** Hears the choice once, when the picker closes. Null is the default highlight. */
  readonly onSelect: (color: string | null) => void;
  readonly onClose?: () => void;
  readonly initialColor?: string | null;
  readonly restoreFocus?: () => void;
  /** Offers the highlight without a colour of its own. */
  readonly allowDefault?: boolean;
}

export interface HighlightColorPicker {
  close(restoreFocus?: boolean): void;
}

const DEFAULT_COLOR = "#ffe000";
const READY_COLORS = ".quimbel-color-picker__swatch, .quimbel-color-picker__result, .quimbel-color-picker__search";

/** Lets the person choose the colour of a highlight. Escape leaves it as it was. */
export function openHighlightColorPicker(
  anchor: PickerAnchor,
  options: HighlightColorPickerOptions,
): HighlightColorPicker {
  const initial = normalizeHighlightColor(options.initialColor ?? null);
  let color = initial;
  let hasChanged = false;
  let isCancelled = false;
  let hasEnded = false;

  const input = buildElement("input", {
    type: "color",
    "aria-label": "Choose highlight colour",
    value: initial ?? DEFAULT_COLOR,
    style: "position: fixed; left: -10000px; top: 0; width: 1px; height: 1px; opacity: 0; pointer-events: none",
  });
  document.body.append(input);

  // The picker goes back to the first colour at the same key; this is to be known before.
  const noteEscape = (event: KeyboardEvent) => {
    if (event.key === "Escape") isCancelled = true;
  };
  window.addEventListener("keydown", noteEscape, true);
  input.addEventListener("input", () => {
    const picked = normalizeHighlightColor(input.value);
    if (picked === null) return;
    color = picked;
    hasChanged = picked !== initial;
  });
  // A ready colour is a whole answer; on the scales one goes on looking.
  input.addEventListener("change", () => {
    if (document.activeElement?.matches(READY_COLORS)) close(true);
  });
  input.addEventListener("quimbel:color-picker-close", end);
  const detach = enhanceColorInput(input, {
    // The picker asks an anchor for nothing but its place.
    getAnchor: () => anchor as unknown as Element,
    ...(options.allowDefault && {
      clearLabel: "Default highlight",
      onClear: () => {
        color = null;
        hasChanged = true;
        close(true);
      },
    }),
  });
  input.click();

  function end(): void {
    if (hasEnded) return;
    hasEnded = true;
    window.removeEventListener("keydown", noteEscape, true);
    detach();
    input.remove();
    if (hasChanged && !isCancelled) options.onSelect(color);
    options.onClose?.();
  }

  function close(restoreFocus = false): void {
    if (hasEnded) return;
    detach();
    end();
    if (!restoreFocus) return;
    if (options.restoreFocus) options.restoreFocus();
    else if (anchor.isConnected) anchor.focus();
  }

  return { close };
}
