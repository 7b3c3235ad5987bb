/*
 * Builds one pane and brings it in line with the layout at each `update`. Tab views are kept by
 * leaf id and reused, and both tabs and page containers are put in order without touching those
 * that stand right. Tabs that left the group go at once, but their pages stay until
 * `removeStalePages`, which has to run after every group was updated, so that another group can
 * take a page over while it is still in the document. Clicks and drags are not acted on here: they
 * go to the gestures and the drag object from the ports, and their outcome comes back with a later
 * `update`.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import type { LayoutTabGroup } from "../../records/workspace/layout";
import { visibleLeaf } from "../../records/workspace/layout-tree";
import type { MaximizeButton } from "./gestures";
import { placeElements, removeStale } from "./place-elements";
import type { TabLook } from "./tab-look";
import { TabOverflow } from "./tab-overflow";
import { setAttribute, TabView, type TabViewPorts } from "./tab-view";

export interface TabGroupViewPorts extends TabViewPorts {
  /** Where a tab's page is mounted; the same element for as long as the tab exists. */
  containerOf(leafId: string): HTMLElement;
}

/** What a group shows besides its tabs. */
export interface TabGroupState {
  readonly focused: boolean;
  /**
   * Must hold a look for each leaf of the group; `update` reads them without a check.
   */
  readonly looks: ReadonlyMap<string, TabLook>;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  /**
   * Null where the pane shows no such button.
   */
  readonly maximize: MaximizeButton | null;
  /** Whether there is another pane to drag this one to. */
  readonly movable: boolean;
}

/** By then a page has drawn itself. A style rule that looked for its heading would cost time with every key. */
const HEADING_MS = 500;

/** One pane of the workspace: a tab bar above the page of the visible tab. */
export class TabGroupView {
  readonly element: HTMLElement;
  private readonly strip = buildElement("div", { class: "ws-tabs" });
  /** Owns the tabs without the buttons that stand between them, which a list of tabs can't hold. */
  private readonly tabList = buildElement("div", { role: "tablist", "aria-label": "Open pages" });
  /** For screen readers, on pages that don't show a main heading of their own. */
  private readonly heading = buildElement("h1", { class: "ws-page-heading visually-hidden" });
  /**
   * Started again by each `update`, so a quick run of them looks for a heading once, after the
   * last.
   */
  private headingTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly content = buildElement("div", { class: "ws-content" });
  private readonly overflow: TabOverflow;
  /**
   * By leaf id. An entry lives as long as its leaf is in this group.
   */
  private readonly tabs = new Map<string, TabView>();
  private readonly back: HTMLButtonElement;
  private readonly forward: HTMLButtonElement;
  private readonly handle: HTMLElement;
  private readonly maximizeSlot = buildElement("span", { class: "ws-maximize-slot" });
  /**
   * What the slot's button was last built from, to tell whether it has to be built again.
   */
  private maximizeKey = "";
  /**
   * The button and pane listeners read this when they fire, so they act on the tab that is visible
   * then, not the one from when they were made.
   */
  private visibleLeafId = "";

  constructor(
    private readonly groupId: string,
    private readonly ports: TabGroupViewPorts,
  ) {
    const { gestures, drag } = ports;
    // Makes a click handler for one direction: -1 goes back, 1 goes forward.
    const step = (direction: -1 | 1) => () => gestures.stepHistory(this.visibleLeafId, direction);
    this.overflow = new TabOverflow(this.strip, (leafId) => {
      // The overflow names a leaf, but `enterTab` wants a position, which is looked up in the
      // strip as it stands now. A tab that has gone since gives -1 and is ignored.
      const index = [...this.strip.children].findIndex((tab) => (tab as HTMLElement).dataset.leafId === leafId);
      if (index >= 0) gestures.enterTab(groupId, index);
    });
    this.back = barButton("ws-nav-back", "Back", "arrow-left", step(-1));
    this.forward = barButton("ws-nav-forward", "Forward", "arrow-right", step(1));
    this.handle = buildElement(
      "span",
      {
        class: "ws-pane-handle",
        draggable: "true",
        "data-tooltip": "Drag to move this pane",
        onDragstart: (event) => drag.startPane(event, this.element, groupId),
        onDragend: () => drag.end(),
      },
      createIcon("drag", 14),
    );
    this.element = buildElement("section", { class: "ws-group", "data-tab-group-id": groupId, "aria-label": "Pane" }, [
      buildElement("div", { class: "ws-tabbar" }, [
        this.overflow.left,
        this.tabList,
        this.strip,
        this.overflow.right,
        buildElement("div", { class: "ws-tabbar-actions" }, [this.handle, this.back, this.forward, this.maximizeSlot]),
      ]),
      this.heading,
      this.content,
    ]);
    const enter = () => gestures.enterPane(this.visibleLeafId);
    // Listens in the capture phase, so the pane is entered even if the page stops the event.
    // `focusin` covers focus that arrives without a pointer, as by the Tab key.
    this.content.addEventListener("pointerdown", enter, true);
    this.content.addEventListener("focusin", enter);
    // Reached on the free part of the strip, or where a tab has not stopped the event itself.
    this.strip.addEventListener("dragover", (event) => drag.overStrip(event));
    this.strip.addEventListener("drop", (event) => drag.dropOnStrip(event, groupId));
    this.content.addEventListener("dragleave", (event) => drag.leavePane(event, this.content));
    // In the capture phase, so the drag sees this before the page does and can stop it there.
    // Drags that are not the workspace's own go on to the page.
    this.content.addEventListener("dragover", (event) => drag.overPane(event, this.content), true);
    this.content.addEventListener("drop", (event) => drag.dropOnPane(event, this.content, groupId), true);
  }

  update(group: LayoutTabGroup, state: TabGroupState): void {
    const seen = visibleLeaf(group)?.id ?? "";
    const views = group.children.map((leaf, index) => {
      // Reusing the view keeps its element, and with it the focus; a new one for each update would
      // lose both.
      const tab = this.tabs.get(leaf.id) ?? new TabView(leaf, this.ports);
      this.tabs.set(leaf.id, tab);
      tab.update(leaf, { index, groupId: group.id, visible: leaf.id === seen }, state.looks.get(leaf.id)!);
      return tab;
    });
    for (const leafId of this.tabs.keys()) {
      // Only forgets the view. Its element leaves the strip through `removeStale` below.
      if (!group.children.some(({ id }) => id === leafId)) this.tabs.delete(leafId);
    }
    const elements = views.map(({ element }) => element);
    // The list element has no tabs inside it, so it names them by id, in the order in which they
    // are shown.
    setAttribute(this.tabList, "aria-owns", views.map(({ tabId }) => tabId).join(" "));
    placeElements(this.strip, elements);
    removeStale(this.strip, elements);
    // Puts this group's pages in place, including those that come from another pane. Pages that
    // don't belong here are left alone for now.
    placeElements(
      this.content,
      group.children.map((leaf) => {
        const container = this.ports.containerOf(leaf.id);
        setAttribute(container, "aria-label", state.looks.get(leaf.id)!.text);
        // Only the visible leaf's page is shown; the others stay mounted but hidden.
        if (container.hidden !== (leaf.id !== seen)) container.hidden = leaf.id !== seen;
        return container;
      }),
    );
    const shown = state.looks.get(seen)?.text;
    setAttribute(this.element, "aria-label", shown ? `Pane: ${shown}` : "Pane");
    // A new title shows the pane's own heading at once. `markHeading` hides it again later if the
    // page turns out to have one.
    if (this.heading.textContent !== shown) {
      this.heading.textContent = shown ?? "";
      this.heading.hidden = false;
    }
    clearTimeout(this.headingTimer);
    this.headingTimer = setTimeout(() => this.markHeading(), HEADING_MS);
    this.element.classList.toggle("ws-focused", state.focused);
    this.handle.hidden = !state.movable;
    setDisabled(this.back, !state.canGoBack);
    setDisabled(this.forward, !state.canGoForward);
    this.updateMaximize(state.maximize);
    // Other updates don't bring the tab into sight, so they leave the strip as the user has it.
    if (seen !== this.visibleLeafId) {
      // Has to be set before the frame comes, since `revealVisibleTab` looks the tab up by it.
      this.visibleLeafId = seen;
      // The strip has its size only once it is drawn.
      requestAnimationFrame(() => this.revealVisibleTab());
    }
  }

  /** Most pages show their main heading. Texts inside them have headings, too, which don't count. */
  private markHeading(): void {
    // Looks only in the page that is not hidden, and passes over an `h1` inside `.md`. When one is
    // found, the pane's own heading is hidden, so that there are not two.
    this.heading.hidden = this.content.querySelector(":scope > .ws-leaf:not([hidden]) h1:not(.md *)") !== null;
  }

  /** Takes out the pages that other groups did not take over. */
  removeStalePages(group: LayoutTabGroup): void {
    // Pages that moved to another group are no longer children here by now. Removing them earlier
    // would take them out of the document, and `placeElements` could then only insert them afresh,
    // losing frames, focus and scroll places.
    removeStale(
      this.content,
      group.children.map((leaf) => this.ports.containerOf(leaf.id)),
    );
  }

  get tabStrip(): HTMLElement {
    return this.strip;
  }

  closeMenus(): void {
    this.overflow.close();
  }

  focusTab(leafId: string): void {
    // Does nothing for a leaf that is not in this group.
    this.tabs.get(leafId)?.focus();
  }

  /** Keeps the visible tab in sight: after it changed, and when the strip has another size. */
  revealVisibleTab(): void {
    const tab = this.tabs.get(this.visibleLeafId);
    // The call may come a frame late, when the tab has gone or the pane is out of the document.
    if (!tab || !this.strip.isConnected) return;
    // The buttons take room of their own, which may hide the tab again.
    this.overflow.update();
    this.overflow.reveal(tab.element);
    this.overflow.update();
  }

  private updateMaximize(button: MaximizeButton | null): void {
    // Only a restore button has hidden panes to tell of.
    const hidden = button?.kind === "restore" ? button.hidden : [];
    const names = hidden.map((group) => {
      // A pane with the labels Notes and Graph gives "• Notes, Graph"; one without any label gives
      // "• Pane".
      const labels = group.children.map((leaf) => leaf.label).filter(Boolean);
      return `• ${labels.join(", ") || "Pane"}`;
    });
    const key = [button?.kind, ...names].join("\n");
    // Replacing a button that has not changed would take the focus from it, so it is built again
    // only when its kind or the hidden panes' names differ.
    if (key === this.maximizeKey) return;
    this.maximizeKey = key;
    this.maximizeSlot.replaceChildren(...(button ? [this.createMaximize(button.kind, names)] : []));
  }

  private createMaximize(kind: MaximizeButton["kind"], hidden: readonly string[]): HTMLElement {
    const panes = hidden.length === 1 ? "pane" : "panes";
    const toggle = () => this.ports.gestures.toggleMaximize(this.groupId);
    if (kind === "maximize") {
      const button = barButton("ws-pane-maximize", "Maximize pane", "maximize", toggle);
      // Takes the place of the tooltip that `barButton` made from the label.
      button.dataset.tooltip = "Maximize pane (hide the other panes)";
      button.setAttribute("aria-pressed", "false");
      return button;
    }
    const button = barButton(
      "ws-pane-restore",
      `Restore layout: show ${hidden.length} hidden ${panes}`,
      "restore",
      toggle,
    );
    // With two hidden panes the first line reads "Restore layout (2 hidden panes)", and each
    // pane's name follows on a line of its own.
    button.dataset.tooltip = [`Restore layout (${hidden.length} hidden ${panes})`, ...hidden].join("\n");
    button.setAttribute("aria-pressed", "true");
    button.append(buildElement("span", { class: "ws-pane-restore-label", text: `${hidden.length} hidden` }));
    return button;
  }
}

function barButton(
  className: string,
  label: string,
  icon: Parameters<typeof createIcon>[0],
  act: () => void,
): HTMLButtonElement {
  return buildElement(
    "button",
    {
      type: "button",
      class: `ws-bar-button ${className}`,
      "aria-label": label,
      "data-tooltip": label,
      onClick: (event) => {
        // Keeps the click from listeners on the elements around the button.
        event.stopPropagation();
        act();
      },
    },
    createIcon(icon, 14),
  );
}

function setDisabled(button: HTMLButtonElement, disabled: boolean): void {
  // Writes only a real change, so that repeated updates leave the element alone.
  if (button.disabled !== disabled) button.disabled = disabled;
}
