/*
 * Lays a layout tree of splits and tab groups over elements below one root, reusing by node id
 * what earlier renders built. A render has three stages: draw walks the tree from the top and puts
 * each node into its parent's place, sweep drops the views whose ids were not drawn, and
 * showRegion marks the path to a maximized region. The two maps of views are what carries over
 * from one render to the next. A resized split is only reported through the gesture ports.
 */
import { buildElement } from "../../kit/build-element";
import type { LayoutRegion, LayoutSplit, LayoutTabGroup, WorkspaceLayout } from "../../records/workspace/layout";
import { maximizedSplitPath } from "../../records/workspace/layout-operations";
import { weightOf } from "../../records/workspace/layout-tree";
import { placeElements, removeStale } from "./place-elements";
import { createDivider, writeWeight } from "./split-resize";
import { type TabGroupState, TabGroupView, type TabGroupViewPorts } from "./tab-group-view";

interface SplitView {
  readonly element: HTMLElement;
  /** The place of each child, by the child's id. */
  readonly places: Map<string, HTMLElement>;
  /**
   * Replaced as a whole on each draw. Dividers read it through a callback, so they meet the
   * current places and not those from when they were made.
   */
  order: readonly HTMLElement[];
  dividers: HTMLElement[];
}

/**
 * The tiled area as elements. A new layout is laid over what is drawn: panes that stay keep their elements, and
 * those that stand right are not even moved, so that pages notice nothing.
 */
export class WorkspaceView {
  private readonly groups = new Map<string, TabGroupView>();
  private readonly splits = new Map<string, SplitView>();
  /**
   * Watches the tab strip of each group. When one changes its size, all groups bring their visible
   * tab back into view.
   */
  private readonly strips = new ResizeObserver(() => this.revealVisibleTabs());

  constructor(
    private readonly root: HTMLElement,
    private readonly ports: TabGroupViewPorts,
  ) {
    root.classList.add("ws-root");
  }

  render(layout: WorkspaceLayout, stateOf: (group: LayoutTabGroup) => TabGroupState): void {
    const drawn: LayoutRegion[] = [];
    const element = this.draw(layout.root, this.root, stateOf, drawn);
    removeStale(this.root, [element]);
    this.sweep(drawn);
    this.showRegion(layout);
  }

  closeMenus(): void {
    for (const group of this.groups.values()) group.closeMenus();
  }

  focusTab(leafId: string): void {
    for (const group of this.groups.values()) group.focusTab(leafId);
  }

  private revealVisibleTabs(): void {
    for (const group of this.groups.values()) group.revealVisibleTab();
  }

  destroy(): void {
    this.closeMenus();
    this.strips.disconnect();
    this.root.replaceChildren();
    this.root.classList.remove("ws-root", "ws-has-maximized");
  }

  /** Draws a node into its place first and its children then: only what is in the document moves unharmed. */
  private draw(
    node: LayoutRegion,
    parent: HTMLElement,
    stateOf: (group: LayoutTabGroup) => TabGroupState,
    drawn: LayoutRegion[],
  ): HTMLElement {
    // Collects each node before its children. The ids in this list decide afterwards which views
    // sweep keeps.
    drawn.push(node);
    if (node.type === "tabs") {
      const view = this.groupView(node.id);
      placeElements(parent, [view.element]);
      view.update(node, stateOf(node));
      return view.element;
    }
    const view = this.splitView(node);
    placeElements(parent, [view.element]);
    view.element.dataset.direction = node.direction;
    view.order = node.children.map((child, index) => {
      // The place belongs to the child's id and not to its index, so children that swap positions
      // take their places along. The weight is written anew each time, since it does go by index.
      const place = view.places.get(child.id) ?? buildElement("div", { class: "ws-split-child" });
      view.places.set(child.id, place);
      writeWeight(place, weightOf(node.sizes[index]));
      return place;
    });
    // One divider fewer than there are places. Those that exist are kept and only the lacking ones
    // are made: going from two children to four adds the dividers 1 and 2 to divider 0.
    while (view.dividers.length < view.order.length - 1) {
      const { direction, id } = node;
      view.dividers.push(
        createDivider(view.dividers.length, {
          direction,
          split: view.element,
          children: () => view.order,
          commit: (sizes) => this.ports.gestures.resizeSplit(id, sizes),
        }),
      );
    }
    // Cuts the surplus when children went, from four to two leaving one divider; the cut elements
    // leave the document in sweepSplit. A split needs at least one child, as a length of -1 throws
    // a RangeError.
    view.dividers.length = view.order.length - 1;
    // Three places A, B, C become A, divider 0, B, divider 1, C.
    placeElements(
      view.element,
      view.order.flatMap((place, index) => (index === 0 ? [place] : [view.dividers[index - 1]!, place])),
    );
    node.children.forEach((child, index) => {
      this.draw(child, view.order[index]!, stateOf, drawn);
    });
    return view.element;
  }

  /** Removes what no longer has a place. Last of all, since what stays may have stood inside of it. */
  private sweep(drawn: readonly LayoutRegion[]): void {
    const ids = new Set(drawn.map(({ id }) => id));
    for (const [id, group] of this.groups) {
      if (ids.has(id)) continue;
      group.closeMenus();
      this.strips.unobserve(group.tabStrip);
      group.element.remove();
      this.groups.delete(id);
    }
    for (const [id, split] of this.splits) {
      if (ids.has(id)) continue;
      split.element.remove();
      this.splits.delete(id);
    }
    for (const node of drawn) {
      if (node.type === "tabs") this.groups.get(node.id)?.removeStalePages(node);
      else this.sweepSplit(node);
    }
  }

  private sweepSplit(node: LayoutSplit): void {
    const view = this.splits.get(node.id);
    if (!view) return;
    removeStale(view.element, [...view.order, ...view.dividers]);
    // A Map may lose entries while its keys are walked. A child that comes back later gets a new
    // place.
    for (const id of view.places.keys()) if (!node.children.some((child) => child.id === id)) view.places.delete(id);
  }

  private showRegion(layout: WorkspaceLayout): void {
    // Maps each split on the path to the index of the child that leads on. With index 1 for a
    // split of three, child 1 is maximized and 0 and 2 are hidden. A split off the path yields
    // undefined and loses all these classes, hence the comparison with undefined: 0 is a valid
    // index.
    const path = new Map(maximizedSplitPath(layout).map(({ splitId, index }) => [splitId, index]));
    this.root.classList.toggle("ws-has-maximized", path.size > 0);
    for (const [id, split] of this.splits) {
      const shown = path.get(id);
      split.element.classList.toggle("ws-split--maximized-path", shown !== undefined);
      split.order.forEach((place, index) => {
        place.classList.toggle("ws-split-child--maximized", shown === index);
        place.classList.toggle("ws-split-child--maximized-hidden", shown !== undefined && shown !== index);
      });
    }
  }

  private groupView(id: string): TabGroupView {
    const known = this.groups.get(id);
    if (known) return known;
    const view = new TabGroupView(id, this.ports);
    this.groups.set(id, view);
    // Observed once, when the view is made; sweep ends it when the group goes.
    this.strips.observe(view.tabStrip);
    return view;
  }

  private splitView(node: LayoutSplit): SplitView {
    const known = this.splits.get(node.id);
    if (known) return known;
    const element = buildElement("div", { class: "ws-split", "data-split-id": node.id });
    const view: SplitView = { element, places: new Map(), order: [], dividers: [] };
    this.splits.set(node.id, view);
    return view;
  }
}
