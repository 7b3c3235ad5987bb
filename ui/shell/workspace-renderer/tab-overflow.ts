/*
 * Finds the tabs that are cut off at either end of a scrolling strip and offers a button for each
 * such side. A click scrolls to the nearest hidden tab; hovering with the mouse or pressing
 * ArrowDown lists them in a popover, where a choice goes to `activateLeaf`. Scrolling runs
 * `update`, which sets the buttons and then refreshes or closes the open menu. Tabs that are
 * added, removed or resized need not cause a scroll event, so the owner has to call `update` after
 * such changes.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { openPopover, type PopoverHandle } from "../../kit/popover";

/** Offsets closer than this are the same place: browsers round them. */
const THRESHOLD_PX = 2;
const OPEN_AFTER_MS = 200;
/**
 * Leaves time to move the pointer from the button into the popover, which stops the timer on
 * entry.
 */
const CLOSE_AFTER_MS = 250;

type Side = "left" | "right";

/** The two buttons at the ends of a tab strip, and the menu of the tabs that are out of sight there. */
export class TabOverflow {
  readonly left: HTMLButtonElement;
  readonly right: HTMLButtonElement;
  /**
   * `listed` holds the leaf ids in the menu, joined by commas, to tell cheaply whether the list
   * has changed.
   */
  private menu: { side: Side; popover: PopoverHandle; listed: string } | null = null;
  /**
   * Shared by the delayed opening and the delayed closing, so that starting one cancels the other.
   */
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly strip: HTMLElement,
    private readonly activateLeaf: (leafId: string) => void,
  ) {
    this.left = this.createTabScrollButton("left");
    this.right = this.createTabScrollButton("right");
    strip.addEventListener("scroll", () => this.update(), { passive: true });
  }

  /** Shows the buttons of the sides on which tabs are hidden. */
  update(): void {
    const { scrollLeft, scrollWidth, clientWidth } = this.strip;
    // The greatest possible `scrollLeft`. With 900 px of tabs in a 600 px strip it is 300; at 299
    // the right button is already hidden, since 299 is not below 298.
    const most = Math.max(0, scrollWidth - clientWidth);
    this.showButton("left", scrollLeft > THRESHOLD_PX);
    this.showButton("right", scrollLeft < most - THRESHOLD_PX);
    // Comes after the buttons are set, because it closes the menu of a side whose button is
    // disabled.
    this.refreshMenu();
  }

  /** Brings a tab fully into the strip's view. */
  reveal(tab: HTMLElement): void {
    const { scrollLeft, clientWidth } = this.strip;
    // `offsetLeft` counts from the offset parent, so comparing it with `scrollLeft` holds only
    // while the strip is that parent.
    const start = tab.offsetLeft;
    const end = start + tab.offsetWidth;
    // The start is tested first, so a tab that sticks out on both sides is aligned to its start. A
    // tab from 500 to 620 in a 400 px view at 0 scrolls to 220.
    if (start < scrollLeft) this.strip.scrollLeft = start;
    else if (end > scrollLeft + clientWidth) this.strip.scrollLeft = end - clientWidth;
  }

  close(): void {
    // Cancels a delayed opening as well, so no menu appears after a close.
    clearTimeout(this.timer);
    const { menu } = this;
    // Emptied before the popover closes, so whatever runs during the closing finds no menu here.
    this.menu = null;
    menu?.popover.close();
  }

  private createTabScrollButton(side: Side): HTMLButtonElement {
    return buildElement(
      "button",
      {
        type: "button",
        class: `ws-tab-scroll ws-tab-scroll-${side}`,
        "aria-label": `Scroll tabs ${side}`,
        "data-tooltip": side === "left" ? "Show previous tab" : "Show next tab",
        "aria-haspopup": "menu",
        "aria-expanded": "false",
        "aria-hidden": "true",
        tabindex: "-1",
        disabled: true,
        onClick: (event) => {
          event.stopPropagation();
          this.scrollToHiddenTab(side);
        },
        onPointerenter: (event) => {
          clearTimeout(this.timer);
          // A touch also fires `pointerenter`, but there a tap should only scroll.
          if (event.pointerType === "mouse") this.timer = setTimeout(() => this.openMenu(side), OPEN_AFTER_MS);
        },
        onPointerleave: () => this.closeSoon(),
        onKeydown: (event) => {
          if (event.key !== "ArrowDown") return;
          event.preventDefault();
          // Opens at once and not by the timer, so the items exist when the next line focuses the
          // first. A menu that is already open stays and just receives the focus.
          this.openMenu(side);
          this.items()[0]?.focus();
        },
      },
      createIcon(side === "left" ? "chevron-left" : "chevron-right", 14),
    );
  }

  private button(side: Side): HTMLButtonElement {
    return side === "left" ? this.left : this.right;
  }

  private showButton(side: Side, shown: boolean): void {
    const button = this.button(side);
    // `disabled` serves as the record of the current state, so an unchanged button isn't written
    // to.
    if (button.disabled === !shown) return;
    button.classList.toggle("ws-tab-scroll--visible", shown);
    button.disabled = !shown;
    button.tabIndex = shown ? 0 : -1;
    button.setAttribute("aria-hidden", String(!shown));
  }

  private hiddenTabs(side: Side): HTMLElement[] {
    const from = this.strip.scrollLeft;
    const to = from + this.strip.clientWidth;
    return [...this.strip.querySelectorAll<HTMLElement>(":scope > .ws-tab")].filter((tab) => {
      const start = tab.offsetLeft;
      // A tab that is partly cut off counts as hidden. In a view from 100 to 500, a tab from 480
      // to 540 is hidden on the right, as 540 is above 502.
      return side === "left" ? start < from - THRESHOLD_PX : start + tab.offsetWidth > to + THRESHOLD_PX;
    });
  }

  private scrollToHiddenTab(side: Side): void {
    const hidden = this.hiddenTabs(side);
    // The tabs come in document order, so the nearest hidden one is the last on the left and the
    // first on the right.
    const tab = side === "left" ? hidden.at(-1) : hidden[0];
    if (!tab) {
      this.update();
      return;
    }
    const start = tab.offsetLeft;
    // Aligns the tab with the edge it was cut off at: one from 480 to 540 in a 400 px view scrolls
    // to 140.
    const left = side === "left" ? start : start + tab.offsetWidth - this.strip.clientWidth;
    const calm = window.matchMedia("(prefers-reduced-motion: reduce)").matches;
    this.strip.scrollTo({ left, behavior: calm ? "instant" : "smooth" });
  }

  private openMenu(side: Side): void {
    // The popover can close by itself and leave `menu` set, hence the question to the popover.
    if (this.menu?.side === side && !this.menu.popover.isClosed()) return;
    this.close();
    const items = this.buildTabOverflowMenu(side);
    if (items.length === 0) return;
    const button = this.button(side);
    const { left, right, bottom } = button.getBoundingClientRect();
    const popover = openPopover(
      {
        anchor: { x: side === "left" ? left : right, y: bottom + 4 },
        align: side === "left" ? "start" : "end",
        label: `Tabs hidden to the ${side}`,
        role: "menu",
        class: "kit-menu ws-tab-overflow-menu",
        passive: true,
        onKey: (event) => this.handleTabOverflowMenuKey(event),
        // Also covers a popover that closes without `close` being called.
        onClose: () => button.setAttribute("aria-expanded", "false"),
      },
      ...items,
    );
    popover.element.addEventListener("pointerenter", () => clearTimeout(this.timer));
    popover.element.addEventListener("pointerleave", () => this.closeSoon());
    button.setAttribute("aria-expanded", "true");
    this.menu = { side, popover, listed: this.listHidden(side) };
  }

  private closeSoon(): void {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.close(), CLOSE_AFTER_MS);
  }

  private items(): HTMLElement[] {
    return [...(this.menu?.popover.element.querySelectorAll<HTMLElement>(".ws-tab-overflow-menu-item") ?? [])];
  }

  private listHidden(side: Side): string {
    return this.hiddenTabs(side)
      .map((tab) => tab.dataset.leafId)
      .join(",");
  }

  private buildTabOverflowMenu(side: Side): HTMLElement[] {
    return this.hiddenTabs(side).map((tab) => {
      const leafId = tab.dataset.leafId ?? "";
      const text = tab.querySelector(".ws-tab-label")?.textContent || "Untitled";
      // Cloned, because a node has one place in the document and the tab keeps its own icon.
      const icon = tab.querySelector(".ws-tab-type-icon")?.firstElementChild?.cloneNode(true);
      return buildElement(
        "button",
        {
          type: "button",
          class: "kit-menu-item ws-tab-overflow-menu-item",
          role: "menuitem",
          tabindex: "-1",
          "data-leaf-id": leafId,
          onClick: () => {
            this.close();
            this.activateLeaf(leafId);
          },
        },
        buildElement("span", { class: "kit-menu-mark ws-tab-overflow-menu-icon" }, icon),
        buildElement("span", { class: "kit-menu-label ws-tab-overflow-menu-label", text }),
      );
    });
  }

  /** An open menu follows the strip: other tabs may be out of sight by now. */
  private refreshMenu(): void {
    const { menu } = this;
    if (!menu) return;
    const listed = this.listHidden(menu.side);
    if (!listed || this.button(menu.side).disabled || menu.popover.isClosed()) this.close();
    // `close` above empties `this.menu`, which ends the refresh here. An unchanged list isn't
    // rebuilt, so an item in it keeps the focus.
    if (!this.menu || listed === menu.listed) return;
    menu.listed = listed;
    menu.popover.element.replaceChildren(...this.buildTabOverflowMenu(menu.side));
    menu.popover.reposition();
  }

  private handleTabOverflowMenuKey(event: KeyboardEvent): boolean {
    const items = this.items();
    // Is -1 while the focus is outside the menu; then Escape alone is handled and other keys pass
    // on.
    const at = items.indexOf(document.activeElement as HTMLElement);
    if (event.key === "Escape") {
      // Read before `close`, which forgets the side. The arrow keys below wrap round: `at(-1)` is
      // the last item.
      const side = this.menu?.side;
      this.close();
      // The pointer alone opens the menu too, while the focus is elsewhere.
      if (side && at >= 0) this.button(side).focus();
    } else if (at >= 0 && event.key === "ArrowDown") items[(at + 1) % items.length]?.focus();
    else if (at >= 0 && event.key === "ArrowUp") items.at(at - 1)?.focus();
    else return false;
    event.preventDefault();
    event.stopPropagation();
    return true;
  }
}
