import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { canTakeFocus, focusableElements } from "../../kit/focus";
import { joinTabStops } from "../../kit/joined-stops";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import "./side-panel.css";

/** In a narrower window a docked list would leave too little of the text. */
const WIDE_ENOUGH = "(min-width: 50rem)";
/** Presses on these belong to the panel, though they are outside of it. */
const KEEPS_OPEN = '#icon-sidebar, .kit-popover, [data-quimbel-dialog="true"], .quimbel-toast';

export interface SidePanelOptions {
  /** Of the element; also names what is kept on the device, and the class of the page while it is pinned. */
  readonly id: string;
  readonly title: string;
  readonly pinLabel: string;
  readonly unpinLabel: string;
  readonly buttons?: readonly HTMLElement[];
  /** Finds what is listed, among the list's buttons. */
  readonly entries?: string;
  /** Before the panel comes into view. */
  readonly onOpen?: () => void;
  /** Tells that it was opened, closed or pinned. */
  readonly onToggled: () => void;
  readonly store?: DeviceStore;
}

/** A list beside the icons: over the workspace until the next press beside it, or pinned below the file panel. */
export class SidePanel {
  readonly element: HTMLElement;
  readonly list = buildElement("div", { class: "side-panel-list" });
  private readonly pinButton: HTMLButtonElement;
  private readonly store: DeviceStore;
  private readonly isWide = matchMedia(WIDE_ENOUGH);
  private isPinned: boolean;
  /** Shown over the workspace. */
  private isOver = false;

  constructor(private readonly options: SidePanelOptions) {
    const { id, title, buttons = [] } = options;
    this.store = options.store ?? localStorage;
    this.isPinned = readDeviceKey(this.store, this.pinnedKey) === "1";
    this.pinButton = createIconButton({
      label: options.pinLabel,
      icon: "pin",
      pressed: false,
      onClick: () => this.setPinned(!this.isPinned),
      attributes: { id: `${id}-pin` },
    });
    this.element = buildElement(
      "aside",
      { id, class: "side-panel", "aria-label": title, onKeydown: (event) => this.keyPressed(event) },
      buildElement(
        "div",
        { class: "fp-header" },
        buildElement("h2", { class: "side-panel-title", text: title }),
        buttons,
        this.pinButton,
      ),
      this.list,
    );
    document.addEventListener("pointerdown", ({ target }) => {
      if (target instanceof Element && (this.element.contains(target) || target.closest(KEEPS_OPEN))) return;
      this.closeTemporary();
    });
    joinTabStops(this.list, "button", options.entries);
    this.isWide.addEventListener("change", () => this.apply());
    if (this.isPinned) options.onOpen?.();
    this.apply();
  }

  get isOpen(): boolean {
    return this.isOver || this.isDocked;
  }

  get isDocked(): boolean {
    return this.isPinned && this.isWide.matches;
  }

  /** What its icon does. */
  toggle(): void {
    if (this.isDocked) this.setPinned(false);
    else if (this.isOver) this.closeTemporary();
    else {
      this.options.onOpen?.();
      this.isOver = true;
      this.apply();
      // The list is drawn a moment later.
      queueMicrotask(() => {
        const { entries = "button" } = this.options;
        const [stop] = focusableElements(this.list);
        const entry = stop?.matches(entries) ? stop : [...this.list.querySelectorAll(entries)].find(canTakeFocus);
        ((entry as HTMLElement | undefined) ?? stop ?? this.pinButton).focus();
      });
    }
  }

  closeTemporary(): void {
    if (!this.isOver) return;
    const hadFocus = this.element.contains(document.activeElement);
    this.isOver = false;
    this.apply();
    const page = this.options.id.replace("-panel", "");
    if (hadFocus) document.querySelector<HTMLElement>(`#icon-sidebar [data-nav="${page}"]`)?.focus();
  }

  setPinned(isPinned: boolean): void {
    if (isPinned && !this.isOpen) this.options.onOpen?.();
    this.isPinned = isPinned;
    this.isOver = isPinned && !this.isWide.matches;
    writeDeviceKey(this.store, this.pinnedKey, isPinned ? "1" : "0");
    this.apply();
  }

  private get pinnedKey(): string {
    return `${this.options.id}-pinned`;
  }

  private apply(): void {
    const { element, pinButton, isPinned, isDocked, isOpen } = this;
    const { id, pinLabel, unpinLabel, onToggled } = this.options;
    document.body.classList.toggle(`${id}-pinned`, isDocked);
    element.classList.toggle("open", isOpen);
    element.classList.toggle("side-panel--docked", isDocked);
    element.toggleAttribute("inert", !isOpen);
    if (isOpen) element.removeAttribute("aria-hidden");
    else element.setAttribute("aria-hidden", "true");
    const label = isPinned ? unpinLabel : pinLabel;
    pinButton.classList.toggle("active", isPinned);
    pinButton.setAttribute("aria-pressed", String(isPinned));
    pinButton.setAttribute("aria-label", label);
    pinButton.dataset.tooltip = label;
    onToggled();
  }

  private keyPressed(event: KeyboardEvent): void {
    if (event.key !== "Escape" || event.defaultPrevented || !this.isOver) return;
    event.preventDefault();
    this.closeTemporary();
  }
}
