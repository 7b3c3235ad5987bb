/*
 * Puts a tabbed panel into an aside and looks after its width and whether it is open. Choosing a
 * tab goes through the tabbed panel, which empties the content and calls back, and the ports then
 * clear the former tab and fill the new one. Closing clears and empties the content, so opening
 * again has to fill it. A width from the features, the arrow keys or a drag is clamped before it
 * is kept.
 */
import { buildElement } from "../../kit/build-element";
import type { PaneFeatures, SideTab } from "./contracts";
import { createTabbedPanel, type TabbedPanel } from "./tabbed-panel";

const MIN_WIDTH = 180;
const MAX_WIDTH = 500;
const DEFAULT_WIDTH = 260;
const KEY_STEP = 16;

const LABELS: Readonly<Record<SideTab, string>> = {
  toc: "Contents",
  properties: "Properties",
  backlinks: "Backlinks",
};

/** The panel beside the text, with its tabs. */
export class SidePanel {
  readonly element = buildElement("aside", { class: "editor-pane-side", "aria-label": "About this note" });
  readonly tabIds: readonly SideTab[];
  private readonly tabs: TabbedPanel<SideTab>;
  /**
   * Stays null when the panel can't be resized, and applyWidth then has no handle on which to
   * announce the width.
   */
  private readonly handle: HTMLElement | null = null;
  private width: number;
  private isOpened = false;

  constructor(
    features: PaneFeatures,
    private readonly ports: {
      /** Fills a tab that came into view. */
      readonly fillTab: (id: SideTab, contentEl: HTMLElement) => void;
      readonly clearTab: () => void;
      readonly onToggle: (open: boolean) => void;
    },
  ) {
    this.tabIds = features.sidePanelTabs ?? ["toc", "properties", "backlinks"];
    this.width = clampWidth(features.sidePanelWidth ?? DEFAULT_WIDTH);
    const inner = buildElement("div", { class: "editor-pane-side-inner" });
    this.element.append(inner);
    this.tabs = createTabbedPanel({
      el: inner,
      tabs: this.tabIds.map((id) => ({ id, label: LABELS[id] })),
      defaultTab: features.sidePanelDefaultTab,
      // What nobody sees is not drawn.
      autoRender: false,
      onSwitch: (id, contentEl) => {
        // Clearing comes first, or it would undo what was just filled in for the new tab.
        ports.clearTab();
        ports.fillTab(id, contentEl);
      },
    });
    if (features.sidePanelResizable) {
      this.handle = this.buildHandle();
      this.element.append(this.handle);
    }
  }

  get isOpen(): boolean {
    return this.isOpened;
  }

  get activeTab(): SideTab | null {
    // The tabbed panel remembers its tab while this one is closed, so being open has to be asked
    // for separately.
    return this.isOpened ? (this.tabs.getActiveTab() ?? null) : null;
  }

  open(tab: SideTab | undefined = this.tabs.getActiveTab()): void {
    // Has to be worked out before isOpened changes. A tab already in view isn't filled again, but
    // after a close the same tab is, since its content was emptied.
    const isShown = this.isOpened && this.tabs.getActiveTab() === tab;
    this.isOpened = true;
    this.element.classList.add("editor-pane-side--open");
    this.applyWidth();
    if (tab && !isShown) this.tabs.switchTo(tab);
    // Told on each call, even if the panel was open before.
    this.ports.onToggle(true);
  }

  close(): void {
    this.isOpened = false;
    this.element.classList.remove("editor-pane-side--open");
    // The inline widths would stay on the element after the class is gone. The number itself
    // remains in this.width for the next opening.
    this.element.style.removeProperty("width");
    this.element.style.removeProperty("min-width");
    this.ports.clearTab();
    this.tabs.contentEl.replaceChildren();
    this.ports.onToggle(false);
  }

  getWidth(): number {
    return this.width;
  }

  destroy(): void {
    this.ports.clearTab();
    this.tabs.destroy();
  }

  private setWidth(width: number): void {
    this.width = clampWidth(width);
    this.applyWidth();
  }

  private applyWidth(): void {
    this.handle?.setAttribute("aria-valuenow", String(this.width));
    this.element.style.width = `${this.width}px`;
    this.element.style.minWidth = `${this.width}px`;
  }

  private buildHandle(): HTMLElement {
    const handle = buildElement("div", {
      class: "editor-pane-side-resize",
      role: "separator",
      tabindex: 0,
      "aria-orientation": "vertical",
      "aria-label": "Width of the side panel",
      "aria-valuemin": MIN_WIDTH,
      "aria-valuemax": MAX_WIDTH,
      "aria-valuenow": this.width,
      onKeydown: (event: KeyboardEvent) => {
        // Other keys find no step and keep their usual effect. From 260, ArrowRight gives 276;
        // from 490 it gives 506, which is clamped to 500.
        const step = { ArrowLeft: -KEY_STEP, ArrowRight: KEY_STEP }[event.key];
        if (!step) return;
        event.preventDefault();
        this.setWidth(this.width + step);
      },
    });
    handle.addEventListener("pointerdown", (start) => {
      // Button 0 is the main mouse button, or the touch of a finger or pen; the others start no
      // drag.
      if (start.button > 0) return;
      start.preventDefault();
      const startWidth = this.width;
      // A second finger has an id of its own, and may neither move nor end this drag.
      const isSame = ({ pointerId }: PointerEvent) => pointerId === start.pointerId;
      const move = (event: PointerEvent) => {
        // Measured from where the drag began, not from the last move, so going past a limit adds
        // up to nothing. A drag begun at 260 and x 400 gives 310 at x 450, and 500 at x 700.
        if (isSame(event)) this.setWidth(startWidth + event.clientX - start.clientX);
      };
      const end = (event: PointerEvent) => {
        if (!isSame(event)) return;
        this.element.classList.remove("editor-pane-side--resizing");
        if (handle.hasPointerCapture?.(start.pointerId)) handle.releasePointerCapture(start.pointerId);
        handle.removeEventListener("pointermove", move);
        handle.removeEventListener("pointerup", end);
        handle.removeEventListener("pointercancel", end);
      };
      this.element.classList.add("editor-pane-side--resizing");
      // Capture keeps the moves and the release coming to the handle when the pointer has left it.
      // The optional call allows for a DOM that lacks it.
      handle.setPointerCapture?.(start.pointerId);
      handle.addEventListener("pointermove", move);
      handle.addEventListener("pointerup", end);
      handle.addEventListener("pointercancel", end);
    });
    return handle;
  }
}

function clampWidth(width: number): number {
  return Math.max(MIN_WIDTH, Math.min(MAX_WIDTH, width));
}
