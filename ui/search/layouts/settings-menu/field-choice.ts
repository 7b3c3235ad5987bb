/*
 * Draws two lists of properties: the selected ones in the owner's order, and the rest sorted by
 * label. `selected` is the only state, and ticking, dragging and the arrow keys all change it
 * through `select`, which stores it, tells the owner and draws both lists anew. Each drawing
 * replaces every row and the drag helper, so no row element may be kept across a change. The owner
 * has to call `dispose` when the lists go away.
 */
import Sortable from "sortablejs";
import { buildElement } from "../../../shell/kit/build-element";
import { createIcon } from "../../../shell/kit/icons";
import type { CardFieldChoice } from "./contracts";

const ITEM = "quimbel-search-card-field-item";
const LIST = "quimbel-search-card-field-list";
const HANDLE = "quimbel-search-card-field-drag-handle";

export interface FieldChoiceOptions {
  readonly properties: readonly CardFieldChoice[];
  readonly selectedKeys: readonly string[];
  readonly onSelectionChange: (keys: readonly string[]) => void;
  readonly onEditProperty?: (field: CardFieldChoice) => void;
}

/** The properties that a card shows, in their order, and those that it could show. */
export function createFieldChoice(options: FieldChoiceOptions): { readonly element: HTMLElement; dispose(): void } {
  const fields = uniqueFields(options.properties);
  const element = buildElement("div");
  // Keys that match no property are left out, so every key in `selected` has an entry in `fields`.
  // The owner hears of the shorter list only with the first change.
  let selected = options.selectedKeys.filter((key) => fields.has(key));
  let sortable: Sortable | null = null;
  // The owner is told before the lists are drawn again. It gets the very array that is kept here,
  // so it must not change it.
  const select = (keys: readonly string[]) => {
    selected = [...keys];
    options.onSelectionChange(selected);
    draw();
  };
  const move = (from: number, to: number) => {
    const next = [...selected];
    // The inner `splice` runs first, so `to` counts in the list without the moved key. Moving 0 to
    // 2 in [a, b, c] takes out a, leaves [b, c], and puts a at 2: [b, c, a].
    next.splice(to, 0, ...next.splice(from, 1));
    select(next);
  };

  function draw(): void {
    // The old helper is bound to a list element that is about to be replaced.
    sortable?.destroy();
    sortable = null;
    const chosen = selected.map((key) => fields.get(key)!);
    const others = [...fields.values()].filter(({ key }) => !selected.includes(key)).sort(compareFields);
    const list = buildElement(
      "div",
      { class: `${LIST} ${LIST}--selected` },
      chosen.length > 0
        ? chosen.map((field, index) => createRow(field, index))
        : buildElement("p", { class: "quimbel-search-card-field-empty", text: "No fields selected" }),
    );
    element.replaceChildren(
      buildElement("h4", { text: "Selected" }),
      list,
      buildElement("h4", { text: "Available" }),
      buildElement(
        "div",
        { class: `${LIST} ${LIST}--unselected` },
        others.map((field) => createRow(field, null)),
      ),
    );
    // One row or none can't be reordered, so `sortable` stays null.
    if (chosen.length < 2) return;
    sortable = Sortable.create(list, {
      animation: 150,
      draggable: `.${ITEM}--selected`,
      handle: `.${HANDLE}`,
      delay: 180,
      delayOnTouchOnly: true,
      touchStartThreshold: 4,
      fallbackTolerance: 4,
      ghostClass: `${ITEM}--dragging`,
      chosenClass: `${ITEM}--chosen`,
      // The indexes count draggable rows only, so they match places in `selected`. A drop where
      // the row began changes nothing and tells nobody.
      onEnd: ({ oldDraggableIndex: from, newDraggableIndex: to }) => {
        if (from !== undefined && to !== undefined && from !== to) move(from, to);
      },
    });
  }

  // `index` is the place in the selection, or null for a row of the other list. It decides the
  // handle, the tick and the class together.
  function createRow(field: CardFieldChoice, index: number | null): HTMLElement {
    const { key, label, source } = field;
    const checkbox = buildElement("input", {
      type: "checkbox",
      "data-card-property-key": key,
      // A ticked property joins at the end of the selection. Unticking keeps the order of the
      // others.
      onChange: () => select(checkbox.checked ? [...selected, key] : selected.filter((each) => each !== key)),
    });
    checkbox.checked = index !== null;
    const { onEditProperty } = options;
    return buildElement(
      "div",
      {
        class: `quimbel-search-col-menu-item ${ITEM}--${index === null ? "unselected" : "selected"}`,
        "data-card-field-key": key,
      },
      index !== null && createHandle(label, index),
      buildElement(
        "label",
        null,
        checkbox,
        buildElement("span", { text: label }),
        source === "custom" && buildElement("span", { class: "quimbel-search-card-field-source", text: "(custom)" }),
      ),
      onEditProperty &&
        buildElement(
          "button",
          {
            type: "button",
            class: "quimbel-search-col-menu-edit kit-icon-button",
            title: "Edit property",
            "aria-label": `Edit ${label}`,
            onClick: () => onEditProperty(field),
          },
          createIcon("edit", 14),
        ),
    );
  }

  function createHandle(label: string, index: number): HTMLElement {
    const name = `Drag to reorder ${label}`;
    return buildElement(
      "button",
      {
        type: "button",
        class: HANDLE,
        title: name,
        "aria-label": name,
        onKeydown: (event) => {
          const to = index + { ArrowUp: -1, ArrowDown: 1 }[event.key as "ArrowUp"]!;
          // Other keys add undefined and make `to` NaN, which fails both comparisons and so
          // returns here. Testing `to < 0 || to >= length` instead would let NaN through. The ends
          // stop here too: ArrowUp on the first row gives -1.
          if (!(to >= 0 && to < selected.length)) return;
          event.preventDefault();
          event.stopPropagation();
          move(index, to);
          // `move` has drawn new rows, and the button that had the focus is gone. Only selected
          // rows have handles, so the handle at `to` belongs to the moved row, and the next key
          // press moves it further.
          element.querySelectorAll<HTMLElement>(`.${HANDLE}`)[to]?.focus();
        },
      },
      createIcon("drag", 14),
    );
  }

  draw();
  return { element, dispose: () => sortable?.destroy() };
}

/**
 * Keys are trimmed, blank ones are dropped, and the first of several equal keys wins: " due " and
 * "due" give one field, "due". A field without a label goes by its key.
 */
function uniqueFields(properties: readonly CardFieldChoice[]): Map<string, CardFieldChoice> {
  const fields = new Map<string, CardFieldChoice>();
  for (const { key: given, label, source } of properties) {
    const key = given.trim();
    if (key && !fields.has(key)) fields.set(key, { key, label: label || key, source });
  }
  return fields;
}

/**
 * With base sensitivity, labels that differ only in case or accents compare as equal. The
 * comparison of keys below then settles their order.
 */
const byLabel = new Intl.Collator(undefined, { sensitivity: "base" });

function compareFields(a: CardFieldChoice, b: CardFieldChoice): number {
  return byLabel.compare(a.label, b.label) || byLabel.compare(a.key, b.key);
}
