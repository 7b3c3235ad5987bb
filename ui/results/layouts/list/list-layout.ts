/*
 * Draws search results below each other and answers clicks, keys, drags and menus on them.
 * `listLayout` makes one `List` per render and finds it again by its element, as `focusList` and
 * `selectInList` do. What people do becomes a new `ListSelectionState`, which `select` stores,
 * paints, scrolls to and reports to the host when the ids differ. Rows pass through `LazyRows`, so
 * an item may be a bare place for a while; state is therefore painted when the selection changes
 * and again when an item is built. An update is refused with false when look, sections or rows no
 * longer fit.
 */
import { buildElement } from "../../../kit/build-element";
import { commandKey } from "../../../kit/command-key";
import { isInField } from "../../../kit/in-field";
import type { SearchViewDefinition } from "../../../records/search/search-config";
import { resolveListPresentation } from "../../../records/search/view-options";
import type { ViewRow } from "../../contract/columns";
import type { ListLayoutContext, ResultLayout } from "../../contract/layouts";
import { groupKeyOf } from "../board/groups";
import { cardOptionsOf } from "../card-options";
import { releaseCard } from "../cards/card-endings";
import { FIRST_IN_LAYOUT } from "../constants";
import { focusedRowId, focusRow } from "../kept-focus";
import { type KeptPlace, placeOf, returnToPlace } from "../kept-place";
import { holdsRows, LazyRows } from "../lazy-rows";
import { holdHeight } from "../own-height";
import { rowSignature } from "../row-signature";
import { coverProps } from "../visible-props";
import { buildListItem, ITEM } from "./list-item";
import {
  extendedTo,
  inOrder,
  type ListSelectionState,
  NOTHING_SELECTED,
  only,
  sameIds,
  toggled,
} from "./list-selection";
import { PreviewTexts } from "./preview-texts";
import { startReorder } from "./reorder";
import { type ListSection, listSections } from "./sections";
import "./list.css";

const LIST = "quimbel-search-list";
const ITEMS = `${LIST}-items`;
const TITLE = `.${LIST}-title`;
const PREVIEW = "[data-search-list-preview]";
const SELECTED = `${ITEM}--selected`;
/** What has its own answer to a press. */
const OWN_PRESS = 'a, button, input, select, textarea, label, iframe, [role="button"], .md-wikilink, .md-tag-pill';

/**
 * Leads from a list's element back to its `List`. The keys are weak, so an entry does not keep a
 * removed element alive.
 */
const lists = new WeakMap<Element, List>();

/** Results below each other: titles alone, or with their date, first words, fields and picture. */
export const listLayout: ResultLayout<ListLayoutContext> = {
  render(container, rows, definition, context) {
    const list = new List(rows, definition, context);
    lists.set(list.element, list);
    // The element has to be in its container before `shown`, because `holdHeight` measures it and
    // gives up when there is no parent.
    container.append(list.element);
    list.shown();
    return list;
  },
  update: (container, rows, definition, context) => listIn(container)?.update(rows, definition, context) ?? false,
  captureScroll: (container) => listIn(container)?.place() ?? null,
  restoreScroll: (container, state) => listIn(container)?.returnTo((state as ListPlace | null) ?? null),
  // Names what this view's options let an item show. A name can come twice: a list grouped by
  // "created" that also shows dates names it both for the group and for the date.
  visibleProps(definition) {
    const look = resolveListPresentation(definition.options);
    return [
      "title",
      "type",
      "status",
      ...(groupKeyOf(definition) ? [groupKeyOf(definition)!] : []),
      ...(look.showDate ? ["created", "updated"] : []),
      ...(look.showProperties ? cardOptionsOf(definition).properties : []),
      ...(look.showImage ? coverProps(definition) : []),
      ...(look.previewLines > 0 ? ["previewText"] : []),
    ];
  },
};

function listIn(container: HTMLElement): List | undefined {
  // `:scope >` looks at direct children alone, so a list nested deeper, for example inside a
  // result, is not taken for this one.
  const element = container.querySelector(`:scope > .${LIST}`);
  return element ? lists.get(element) : undefined;
}

interface ListPlace extends KeptPlace {
  readonly focusedId: string | null;
  readonly selection: ListSelectionState;
}

/** Gives the keyboard to the first list in an element that has anything to take it. */
export function focusList(root: ParentNode): boolean {
  return [...root.querySelectorAll(`.${LIST}`)].some((element) => lists.get(element)?.focus() ?? false);
}

/** Selects an item by its id, for a host that has gone to another one. */
export function selectInList(root: ParentNode, id: string | null): void {
  for (const element of root.querySelectorAll(`.${LIST}`)) lists.get(element)?.selectFromOutside(id);
}

class List {
  readonly element = buildElement("div", { class: LIST, role: "list" });
  private readonly texts = new PreviewTexts(() => this.context);
  /**
   * A place carries the item class and the row's id. That is why `allItems`, `order` and `itemOf`
   * also count rows that are not built yet, and why ranges and arrow keys can run across them.
   */
  private readonly items = new LazyRows({
    build: (row) => this.buildItem(row),
    createPlace: ({ id }) => buildElement("div", { class: `${ITEM} ${ITEM}--place`, "data-id": id, role: "listitem" }),
    signature: (row) => this.signatureOf(row),
    replace: (old, next) => this.replaceItem(old, next),
  });
  private readonly rowsById = new Map<string, ViewRow>();
  private selection: ListSelectionState = NOTHING_SELECTED;
  /**
   * The primary item as last painted. `applySelection` needs it to take `tabIndex` and
   * `aria-current` away from an item that may not be selected any more.
   */
  private shownPrimary: string | null = null;
  /**
   * Taken once, at construction. `update` compares against it, since the attributes set in the
   * constructor are not written again.
   */
  private readonly look: string;

  constructor(
    rows: readonly ViewRow[],
    private definition: SearchViewDefinition,
    private context: ListLayoutContext,
  ) {
    const { element } = this;
    const { density, previewLines, titleLines } = resolveListPresentation(definition.options);
    this.look = lookOf(definition, context);
    element.dataset.density = density;
    element.dataset.folderPathBase = folderBaseOf(definition, context);
    if (context.manual) element.dataset.manual = "1";
    element.style.setProperty(`--${LIST}-title-lines`, String(titleLines));
    element.style.setProperty(`--${LIST}-preview-lines`, String(previewLines));
    this.setRows(rows);
    // Set before the sections are made, because `buildItem` paints the selection on an item as it
    // builds it.
    this.selection = only(context.getSelectedId?.() ?? null);
    if (rows.length === 0) element.append(buildElement("p", { class: `${LIST}-empty`, text: "No results" }));
    else this.appendSections(listSections(rows, definition, context));
    element.addEventListener("mousedown", (event) => {
      // Shift selects items here, not words.
      if (event.shiftKey && this.isMulti) event.preventDefault();
    });
    element.addEventListener("click", (event) => this.clicked(event));
    element.addEventListener("contextmenu", (event) => this.menuAsked(event));
    element.addEventListener("keydown", (event) => this.keyPressed(event));
    element.addEventListener("dragstart", (event) => this.dragStarted(event));
    element.addEventListener("dragend", () => this.dragEnded());
  }

  shown(): void {
    this.applySelection();
    holdHeight(this.element);
  }

  /**
   * Everything is compared before anything is stored, so a refused update leaves the list as it
   * was. In a list without groups the key is undefined on both sides, which counts as equal. An
   * empty list has no containers and matches only another empty result; its first row makes this
   * answer false.
   */
  update(rows: readonly ViewRow[], definition: SearchViewDefinition, context: ListLayoutContext): boolean {
    const sections = rows.length === 0 ? [] : listSections(rows, definition, context);
    const containers = [...this.element.querySelectorAll<HTMLElement>(`.${ITEMS}`)];
    const matches =
      lookOf(definition, context) === this.look &&
      containers.length === sections.length &&
      sections.every(({ key, rows: members }, index) => {
        const container = containers[index]!;
        return container.parentElement?.dataset.groupKey === key && holdsRows(container, members);
      });
    if (!matches) return false;
    // Stored before the items are updated: `signatureOf` and `buildItem` read the definition and
    // context from here, not from arguments.
    this.definition = definition;
    this.context = context;
    this.setRows(rows);
    for (const container of containers) this.items.update(container);
    return true;
  }

  dispose(): void {
    this.items.dispose();
    this.texts.dispose();
    for (const item of this.element.querySelectorAll(`.${ITEM}`)) releaseCard(item);
  }

  place(): ListPlace {
    const { element, selection } = this;
    // The selection object can be kept as it is, because changes put a new object in its place
    // instead of altering it.
    return { ...placeOf(element), focusedId: focusedRowId(element), selection };
  }

  returnTo(place: ListPlace | null): void {
    if (place) returnToPlace(this.element, place, (item) => this.items.built(item));
    if (place && this.isMulti) {
      // Paints directly and not through `select`, so going back to a place does not tell the host
      // of a selection change. A list with single selection keeps what the constructor got from
      // `getSelectedId`.
      this.selection = place.selection;
      this.applySelection();
    }
    focusRow(this.element, place?.focusedId ?? null, (item) => this.items.built(item));
  }

  focus(): boolean {
    // Tries the primary item, then the first selected one, then the first of the list. Only an
    // empty list answers false, which lets `focusList` go on to the next one.
    const item =
      this.itemOf(this.selection.primary) ??
      this.element.querySelector<HTMLElement>(`.${SELECTED}`) ??
      this.allItems()[0];
    if (!item) return false;
    // A selection of several survives getting the keyboard; otherwise the item found becomes the
    // only one selected.
    const keeps = this.selection.ids.size > 1 && this.selection.primary !== null;
    this.select(keeps ? this.selection : only(idOf(item)), item);
    return true;
  }

  selectFromOutside(id: string | null): void {
    // Does nothing when the id is already the primary one and at most one item is selected. No
    // item is passed as `focused`, so the list scrolls to it but leaves the keyboard where it is.
    if (id !== this.selection.primary || this.selection.ids.size > 1) this.select(only(id));
  }

  /**
   * Whether several items can be selected depends on the host: it has to give `onSelectionChange`.
   * Read anew each time, as `update` may bring another context.
   */
  private get isMulti(): boolean {
    return this.context.onSelectionChange !== undefined;
  }

  private setRows(rows: readonly ViewRow[]): void {
    this.items.setRows(rows);
    this.rowsById.clear();
    for (const row of rows) this.rowsById.set(row.id, row);
  }

  private appendSections(sections: readonly ListSection[]): void {
    // The first rows are a budget shared by the sections. With a budget of 5 and sections of 3, 4
    // and 2 rows, the shares are 3, 2 and 0: `rest` goes 5, 2, -2, and `Math.max` keeps the last
    // share from being negative.
    let rest = FIRST_IN_LAYOUT;
    for (const { key, label, rows } of sections) {
      const items = buildElement("div", { class: ITEMS });
      this.items.append(items, rows, Math.min(rows.length, Math.max(0, rest)));
      rest -= rows.length;
      this.element.append(
        label === undefined
          ? items
          : buildElement(
              "section",
              { class: `${LIST}-group`, "data-group-key": key, "aria-label": label },
              buildElement("h3", { class: `${LIST}-group-header`, "aria-level": "2", text: label }),
              items,
            ),
      );
    }
  }

  // Items

  private buildItem(row: ViewRow): HTMLElement {
    const { context, definition } = this;
    const item = buildListItem(row, {
      context,
      definition,
      attachPreview: (element) => this.texts.attach(element, row),
      startReorder: (event, moved) =>
        startReorder(event, moved, {
          selectedIds: [...inOrder(this.selection.ids, this.order())],
          move: (movingIds, orderedIds, index) => void this.context.manual?.move(movingIds, orderedIds, index),
        }),
    });
    item.draggable = context.onDragStart !== undefined;
    // An item may be built long after `applySelection` last ran, so it has to get its selected
    // state here.
    this.showState(item);
    return item;
  }

  private signatureOf(row: ViewRow): string {
    // A compact item is compared by these four values alone, so a change to, say, a row's dates
    // does not replace it.
    if (resolveListPresentation(this.definition.options).density !== "compact") return rowSignature(row);
    const { title, type, status, priority } = row;
    return JSON.stringify([title, type, status, priority]);
  }

  private replaceItem(old: HTMLElement, built: HTMLElement): void {
    // Order matters here. The old preview is detached first so that it is no longer observed, and
    // focus is read before `replaceWith`, because an element taken out of the document loses it. A
    // preview that already has text keeps its own, as it was known when the item was built.
    const before = old.querySelector<HTMLElement>(PREVIEW);
    const preview = built.querySelector<HTMLElement>(PREVIEW);
    if (before) this.texts.detach(before);
    // Nothing flickers while the new text is on its way.
    if (before && preview && !preview.textContent) {
      preview.textContent = before.textContent;
      preview.className = before.className;
    }
    const hadFocus = old.contains(document.activeElement);
    releaseCard(old);
    old.replaceWith(built);
    if (hadFocus) built.querySelector<HTMLElement>(TITLE)?.focus({ preventScroll: true });
  }

  private allItems(): HTMLElement[] {
    // Items come in document order, so `order` runs through all sections from top to bottom and a
    // Shift range can cross from one group into the next.
    return [...this.element.querySelectorAll<HTMLElement>(`.${ITEM}`)];
  }

  private order(): string[] {
    return this.allItems().map(idOf);
  }

  private itemOf(id: string | null): HTMLElement | null {
    // Ids are escaped because a quote or backslash in one would otherwise break the selector.
    return id === null ? null : this.element.querySelector(`.${ITEM}[data-id="${CSS.escape(id)}"]`);
  }

  private rowOf(item: HTMLElement): ViewRow | undefined {
    return this.rowsById.get(idOf(item));
  }

  // Selection

  /** `focused` is the item that gets the keyboard. */
  private select(next: ListSelectionState, focused?: HTMLElement): void {
    // Compared before the new state is stored. Only ids count: moving the primary within the same
    // selected items repaints but is not reported. `sameIds` is sensitive to order, so sets are
    // passed on in list order.
    const hasChanged = !sameIds(next, this.selection);
    this.selection = next;
    this.applySelection();
    const primary = focused ?? this.itemOf(next.primary);
    if (primary) {
      // The item found may still be a place, without a title to focus. `built` gives the element
      // to scroll to and focus instead.
      const item = this.items.built(primary);
      item.scrollIntoView({ block: "nearest" });
      if (focused) item.querySelector<HTMLElement>(TITLE)?.focus({ preventScroll: true });
    }
    if (hasChanged && this.isMulti) this.context.onSelectionChange?.([...inOrder(next.ids, this.order())]);
  }

  private applySelection(): void {
    const { ids, primary } = this.selection;
    const items = this.allItems();
    for (const item of items) {
      const id = idOf(item);
      // The old primary is repainted too, even if it is not selected, so that it gives up its
      // `tabIndex` and `aria-current`. Items that none of this concerns are skipped.
      const isConcerned = ids.has(id) || id === primary || id === this.shownPrimary;
      if (isConcerned || item.classList.contains(SELECTED)) this.showState(item);
    }
    this.shownPrimary = primary;
    // When the primary item is absent or not in this list, the first title becomes reachable with
    // Tab; otherwise no title might be, as `showState` gives -1 to the others.
    if (this.itemOf(primary)) return;
    const first = items[0]?.querySelector<HTMLElement>(TITLE);
    if (first) first.tabIndex = 0;
  }

  private showState(item: HTMLElement): void {
    const { ids, primary } = this.selection;
    const id = idOf(item);
    item.classList.toggle(SELECTED, ids.has(id));
    const title = item.querySelector<HTMLElement>(TITLE);
    // A place has no title yet. It gets the selected class now and the rest when it is built.
    if (!title) return;
    title.tabIndex = id === primary ? 0 : -1;
    if (id === primary) title.setAttribute("aria-current", "true");
    else title.removeAttribute("aria-current");
  }

  // What people do

  private clicked(event: MouseEvent): void {
    const item = this.itemAt(event.target);
    if (!item || event.defaultPrevented || (event.target as Element).closest(OWN_PRESS)) return;
    const id = idOf(item);
    const { context, selection } = this;
    // Selection mode comes before modifier keys and leaves the state here alone: the host keeps
    // that selection.
    if (context.selectionMode) {
      context.onToggleSelection(id);
      return;
    }
    if (this.isMulti && (event.ctrlKey || event.metaKey)) {
      // With a and c selected, a Ctrl press on b gives a, b, c with b as primary. The pressed item
      // becomes the anchor even when it is taken out.
      this.select(toggled(selection, id, this.order()), item);
      return;
    }
    if (this.isMulti && event.shiftKey) {
      // The anchor stays put. In a, b, c, d with anchor b, Shift on d selects b to d, and a
      // following Shift on a selects a and b.
      this.select(extendedTo(selection, id, this.order()), item);
      return;
    }
    if (!this.isMulti && (event.ctrlKey || event.metaKey)) {
      context.onToggleSelection(id);
      return;
    }
    this.select(only(id), item);
    // Where several can be selected, a click beside the title may be about that alone.
    if (context.openOnRowClick || !this.isMulti || (event.target as Element).closest(TITLE)) context.openNote(id);
  }

  private menuAsked(event: MouseEvent): void {
    const item = this.itemAt(event.target);
    const row = item && this.rowOf(item);
    if (!row) return;
    const ids = [...inOrder(this.selection.ids, this.order())];
    // The menu for several is used only if the item asked about is one of them. Elsewhere the row
    // gets its own menu and the selection is left as it is.
    if (this.isMulti && ids.length > 1 && ids.includes(row.id) && this.context.onSelectionContextMenu) {
      event.preventDefault();
      event.stopPropagation();
      this.context.onSelectionContextMenu(event, ids);
    } else this.context.onContextMenu(event, row);
  }

  private itemAt(target: EventTarget | null): HTMLElement | null {
    return target instanceof Element ? target.closest<HTMLElement>(`.${ITEM}`) : null;
  }

  private keyPressed(event: KeyboardEvent): void {
    const { target, key } = event;
    const item = this.itemAt(target);
    if (!item || event.altKey || isInField(target)) return;
    if (event.ctrlKey || event.metaKey) {
      if (commandKey(event) !== "a" || event.shiftKey || !this.isMulti) return;
      event.preventDefault();
      const order = this.order();
      // The item with the keyboard stays primary while the first of the list becomes the anchor,
      // so a following Shift press selects from the top.
      this.select({ ids: new Set(order), primary: idOf(item), anchor: order[0] ?? null }, item);
      return;
    }
    if (event.shiftKey && !this.isMulti) return;
    if (key === "Enter" && (target as Element).matches(TITLE)) {
      event.preventDefault();
      this.context.openNote(idOf(item));
    } else if (key === "Escape" && this.isMulti && this.selection.ids.size > 1) {
      event.preventDefault();
      this.select(only(this.selection.primary ?? idOf(item)), item);
    } else if ((key === "ArrowLeft" || key === "ArrowRight") && !event.shiftKey) {
      const direction = key === "ArrowLeft" ? "previous" : "next";
      if (this.context.onKeyboardLeave?.(direction, event)) event.preventDefault();
    } else this.moveWithKey(event, item);
  }

  private moveWithKey(event: KeyboardEvent, item: HTMLElement): void {
    const items = this.allItems();
    const at = items.indexOf(item);
    // Other keys give undefined and are left to the browser. An arrow at either end gives an index
    // outside the list, such as -1: the key is still consumed, so the page does not scroll, but
    // nothing moves.
    const target = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: items.length - 1 }[event.key];
    if (target === undefined) return;
    event.preventDefault();
    const next = items[target];
    if (!next || next === item) return;
    const id = idOf(next);
    const { selection } = this;
    if (event.shiftKey) {
      // Without an anchor the range starts at the item with the keyboard: from b, Shift and
      // ArrowDown select b and c.
      const from = selection.anchor === null ? { ...selection, anchor: idOf(item) } : selection;
      this.select(extendedTo(from, id, items.map(idOf)), next);
      return;
    }
    this.select(only(id), next);
    this.context.onKeyboardSelect?.(id);
  }

  private dragStarted(event: DragEvent): void {
    const item = this.itemAt(event.target);
    const { onDragStart } = this.context;
    if (!item || !onDragStart) return;
    const id = idOf(item);
    // Dragging an item outside the selection selects it alone first, so the other selected items
    // do not travel with it.
    if (!this.selection.ids.has(id)) this.select(only(id));
    const ids = this.selection.ids.size > 1 ? [...inOrder(this.selection.ids, this.order())] : [id];
    if (onDragStart(event, ids) === false) event.preventDefault();
    else item.classList.add(`${ITEM}--dragging`);
  }

  private dragEnded(): void {
    for (const item of this.element.querySelectorAll(`.${ITEM}--dragging`)) item.classList.remove(`${ITEM}--dragging`);
    this.context.onDragEnd?.();
  }
}

function idOf({ dataset }: HTMLElement): string {
  return dataset.id ?? "";
}

/** What all items look alike in. When it changes, the list is made anew. */
function lookOf(definition: SearchViewDefinition, context: ListLayoutContext): string {
  const { density, previewLines } = resolveListPresentation(definition.options);
  return JSON.stringify([density, previewLines, folderBaseOf(definition, context), context.manual !== undefined]);
}

function folderBaseOf(definition: SearchViewDefinition, context: ListLayoutContext): string {
  // A base that is null or undefined gets a marker of its own. The result goes both on the element
  // and into `look`, so another base makes `update` refuse.
  return resolveListPresentation(definition.options).showFolderPath ? (context.folderPathBase() ?? "\0") : "";
}
