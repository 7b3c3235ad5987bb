/*
 * Shows search results as cards whose size follows a rule, in one grid or in a grid per group.
 * Rendering creates a Bento and remembers it by its element, and later calls find it again through
 * the container. LazyRows builds the cards, some at once and the others later, by calling back
 * into buildCard. An update keeps the existing grids only if groups, members, size rule and the
 * right to drag are unchanged; otherwise it reports false and leaves the element alone. Dropping a
 * card on another group asks the context to move the row.
 */
import { buildElement } from "../../../kit/build-element";
import { createIcon } from "../../../kit/icons";
import type { SearchViewDefinition } from "../../../records/search/search-config";
import { displayText } from "../../../search/formulas/values";
import type { ViewGroup, ViewRow } from "../../contract/columns";
import type { CardLayoutContext, ResultLayout } from "../../contract/layouts";
import { canDragCards, groupKeyOf } from "../board/groups";
import { cardOptionsOf } from "../card-options";
import { shownFields } from "../cards/card-fields";
import { installCardKeys } from "../cards/card-keys";
import { buildResultCard, replaceCardKeepingPreview } from "../cards/result-card";
import { CARD_SIZES, CARDS_IN_PART, FIRST_IN_LAYOUT } from "../constants";
import { acceptCards } from "../group-drop";
import { renderGroupLabel } from "../group-label";
import { focusedRowId, focusRow } from "../kept-focus";
import { type KeptPlace, placeOf, returnToPlace } from "../kept-place";
import { withCardDefaults } from "../layout-defaults";
import { holdsRows, LazyRows } from "../lazy-rows";
import { holdHeight } from "../own-height";
import { rowSignature } from "../row-signature";
import { valueColors } from "../value-colors";
import { visibleCardProps } from "../visible-props";
import { contentBudget, measurePreview } from "./content-budget";
import { type BentoSizeRule, bentoSize, bentoSizeRule, canonicalKey, rawValue } from "./size-rule";
import "./bento.css";

const BENTO = "quimbel-search-bento";
const CARD = `${BENTO}-card`;
const GROUP = `${BENTO}-group`;
const GRID = `${BENTO}-grid`;

/**
 * Links an element to its Bento, since the layout object below keeps no state of its own. Being
 * weak, it doesn't hold on to elements that have been removed.
 */
const layouts = new WeakMap<Element, Bento>();

/** Results as cards of different sizes, in a grid or one below the other, with a section for each group. */
export const bentoLayout: ResultLayout<CardLayoutContext> = {
  render(container, rows, definition, context) {
    const bento = new Bento(rows, definition, context);
    layouts.set(bento.element, bento);
    container.append(bento.element);
    holdHeight(bento.element);
    return bento;
  },
  // False when the container holds no bento, just as when the Bento itself can't take the change.
  update: (container, rows, definition, context) => bentoIn(container)?.update(rows, definition, context) ?? false,
  captureScroll: (container) => bentoIn(container)?.place() ?? null,
  restoreScroll: (container, state) => bentoIn(container)?.returnTo((state as BentoPlace | null) ?? null),
  visibleProps: visibleCardProps,
  adopt: (definition) => withCardDefaults(definition),
};

function bentoIn(container: HTMLElement): Bento | undefined {
  // Only a direct child counts, so a bento nested deeper, for example inside a card, isn't taken
  // for this one.
  const element = container.querySelector(`:scope > .${BENTO}`);
  return element ? layouts.get(element) : undefined;
}

interface BentoPlace extends KeptPlace {
  readonly focusedId: string | null;
}

class Bento {
  readonly element = buildElement("div", { class: BENTO });
  private readonly cards = new LazyRows({
    build: (row) => this.buildCard(row),
    // The place of a card that isn't built yet has the row's id and the card class, so lookups by
    // either find it too.
    createPlace: ({ id }) =>
      buildElement("div", { class: `quimbel-search-card quimbel-search-card--place ${CARD}`, "data-id": id }),
    signature: rowSignature,
    replace: replaceCardKeepingPreview,
    partSize: CARDS_IN_PART,
  });
  /**
   * What must be called on dispose, as handed back by renderGroupLabel for each section.
   */
  private readonly endings: (() => void)[] = [];
  private sizeRule: BentoSizeRule;
  /**
   * Fixed for the life of the instance, because sections get their drop handling once, when they
   * are created. If the right changes, update refuses.
   */
  private readonly canDrag: boolean;

  constructor(
    rows: readonly ViewRow[],
    private definition: SearchViewDefinition,
    private context: CardLayoutContext,
  ) {
    const { element } = this;
    const groups = groupsOf(rows, definition, context);
    this.sizeRule = bentoSizeRule(rows, definition.options?.["sizeBy"]);
    this.canDrag = canDragCards(groupKeyOf(definition), groups ?? [], context);
    this.cards.setRows(groups?.flatMap((group) => group.rows) ?? rows);
    element.classList.toggle(`${BENTO}--feed`, definition.options?.["layout"] === "feed");
    element.classList.toggle(`${BENTO}--grouped`, groups !== null);
    if (groups) {
      // The number of cards to build at once is shared by the groups from the top. Were
      // FIRST_IN_LAYOUT 10, groups of 6, 7 and 5 rows would get 6, 4 and 0, as the rest falls to 4
      // and then to -3, which Math.max turns into 0.
      let rest = FIRST_IN_LAYOUT;
      for (const group of groups) {
        element.append(this.createSection(group, groupKeyOf(definition)!, Math.max(0, rest)));
        rest -= group.rows.length;
      }
    } else element.append(this.createGrid(rows, FIRST_IN_LAYOUT));
    installCardKeys(element, (card) => this.cards.built(card));
  }

  update(rows: readonly ViewRow[], definition: SearchViewDefinition, context: CardLayoutContext): boolean {
    const groups = groupsOf(rows, definition, context);
    const groupBy = groupKeyOf(definition);
    const sizeRule = bentoSizeRule(rows, definition.options?.["sizeBy"]);
    const grids = [...this.element.querySelectorAll<HTMLElement>(`.${GRID}`)];
    // A view without groups counts as a single grid without a key, so going from grouped to
    // ungrouped never matches.
    const expected: readonly { readonly key?: string; readonly rows: readonly ViewRow[] }[] = groups ?? [{ rows }];
    // The size rule is compared by content, because bentoSizeRule is called anew here. Grids are
    // matched by position, so groups in another order don't match either.
    const matches =
      JSON.stringify(sizeRule) === JSON.stringify(this.sizeRule) &&
      this.canDrag === canDragCards(groupBy, groups ?? [], context) &&
      grids.length === expected.length &&
      expected.every(({ key, rows: members }, index) => {
        const grid = grids[index]!;
        return grid.dataset.groupKey === key && holdsRows(grid, members);
      });
    // Nothing has been assigned so far, so a refused update leaves the instance with its old
    // state.
    if (!matches) return false;
    // These fields must be set before the grids are updated, because buildCard reads them for each
    // card that it builds.
    this.definition = definition;
    this.context = context;
    this.sizeRule = sizeRule;
    this.cards.setRows(groups?.flatMap((group) => group.rows) ?? rows);
    for (const grid of grids) this.cards.update(grid);
    return true;
  }

  place(): BentoPlace {
    return { ...placeOf(this.element), focusedId: focusedRowId(this.element) };
  }

  returnTo(place: BentoPlace | null): void {
    if (place) returnToPlace(this.element, place, (card) => this.cards.built(card));
    // This runs without a remembered place too, and then gets null as the id.
    focusRow(this.element, place?.focusedId ?? null, (card) => this.cards.built(card));
  }

  dispose(): void {
    this.cards.dispose();
    for (const end of this.endings) end();
  }

  private createGrid(rows: readonly ViewRow[], builtAtOnce: number, group?: ViewGroup, groupBy?: string): HTMLElement {
    const grid = buildElement("div", { class: GRID, "data-group-key": group?.key, "data-group-by-key": groupBy });
    // What is left of the shared number may exceed the size of this group, hence the cap.
    this.cards.append(grid, rows, Math.min(builtAtOnce, rows.length));
    return grid;
  }

  private createSection(group: ViewGroup, groupBy: string, builtAtOnce: number): HTMLElement {
    const { context, endings } = this;
    const { key, rows } = group;
    const label = buildElement("h3", { class: `${GROUP}-label`, "aria-level": "2" });
    // The returned function is kept for dispose. Filling the label has to come before the section
    // is created, which takes its accessible name from the label's text.
    endings.push(renderGroupLabel(label, group, { groupBy, fallback: key || "Group", context }));
    const count = buildElement("span", { class: `${GROUP}-count`, text: rows.length });
    const header = buildElement("header", { class: `${GROUP}-header`, "data-group-key": key }, label, count);
    const colors = valueColors(groupBy, key);
    // Background and text colour are independent, and a value may have just one of them.
    if (colors?.bg) {
      header.style.background = colors.bg;
      header.classList.add(`${GROUP}-header--filled`);
    }
    if (colors?.color) header.style.color = colors.color;
    const { createInGroup } = context;
    // Creation may be off for the whole view, in which case createInGroup is null, or just for
    // this group.
    if (createInGroup && context.canCreateInGroup(groupBy, key)) {
      // The handler reads this.context at the click and not the local one, because update replaces
      // the context while the section stays.
      header.append(
        createGroupAddButton(group.label || key || "this group", () => this.context.createInGroup?.(groupBy, group)),
      );
    }
    const grid = this.createGrid(rows, builtAtOnce, group, groupBy);
    const section = buildElement(
      "section",
      { class: GROUP, "data-group-key": key, "data-group-by-key": groupBy, "aria-label": label.textContent },
      header,
      grid,
    );
    // The grid takes the drop while the whole section is marked, so the person sees which group is
    // meant.
    if (this.canDrag && context.canMoveToGroup(groupBy, key)) {
      acceptCards(grid, {
        overClass: `${GROUP}--drop-target`,
        marked: section,
        onDrop: (id) => this.drop(id, groupBy, key),
      });
    }
    return section;
  }

  private drop(id: string, groupBy: string, groupKey: string): void {
    // A row can stand in several groups, for example by its tags, so the dragging class picks out
    // the copy being moved. Escaping keeps an id with quotes from breaking the selector.
    const dragged = this.element.querySelector(`.${CARD}.quimbel-search-card--dragging[data-id="${CSS.escape(id)}"]`);
    const from = dragged?.closest<HTMLElement>(`.${GROUP}`)?.dataset.groupKey;
    // A drop on the card's own group does nothing. If no dragged card is found, from is undefined
    // and the move is asked for without a source.
    if (from !== groupKey) void this.context.moveRowsToGroup([id], groupBy, groupKey, from);
  }

  private buildCard(row: ViewRow): HTMLElement {
    const { context, definition, sizeRule } = this;
    const options = cardOptionsOf(definition);
    const cover = context.resolveCardImage(row);
    // A read-only row stays fixed even where other cards can be dragged.
    const isDraggable = this.canDrag && !context.isRowReadOnly(row);
    const fields = shownFields(row, options.properties, context);
    // Changes later if the cover turns out to be unavailable. The closure below reads it afresh
    // each time, so the next budget counts without the cover.
    let hasCover = cover !== null;
    const budgetNow = () => contentBudget(row, { ...options, fields, hasCover });
    const resize = (card: HTMLElement) => {
      // Under other rules the content has no say, and the card keeps the size it was built with.
      if (sizeRule.mode !== "content") return;
      const budget = budgetNow();
      card.dataset.contentBudget = String(budget);
      // The old size goes first, so that a card has one size class at a time.
      card.classList.remove(...CARD_SIZES.map(sizeClass));
      card.classList.add(sizeClass(bentoSize(row, budget, sizeRule)));
    };
    // A first estimate, made before the preview is rendered and while the cover is still taken to
    // be available. The two callbacks below correct it.
    const budget = budgetNow();
    const card = buildResultCard(row, context, {
      ...options,
      cover,
      isDraggable,
      classes: [CARD, sizeClass(bentoSize(row, budget, sizeRule)), ...(isDraggable ? [`${CARD}--draggable`] : [])],
      onCoverUnavailable: (changed) => {
        hasCover = false;
        resize(changed);
      },
      onPreviewRendered: (changed, rendered) => {
        // The rendered preview is measured first, because resize works out the budget again right
        // afterwards.
        measurePreview(row, options.previewParagraphs, rendered);
        resize(changed);
      },
    });
    card.dataset.contentBudget = String(budget);
    if (sizeRule.key) card.dataset.sizeByKey = sizeRule.key;
    this.paint(card, row);
    return card;
  }

  /** Gives a card the colours of its value. */
  private paint(card: HTMLElement, row: ViewRow): void {
    const key = canonicalKey(this.definition.options?.["colorBy"]);
    const value = key && rawValue(row, key);
    // A list is coloured by its first value, so tags "work" and "home" give the colour of "work".
    // Falsy values such as 0, false or an empty text give no colour.
    const colors = key && value ? valueColors(key, displayText(Array.isArray(value) ? value[0] : value)) : null;
    if (!colors) return;
    card.classList.add("quimbel-search-card--colored");
    // The background colour wins, and the text colour stands in where there is none.
    card.style.setProperty("--card-color", colors.bg ?? colors.color ?? "");
  }
}

function sizeClass(size: string): string {
  return `${CARD}--${size}`;
}

/** The groups that hold rows; null for a view without groups. */
function groupsOf(
  rows: readonly ViewRow[],
  definition: SearchViewDefinition,
  context: CardLayoutContext,
): readonly ViewGroup[] | null {
  // Null means that the view isn't grouped, while an empty list means that each group is empty or
  // hidden. The constructor relies on the difference: for an empty list it draws no grid at all.
  if (!groupKeyOf(definition)) return null;
  const isShown = ({ key, rows: members }: ViewGroup) => members.length > 0 && !context.hiddenGroupKeys.has(key);
  return context.groupRows(rows).filter(isShown);
}

export function createGroupAddButton(label: string, create: () => void): HTMLButtonElement {
  const name = `New note in ${label}`;
  return buildElement(
    "button",
    {
      type: "button",
      class: "quimbel-search-group-add kit-icon-button",
      title: name,
      "aria-label": name,
      onClick: (event) => {
        // Keeps the click from also reaching handlers on the elements around the button.
        event.stopPropagation();
        create();
      },
    },
    createIcon("add", 14),
  );
}
