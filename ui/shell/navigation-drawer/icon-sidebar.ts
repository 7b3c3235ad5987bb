/*
 * Draws the column of navigation icons and decides what a click on one does. The elements carry
 * the state: `data-nav` holds the id, `data-nav-layout` says "more" or "hidden", and the `hidden`
 * property is the result of measuring. `update` matches the icons to the workspace's pages and
 * marks the active ones, then `arrange` puts them into the user's order and `fit` hides those
 * without room. Clicks bubble to one listener that hands the id to `choose`, so an icon added by a
 * plug-in takes the same path.
 */
import { Command, type IconNode, Menu } from "lucide";
import { buildElement } from "../../kit/build-element";
import { createIconButton } from "../../kit/controls";
import { createIcon, type IconName, pluginIcon } from "../../kit/icons";
import { joinTabStops } from "../../kit/joined-stops";
import { openMenu } from "../../kit/menu";
import { readStoredTheme, switchTheme, THEME_PRESETS } from "../../kit/theme-presets";
import { CORE_PAGES, type PageId } from "../../records/workspace/core-pages";
import type { ShellActions } from "../../records/workspace/shell-actions";
import type { WorkspaceState } from "../../records/workspace/workspace-state";
import { type DeviceStore, readDeviceKey, writeDeviceKey } from "../../vault/startup/device-keys";
import { mountMaintenanceBadge } from "../maintenance-badge";
import { applyNavBadge, type NavBadge, sumNavBadges } from "./nav-badge";
import {
  applyNavigationLayout,
  moveNavigationItem,
  type NavigationLayout,
  NavigationLayoutStore,
  type NavigationState,
} from "./navigation-layout";
import "./icon-sidebar.css";

/**
 * The `id` ends up in `data-nav` and is what pages, panels, badges and the saved layout are
 * matched by, so it has to be unique among the icons.
 */
interface NavIcon {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName | IconNode;
  /** Orders the icons, as that of a page does. */
  readonly place: number;
  /** Always there; the others are as long as their page is. */
  readonly isPanel?: boolean;
}

/** What opens beside the icons, or over the window. */
const PANELS: readonly NavIcon[] = [
  { id: "notes", label: "Notes", icon: "files", place: 0, isPanel: true },
  { id: "favourites", label: "Favourites", icon: "favourite", place: 80, isPanel: true },
  { id: "recent", label: "Recent", icon: "history", place: 90, isPanel: true },
  { id: "quick-open", label: "Quick open", icon: Command, place: 100, isPanel: true },
];

/**
 * A page without a `sidebar` entry, or with one for the other group, gives an empty list and so
 * drops out. The label falls back to the page's title.
 */
function pageIcons(group: "top" | "bottom"): readonly NavIcon[] {
  return CORE_PAGES.flatMap(({ id, title, icon, sidebar }) =>
    sidebar?.group === group ? [{ id, label: sidebar.label ?? title, icon, place: sidebar.place }] : [],
  );
}

const byPlace = (a: NavIcon, b: NavIcon) => a.place - b.place;
/** In the order in which they stand until the user arranges them. */
const PRIMARY = [...PANELS, ...pageIcons("top")].sort(byPlace);
const UTILITIES = [...pageIcons("bottom")].sort(byPlace);

/**
 * Holds "1" while the sidebar is expanded. Anything else that is read here starts it collapsed.
 */
const EXPANDED_KEY = "quimbel:sidebar-expanded";
/** How long after a press its click may follow, if it has one. */
const CLICK_MS = 300;

/**
 * `choose` reads `isOpen` before and after it closes the other lists, so it has to tell the
 * present state at each reading.
 */
interface SidebarPanel {
  readonly isOpen: boolean;
  toggle(): void;
}

export interface IconSidebarPorts {
  readonly state: WorkspaceState;
  readonly actions: ShellActions;
  /** The keys of Quick Open, as the user reads them. */
  quickOpenKeys(): string | undefined;
  readonly filePanel: SidebarPanel;
  /** Other lists that open beside the icons, by the ids of those. */
  readonly panels?: Readonly<Record<string, SidebarPanel>>;
  readonly store?: DeviceStore;
}

/** The column of icons at the window's edge. `update` redraws it for other pages, or another one in front. */
export class IconSidebar {
  /**
   * Its children with `data-nav` are the list of icons: `icons` reads them from here each time,
   * and no second list is kept. Icons in `utilities` are neither arranged nor moved to "More".
   */
  private readonly primary = buildElement("div", {
    class: "sidebar-primary",
    role: "group",
    "aria-label": "Workspace navigation",
  });
  private readonly more: HTMLButtonElement;
  private readonly utilities = buildElement("div", { class: "sidebar-utilities" });
  private readonly collapse: HTMLButtonElement;
  private readonly backgroundChecks: HTMLButtonElement;
  private readonly layouts: NavigationLayoutStore;
  /**
   * Kept apart from the icons, so a badge set while its page has no icon is there when `showIcons`
   * creates the button.
   */
  private readonly badges = new Map<string, NavBadge>();
  private readonly store: DeviceStore;
  private readonly added: MutationObserver;
  private layout: NavigationLayout = { order: [], states: {} };
  /**
   * The icons that "More" stands for, as `fit` last found them. Those the user has hidden are not
   * among them.
   */
  private overflow: readonly HTMLElement[] = [];
  /**
   * The last division into shown, more and hidden as JSON, by which `arrange` sees whether it has
   * to measure again.
   */
  private arranged = "";

  constructor(
    private readonly element: HTMLElement,
    private readonly ports: IconSidebarPorts,
  ) {
    this.store = ports.store ?? localStorage;
    this.layouts = new NavigationLayoutStore(this.store);
    this.collapse = createIconButton({
      label: "Expand sidebar",
      icon: "panel-left",
      onClick: () => this.setExpanded(!this.isExpanded),
      attributes: { id: "sidebar-collapse-toggle", class: "kit-icon-button sidebar-icon" },
    });
    // `setExpanded` looks for this label and relies on finding it, so it has to be in the button
    // before the first call below.
    this.collapse.append(buildElement("span", { class: "sidebar-icon-label sidebar-collapse-label" }));
    this.more = createIconButton({
      label: "More navigation",
      icon: "more",
      onClick: () => this.openMore(),
      attributes: {
        id: "sidebar-primary-more",
        class: "kit-icon-button sidebar-icon sidebar-primary-more-trigger",
        "aria-haspopup": "menu",
        hidden: true,
      },
    });
    this.more.append(buildElement("span", { class: "sidebar-icon-label", text: "More" }));
    this.backgroundChecks = buildElement(
      "button",
      {
        type: "button",
        id: "background-checks",
        class: "kit-icon-button sidebar-icon",
        onClick: () => ports.actions.shellNavigate?.("settings"),
      },
      createIcon("refresh"),
    );
    mountMaintenanceBadge(this.backgroundChecks);
    element.replaceChildren(
      createApplicationMenuButton(),
      this.collapse,
      buildElement("div", { class: "sidebar-primary-wrap" }, this.primary, this.more),
      buildElement("div", { id: "sync-status-host" }),
      this.utilities,
    );
    // Brings the classes on the body and the button's label in line with what was stored, before
    // anything is measured.
    this.setExpanded(readDeviceKey(this.store, EXPANDED_KEY) === "1");
    // This runs `arrange` before `added` has its observer, which is why `arrange` calls that one
    // with `?.`.
    this.update();
    joinTabStops(element, ".sidebar-icon");

    // One listener serves all icons, also those that come later. `closest` is needed because the
    // press usually lands on the picture or the label inside the button. Buttons without
    // `data-nav`, such as "More", have handlers of their own.
    element.addEventListener("click", ({ target }) => {
      const icon = target instanceof Element ? target.closest<HTMLElement>("[data-nav]") : null;
      if (icon) this.choose(icon.dataset.nav!);
    });
    // Icons of plug-ins come and go without a word.
    this.added = new MutationObserver(() => this.arrange());
    this.layouts.subscribe((layout) => {
      this.layout = layout;
      this.arrange();
    });
    // Where there is no ResizeObserver, the icons are still measured when they or their badges
    // change. The parent exists only since `replaceChildren` above has put the group into its
    // wrapper.
    if (typeof ResizeObserver !== "undefined")
      new ResizeObserver(() => this.fit()).observe(this.primary.parentElement!);
    // A press outside the expanded sidebar collapses it. Popovers are left out because a menu
    // opened from the sidebar lies outside its element.
    document.addEventListener("pointerdown", ({ target }) => {
      if (!this.isExpanded || !(target instanceof Element) || target.closest("#icon-sidebar, .kit-popover")) return;
      // All moves to the left with it, and what is pressed has to be there until it has its click.
      const done = new AbortController();
      // Works once for each press. If the button is released at 100 ms and the click comes right
      // after, the click collapses the sidebar and aborts; the timer that ends at 400 ms then does
      // nothing, even if the user has expanded the sidebar again meanwhile.
      const collapse = () => {
        if (!done.signal.aborted) this.setExpanded(false);
        done.abort();
      };
      // Listening in the capture phase on the window sees the event even if an element below stops
      // it. The timeout, also one of 0, lets the handlers of the event itself run before the
      // layout shifts.
      const collapseAfter = (type: string, wait: number) =>
        window.addEventListener(type, () => setTimeout(collapse, wait), { capture: true, signal: done.signal });
      collapseAfter("click", 0);
      // A press that ends as a drag or a selection has no click, so its release has to collapse
      // the sidebar after a while.
      collapseAfter("pointerup", CLICK_MS);
      collapseAfter("pointercancel", 0);
    });
  }

  /** What the settings page offers to arrange the icons. */
  readonly layoutApi = {
    listItems: () =>
      this.icons().map((icon) => ({
        id: icon.dataset.nav!,
        label: labelOf(icon),
        pluginId: icon.dataset.pluginId ?? null,
        // A node can stand in one place only, so handing out the picture itself would take it from
        // the sidebar.
        cloneIcon: () => icon.querySelector("svg")?.cloneNode(true) ?? null,
      })),
    // A function rather than a value, because this field is set up before the constructor's body
    // assigns `layouts`.
    getLayout: () => this.layouts.layout,
    // Saves the new layout and touches no icon itself; the subscription in the constructor is what
    // arranges them.
    move: (id: string, state: NavigationState, before: string | null = null) => {
      this.layouts.save(moveNavigationItem(this.ids(), this.layouts.layout, id, state, before));
    },
    reset: () => this.layouts.save(null),
    subscribe: (listener: (layout: NavigationLayout) => void) => this.layouts.subscribe(listener),
  };

  /**
   * Can be called as often as needed, since buttons that are still wanted are kept. Icons must
   * exist before `markActive` can mark them, and must be marked before `arrange`, which shows on
   * "More" whether an active one is in there.
   */
  update(): void {
    this.showIcons(this.primary, PRIMARY);
    this.showIcons(this.utilities, UTILITIES);
    const settings = this.utilities.querySelector('[data-nav="settings"]');
    // Put in only when it isn't there yet, as moving an element that has the focus would lose it.
    if (this.backgroundChecks.parentElement !== this.utilities) this.utilities.prepend(this.backgroundChecks);
    // The settings page has the themes; until a build has it, this is the way to them.
    const theme = this.utilities.querySelector(".sidebar-theme");
    if (settings) theme?.remove();
    else if (!theme) this.utilities.append(this.createThemeButton());
    this.markActive();
    this.arrange();
  }

  /** Shows a number on the icon of a page, or none. */
  setBadge(pageId: PageId, badge: NavBadge | null): void {
    // Remembered even if no icon is found below. The call of `fit` at the end also brings the sum
    // on "More" up to date.
    if (badge) this.badges.set(pageId, badge);
    else this.badges.delete(pageId);
    const icon = this.icons().find(({ dataset }) => dataset.nav === pageId);
    if (icon) applyNavBadge(icon, labelOf(icon), badge);
    this.fit();
  }

  /**
   * Creates what is missing and removes what has lost its page, but leaves other buttons alone, so
   * they keep focus and state. New ones go to the end; for the primary group `arrange` then finds
   * their place.
   */
  private showIcons(group: HTMLElement, icons: readonly NavIcon[]): void {
    const { pages } = this.ports.state;
    for (const { id, label, icon, isPanel } of icons) {
      const present = group.querySelector(`[data-nav="${id}"]`);
      const wanted = isPanel || pages.some((page) => page.id === id);
      if (present && !wanted) present.remove();
      if (present || !wanted) continue;
      const button = createIconButton({
        label,
        icon,
        attributes: { class: "kit-icon-button sidebar-icon", "data-nav": id },
      });
      button.append(buildElement("span", { class: "sidebar-icon-label", text: label }));
      group.append(button);
      const badge = this.badges.get(id);
      if (badge) applyNavBadge(button, label, badge);
    }
    // Asked for at each update, so that changed keys reach the tooltip; without any, the old ones
    // are taken away.
    const keys = this.ports.quickOpenKeys();
    const quickOpen = group.querySelector<HTMLElement>('[data-nav="quick-open"]');
    if (quickOpen && keys) quickOpen.dataset.tooltipKeys = keys;
    else if (quickOpen) delete quickOpen.dataset.tooltipKeys;
  }

  private choose(id: string): void {
    const { actions, state, filePanel } = this.ports;
    if (this.isExpanded) this.setExpanded(false);
    // Leaves before `closeDrawer`, so toggling the file panel doesn't close the other lists.
    if (id === "notes") {
      filePanel.toggle();
      return;
    }
    const panel = this.panelOf(id);
    // Taken before the lists close. If the panel was open and `closeDrawer` shut it, the two
    // readings differ and it stays shut; toggling would open it again. If it was closed, both are
    // false and the toggle opens it.
    const isOpen = panel?.isOpen ?? false;
    actions.closeDrawer?.();
    if (panel) {
      // Closing all lists may have closed it already.
      if (panel.isOpen === isOpen) panel.toggle();
      return;
    }
    // An id that is no panel, no page and not "quick-open" does nothing more here than close the
    // lists.
    const page = state.pages.find((entry) => entry.id === id);
    if (id === "quick-open") actions.openQuickOpen?.();
    else if (page) actions.openPage?.(page);
  }

  private markActive(): void {
    const active = this.ports.actions.getActivePageId?.() ?? null;
    for (const icon of this.element.querySelectorAll<HTMLElement>("[data-nav]")) {
      const panel = this.panelOf(icon.dataset.nav!);
      const on = panel ? panel.isOpen : icon.dataset.nav === active;
      icon.classList.toggle("active", on);
      // A panel's icon is a switch, so it says whether it is pressed; a page's icon says whether
      // it is the current page.
      if (panel) icon.setAttribute("aria-pressed", String(on));
      else if (on) icon.setAttribute("aria-current", "page");
      else icon.removeAttribute("aria-current");
    }
  }

  /**
   * Null for pages, and also for an icon marked `isPanel` that has no entry in the ports, as
   * "quick-open" may. `choose` and `markActive` then treat it by its id.
   */
  private panelOf(id: string): SidebarPanel | null {
    return (id === "notes" ? this.ports.filePanel : this.ports.panels?.[id]) ?? null;
  }

  private icons(): HTMLElement[] {
    return [...this.primary.querySelectorAll<HTMLElement>("[data-nav]")];
  }

  private ids(): string[] {
    return this.icons().map(({ dataset }) => dataset.nav!);
  }

  private arrange(): void {
    // Stops the observer while icons are moved, or the moves made here would call this method
    // again. It is turned on again at the end.
    this.added?.disconnect();
    const icons = new Map(this.icons().map((icon) => [icon.dataset.nav!, icon]));
    // The default order goes in first, and the user's layout is applied on top of it.
    const { shown, more, hidden } = applyNavigationLayout(defaultOrder([...icons.keys()]), this.layout);
    for (const [state, ids] of Object.entries({ shown, more, hidden })) {
      for (const id of ids) {
        const icon = icons.get(id)!;
        // No attribute means shown; `fit` goes by this.
        if (state === "shown") delete icon.dataset.navLayout;
        else icon.dataset.navLayout = state;
      }
    }
    // Hidden icons stay in the document, behind the others, so that the settings can still list
    // them and bring them back.
    const order = [...shown, ...more, ...hidden];
    // Appending takes the focus from an icon, so only a real change of the order does it.
    if (order.some((id, index) => this.primary.children[index] !== icons.get(id))) {
      this.primary.append(...order.map((id) => icons.get(id)!));
    }
    // Measuring holds up whoever opens a page, and only other icons need another room.
    const arranged = JSON.stringify([shown, more, hidden]);
    // A replaced icon can have the same id and so leave the division unchanged, but `overflow`
    // would still hold the old element, whose click reaches nobody. The marks are renewed even
    // without measuring, as the active page may be another.
    if (arranged === this.arranged && this.overflow.every((icon) => icon.isConnected)) this.markOverflow();
    else this.fit();
    this.arranged = arranged;
    this.added?.observe(this.primary, { childList: true });
  }

  /** Hides what the window's height has no room for. "More" has it. */
  private fit(): void {
    const { primary, more } = this;
    const icons = this.icons();
    const shown = icons.filter(({ dataset }) => !dataset.navLayout);
    // Shows again what an earlier call hid for lack of room, so each measurement starts from the
    // full list.
    for (const icon of icons) icon.hidden = Boolean(icon.dataset.navLayout);
    const inMore = icons.filter(({ dataset }) => dataset.navLayout === "more");
    // It takes the place of an icon, so whether all fit shows only without it.
    more.hidden = inMore.length === 0;
    if (overflows(primary)) more.hidden = false;
    // Hides from the end, measuring after each one. With room for five icons and seven shown,
    // "More" takes one place if it is as high as an icon, so three are hidden and four remain
    // beside it.
    while (shown.length > 0 && overflows(primary)) shown.pop()!.hidden = true;
    // Filtered from all icons rather than collected while hiding, which would give them in reverse
    // order.
    this.overflow = icons.filter((icon) => icon.hidden && icon.dataset.navLayout !== "hidden");
    more.hidden = this.overflow.length === 0;
    this.markOverflow();
  }

  /** Shows on "More" what its icons would show. */
  private markOverflow(): void {
    const { more } = this;
    more.classList.toggle(
      "has-active-overflow",
      this.overflow.some((icon) => icon.classList.contains("active")),
    );
    const badges = this.overflow.map(({ dataset }) => this.badges.get(dataset.nav!));
    applyNavBadge(more, "More navigation", sumNavBadges(badges));
  }

  /**
   * The entries are built at each opening from the icons hidden at that moment. Pictures come from
   * the sidebar's own list, or for plug-ins from the navigation item whose `view` equals the id.
   */
  private openMore(): void {
    const iconOf = (nav: string | undefined) =>
      PRIMARY.find(({ id }) => id === nav)?.icon ??
      pluginIcon(this.ports.state.pluginNavigationItems.find(({ view }) => view === nav)?.icon);
    const entries = this.overflow.map((icon) => ({
      label: icon.getAttribute("aria-label") ?? labelOf(icon),
      icon: iconOf(icon.dataset.nav),
      // A click means whatever it would mean on the icon itself, also one of a plug-in.
      onSelect: () => icon.click(),
    }));
    openMenu({ anchor: this.more, label: "More navigation", entries });
  }

  /**
   * The class on the body is the state itself; no field repeats it.
   */
  private get isExpanded(): boolean {
    return document.body.classList.contains("sidebar-expanded");
  }

  /**
   * Changes all that depends on the state together: both classes, of which exactly one is set
   * afterwards, the label in its three places, and the stored value.
   */
  private setExpanded(expanded: boolean): void {
    const label = expanded ? "Collapse sidebar" : "Expand sidebar";
    document.body.classList.toggle("sidebar-expanded", expanded);
    document.body.classList.toggle("sidebar-collapsed", !expanded);
    this.collapse.setAttribute("aria-expanded", String(expanded));
    this.collapse.setAttribute("aria-label", label);
    this.collapse.dataset.tooltip = label;
    this.collapse.querySelector(".sidebar-collapse-label")!.textContent = label;
    writeDeviceKey(this.store, EXPANDED_KEY, expanded ? "1" : null);
  }

  /**
   * Has no `data-nav`, so the shared click listener passes it over and its own handler opens the
   * menu.
   */
  private createThemeButton(): HTMLButtonElement {
    const button = createIconButton({
      label: "Theme",
      icon: "theme",
      onClick: () => openThemeMenu(button),
      attributes: { class: "kit-icon-button sidebar-icon sidebar-theme", "aria-haspopup": "menu" },
    });
    button.append(buildElement("span", { class: "sidebar-icon-label", text: "Theme" }));
    return button;
  }
}

/** The shell around the window fills the element with life. Where it has no menu, nothing shows. */
function createApplicationMenuButton(): HTMLElement {
  // Has no click handler here; it relies on the element that wraps it.
  const button = createIconButton({
    label: "Application menu",
    icon: Menu,
    shortcut: "F10",
    attributes: { class: "kit-icon-button sidebar-icon", "aria-haspopup": "menu" },
  });
  button.append(buildElement("span", { class: "sidebar-icon-label", text: "Menu" }));
  return buildElement("quimbel-menu", {}, button);
}

/** A page that a build adds later stands where it belongs, not last. Plug-ins follow. */
function defaultOrder(ids: readonly string[]): string[] {
  // Takes the order from PRIMARY and not from the document. For "notes", "recent", "x",
  // "favourites" it gives "notes", "favourites", "recent", "x".
  const own = PRIMARY.map(({ id }) => id).filter((id) => ids.includes(id));
  return [...own, ...ids.filter((id) => !own.includes(id))];
}

/**
 * Both heights are rounded to whole pixels, so a difference of one may be rounding alone: 401 in
 * 400 still fits, 402 doesn't.
 */
function overflows(group: HTMLElement): boolean {
  return group.scrollHeight > group.clientHeight + 1;
}

/**
 * Uses `||` so that an empty label or title also falls through to the next one, down to the id.
 */
function labelOf(icon: HTMLElement): string {
  return icon.querySelector(".sidebar-icon-label")?.textContent || icon.title || icon.dataset.nav || "";
}

function openThemeMenu(anchor: HTMLElement): void {
  const current = readStoredTheme();
  const entries = THEME_PRESETS.map(({ id, label }) => ({
    label,
    checked: id === current,
    onSelect: () => void switchTheme(id),
  }));
  openMenu({ anchor, label: "Theme", entries });
}
