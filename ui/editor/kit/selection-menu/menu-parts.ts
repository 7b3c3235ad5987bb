import type { EditorState } from "@codemirror/state";
import { type EditorView, repositionTooltips, type TooltipView, type ViewUpdate } from "@codemirror/view";
import type { IconNode } from "lucide";
import { buildElement } from "../../../kit/build-element";
import { createIcon, type IconName } from "../../../kit/icons";
import { editorServices } from "../services";
import { editorSourceNoteId } from "../state-values";
import "./selection-menu.css";

/** Between the menu and the text that it belongs to. */
const OFFSET = { x: 0, y: 6 };

export function createMenuIcon(icon: IconName | IconNode): SVGSVGElement {
  const svg = createIcon(icon, 18);
  svg.classList.add("cm-sel-menu-icon");
  return svg;
}

/** A button of the menu's row. One that is no leaf opens a submenu. */
export function createMenuButton({
  label,
  icon,
  leaf = false,
}: {
  readonly label: string;
  readonly icon: IconName | IconNode;
  readonly leaf?: boolean;
}): HTMLButtonElement {
  return buildElement(
    "button",
    {
      type: "button",
      class: leaf ? "cm-sel-menu-btn cm-sel-menu-btn-leaf" : "cm-sel-menu-btn",
      "aria-label": label,
      title: label,
      ...(!leaf && { "aria-haspopup": "menu", "aria-expanded": "false" }),
    },
    createMenuIcon(icon),
  );
}

/** What a menu shows; what doesn't apply is left out. */
export type MenuParts = readonly (HTMLElement | null | undefined | false)[];

/** A button of the menu's row that acts itself. */
export function createMenuLeaf(label: string, icon: IconName | IconNode, run: () => unknown): HTMLElement {
  const button = createMenuButton({ label, icon, leaf: true });
  onActivate(button, run);
  return button;
}

/** A button of the menu's row with a submenu. */
export function createMenuGroup(label: string, icon: IconName | IconNode, items: MenuParts): HTMLElement {
  return buildElement(
    "div",
    { class: "cm-sel-menu-group" },
    createMenuButton({ label, icon }),
    createSubmenu(label, items),
  );
}

/** A line of a submenu, or of a menu that is a list. */
export function createMenuItem(label: string, run: () => unknown): HTMLButtonElement {
  const item = buildElement("button", { type: "button", class: "cm-sel-submenu-item", role: "menuitem", text: label });
  onActivate(item, run);
  return item;
}

/** A line that opens a submenu of its own. */
export function createSubmenuItem(label: string, items: MenuParts): HTMLElement {
  const button = buildElement("button", {
    type: "button",
    class: "cm-sel-submenu-item",
    role: "menuitem",
    "aria-haspopup": "menu",
    "aria-expanded": "false",
    text: label,
  });
  return buildElement("div", { class: "cm-sel-menu-group" }, button, createSubmenu(label, items));
}

function createSubmenu(label: string, items: MenuParts): HTMLElement {
  return buildElement("div", { class: "kit-raised cm-sel-submenu", role: "menu", "aria-label": label }, items);
}

export function createMenuSeparator(): HTMLElement {
  return buildElement("span", { class: "cm-sel-menu-separator", "aria-hidden": "true" });
}

/**
 * Runs an action on a press of the pointer, so that the text keeps its selection, and on Enter and Space. The click
 * that follows a press counts for nothing.
 */
export function onActivate(button: HTMLButtonElement, action: () => void): void {
  const run = (event: Event) => {
    event.preventDefault();
    if (!button.disabled) action();
  };
  button.addEventListener("mousedown", (event) => event.button === 0 && run(event));
  button.addEventListener("click", (event) => event.detail === 0 && run(event));
}

/** A finished menu as the editor shows it. */
export function selectionMenuTooltipView(
  dom: HTMLElement,
  { onSelectionChange }: { readonly onSelectionChange?: (state: EditorState) => void } = {},
): TooltipView {
  const releases: (() => void)[] = [];
  return {
    dom,
    offset: OFFSET,
    update({ selectionSet, state }: ViewUpdate) {
      if (selectionSet) onSelectionChange?.(state);
    },
    mount(view) {
      const leave = (event: KeyboardEvent) => {
        // The first Escape closes a submenu.
        if (event.key !== "Escape" || event.defaultPrevented) return;
        event.preventDefault();
        view.focus();
      };
      const listeners = new AbortController();
      const { signal } = listeners;
      dom.addEventListener("keydown", leave, { signal });
      // What an entry does begins in the text, and a dialog that it opens gives the keys back there.
      const act = ({ target }: Event) => {
        const isLeaf = target instanceof Element && target.closest("button:enabled:not([aria-haspopup])") !== null;
        if (isLeaf && dom.contains(document.activeElement)) view.focus();
      };
      for (const type of ["mousedown", "click"]) dom.addEventListener(type, act, { capture: true, signal });
      releases.push(trackMenuReposition(view), hideWithoutFocus(view, dom), () => listeners.abort());
      const hold = editorServices().holdActiveNoteOpen?.(view.dom, view.state.facet(editorSourceNoteId));
      if (hold) releases.push(hold);
    },
    destroy() {
      for (const release of releases.splice(0)) release();
    },
  };
}

/** A selection outlasts the focus, but its menu would lie over whatever the person goes on to. */
function hideWithoutFocus(view: EditorView, dom: HTMLElement): () => void {
  const listeners = new AbortController();
  const check = () =>
    setTimeout(() => {
      const focused = document.activeElement;
      const isNear = view.dom.contains(focused) || dom.contains(focused);
      dom.hidden = !isNear && !focused?.closest(".quimbel-color-picker");
    });
  for (const element of [view.dom, dom]) {
    element.addEventListener("focusin", check, { signal: listeners.signal });
    element.addEventListener("focusout", check, { signal: listeners.signal });
  }
  return () => listeners.abort();
}

/** Keeps the menu at its text when something around the editor scrolls. The answer ends that. */
export function trackMenuReposition(view: EditorView): () => void {
  const listeners = new AbortController();
  const options = { signal: listeners.signal, passive: true };
  let frame = 0;
  const follow = (event: Event) => {
    // A submenu that scrolls moves nothing.
    if (event.target instanceof Element && event.target.closest(".cm-selection-menu")) return;
    frame ||= requestAnimationFrame(() => {
      frame = 0;
      repositionTooltips(view);
    });
  };
  document.addEventListener("scroll", follow, { ...options, capture: true });
  window.addEventListener("resize", follow, options);
  window.visualViewport?.addEventListener("resize", follow, options);
  window.visualViewport?.addEventListener("scroll", follow, options);
  return () => {
    listeners.abort();
    cancelAnimationFrame(frame);
  };
}
