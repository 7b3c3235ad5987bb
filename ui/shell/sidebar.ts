/*
 * Fills the sidebar with icon buttons for the workspace's pages and rebuilds them on each
 * `update`. The theme button and the one for background checks are made once and put into each new
 * drawing, so the badge mounted on the latter and the anchor of the theme menu stay the same
 * elements. Page buttons and Quick Open are made anew, which is why the focus is carried over by
 * `data-nav`. It draws once on mounting; after that the caller has to call `update` when pages or
 * the active page change, and `destroy` to end the badge.
 */
import { buildElement } from "./kit/build-element";
import { createIconButton } from "./kit/controls";
import { createIcon, type IconName } from "./kit/icons";
import { openMenu } from "./kit/menu";
import { readStoredTheme, switchTheme, THEME_PRESETS } from "./kit/theme-presets";
import { mountMaintenanceBadge } from "./maintenance-badge";
import type { ShellActions } from "./workspace-renderer/records/shell-actions";
import type { WorkspaceState } from "./workspace-renderer/records/workspace-state";

/**
 * This also decides which pages are shown: one whose id is neither here nor in UTILITIES gets no
 * button. The order comes from `state.pages`, not from this table.
 */
const ICONS: Readonly<Record<string, IconName>> = {
  notes: "files",
  canvases: "canvas",
  journal: "journal",
  calendar: "calendar",
  inbox: "inbox",
  tasks: "tasks",
  habits: "habits",
  meals: "meals",
  flashcards: "flashcards",
  search: "search",
  ai: "ai",
  trash: "delete",
};
const UTILITIES: Readonly<Record<string, IconName>> = { help: "help", settings: "settings" };

export interface SidebarPorts {
  readonly state: WorkspaceState;
  readonly actions: ShellActions;
  /** The keys of Quick Open, as the user reads them. */
  quickOpenKeys(): string | undefined;
}

/** The column of pages at the window's edge. `update` redraws it for other pages, or another one in front. */
export function mountSidebar(element: HTMLElement, { state, actions, quickOpenKeys }: SidebarPorts) {
  const theme = createIconButton({ label: "Theme", icon: "theme", onClick: openThemeMenu });
  theme.setAttribute("aria-haspopup", "menu");
  const backgroundChecks = buildElement(
    "button",
    {
      type: "button",
      id: "background-checks",
      class: "kit-icon-button sidebar-icon",
      // The actions are looked up at the press, and one that isn't there makes the press do
      // nothing.
      onClick: () => actions.shellNavigate?.("settings"),
    },
    createIcon("refresh"),
  );
  const endBadge = mountMaintenanceBadge(backgroundChecks);

  function update(): void {
    const active = actions.getActivePageId?.() ?? null;
    const pageButtons = (icons: Readonly<Record<string, IconName>>) =>
      state.pages.flatMap((page) => {
        // Only the table's own keys count. A plain lookup of an id such as "constructor" would
        // find what each object inherits and take it for an icon.
        const icon = Object.hasOwn(icons, page.id) ? icons[page.id] : undefined;
        if (!icon) return [];
        const current = page.id === active && "page";
        return createIconButton({
          label: page.title,
          icon,
          onClick: () => actions.openPage?.(page),
          attributes: { class: "kit-icon-button sidebar-icon", "data-nav": page.id, "aria-current": current },
        });
      });
    const quickOpen = createIconButton({
      label: "Quick open",
      icon: "search",
      shortcut: quickOpenKeys(),
      onClick: () => actions.openQuickOpen?.(),
      attributes: { class: "kit-icon-button sidebar-icon", "data-nav": "quick-open" },
    });
    // Has to be read before the children are replaced, since removing the focused button takes the
    // focus from it. It is null when the focus is outside the sidebar, so a redraw doesn't pull it
    // in.
    const focused = element.contains(document.activeElement) ? document.activeElement?.getAttribute("data-nav") : null;
    element.replaceChildren(
      buildElement("div", { class: "sidebar-primary", role: "group", "aria-label": "Workspace navigation" }, [
        quickOpen,
        ...pageButtons(ICONS),
      ]),
      buildElement("div", { class: "sidebar-utilities" }, [backgroundChecks, ...pageButtons(UTILITIES), theme]),
    );
    // The id is escaped because it goes into a selector. If its page has no button any more,
    // nothing is focused.
    if (focused) element.querySelector<HTMLElement>(`[data-nav="${CSS.escape(focused)}"]`)?.focus();
  }

  function openThemeMenu(): void {
    // Read at each opening, so that the check mark follows a theme switched since the last time.
    const current = readStoredTheme();
    const entries = THEME_PRESETS.map(({ id, label }) => ({
      label,
      checked: id === current,
      onSelect: () => void switchTheme(id),
    }));
    openMenu({ anchor: theme, label: "Theme", entries });
  }

  update();
  return { update, destroy: endBadge };
}
