/*
 * Keeps one tab active above a single content element that all tabs share. A click, an arrow key
 * or a call of switchTo marks the tab, empties the content and hands it to onSwitch to be filled.
 * On destroy everything inside the given element is removed, not just what was added here.
 */
import { buildElement } from "../../kit/build-element";
import "./tabbed-panel.css";

export interface TabbedPanelOptions<Id extends string> {
  readonly el: HTMLElement;
  readonly tabs: readonly { readonly id: Id; readonly label: string }[];
  /** Fills the emptied content, each time a tab is chosen. */
  readonly onSwitch: (id: Id, contentEl: HTMLElement) => void;
  /** The first one unless given. */
  readonly defaultTab?: Id;
  /** False waits for `switchTo` before anything is shown. */
  readonly autoRender?: boolean;
}

export interface TabbedPanel<Id extends string> {
  readonly contentEl: HTMLElement;
  switchTo(id: Id): void;
  getActiveTab(): Id | undefined;
  destroy(): void;
}

/** A few tabs above one content. A single tab shows no bar. */
export function createTabbedPanel<Id extends string>(options: TabbedPanelOptions<Id>): TabbedPanel<Id> {
  // Without tabs and without a default, no tab is active and nothing is drawn at the start.
  const { el, tabs, onSwitch, defaultTab = tabs[0]?.id, autoRender = true } = options;
  let active = defaultTab;
  let isDestroyed = false;
  const contentEl = buildElement("div", { class: "tabbed-panel-content" });
  const buttons = tabs.map(({ id, label }) =>
    buildElement("button", {
      type: "button",
      class: "tabbed-panel-tab",
      role: "tab",
      "data-tab": id,
      text: label,
      onClick: () => switchTo(id),
      onKeydown: moveFocus,
    }),
  );
  if (tabs.length > 1) {
    contentEl.setAttribute("role", "tabpanel");
    el.append(buildElement("div", { class: "tabbed-panel-tabs", role: "tablist" }, buttons));
  }
  el.append(contentEl);
  markActive();
  if (autoRender && active !== undefined) onSwitch(active, contentEl);

  function switchTo(id: Id): void {
    // After destroy the content is detached, and a late call must not have it filled again.
    if (isDestroyed) return;
    active = id;
    markActive();
    contentEl.replaceChildren();
    onSwitch(id, contentEl);
  }

  function markActive(): void {
    for (const button of buttons) {
      const isActive = button.dataset.tab === active;
      button.classList.toggle("tabbed-panel-tab--active", isActive);
      button.setAttribute("aria-selected", String(isActive));
      // The Tab key reaches the active tab alone; the arrow keys lead to the others.
      button.tabIndex = isActive ? 0 : -1;
      if (isActive && tabs.length > 1) contentEl.setAttribute("aria-label", button.textContent ?? "");
    }
  }

  function moveFocus(event: KeyboardEvent): void {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const index = buttons.indexOf(event.currentTarget as HTMLButtonElement);
    // Adding the length keeps the index from going negative, so the row wraps around: with three
    // tabs, left from 0 gives (0 - 1 + 3) % 3 = 2.
    const next = buttons[(index + step + buttons.length) % buttons.length];
    // The click switches just as the mouse would, but a click from code doesn't move the focus, so
    // that follows by itself.
    next?.click();
    next?.focus();
  }

  return {
    contentEl,
    switchTo,
    // With autoRender off this names the default tab before anything has been drawn.
    getActiveTab: () => active,
    destroy() {
      isDestroyed = true;
      el.replaceChildren();
    },
  };
}
