/*
 * Builds the settings section that sorts the sidebar icons into three groups. Select, keyboard and
 * drag all end in a call to the navigation layout API and leave the rows alone; its subscription
 * then redraws the list from the current items and layout. During a drag, the drop target is
 * worked out from the pointer's position and kept until release. The caller has to call destroy to
 * end the subscription.
 */
import { buildElement } from "../../ui/kit/build-element";
import { createButton } from "../../ui/kit/controls";
import { createSettingsSection, createSettingsSelect } from "../../ui/kit/settings/controls";
import { shellActions } from "../../ui/records/workspace/shell-actions";
import type { IconSidebar } from "../../ui/shell/navigation-drawer/icon-sidebar";
import type { NavigationState } from "../../ui/shell/navigation-drawer/navigation-layout";
import { applyNavigationLayout } from "../../ui/shell/navigation-drawer/navigation-layout";

/**
 * Supplies both the groups, in the order they are drawn, and the choices in each row's select.
 */
const GROUPS: readonly { readonly value: NavigationState; readonly label: string }[] = [
  { value: "shown", label: "Shown" },
  { value: "more", label: "Under “More”" },
  { value: "hidden", label: "Hidden" },
];

/**
 * Pairs what the layout needs, state and beforeId, with the elements that show the mark during a
 * drag.
 */
export interface SidebarDropTarget {
  readonly state: NavigationState;
  /** The item before which the dragged one goes; null for the end of the group. */
  readonly beforeId: string | null;
  /**
   * The row under the pointer, or null over a group's title or empty space; the mark then goes on
   * the group.
   */
  readonly anchor: HTMLElement | null;
  readonly after: boolean;
  readonly group: HTMLElement;
}

/** Where something dropped at a point of the window goes. */
export function resolveSidebarDropTarget(list: HTMLElement, x: number, y: number): SidebarDropTarget | null {
  // Takes window coordinates, as clientX and clientY give them, and finds null outside the window.
  const found = document.elementFromPoint(x, y);
  const group = found?.closest<HTMLElement>("[data-state]");
  // Other parts of the page may carry data-state too, so the group must lie within this list.
  if (!found || !group || !list.contains(group)) return null;
  const state = group.dataset.state as NavigationState;
  const anchor = found.closest<HTMLElement>(".settings-sidebar-row");
  if (!anchor) return { state, beforeId: null, anchor: null, after: true, group };
  const { top, height } = anchor.getBoundingClientRect();
  // The row's middle decides. With top 100 and height 40 the line is at 120: a pointer at 110
  // drops before this row, one at 130 before the next. After the last row there is no next, which
  // gives null, the end of the group.
  const after = y > top + height / 2;
  const next = after ? (anchor.nextElementSibling as HTMLElement | null) : anchor;
  return { state, beforeId: next?.dataset.id ?? null, anchor, after, group };
}

/** Arranges the icons at the window's edge: by dragging, or by the keyboard with Alt and the arrows. */
export function createSidebarLayoutSection(): { readonly element: HTMLElement; destroy(): void } | null {
  const api = shellActions.navigationLayoutApi as IconSidebar["layoutApi"] | undefined;
  if (!api) return null;
  const list = buildElement("div", {
    class: "settings-row settings-sidebar-list",
    "data-setting-id": "sidebar-layout",
    "data-keywords": "navigation icons order hide rearrange menu sidebar",
  });
  const reset = createButton({ label: "Reset order", small: true, onClick: () => api.reset() });
  // This subscription is the one place that runs draw, so a change made elsewhere shows up here as
  // well.
  const stop = api.subscribe(() => draw());
  const element = createSettingsSection("Sidebar", list);
  return { element, destroy: stop };

  function draw(): void {
    const items = new Map(api!.listItems().map((item) => [item.id, item]));
    const applied = applyNavigationLayout([...items.keys()], api!.getLayout());
    // Must be read before the rows are replaced, because removing the focused element loses the
    // focus.
    const focused = document.activeElement?.closest<HTMLElement>(".settings-sidebar-row")?.dataset.id;
    list.replaceChildren(
      buildElement("span", { class: "settings-label visually-hidden", text: "Sidebar icons" }),
      ...GROUPS.map(({ value, label }) =>
        buildElement(
          "div",
          { class: "settings-sidebar-group", "data-state": value, role: "group", "aria-label": label },
          buildElement("h3", { class: "settings-list-title", text: label }),
          applied[value].length > 0
            ? applied[value].map((id) => createRow(items.get(id)!, value))
            : buildElement("p", { class: "settings-status", text: "None. Drag an icon here." }),
        ),
      ),
      reset,
    );
    // The row may now be in another group, so it is found by its id. Without this, a second Alt
    // and arrow press would no longer reach it.
    if (focused) list.querySelector<HTMLElement>(`[data-id="${CSS.escape(focused)}"] select`)?.focus();
  }

  function createRow(item: ReturnType<IconSidebar["layoutApi"]["listItems"]>[number], state: NavigationState) {
    const { id, label } = item;
    // Names no neighbour, unlike the keyboard and the drag, so the place within the new group is
    // left to move.
    const choice = createSettingsSelect(GROUPS, state, (next) => api!.move(id, next as NavigationState));
    choice.setAttribute("aria-label", `Place of ${label}`);
    const row = buildElement(
      "div",
      {
        class: "settings-sidebar-row",
        "data-id": id,
        onPointerdown: (event) => startDrag(event, row, id),
        onKeydown: (event) => moveByKey(event, row, id, state),
      },
      buildElement("span", { class: "settings-chip-grip kit-glyph", "aria-hidden": "true", text: "⋮⋮" }),
      item.cloneIcon(),
      buildElement("span", { class: "settings-list-name", text: label }),
      choice,
    );
    return row;
  }

  // Moves a row within its own group; at either end the key does nothing.
  function moveByKey(event: KeyboardEvent, row: HTMLElement, id: string, state: NavigationState): void {
    if (!event.altKey || (event.key !== "ArrowUp" && event.key !== "ArrowDown")) return;
    event.preventDefault();
    const rows = [...row.parentElement!.querySelectorAll<HTMLElement>(".settings-sidebar-row")];
    const at = rows.indexOf(row);
    if (event.key === "ArrowUp" && at > 0) api!.move(id, state, rows[at - 1]!.dataset.id);
    // Going down one place means standing before the row after next. In A, B, C, moving A names C
    // and gives B, A, C; moving B finds nothing at index 3 and passes null for the end.
    if (event.key === "ArrowDown" && at < rows.length - 1) api!.move(id, state, rows[at + 2]?.dataset.id ?? null);
  }

  function startDrag(event: PointerEvent, row: HTMLElement, id: string): void {
    // Other mouse buttons start no drag, and a press on the select has to open it.
    if (event.button !== 0 || (event.target as Element).closest("select")) return;
    event.preventDefault();
    // One signal removes all three listeners when the drag ends, however it ends.
    const listeners = new AbortController();
    const { signal } = listeners;
    let target: SidebarDropTarget | null = null;
    row.classList.add("dragging");
    const mark = (next: SidebarDropTarget | null) => {
      // The old mark is cleared before target changes, since afterwards the old elements would be
      // out of reach.
      for (const element of [target?.anchor, target?.group]) element?.classList.remove("drop-before", "drop-after");
      target = next;
      if (target?.anchor) target.anchor.classList.add(target.after ? "drop-after" : "drop-before");
      else target?.group.classList.add("drop-after");
    };
    const end = () => {
      row.classList.remove("dragging");
      mark(null);
      listeners.abort();
    };
    // Listening on the document keeps the drag going once the pointer has left the row.
    const { document: page } = window;
    page.addEventListener(
      "pointermove",
      ({ clientX, clientY }) => mark(resolveSidebarDropTarget(list, clientX, clientY)),
      { signal },
    );
    page.addEventListener("pointercancel", end, { signal });
    page.addEventListener(
      "pointerup",
      () => {
        // Kept aside because end clears target through mark.
        const chosen = target;
        end();
        // A beforeId equal to the row's own id means that it already stands there, so nothing is
        // moved.
        if (chosen && chosen.beforeId !== id) api!.move(id, chosen.state, chosen.beforeId);
      },
      { signal },
    );
  }
}
