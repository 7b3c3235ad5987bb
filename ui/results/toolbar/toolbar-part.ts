import { asPlainObject } from "../../../shared/json/values";
import { buildElement } from "../../kit/build-element";
import { createIcon, type IconName } from "../../kit/icons";
import { joinTabStops } from "../../kit/joined-stops";
import type { SearchViewDefinition } from "../../records/search/search-config";
import { normalizeCardImage, resolveListPresentation } from "../../records/search/view-options";
import type { ToolbarPart } from "../contract/parts";
import type { SearchView } from "../contract/view";
import { isCardForm } from "../fields/available-fields";
import { filterStateOf } from "../filters/criteria";
import { areAllCardsExpanded } from "../layouts/cards/card-expansion";
import { openColourByMenu, openDayGroupsMenu, openSizeByMenu } from "./choice-menus";
import { openGroupMenu } from "./group-menu";
import { openColumnMenu, openHiddenGroupsMenu } from "./group-visibility";
import { QuickSearch } from "./quick-search";
import { openSortMenu } from "./sort-menu";
import "./toolbar.css";

/** The bar above the results, its menus and the quick search. */
export function createToolbarPart(view: SearchView): ToolbarPart {
  return new Toolbar(view);
}

interface ButtonLook {
  readonly text: string;
  readonly active?: boolean;
  readonly icon?: IconName;
  /** It opens a menu. */
  readonly menu?: boolean;
  readonly class?: string;
  readonly title?: string;
  readonly onClick: (event: MouseEvent) => void;
}

const DAY_GROUP_LABELS: Readonly<Record<string, string>> = { hideEmpty: "Non-empty days", hideAll: "No days" };

class Toolbar implements ToolbarPart {
  /** Buttons outlive renders, so that menus stay at theirs and the focus finds its way back. */
  private readonly buttons = new Map<string, { readonly element: HTMLButtonElement; look: ButtonLook }>();
  private readonly quickSearch: QuickSearch;
  private focused: string | null = null;

  constructor(private readonly view: SearchView) {
    this.quickSearch = new QuickSearch(view);
  }

  renderToolbar(container: HTMLElement, definition: SearchViewDefinition, showNew: boolean): void {
    const { parts } = this.view;
    const bar = buildElement("div", {
      class: "quimbel-search-toolbar nodrag",
      role: "toolbar",
      "aria-label": "Results",
    });
    container.append(bar);
    joinTabStops(bar, "button");
    if (parts.newRows.isOpen && definition.type !== "board") {
      bar.append(
        this.button("create", {
          text: "Create",
          class: "kit-button--primary quimbel-search-toolbar-btn--primary",
          onClick: () => void parts.newRows.commitEntryLine?.(),
        }),
        this.button("cancel", { text: "Cancel", onClick: () => parts.newRows.discardEntryLine?.() }),
      );
      return;
    }
    bar.append(...this.buildButtons(definition));
    if (this.hasExpandableCards(definition)) bar.append(this.buildExpansionToggle());
    const quickSearch = buildElement("span", { class: "quimbel-search-quick-place" });
    this.quickSearch.place(quickSearch);
    bar.append(quickSearch);
    if (showNew) {
      bar.append(
        this.button("new", {
          text: "New",
          icon: "add",
          class: "kit-button--primary quimbel-search-toolbar-btn--primary quimbel-search-toolbar-btn--end",
          onClick: () => void parts.newRows.openDialog(),
        }),
      );
    }
  }

  renderQuickBar(container: HTMLElement): void {
    const bar = buildElement("div", { class: "quimbel-search-quick-bar nodrag" });
    container.append(bar);
    this.quickSearch.place(bar);
  }

  beforeRender(): void {
    const { activeElement } = document;
    this.focused =
      activeElement instanceof HTMLElement && this.view.root.contains(activeElement)
        ? (activeElement.dataset["searchControl"] ?? null)
        : null;
    this.quickSearch.detach();
  }

  afterRender(): void {
    this.quickSearch.attach();
    const { focused } = this;
    this.focused = null;
    if (focused === null || document.activeElement !== document.body) return;
    this.view.root
      .querySelector<HTMLElement>(`[data-search-control="${CSS.escape(focused)}"]`)
      ?.focus({ preventScroll: true });
  }

  get isQuickSearchOpen(): boolean {
    return this.quickSearch.isInUse;
  }

  openQuickSearch(): void {
    this.quickSearch.open();
  }

  openSortMenu(event: Event): void {
    openSortMenu(this.view, event);
  }

  openGroupMenu(event: Event): void {
    openGroupMenu(this.view, event);
  }

  openDayGroupsMenu(event: Event): void {
    openDayGroupsMenu(this.view, event);
  }

  openColourByMenu(event: Event): void {
    openColourByMenu(this.view, event);
  }

  openSizeByMenu(event: Event): void {
    openSizeByMenu(this.view, event);
  }

  openColumnMenu(event: Event, group: Parameters<ToolbarPart["openColumnMenu"]>[1]): void {
    openColumnMenu(this.view, event, group);
  }

  openHiddenGroupsMenu(event: Event): void {
    openHiddenGroupsMenu(this.view, event);
  }

  dispose(): void {
    this.quickSearch.dispose();
  }

  private buildButtons(definition: SearchViewDefinition): HTMLElement[] {
    const { type, sort, group } = definition;
    const { parts, config } = this.view;
    const options = asPlainObject(definition.options);
    const filter = filterStateOf(definition, config.filterPresets);
    const buttons = [
      this.button("filter", {
        text: filter.count > 0 ? `Filter (${filter.count})` : "Filter",
        active: filter.count > 0 || filter.preset !== null,
        menu: true,
        onClick: (event) => parts.filters.openFilterMenu(event),
      }),
    ];
    buttons[0]!.dataset["searchFilterButton"] = "true";
    if (type === "calendar") return buttons;
    const groupKey = asPlainObject(group)["key"];
    buttons.push(
      this.button("sort", {
        text: sort.length > 0 ? `Sort (${sort.length})` : "Sort",
        active: sort.length > 0,
        menu: true,
        onClick: (event) => this.openSortMenu(event),
      }),
      this.button("group", {
        text: "Group",
        active: Boolean(groupKey),
        menu: true,
        onClick: (event) => this.openGroupMenu(event),
      }),
    );
    if (groupKey === "due" && !asPlainObject(group)["dateBuckets"]) {
      const label = DAY_GROUP_LABELS[String(asPlainObject(group)["dayGroupMode"])];
      buttons.push(
        this.button("day-groups", {
          text: label ?? "All days",
          active: label !== undefined,
          menu: true,
          onClick: (event) => this.openDayGroupsMenu(event),
        }),
      );
    }
    const isFeed = options["layout"] === "feed";
    const layout = (active: boolean) =>
      this.button("layout", {
        text: "Layout",
        active,
        menu: true,
        onClick: (event) => parts.menus.openLayoutMenu(event),
      });
    if (type === "list") buttons.push(layout(resolveListPresentation(options).density !== "compact"));
    if (type === "bento") {
      const { source, fit } = normalizeCardImage(options["cardImage"]);
      if (!isFeed) {
        buttons.push(
          this.button("size", {
            text: "Size",
            active: Boolean(options["sizeBy"]),
            menu: true,
            onClick: (event) => this.openSizeByMenu(event),
          }),
        );
      }
      buttons.push(
        layout(isFeed || source !== "auto" || fit !== "cover"),
        this.button("colour", {
          text: "Colour",
          active: Boolean(options["colorBy"]),
          menu: true,
          onClick: (event) => this.openColourByMenu(event),
        }),
      );
    }
    return buttons;
  }

  private hasExpandableCards({ type, options }: SearchViewDefinition): boolean {
    const more = asPlainObject(options)["expandedCardProperties"];
    return isCardForm({ type }) && Array.isArray(more) && more.length > 0;
  }

  private buildExpansionToggle(): HTMLElement {
    const toggle = this.button("expansion", {
      text: "Expand all",
      title: "Expand all card properties",
      onClick: () => this.toggleAllCards(),
    });
    toggle.dataset["cardExpansionToggle"] = "true";
    return toggle;
  }

  private toggleAllCards(): void {
    const { view } = this;
    // As the button says: cards without further properties don't count.
    const isAllExpanded = areAllCardsExpanded(view.root);
    for (const { id } of view.displayedRows()) {
      if (isAllExpanded) view.expandedCardIds.delete(id);
      else view.expandedCardIds.add(id);
    }
    view.render();
  }

  private button(name: string, look: ButtonLook): HTMLButtonElement {
    let known = this.buttons.get(name);
    if (!known) {
      const element = buildElement("button", {
        type: "button",
        "data-search-control": name,
        onClick: (event) => this.buttons.get(name)?.look.onClick(event),
      });
      known = { element, look };
      this.buttons.set(name, known);
    }
    known.look = look;
    const { element } = known;
    const { text, active = false, icon, menu = false, title = "" } = look;
    element.className = [
      "kit-button kit-button--small quimbel-search-toolbar-btn",
      look.class ?? "kit-button--quiet",
      active && "quimbel-search-toolbar-btn--active",
    ]
      .filter(Boolean)
      .join(" ");
    element.title = title;
    if (menu) element.setAttribute("aria-haspopup", "dialog");
    element.replaceChildren(
      ...(icon ? [createIcon(icon, 14)] : []),
      buildElement("span", { text }),
      ...(menu ? [createIcon("chevron-down", 12)] : []),
    );
    return element;
  }
}
