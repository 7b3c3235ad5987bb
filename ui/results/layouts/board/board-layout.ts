/*
 * Draws results as columns of cards. The rows are split into groups: a visible group becomes a
 * column with a header and a list, a hidden one is a drop target in a strip at the end. The
 * constructor builds all this detached; shown() then does what needs the board to be in the
 * container. A later update refills the standing columns or answers false. Data attributes on the
 * columns and the strip hold state that is read back to compare groups, to key scroll places and
 * to tell where a card came from. Drags and key presses both end in the context's moveRowsToGroup.
 */
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import type { SearchViewDefinition } from "../../../records/search/search-config";
import { resolveBoardCardWidths } from "../../../records/search/view-options";
import type { ViewGroup, ViewRow } from "../../contract/columns";
import type { CardLayoutContext, ResultLayout } from "../../contract/layouts";
import { createDragAutoScroll } from "../../drag-auto-scroll";
import { cardOptionsOf } from "../card-options";
import { installCardKeys } from "../cards/card-keys";
import { buildResultCard, replaceCardKeepingPreview } from "../cards/result-card";
import { FIRST_IN_COLUMN, FIRST_IN_LAYOUT } from "../constants";
import { acceptCards } from "../group-drop";
import { renderGroupLabel } from "../group-label";
import { focusedRowId, focusRow } from "../kept-focus";
import { type KeptPlace, placeOf, returnToPlace } from "../kept-place";
import { withBoardDefaults } from "../layout-defaults";
import { holdsRows, LazyRows } from "../lazy-rows";
import { holdHeight } from "../own-height";
import { rowSignature } from "../row-signature";
import { valueColors } from "../value-colors";
import { visibleCardProps } from "../visible-props";
import { type BoardGroups, boardGroups, canDragCards, groupKeyOf } from "./groups";
import { moveCardWithKeys } from "./move-with-keys";
import { attachStickyHeaders } from "./sticky-headers";
import "./board.css";

const BOARD = "quimbel-search-board";
const COLUMN = `${BOARD}-col`;
const LIST = `${BOARD}-card-list`;
const HIDDEN = `${BOARD}-hidden`;
/**
 * Columns and the targets of hidden groups share this class, so dragEnded clears both with one
 * query.
 */
const OVER = `${COLUMN}--drop-target`;

/**
 * The layout object keeps nothing between calls, so update and the scroll methods find their board
 * again through its element. Held weakly, an entry goes when its element does.
 */
const boards = new WeakMap<Element, Board>();

/** Results as cards in columns, one for each value of a field. A card dropped on a column takes its value. */
export const boardLayout: ResultLayout<CardLayoutContext> = {
  render(container, rows, definition, context) {
    const board = new Board(rows, definition, context);
    boards.set(board.element, board);
    container.append(board.element);
    // After the append: the sticky headers compute their first shifts at once, and skip that for a
    // board that isn't connected.
    board.shown();
    return board;
  },
  // False stands both for a container without a board and for a board whose columns no longer fit.
  // Nothing has been changed in either case.
  update: (container, rows, definition, context) => boardIn(container)?.update(rows, definition, context) ?? false,
  captureScroll: (container) => boardIn(container)?.scroll() ?? null,
  restoreScroll: (container, state) => boardIn(container)?.scrollTo((state as BoardScroll | null) ?? null),
  visibleProps: visibleCardProps,
  adopt: (definition, view) => withBoardDefaults(definition, view.rows),
};

/**
 * Looks at direct children alone, so a board deeper inside the container is not mistaken for the
 * container's own.
 */
function boardIn(container: HTMLElement): Board | undefined {
  const element = container.querySelector(`:scope > .${BOARD}`);
  return element ? boards.get(element) : undefined;
}

/** How far a board and its columns were scrolled, and where the keyboard was. */
interface BoardScroll {
  readonly focusedId: string | null;
  readonly left: number;
  /** By the keys of their groups. */
  readonly columns: ReadonlyMap<string, KeptPlace>;
}

class Board {
  readonly element = buildElement("div", { class: `${BOARD} nowheel` });
  /**
   * A place has the class and data-id of a card but no content. Code that must act on a real card
   * turns it into one through `cards.built`.
   */
  private readonly cards = new LazyRows({
    build: (row) => this.buildCard(row),
    createPlace: ({ id }) =>
      buildElement("div", { class: "quimbel-search-card quimbel-search-card--place", "data-id": id }),
    signature: rowSignature,
    replace: replaceCardKeepingPreview,
  });
  /**
   * What the group labels hand back when they are rendered, to be called when the board is
   * disposed of.
   */
  private readonly endings: (() => void)[] = [];
  private readonly scroller = createDragAutoScroll({
    element: this.element,
    scrollElement: () => this.element,
    axes: "x",
  });
  /**
   * Null until shown(), and also afterwards when there is no scroller or no header to keep in
   * sight.
   */
  private headers: ReturnType<typeof attachStickyHeaders> = null;
  /**
   * Fixed for the life of a board, because cards and drop handlers are set up by it. An update
   * that would change it is refused.
   */
  private canDrag: boolean;

  constructor(
    rows: readonly ViewRow[],
    private definition: SearchViewDefinition,
    private context: CardLayoutContext,
  ) {
    const groups = boardGroups(rows, definition, context);
    const { groupBy, visible, hidden } = groups;
    // Hidden groups count too: if the one group that takes cards is hidden, cards can still be
    // dragged to its target in the strip.
    this.canDrag = canDragCards(groupBy, [...visible, ...hidden], context);
    // Rows of hidden groups get no cards. The strip shows just how many there are.
    this.cards.setRows(visible.flatMap((group) => group.rows));
    this.applyWidths();
    // Shares the first cards among the columns. If FIRST_IN_LAYOUT were 60 and FIRST_IN_COLUMN 20,
    // two columns would get 20 each (30, capped), six would get 10, and thirty would get 3 (2,
    // raised to the minimum). `|| 1` keeps the divisor from being zero when no column is visible.
    const builtAtOnce = Math.max(3, Math.min(FIRST_IN_COLUMN, Math.floor(FIRST_IN_LAYOUT / (visible.length || 1))));
    this.element.append(...visible.map((group) => this.createColumn(group, groupBy, builtAtOnce)));
    if (visible.length === 0 && hidden.length > 0) {
      this.element.append(buildElement("p", { class: `${BOARD}-empty`, text: "All columns are hidden." }));
    }
    if (hidden.length > 0) this.element.append(this.createHiddenStrip(groups));
    // A browser sends no dragend to a card that has been taken out of the document, so a drop ends
    // the drag as well.
    this.element.addEventListener("drop", () => this.dragEnded());
  }

  /** The board stands in the document. */
  shown(): void {
    holdHeight(this.element, this.lists());
    this.headers = attachStickyHeaders(this.element, this.context.stickyScroller);
    installCardKeys(this.element, (card) => this.cards.built(card));
    // Definition and context are read at the key press, since update() replaces them. The answer
    // is false, without a move, where cards can't be dragged.
    moveCardWithKeys(this.element, async (id, groupKey, from) => {
      const groupBy = groupKeyOf(this.definition);
      return this.canDrag && groupBy !== null && this.context.moveRowsToGroup([id], groupBy, groupKey, from);
    });
  }

  /**
   * Takes new rows into the standing columns. That needs the same draggability, the same visible
   * groups in the same order, the same hidden groups with the same counts, and lists that hold the
   * rows. If a hidden group grows from 4 rows to 5, "4" no longer equals "5" and the answer is
   * false, as the strip's numbers are written when it is built and not here.
   */
  update(rows: readonly ViewRow[], definition: SearchViewDefinition, context: CardLayoutContext): boolean {
    const { groupBy, visible, hidden } = boardGroups(rows, definition, context);
    const columns = [...this.element.querySelectorAll<HTMLElement>(`:scope > .${COLUMN}`)];
    const strip = this.element.querySelector<HTMLElement>(`:scope > .${HIDDEN}`);
    const matches =
      this.canDrag === canDragCards(groupBy, [...visible, ...hidden], context) &&
      columns.length === visible.length &&
      (strip?.dataset.hiddenGroupKeys ?? "") === keysOf(hidden) &&
      (strip?.dataset.hiddenGroupCounts ?? "") === countsOf(hidden) &&
      visible.every(({ key, rows: members }, index) => {
        // In range, because the lengths were compared before.
        const column = columns[index]!;
        return column.dataset.groupKey === key && holdsRows(column.querySelector(`.${LIST}`)!, members);
      });
    if (!matches) return false;
    // Set before the cards are updated, as buildCard reads both from the board.
    this.definition = definition;
    this.context = context;
    this.cards.setRows(visible.flatMap((group) => group.rows));
    for (const column of columns) this.cards.update(column.querySelector(`.${LIST}`)!);
    return true;
  }

  /**
   * Scroll places are kept by group key and not by position, so they still fit after columns have
   * been reordered or hidden. An ungrouped board has one column with the key "".
   */
  scroll(): BoardScroll {
    return {
      focusedId: focusedRowId(this.element),
      left: this.element.scrollLeft,
      columns: new Map(this.lists().map((list) => [columnOf(list).dataset.groupKey ?? "", placeOf(list)])),
    };
  }

  scrollTo(state: BoardScroll | null): void {
    this.element.scrollLeft = state?.left ?? 0;
    for (const list of this.lists()) {
      // A column that is new since the state was taken has no place and stays as it is.
      const place = state?.columns.get(columnOf(list).dataset.groupKey ?? "");
      if (place) returnToPlace(list, place, (card) => this.cards.built(card));
    }
    focusRow(this.element, state?.focusedId ?? null, (card) => this.cards.built(card));
  }

  dispose(): void {
    // A drag under way has a listener on the document, which would outlive the board if it stayed.
    this.dragEnded();
    this.headers?.dispose();
    this.cards.dispose();
    for (const end of this.endings) end();
  }

  private lists(): HTMLElement[] {
    return [...this.element.querySelectorAll<HTMLElement>(`.${LIST}`)];
  }

  private applyWidths(): void {
    const { autoFitColumns, minCardWidth, maxCardWidth, cardWidth } = resolveBoardCardWidths(this.definition.options);
    const { classList, style } = this.element;
    classList.toggle(`${BOARD}--auto-fit`, autoFitColumns);
    style.setProperty(`--${BOARD}-min-card-width`, `${minCardWidth}px`);
    // A missing maximum has to be written as "none"; "nullpx" would not be a valid length.
    style.setProperty(`--${BOARD}-max-card-width`, maxCardWidth === null ? "none" : `${maxCardWidth}px`);
    style.setProperty(`--${BOARD}-card-width`, `${cardWidth}px`);
  }

  /**
   * Draggability is settled for each card: on a board that allows dragging, a read-only row still
   * stays put.
   */
  private buildCard(row: ViewRow): HTMLElement {
    const { context, definition } = this;
    return buildResultCard(row, context, {
      ...cardOptionsOf(definition),
      cover: context.resolveCardImage(row),
      isDraggable: this.canDrag && !context.isRowReadOnly(row),
      onDragStart: (event) => this.dragStarted(event),
      onDragEnd: () => this.dragEnded(),
    });
  }

  private createColumn(group: ViewGroup, groupBy: string | null, builtAtOnce: number): HTMLElement {
    const { context } = this;
    const { key, rows } = group;
    const label = buildElement("h3", { class: `${COLUMN}-label`, "aria-level": "2" });
    const end = renderGroupLabel(label, group, {
      groupBy,
      fallback: groupBy ? "No value" : "Ungrouped",
      optionClass: `${BOARD}-group-value`,
      context,
    });
    this.endings.push(end);
    // Read after renderGroupLabel has filled the label. The name goes into the buttons' labels and
    // the column's aria-label, which is also what the announcement of a move by keys reads.
    const name = label.textContent ?? "";
    const count = buildElement("span", { class: `${COLUMN}-count`, text: rows.length });
    const header = buildElement(
      "header",
      { class: `${COLUMN}-header` },
      label,
      count,
      groupBy &&
        buildElement(
          "button",
          {
            type: "button",
            class: `${COLUMN}-menu kit-icon-button`,
            title: "Column options",
            "aria-label": `Column options for ${name}`,
            "aria-haspopup": "menu",
            onClick: (event) => {
              event.stopPropagation();
              context.openColumnMenu(event, group);
            },
          },
          createIcon("more", 14),
        ),
      context.canStartInGroup(groupBy ?? "", key) &&
        buildElement(
          "button",
          {
            type: "button",
            class: `${COLUMN}-add kit-icon-button`,
            title: "New card",
            "aria-label": `New card in ${name}`,
            onClick: () => this.context.createNote(groupBy ?? "", key),
          },
          createIcon("add", 14),
        ),
    );
    this.paint(header, [label, count], groupBy, key);
    const list = buildElement("div", { class: LIST });
    this.cards.append(list, rows, builtAtOnce);
    const column = buildElement("section", { class: COLUMN, "data-group-key": key, "aria-label": name }, header, list);
    // The whole column takes drops, with its header and the space below its cards.
    this.acceptDrops(column, group, groupBy);
    return column;
  }

  /** Gives a header the colours of its value. */
  private paint(element: HTMLElement, texts: readonly HTMLElement[], groupBy: string | null, key: string): void {
    // A value without colours leaves the element to the style sheet.
    const colors = valueColors(groupBy, key);
    if (!colors) return;
    element.style.background = colors.bg ?? "";
    element.classList.toggle(`${COLUMN}-header--filled`, Boolean(colors.bg));
    for (const text of texts) text.style.color = colors.color ?? "";
  }

  /**
   * The strip records the keys and counts of its groups in data attributes, which update()
   * compares with those of the new rows.
   */
  private createHiddenStrip({ groupBy, hidden }: BoardGroups): HTMLElement {
    const nameOf = ({ label }: ViewGroup) => label || "No value";
    const text = `${hidden.length} hidden`;
    const toggle = buildElement(
      "button",
      {
        type: "button",
        class: `${HIDDEN}-toggle`,
        title: `Hidden columns: ${hidden.map(nameOf).join(", ")}`,
        "aria-label": `${text} columns`,
        "aria-haspopup": "menu",
        onClick: (event) => {
          event.stopPropagation();
          this.context.openHiddenGroupsMenu(event, hidden);
        },
      },
      createIcon("hide", 14),
      buildElement("span", { class: `${HIDDEN}-label`, text }),
    );
    // Without dragging these targets are left out of the strip, and acceptDrops adds no handlers
    // to them.
    const targets = hidden.map((group) => {
      const label = buildElement("span", { class: `${HIDDEN}-target-label`, text: nameOf(group) });
      const count = buildElement("span", { class: `${COLUMN}-count`, text: group.rows.length });
      const target = buildElement("div", { class: `${HIDDEN}-target`, "data-group-key": group.key }, label, count);
      this.paint(target, [label, count], groupBy, group.key);
      this.acceptDrops(target, group, groupBy);
      return target;
    });
    return buildElement(
      "div",
      { class: HIDDEN, "data-hidden-group-keys": keysOf(hidden), "data-hidden-group-counts": countsOf(hidden) },
      buildElement("header", { class: `${HIDDEN}-header` }, toggle),
      this.canDrag && buildElement("div", { class: `${HIDDEN}-targets` }, targets),
    );
  }

  /**
   * Does nothing for a group that the context lets no card into, so such a column is not marked as
   * a target either.
   */
  private acceptDrops(element: HTMLElement, { key }: ViewGroup, groupBy: string | null): void {
    if (!this.canDrag || !groupBy || !this.context.canMoveToGroup(groupBy, key)) return;
    acceptCards(element, {
      overClass: OVER,
      onDrop: (id) => {
        // Leaves the card's own dragging class alone, by which the card is looked up next.
        this.dragEnded();
        // Where it came from, it has the value already.
        const card = this.element.querySelector(`.quimbel-search-card--dragging[data-id="${CSS.escape(id)}"]`);
        // When no dragged card is found on this board, `from` is undefined and the move goes ahead
        // without a source.
        const from = card ? columnOf(card).dataset.groupKey : undefined;
        if (from !== key) void this.context.moveRowsToGroup([id], groupBy, key, from);
      },
    });
  }

  /**
   * A field and not a method, since removing the listener takes the very function that was added.
   */
  private readonly follow = ({ clientX, clientY }: DragEvent) => this.scroller.update(clientX, clientY);

  private dragStarted(event: DragEvent): void {
    this.follow(event);
    document.addEventListener("dragover", this.follow);
    // Without hidden groups there are no targets to bring out during a drag.
    if (!this.element.querySelector(`:scope > .${HIDDEN}`)) return;
    // Not yet: the picture of the dragged card is taken from the page as it now is.
    requestAnimationFrame(() => this.element.classList.add(`${BOARD}--card-dragging`));
  }

  /**
   * May run more than once for a drag, from the drop, the dragend and dispose. Each step does no
   * harm when nothing is left to undo.
   */
  private dragEnded(): void {
    document.removeEventListener("dragover", this.follow);
    this.scroller.stop();
    // Waits a frame like the adding in dragStarted. Callbacks run in the order they were asked
    // for, so a drag that ends within its first frame doesn't leave the class behind.
    requestAnimationFrame(() => this.element.classList.remove(`${BOARD}--card-dragging`));
    for (const marked of this.element.querySelectorAll(`.${OVER}`)) marked.classList.remove(OVER);
  }
}

/**
 * The element must stand in a column. The targets of the hidden strip don't.
 */
function columnOf(element: Element): HTMLElement {
  return element.closest<HTMLElement>(`.${COLUMN}`)!;
}

/**
 * A single hidden group with an empty key gives "", just as no hidden group does. The counts tell
 * the two apart, "3" against "".
 */
function keysOf(groups: readonly ViewGroup[]): string {
  return groups.map(({ key }) => key).join("\n");
}

function countsOf(groups: readonly ViewGroup[]): string {
  return groups.map(({ rows }) => rows.length).join(",");
}
