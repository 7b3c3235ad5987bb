import type { Command, EditorView } from "@codemirror/view";
import {
  Ellipsis,
  Hash,
  type IconNode,
  IndentDecrease,
  IndentIncrease,
  Link,
  ListTodo,
  Pencil,
  Undo2,
  X,
} from "lucide";
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { indentSelection, outdentSelection } from "../kit/commands/indentation";
import { insertTagCommand, insertWikilinkCommand } from "../kit/commands/insertions";
import {
  COLLAPSED_CLASS,
  forgetCollapsedPlace,
  type Place,
  placeAccessoryBar,
  placePopover,
  roomBesideBar,
} from "./accessory-place";
import { deleteTouchedLines, toggleTaskLines } from "./line-commands";
import "./accessory-bar.css";

const DRAGGING_CLASS = "editor-mobile-accessory--dragging";
/** Fingers tremble. */
const DRAG_THRESHOLD = 6;
/** A touch on the text takes the focus away and gives it back, to bring the keyboard. */
const LEAVING_MS = 250;

const ICONS: Readonly<Record<string, IconNode>> = {
  undo: Undo2,
  task: ListTodo,
  tag: Hash,
  link: Link,
  deeper: IndentIncrease,
  higher: IndentDecrease,
  more: Ellipsis,
  expand: Pencil,
  collapse: X,
};

export interface AccessoryPopoverItem {
  readonly label: string;
  run(): void;
}

/** Bars are made as the last one was left. */
let isCollapsedByDefault = false;

interface Drag {
  readonly pointerId: number;
  readonly offset: Place;
  readonly start: Place;
  moved: boolean;
}

/** Shortcuts of the editor beside the text, for who has no keys to press with a letter. */
export class AccessoryBar {
  private readonly toggle = accessoryButton(accessoryIcon("collapse"), "", () => this.pressToggle());
  private readonly element: HTMLElement;
  private popover: { readonly element: HTMLElement; readonly button: HTMLElement } | null = null;
  private drag: Drag | null = null;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly listening = new AbortController();

  constructor(private readonly view: EditorView) {
    const run = (command: Command) => () => void command(view);
    const more: readonly AccessoryPopoverItem[] = [
      { label: "Redo", run: run(askFor("historyRedo")) },
      { label: "Delete line", run: run(deleteTouchedLines) },
    ];
    this.element = buildElement(
      "div",
      { class: "editor-mobile-accessory", role: "toolbar", "aria-label": "Editor shortcuts" },
      this.toggle,
      accessoryButton(accessoryIcon("undo"), "Undo", run(askFor("historyUndo"))),
      accessoryButton(accessoryIcon("task"), "Task", run(toggleTaskLines)),
      accessoryButton(accessoryIcon("link"), "Link to a note", run(insertWikilinkCommand)),
      accessoryButton(accessoryIcon("tag"), "Tag", run(insertTagCommand)),
      accessoryButton(accessoryIcon("deeper"), "Indent", run(indentSelection)),
      accessoryButton(accessoryIcon("higher"), "Outdent", run(outdentSelection)),
      accessoryButton(accessoryIcon("more"), "More", (button) => this.toggleAccessoryPopover(button, more)),
    );
    this.toggle.addEventListener("pointerdown", (event) => this.startDrag(event));
    const { signal } = this.listening;
    for (const type of ["resize", "scroll"]) {
      window.visualViewport?.addEventListener(type, () => this.element.isConnected && this.place(null), { signal });
    }
    if (view.hasFocus && !view.state.readOnly) this.follow(true);
  }

  /** Shows the bar while its editor is written in. */
  follow(isWriting: boolean): void {
    clearTimeout(this.timer);
    if (!isWriting) {
      this.timer = setTimeout(() => this.leave(), LEAVING_MS);
    } else if (!this.element.isConnected) {
      document.body.append(this.element);
      this.show(isCollapsedByDefault);
    }
  }

  private leave(): void {
    this.closePopover();
    this.element.remove();
    this.makeRoom();
  }

  /** Keeps the lines clear of a bar that stands at the edge; one that was dragged into the text is wanted there. */
  private makeRoom(): void {
    const { dom } = this.view;
    const isOpen = this.element.isConnected && !this.element.classList.contains(COLLAPSED_CLASS);
    const room = isOpen ? roomBesideBar(this.element, dom) : 0;
    const padding = room > 0 ? `${Math.ceil(room)}px` : "";
    if (dom.style.paddingRight === padding) return;
    dom.style.paddingRight = padding;
    this.view.requestMeasure();
  }

  destroy(): void {
    clearTimeout(this.timer);
    this.listening.abort();
    this.leave();
  }

  setAccessoryCollapsed(collapsed: boolean): void {
    isCollapsedByDefault = collapsed;
    if (collapsed) forgetCollapsedPlace();
    this.show(collapsed);
  }

  private show(collapsed: boolean): void {
    this.element.classList.toggle(COLLAPSED_CLASS, collapsed);
    for (const button of this.element.querySelectorAll("button")) button.hidden = collapsed && button !== this.toggle;
    const label = collapsed ? "Expand editor shortcuts" : "Collapse editor shortcuts";
    this.toggle.replaceChildren(accessoryIcon(collapsed ? "expand" : "collapse"));
    this.toggle.ariaLabel = label;
    this.toggle.title = `${label}; drag to move`;
    this.toggle.ariaExpanded = String(!collapsed);
    this.closePopover();
    this.place(null);
  }

  /** Opens the menu of a button, or closes it when it is open. */
  toggleAccessoryPopover(
    button: HTMLElement,
    items: readonly (AccessoryPopoverItem | "separator")[],
    extraItems: readonly (AccessoryPopoverItem | "separator")[] = [],
  ): void {
    const isOpen = this.popover?.button === button;
    this.closePopover();
    if (isOpen) return;
    const element = buildElement(
      "div",
      { class: "editor-mobile-popover", role: "menu" },
      [...items, ...extraItems].map((item) =>
        item === "separator"
          ? buildElement("div", { class: "editor-mobile-popover-separator", role: "separator" })
          : quietButton({ class: "editor-mobile-popover-item", role: "menuitem", text: item.label }, () => {
              this.closePopover();
              item.run();
            }),
      ),
    );
    document.body.append(element);
    this.popover = { element, button };
    button.ariaExpanded = "true";
    placePopover(element, button);
  }

  private closePopover(): void {
    this.popover?.element.remove();
    if (this.popover) this.popover.button.ariaExpanded = "false";
    this.popover = null;
  }

  private place(wanted: Place | null): Place {
    const place = placeAccessoryBar(this.element, wanted);
    if (this.popover) placePopover(this.popover.element, this.popover.button);
    this.makeRoom();
    return place;
  }

  private pressToggle(): void {
    // The press that ends a drag.
    if (this.drag?.moved) this.drag = null;
    else this.setAccessoryCollapsed(!this.element.classList.contains(COLLAPSED_CLASS));
  }

  private startDrag(event: PointerEvent): void {
    if (event.pointerType === "mouse" && event.button !== 0) return;
    clearTimeout(this.timer);
    this.closePopover();
    const { x, y } = this.place(null);
    const { pointerId, clientX, clientY } = event;
    const drag: Drag = {
      pointerId,
      offset: { x: clientX - x, y: clientY - y },
      start: { x: clientX, y: clientY },
      moved: false,
    };
    this.drag = drag;
    this.element.classList.add(DRAGGING_CLASS);
    this.toggle.setPointerCapture?.(pointerId);
    const dragging = new AbortController();
    const { signal } = dragging;
    const move = (moved: PointerEvent) => {
      if (moved.pointerId !== pointerId) return;
      drag.moved ||= Math.hypot(moved.clientX - drag.start.x, moved.clientY - drag.start.y) > DRAG_THRESHOLD;
      if (!drag.moved) return;
      moved.preventDefault();
      this.place({ x: moved.clientX - drag.offset.x, y: moved.clientY - drag.offset.y });
    };
    const end = (ended: PointerEvent) => {
      if (ended.pointerId !== pointerId) return;
      dragging.abort();
      this.element.classList.remove(DRAGGING_CLASS);
      this.follow(this.view.hasFocus);
    };
    window.addEventListener("pointermove", move, { passive: false, signal });
    for (const type of ["pointerup", "pointercancel"] as const) {
      window.addEventListener(type, end, { capture: true, signal });
    }
  }
}

/** Asks as the system's menus do: texts that several editors share have a history of their own. */
function askFor(inputType: "historyUndo" | "historyRedo"): Command {
  return ({ contentDOM }) =>
    !contentDOM.dispatchEvent(new InputEvent("beforeinput", { inputType, bubbles: true, cancelable: true }));
}

/** A button that leaves the focus, and with it the keyboard on the screen, where it is. */
export function accessoryButton(
  content: string | Node,
  label: string,
  action: (button: HTMLButtonElement) => void,
): HTMLButtonElement {
  const attributes = { class: "editor-mobile-accessory-btn", "aria-label": label, title: label };
  const button = quietButton(attributes, action);
  button.append(content);
  return button;
}

function quietButton(attributes: object, action: (button: HTMLButtonElement) => void): HTMLButtonElement {
  const stay = (event: Event) => event.preventDefault();
  const button = buildElement("button", { type: "button", ...attributes, onPointerdown: stay, onMousedown: stay });
  button.addEventListener("click", (event) => {
    event.preventDefault();
    event.stopPropagation();
    action(button);
  });
  return button;
}

/** An empty drawing for a name that has none. */
export function accessoryIcon(name: string): SVGSVGElement {
  const icon = createIcon(ICONS[name] ?? [], 20);
  icon.classList.add("editor-mobile-accessory-icon");
  return icon;
}
