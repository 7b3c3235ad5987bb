import { buildElement } from "../kit/build-element";
import { createEmptyState } from "../kit/controls";
import { createIcon } from "../kit/icons";
import { resultDiagnostic, type ShownDiagnostic } from "../search/live/search-result";
import type { SearchView } from "./contract/view";
import "./search-view.css";

/** What the frame of a view shows beyond what others can ask of it. */
export interface FrameState {
  /** The controls are out of the way: a small bar stands in for them. */
  readonly hidesControls: boolean;
  readonly isSlow: boolean;
  openHiddenControls(event: MouseEvent): void;
}

/** Builds what stands above the results: the views, the toolbar, and what went wrong. */
export function buildViewHead(view: SearchView, root: HTMLElement, state: FrameState): void {
  const { parts, active } = view;
  const head = buildElement("div", { class: "quimbel-search-head" });
  root.append(head);
  if (state.hidesControls) {
    head.append(buildControlsBar(view, state));
    if (parts.toolbar.isQuickSearchOpen) parts.toolbar.renderQuickBar(head);
  } else {
    const tabs = buildViewTabs(view);
    if (tabs) head.append(tabs);
    parts.toolbar.renderToolbar(head, active, parts.newRows.canCreate());
    head.append(buildViewActions(view));
    parts.filters.renderActiveFilters(root, active);
  }
  const diagnostic = resultDiagnostic(view.result);
  if (diagnostic) root.append(buildDiagnostic(diagnostic));
  if (state.isSlow) root.append(buildSlowWarning());
}

function buildViewTabs(view: SearchView): HTMLElement | null {
  const { config, parts, options } = view;
  const { readOnly, queryReadOnly, allowNewViews = queryReadOnly !== true } = options;
  const canAdd = view.isEditing && allowNewViews && readOnly !== true;
  if (config.views.length < 2 && !canAdd) return null;
  const tabs = config.views.map(({ id, name }) => {
    const isActive = id === config.activeView;
    const openMenu = (event: MouseEvent) => {
      event.preventDefault();
      event.stopPropagation();
      parts.management.openViewListMenu(event, id);
    };
    // A second press on the shown view opens what can be done with it, such as showing it as a calendar.
    const hasMenu = isActive && view.isEditing;
    return buildElement(
      "button",
      {
        type: "button",
        role: "tab",
        class: "quimbel-search-view-tab",
        "aria-selected": String(isActive),
        "aria-haspopup": hasMenu && "menu",
        "data-view-id": id,
        "data-search-control": `view-${id}`,
        onClick: hasMenu ? openMenu : () => view.switchActiveView(id),
        onContextmenu: openMenu,
      },
      buildElement("span", { text: name }),
      hasMenu && createIcon("chevron-down", 12),
    );
  });
  const add = buildElement(
    "button",
    {
      type: "button",
      class: "quimbel-search-view-add",
      "aria-label": "New view",
      "data-tooltip": "New view",
      "data-search-control": "new-view",
      onClick: () => parts.management.newView(),
    },
    createIcon("add", 14),
  );
  return buildElement(
    "div",
    { class: "quimbel-search-view-tabs" },
    buildElement("div", { role: "tablist", "aria-label": "Views", class: "quimbel-search-view-tablist" }, tabs),
    canAdd && add,
  );
}

function buildViewActions(view: SearchView): HTMLElement {
  const { parts, options, isEditing } = view;
  const button = (
    icon: "edit" | "check" | "more",
    label: string,
    extra: string,
    onClick: (event: MouseEvent) => void,
  ) =>
    buildElement(
      "button",
      {
        type: "button",
        class: `kit-icon-button quimbel-search-head-btn ${extra}`,
        "aria-label": label,
        "data-tooltip": label,
        "data-search-control": extra,
        onClick,
      },
      createIcon(icon),
    );
  return buildElement(
    "span",
    { class: "quimbel-search-head-actions" },
    options.configurationEditToggle &&
      button(isEditing ? "check" : "edit", isEditing ? "Done" : "Edit layout", "quimbel-search-layout-edit-btn", () =>
        parts.management.setConfigurationEditing(!isEditing),
      ),
    parts.menus &&
      button("more", "View options", "quimbel-search-view-menu-btn", (event) => parts.menus.openViewMenu(event)),
  );
}

function buildControlsBar(view: SearchView, { openHiddenControls }: FrameState): HTMLElement {
  const { parts } = view;
  const button = (icon: "add" | "search" | "more", title: string, name: string, onClick: (event: MouseEvent) => void) =>
    buildElement(
      "button",
      {
        type: "button",
        class: `quimbel-search-controls-bar-btn quimbel-search-controls-${name}`,
        "aria-label": title,
        "data-tooltip": title,
        "data-search-control": `controls-${name}`,
        onClick,
      },
      createIcon(icon, 14),
    );
  return buildElement(
    "div",
    { class: "quimbel-search-controls-bar" },
    parts.newRows.canCreate() && button("add", "New", "new", () => void parts.newRows.openDialog()),
    parts.toolbar && button("search", "Search results", "search", () => parts.toolbar.openQuickSearch()),
    button("more", "View options", "reveal", openHiddenControls),
  );
}

function buildDiagnostic({ severity, message }: ShownDiagnostic): HTMLElement {
  const isError = severity === "error";
  return buildElement(
    "div",
    {
      class: `quimbel-search-diagnostic kit-notice kit-notice--${isError ? "danger" : "warning"}`,
      role: isError ? "alert" : "status",
      "aria-live": isError ? "assertive" : "polite",
    },
    buildElement("strong", { text: isError ? "Search query error" : "Search query warning" }),
    `: ${message || "The query could not be evaluated."}`,
  );
}

function buildSlowWarning(): HTMLElement {
  return buildElement("div", {
    class: "quimbel-search-warning kit-notice",
    role: "status",
    text: "Scanning entire vault — add a type: or path: filter to speed this up.",
  });
}

/** What a view without rows says. */
export function buildNoResults(view: SearchView): HTMLElement {
  const isNarrowed = view.quickSearch !== "" || view.active.filter.length > 0 || view.active.filterQuery !== "";
  if (!isNarrowed && view.options.emptyState) return createEmptyState(view.options.emptyState);
  return createEmptyState({
    icon: "search",
    title: "No results",
    text: isNarrowed ? "Nothing matches the filters of this view." : "Nothing matches this search yet.",
  });
}
