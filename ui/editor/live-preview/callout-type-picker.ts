/*
 * Opens a floating listbox beside a callout's icon and rewrites the type in the header line once
 * an item is chosen. Until then hovering and focusing change nothing but the drawn elements: a
 * preview recolours the lines and swaps the icon, and closing takes that back. The colours are
 * measured first, in the editor's own content, and serve both the items and the preview. A module
 * variable holds the open picker, so that opening a second one closes the first. Choosing closes
 * the picker before it reads the line afresh and dispatches the change.
 */
import type { EditorView } from "@codemirror/view";
import { buildElement } from "../../kit/build-element";
import { CALLOUT_TYPES, calloutIconSvg, calloutTypeChange, parseCalloutLine } from "../kit/markdown/callouts";
import { type EnclosingCallout, findEnclosingCallout } from "./callout-lines";
import "./callout-type-picker.css";

const COLUMNS = 3;
const MARGIN = 4;
const GAP = 6;

export interface CalloutTypePicker {
  readonly picker: HTMLElement;
  close(focusEditor?: boolean): void;
}

/**
 * Set at the end of opening. A picker that closes clears it if the variable still holds that
 * picker's own handle.
 */
let openPicker: CalloutTypePicker | null = null;

/** The colour of each type under the editor's theme. */
export function measureCalloutColors(view: EditorView): Map<string, string> {
  const colors = new Map<string, string>();
  for (const { type } of CALLOUT_TYPES) {
    const probe = buildElement("div", {
      class: `cm-line cm-callout-line cm-callout-${type}`,
      style: "position: absolute; visibility: hidden; pointer-events: none",
    });
    // The probe must stand inside the content element, where the theme's selectors for callout
    // lines match it. The computed style has to be read before the probe is removed, since a
    // detached element has none.
    view.contentDOM.append(probe);
    colors.set(type, getComputedStyle(probe).getPropertyValue("--cm-callout-color").trim());
    probe.remove();
  }
  return colors;
}

/** Shows a callout as if it were of another type. The text stays as it is. */
export function previewCalloutType(view: EditorView, callout: EnclosingCallout, currentType: string) {
  const lines: HTMLElement[] = [];
  let line = lineElementAt(view, callout.lineFrom);
  const icon = line?.querySelector<HTMLElement>(".cm-callout-icon") ?? null;
  // Kept so that clearing can put back the icon as it was drawn. While the caret is in the header
  // line no icon is drawn, and then the preview changes just the colour.
  const markup = icon?.innerHTML ?? "";
  while (line && view.posAtDOM(line) <= callout.to) {
    // A callout of another type nested in this one lacks the class, so its lines keep their own
    // colour.
    if (line.classList.contains(`cm-callout-${currentType}`)) lines.push(line);
    line = line.nextElementSibling as HTMLElement | null;
  }
  return {
    show(type: string, color: string | undefined) {
      for (const element of lines) {
        if (color) element.style.setProperty("--cm-callout-color", color);
        else element.style.removeProperty("--cm-callout-color");
      }
      if (icon) icon.innerHTML = calloutIconSvg(type);
    },
    clear() {
      for (const element of lines) element.style.removeProperty("--cm-callout-color");
      if (icon) icon.innerHTML = markup;
    },
  };
}

function lineElementAt(view: EditorView, position: number): HTMLElement | null {
  const { node } = view.domAtPos(position);
  return (node instanceof Element ? node : node.parentElement)?.closest<HTMLElement>(".cm-line") ?? null;
}

/** Lets the person choose the type of the callout whose header line begins at a position. */
export function openCalloutTypePicker(
  view: EditorView,
  headerLineStart: number,
  anchor: DOMRectReadOnly,
): CalloutTypePicker | null {
  // This must come before the new preview is made. Closing restores the icon, and otherwise the
  // markup saved as the original could be that of a type merely previewed.
  openPicker?.close();
  const callout = findEnclosingCallout(view.state, headerLineStart);
  // The position may lie in no callout, or in one that begins on an earlier line. Both give null,
  // and nothing is opened.
  if (callout?.lineFrom !== headerLineStart) return null;
  const currentType = callout.header.type;
  const colors = measureCalloutColors(view);
  const preview = previewCalloutType(view, callout, currentType);

  const items = CALLOUT_TYPES.map(({ type, label }) => {
    const icon = buildElement("span", { class: "cm-callout-picker-icon" });
    icon.innerHTML = calloutIconSvg(type);
    const item = buildElement(
      "button",
      {
        type: "button",
        class: "cm-callout-picker-item",
        role: "option",
        "aria-selected": String(type === currentType),
        "data-type": type,
        onPointerenter: () => preview.show(type, colors.get(type)),
        onFocus: () => preview.show(type, colors.get(type)),
        onClick: () => choose(type),
      },
      icon,
      label,
    );
    const color = colors.get(type);
    if (color) item.style.setProperty("--cm-callout-color", color);
    return item;
  });
  const picker = buildElement(
    "div",
    {
      class: "kit-raised cm-callout-picker",
      role: "listbox",
      "aria-label": "Callout type",
      onPointerleave: showFocused,
    },
    items,
  );

  function showFocused(): void {
    // When the pointer leaves, the preview goes back to the item that has the focus, which is the
    // one that Enter would choose.
    const focused = items.find((item) => item === document.activeElement);
    if (focused) preview.show(focused.dataset.type!, colors.get(focused.dataset.type!));
    else preview.clear();
  }

  function choose(type: string): void {
    close(false);
    if (!view.dom.isConnected) return;
    // The document may have changed while the picker was open. The position is clamped because
    // lineAt throws beyond the end, and the line has to parse as a callout header still.
    const line = view.state.doc.lineAt(Math.min(headerLineStart, view.state.doc.length));
    const change = parseCalloutLine(line.text) && calloutTypeChange(line.text, type);
    if (change) {
      // The change counts from the start of the line: 4 to 7 in a line that begins at 40 becomes
      // 44 to 47 in the document.
      const { from, to, insert } = change;
      view.dispatch({ changes: { from: line.from + from, to: line.from + to, insert }, userEvent: "input.format" });
    }
    view.focus();
  }

  const pressOutside = (event: Event) => {
    if (!picker.contains(event.target as Node)) close(false);
  };
  let isOpen = true;
  function close(focusEditor = true): void {
    if (!isOpen) return;
    isOpen = false;
    preview.clear();
    document.removeEventListener("pointerdown", pressOutside, true);
    picker.remove();
    if (openPicker === handle) openPicker = null;
    if (focusEditor && view.dom.isConnected) view.focus();
  }

  picker.addEventListener("keydown", (event) => {
    if (event.altKey || event.ctrlKey || event.metaKey) return;
    if (event.key === "Escape" || event.key === "Tab") close();
    else {
      const next = itemForKey(event.key, items);
      if (!next) return;
      next.focus();
    }
    event.preventDefault();
    event.stopPropagation();
  });
  // Listening in the capture phase notices a press even where a handler further in stops it. Such
  // a press closes without focusing the editor, so the focus can go where the person pressed.
  document.addEventListener("pointerdown", pressOutside, true);
  document.body.append(picker);
  // The picker has to be in the document by now, as its width and height would measure zero
  // before.
  place(picker, anchor);
  const handle = { picker, close };
  openPicker = handle;
  (items.find((item) => item.dataset.type === currentType) ?? items[0])?.focus();
  return handle;
}

function itemForKey(key: string, items: readonly HTMLElement[]): HTMLElement | undefined {
  const focused = items.indexOf(document.activeElement as HTMLElement);
  const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -COLUMNS, ArrowDown: COLUMNS }[key];
  if (step !== undefined) {
    // A step is clamped to the ends and doesn't wrap: with 10 items, ArrowDown from index 8 gives
    // 9, and ArrowUp from index 1 gives 0.
    return items[focused < 0 ? 0 : Math.max(0, Math.min(items.length - 1, focused + step))];
  }
  if (key === "Home") return items[0];
  if (key === "End") return items.at(-1);
  if (!/^\p{L}$/u.test(key)) return undefined;
  // The search begins behind the focused item and ends with that item itself, so pressing a letter
  // again goes round the labels that begin with it. With index 2 of 5 focused the order is 3, 4,
  // 0, 1, 2.
  const following = [...items.slice(focused + 1), ...items.slice(0, focused + 1)];
  return following.find((item) => item.textContent?.toLowerCase().startsWith(key.toLowerCase()));
}

function place(picker: HTMLElement, anchor: DOMRectReadOnly): void {
  if (window.matchMedia("(max-width: 600px)").matches) {
    picker.classList.add("cm-callout-picker--sheet");
    return;
  }
  const { offsetWidth, offsetHeight } = picker;
  const left = Math.max(MARGIN, Math.min(anchor.left, window.innerWidth - offsetWidth - MARGIN));
  const below = anchor.bottom + GAP;
  const fits = below + offsetHeight <= window.innerHeight - MARGIN;
  // In a window 600 high, a picker of 120 under an anchor from 480 to 500 would end at 626, past
  // the limit of 596. It goes above instead, at 480 - 6 - 120 = 354.
  const top = fits ? below : Math.max(MARGIN, anchor.top - GAP - offsetHeight);
  picker.style.left = `${left}px`;
  picker.style.top = `${top}px`;
}
