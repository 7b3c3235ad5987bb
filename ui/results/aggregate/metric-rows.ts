/*
 * Edits the list of metrics of an aggregate card as rows that can be renamed, reordered, added and
 * removed. The list is the one source of truth: handlers find their metric in it by id and replace
 * the list rather than alter it. Typing and choosing a function only change the list, while
 * changes to the rows themselves also redraw them all. The owner places `element` once, reads
 * `metrics` when it needs the outcome, and calls `dispose` at the end.
 */
import Sortable from "sortablejs";
import { buildElement } from "../../kit/build-element";
import { createSelect } from "../../kit/controls";
import { createIcon } from "../../kit/icons";
import { createNumberInput, numberIn } from "../../kit/number-input";
import { valueTypeOf } from "../../note/properties/kinds";
import { getPropertyDefinitionStore } from "../../note/properties/services";
import {
  AGGREGATE_FUNCTIONS,
  type AggregateFunction,
  type AggregateMetric,
  DEFAULT_AGGREGATE_METRIC,
} from "../../records/canvas/aggregate-widget";

/**
 * The option that stands for counting notes, in a select whose other values are property keys.
 */
const COUNT = "__count";
const FUNCTION_LABELS: Readonly<Record<AggregateFunction, string>> = {
  count: "Count",
  sum: "Sum",
  avg: "Average",
  min: "Min",
  max: "Max",
};

/** The numbers of a card, in their order. */
export class MetricRows {
  /**
   * Stays the same element through all redraws; only the rows in it are replaced.
   */
  readonly element = buildElement("div", { class: "quimbel-aggregate-metric-rows" });
  private sortable: Sortable | null = null;

  constructor(private list: readonly AggregateMetric[]) {
    this.draw();
  }

  get metrics(): readonly AggregateMetric[] {
    return this.list;
  }

  add(): void {
    // The id has to be unique in the list, because changes, moves and the return of the focus all
    // go by it.
    const metric = { ...DEFAULT_AGGREGATE_METRIC, id: `metric-${crypto.randomUUID()}` };
    this.show([...this.list, metric], metric.id, "input");
  }

  dispose(): void {
    this.sortable?.destroy();
  }

  /**
   * A redraw removes the element that had the focus, so the focus is set again in the row named.
   * By default it goes to the row's first button, the drag handle. The id is escaped because it
   * stands inside a selector.
   */
  private show(list: readonly AggregateMetric[], focusId?: string, focus = "button"): void {
    this.list = list;
    this.draw();
    if (focusId) this.element.querySelector<HTMLElement>(`[data-metric-id="${CSS.escape(focusId)}"] ${focus}`)?.focus();
  }

  /**
   * Doesn't redraw, so that a field being typed in keeps its focus and its caret.
   */
  private change(id: string, change: Partial<AggregateMetric>): void {
    this.list = this.list.map((metric) => (metric.id === id ? { ...metric, ...change } : metric));
  }

  /**
   * `to` is the place in the finished list, as the metric is taken out before it is put in: moving
   * a in [a, b, c] to 2 gives [b, c], then [b, c, a]. A place outside the list changes nothing,
   * which stops the arrow keys at both ends.
   */
  private move(id: string, to: number): void {
    const moved = this.list.find((metric) => metric.id === id);
    if (!moved || to < 0 || to >= this.list.length) return;
    this.show(this.list.filter((metric) => metric !== moved).toSpliced(to, 0, moved), id);
  }

  private draw(): void {
    // The sorter is bound to `element`, which outlives the rows, so the old one has to go before
    // another is made.
    this.sortable?.destroy();
    this.element.replaceChildren(...this.list.map((metric) => this.createRow(metric)));
    this.sortable = Sortable.create(this.element, {
      animation: 150,
      handle: ".quimbel-aggregate-metric-drag-handle",
      ghostClass: "quimbel-aggregate-metric-row--dragging",
      // At the drop, the list still has the order from before the drag, so `oldIndex` leads to the
      // right id.
      onEnd: ({ oldIndex = 0, newIndex = 0 }) => this.move(this.list[oldIndex]!.id, newIndex),
    });
  }

  private createRow(metric: AggregateMetric): HTMLElement {
    const { id, label, source, fn, decimals } = metric;
    const name = buildElement("input", {
      type: "text",
      class: "kit-input",
      placeholder: "Label",
      "aria-label": "Metric label",
      onInput: () => this.change(id, { label: name.value }),
    });
    name.value = label;
    const places = createNumberInput(
      { value: decimals, min: 0, max: 6 },
      {
        class: "kit-input",
        "aria-label": "Decimal places",
        onInput: () => {
          const typed = numberIn(places);
          // While the field holds no number, the last one stays in force.
          if (typed !== null) this.change(id, { decimals: typed });
        },
      },
    );
    const choice = createSelect({
      label: "Aggregate function",
      choices: AGGREGATE_FUNCTIONS.map((value) => [value, FUNCTION_LABELS[value]]),
      value: fn,
      onChoose: (value) => this.change(id, { fn: value as AggregateFunction }),
    });
    // Counting notes leaves no choice of function; `changeSource` sets it to "count" as well.
    choice.disabled = source.kind === "count";
    const sources = createSelect({
      label: "Metric source",
      choices: sourceChoices(source.kind === "property" ? source.key : null),
      value: source.kind === "count" ? COUNT : source.key,
      onChoose: (value) => this.changeSource(id, value),
    });
    return buildElement(
      "div",
      { class: "quimbel-aggregate-metric-row", "data-metric-id": id },
      name,
      sources,
      choice,
      places,
      buildElement(
        "span",
        { class: "quimbel-aggregate-row-actions" },
        buildElement(
          "button",
          {
            type: "button",
            class: "kit-icon-button kit-icon-button--small quimbel-aggregate-metric-drag-handle",
            "data-tooltip": `Drag to reorder ${label || "this figure"}`,
            "aria-label": `Drag to reorder ${label || "this figure"}`,
            onKeydown: (event) => {
              const step = event.key === "ArrowUp" ? -1 : event.key === "ArrowDown" ? 1 : 0;
              if (step === 0) return;
              event.preventDefault();
              // Looks the place up at the time of the key. The move puts the focus back on this
              // handle, so the key can be pressed again to go on.
              this.move(id, this.list.findIndex((other) => other.id === id) + step);
            },
          },
          createIcon("drag"),
        ),
        buildElement("button", {
          type: "button",
          class: "kit-icon-button kit-icon-button--small kit-glyph",
          "data-tooltip": "Remove",
          "aria-label": "Remove",
          disabled: this.list.length === 1,
          text: "x",
          onClick: () => this.show(this.list.filter((other) => other.id !== id)),
        }),
      ),
    );
  }

  /**
   * Keeps source, function and label consistent. A metric that leaves "count" gets "sum", whereas
   * "avg" stays "avg" between two properties. Only a blank label is filled in: choosing
   * `unit_price` may give "Unit Price", but a label somebody typed stays.
   */
  private changeSource(id: string, value: string): void {
    const { label, fn } = this.list.find((metric) => metric.id === id)!;
    const isCount = value === COUNT;
    // Passing `value` as the chosen one guarantees an entry for it, so `find` can't come back
    // empty.
    const name = isCount ? "Count" : readable(sourceChoices(value).find(([key]) => key === value)![1]);
    this.change(id, {
      source: isCount ? { kind: "count" } : { kind: "property", key: value },
      fn: isCount ? "count" : fn === "count" ? "sum" : fn,
      label: label.trim() || name,
    });
    // Redrawn because the label and the function select may have changed too. The focus returns to
    // the source select.
    this.show(this.list, id, "select");
  }
}

/** The properties that hold numbers, and the one that is chosen already. */
function sourceChoices(chosen: string | null): [value: string, label: string][] {
  const known = getPropertyDefinitionStore()
    .listPropertyFields()
    .filter((property) => valueTypeOf(property) === "number")
    .map(({ key, label }): [string, string] => [key, label]);
  // A chosen property that isn't among the numeric ones is still offered; otherwise the select
  // would have no option for the present value.
  const isKnown = chosen === null || known.some(([key]) => key === chosen);
  return [[COUNT, "Count"], ...known, ...(isKnown ? [] : [[chosen, readable(chosen)] as [string, string]])];
}

/**
 * Makes a heading of a key: "unit-price" becomes "Unit Price". A key of nothing but dashes,
 * underscores and spaces gives "Value".
 */
function readable(key: string): string {
  const words = key.replace(/[-_]+/g, " ").trim();
  return words.replace(/(^|\s)(\S)/g, (_, before: string, letter: string) => before + letter.toUpperCase()) || "Value";
}
