/*
 * Builds the elements of one tab once and writes later changes into them. The handlers read the
 * leaf, index, group id and path from fields that `update` sets, so they needn't be bound again;
 * until the first `update` the index and the group id are mere placeholders. What the user does
 * goes out through the ports to the gestures, the drag and the path popover. The view doesn't
 * change the layout itself, but shows what the next `update` brings.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { SECOND_PRESS } from "../../kit/second-press";
import type { LayoutLeaf } from "../../records/workspace/layout";
import type { WorkspaceGestures } from "./gestures";
import type { TabDrag } from "./tab-drag";
import type { TabLook } from "./tab-look";
import type { TabPathPopover } from "./tab-path-popover";

export interface TabViewPorts {
  readonly gestures: WorkspaceGestures;
  readonly drag: TabDrag;
  readonly pathPopover: TabPathPopover;
}

/** One tab of a tab bar. It is updated in place, so that a hover, a drag or the focus survives every change. */
export class TabView {
  readonly element: HTMLElement;
  private readonly activateButton: HTMLButtonElement;
  private readonly icon = buildElement("span", { class: "ws-tab-type-icon" });
  private readonly label = buildElement("span", { class: "ws-tab-label" });
  private readonly endButton: HTMLButtonElement;
  private leaf: LayoutLeaf;
  private index = 0;
  private groupId = "";
  private path: string | null = null;
  /**
   * The last drawn icon, kept as a key so that the nodes needn't be compared.
   */
  private iconKey = "";
  /**
   * Null is neither pinned nor loose, so the first `update` is sure to draw the end button.
   */
  private pinned: boolean | null = null;

  constructor(
    leaf: LayoutLeaf,
    private readonly ports: TabViewPorts,
  ) {
    const { gestures, drag, pathPopover } = ports;
    this.leaf = leaf;
    // The element ids are set from `leaf.id` here and not written again, so a view has to stay
    // with the same leaf id for life. A click on this button, also one made by keyboard, bubbles
    // to the outer element, which enters the tab.
    this.activateButton = buildElement(
      "button",
      {
        type: "button",
        id: `ws-tab-${leaf.id}`,
        class: "ws-tab-activate",
        role: "tab",
        onKeydown: (event) => this.handleKey(event),
        onFocus: () => {
          // Focus that came by keyboard shows the path at once, whereas a mouse has to rest on the
          // tab first.
          if (this.activateButton.matches(":focus-visible")) pathPopover.show(this.element, this.path);
        },
        onBlur: (event) => pathPopover.leave(event.relatedTarget),
      },
      this.icon,
      this.label,
    );
    this.endButton = buildElement("button", {
      type: "button",
      onClick: (event) => {
        // Without this the click would reach the outer element and enter the tab that is being
        // closed or unpinned.
        event.stopPropagation();
        if (this.leaf.pinned) gestures.togglePin(this.leaf.id);
        else gestures.closeTabs([this.leaf.id]);
      },
    });
    this.element = buildElement(
      "div",
      {
        class: "ws-tab",
        role: "presentation",
        draggable: "true",
        "data-leaf-id": leaf.id,
        onClick: () => gestures.enterTab(this.groupId, this.index),
        // Whoever writes in a page writes on there after the menu.
        onMousedown: (event) => event.button === 2 && event.preventDefault(),
        onContextmenu: (event) => {
          event.preventDefault();
          gestures.openTabMenu({ x: event.clientX, y: event.clientY }, this.leaf.id, this.groupId);
        },
        onPointerenter: (event) => {
          // Passes a function, so that the path is read when the popover opens and not when the
          // pointer arrives.
          if (event.pointerType === "mouse") pathPopover.showSoon(this.element, () => this.path);
        },
        onPointerleave: () => pathPopover.hideSoon(),
        onDragstart: (event) => {
          pathPopover.hide();
          drag.startTab(event, this.element, this.leaf.id);
        },
        onDragend: () => drag.end(),
        onDragover: (event) => drag.overTab(event, this.element),
        // Clears the marks of the drop position when the drag moves on without a drop.
        onDragleave: () => this.element.classList.remove("ws-drop-before", "ws-drop-after"),
        onDrop: (event) => drag.dropOnTab(event, this.element, this.leaf.id, this.groupId, this.index),
      },
      this.activateButton,
      this.endButton,
    );
  }

  /**
   * Takes the leaf, its place and its look together, and can be called often: the label, icon and
   * end button are redrawn only when they differ.
   */
  update(leaf: LayoutLeaf, place: { index: number; groupId: string; visible: boolean }, look: TabLook): void {
    this.leaf = leaf;
    this.index = place.index;
    this.groupId = place.groupId;
    if (this.path !== look.path) {
      this.path = look.path;
      // Needed because an open popover would go on showing the old path.
      this.ports.pathPopover.follow(this.element, look.path);
    }
    const { element, activateButton: button, endButton } = this;
    element.classList.toggle("ws-tab-active", place.visible);
    element.classList.toggle("ws-tab-pinned", leaf.pinned === true);
    // The path under the tab says more than its own text would.
    if (look.path) element.removeAttribute("data-tooltip");
    else setAttribute(element, "data-tooltip", look.text);
    setAttribute(button, "aria-label", look.text);
    setAttribute(button, "aria-selected", String(place.visible));
    // Only the visible tab can be reached with the Tab key; the arrow keys lead to the others.
    button.tabIndex = endButton.tabIndex = place.visible ? 0 : -1;
    if (this.label.textContent !== look.text) this.label.textContent = look.text;
    if (this.iconKey !== look.iconKey) {
      this.iconKey = look.iconKey;
      this.icon.replaceChildren(look.createIcon());
    }
    // `pinned` may be undefined on a leaf, so it is compared with true to get a plain boolean.
    if (this.pinned !== (leaf.pinned === true)) {
      this.pinned = leaf.pinned === true;
      // Replaces the whole class list, so a class added to this button elsewhere would be lost on
      // pinning.
      endButton.className = this.pinned ? "ws-tab-pin-icon ws-tab-pin-icon--active" : "ws-tab-close";
      endButton.replaceChildren(createIcon(this.pinned ? "pin" : "close", 12));
      endButton.setAttribute(SECOND_PRESS, "next");
    }
    setAttribute(endButton, "aria-label", `${this.pinned ? "Unpin" : "Close"} ${look.text}`);
    endButton.dataset.tooltip = this.pinned ? "Unpin tab" : "Close tab";
  }

  get tabId(): string {
    // The id of the button with the role "tab", which is the leaf id with "ws-tab-" in front.
    return this.activateButton.id;
  }

  focus(): void {
    // Keeps the browser from scrolling the strip or the panes around it to the button.
    this.activateButton.focus({ preventScroll: true });
  }

  private handleKey(event: KeyboardEvent): void {
    // Combinations with these keys are left to shortcuts.
    if (event.ctrlKey || event.metaKey || event.altKey) return;
    const strip = this.element.parentElement;
    const tabs = [...(strip?.querySelectorAll<HTMLElement>(":scope > .ws-tab") ?? [])];
    const steps: Record<string, number> = {
      ArrowLeft: this.index - 1,
      ArrowRight: this.index + 1,
      Home: 0,
      End: tabs.length - 1,
    };
    const step = steps[event.key];
    // ArrowDown has no entry in `steps`, so the next line ends the handling whether or not a
    // popover took the focus.
    if (event.key === "ArrowDown" && this.ports.pathPopover.focusFirst(this.element)) event.preventDefault();
    if (step === undefined || tabs.length === 0) return;
    event.preventDefault();
    // Wraps round at both ends. With three tabs, ArrowLeft on the first gives (-1 + 3) % 3 = 2,
    // and ArrowRight on the last gives (3 + 3) % 3 = 0.
    const target = (step + tabs.length) % tabs.length;
    this.ports.gestures.activateTab(this.groupId, target);
    // Focus by script also works on a button whose `tabIndex` is -1, so this doesn't depend on the
    // target having been updated yet.
    tabs[target]?.querySelector<HTMLElement>(".ws-tab-activate")?.focus();
  }
}

/** Writes only what changed: an attribute that is set again still wakes observers and screen readers. */
export function setAttribute(element: Element, name: string, value: string): void {
  if (element.getAttribute(name) !== value) element.setAttribute(name, value);
}
