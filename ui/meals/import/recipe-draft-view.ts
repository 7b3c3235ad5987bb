/*
 * Turns a recipe draft into what the import dialog shows: a line of counts, a list of facts and a
 * table of ingredients. The functions keep no state and build new elements at each call, so the
 * dialog can replace the old ones whenever its draft changes.
 */
import { countOf } from "../../../shared/count-of";
import { buildElement } from "../../kit/build-element";
import { formatQuantity } from "../../records/meals/quantities";
import { unitById } from "../../records/meals/units";
import type { RecipeDraft, RecipeDraftLine } from "../../vault/meals/contracts/recipe-draft";

/** "8 ingredients · 1 kept as text · 5 steps". */
export function draftSummary({ components, steps }: RecipeDraft): string {
  const lines = components.flatMap((component) => component.lines);
  // The same test as in buildLine, so the count agrees with the rows marked "kept as text".
  const asText = lines.filter(({ parsed }) => !parsed.quantity).length;
  return [
    countOf(lines.length, "ingredient"),
    ...(asText > 0 ? [`${asText} kept as text`] : []),
    countOf(steps.length, "step"),
  ].join(" · ");
}

/** What is known of the recipe besides its ingredients; empty when that is nothing. */
export function buildDraftFacts(draft: RecipeDraft): HTMLElement[] {
  const { servings, yieldUnit, prepTime, cookTime, totalTime, cuisine } = draft;
  // Only null means unknown: a time of 0 still gives "0 min".
  const minutes = (time: number | null) => (time === null ? null : `${time} min`);
  // The total is shown only when it says more than its parts. Prep 10 and cook 20 hide a total of
  // 30 but not one of 45, which includes some waiting. A missing time counts as 0 here.
  const facts = [
    ["Yield", servings === null ? null : [servings, yieldUnit].filter(Boolean).join(" ")],
    ["Prep", minutes(prepTime)],
    ["Cook", minutes(cookTime)],
    ["Total", (totalTime ?? 0) > (prepTime ?? 0) + (cookTime ?? 0) ? minutes(totalTime) : null],
    ["Cuisine", cuisine],
  ] as const;
  // A fact without a value adds no element, so the list may come out empty.
  return facts.flatMap(([label, value]) =>
    value ? [buildElement("div", {}, [buildElement("dt", { text: label }), buildElement("dd", { text: value })])] : [],
  );
}

/**
 * The heading rows span this many columns. The text rows in buildLine span 2 + 2, so a new column
 * needs a change there too.
 */
const COLUMNS = ["Qty", "Unit", "Ingredient", "Prep"] as const;

/**
 * All components share one table body; a component with a heading gets a row for it above its
 * lines.
 */
export function buildDraftTable({ components }: RecipeDraft): HTMLElement {
  const headings = COLUMNS.map((text) => buildElement("th", { scope: "col", text }));
  return buildElement("table", { class: "mp-import-table" }, [
    buildElement("thead", {}, buildElement("tr", {}, headings)),
    buildElement(
      "tbody",
      {},
      components.flatMap(({ heading, lines }) => [
        ...(heading
          ? [buildElement("tr", {}, buildElement("th", { colspan: COLUMNS.length, scope: "rowgroup", text: heading }))]
          : []),
        ...lines.map(buildLine),
      ]),
    ),
  ]);
}

function buildLine({ parsed, original }: RecipeDraftLine): HTMLElement {
  const { quantity, unit, pack, name, prep, raw } = parsed;
  // Without a quantity there is nothing to put in columns, so the line appears as it was written.
  if (!quantity) {
    return buildElement("tr", { class: "is-text" }, [
      buildElement(
        "td",
        { colspan: 2 },
        buildElement("span", { class: "mp-chip mp-chip--muted", text: "kept as text" }),
      ),
      buildElement("td", { colspan: 2, text: raw }),
    ]);
  }
  // An id that isn't found gives an empty cell below.
  const shownUnit = unitById(unit);
  // The upper end of a range decides: 1 to 2 takes the plural, while exactly 1 or 0.5 takes the
  // singular.
  const isMany = (quantity.max ?? quantity.value) > 1;
  return buildElement("tr", {}, [
    buildElement("td", {}, [
      formatQuantity(quantity, null),
      original !== null && buildElement("div", { class: "mp-import-original", text: original }),
    ]),
    buildElement("td", { text: (isMany ? shownUnit?.plural : shownUnit?.singular) ?? "" }),
    buildElement("td", { text: [pack?.container, name].filter(Boolean).join(" ") }),
    buildElement("td", { text: prep }),
  ]);
}
