/*
 * Draws an editable list of chips whose content belongs to the owner. Adding, removing, dragging
 * and moving by key each work out a complete new list and pass it to `onChange`; `values` changes
 * only when the owner answers with `setValues`, which redraws all chips. Fixed values can be
 * neither dragged nor removed, and new ones are put in before them. The owner has to call
 * `dispose` when the list is no longer needed.
 */
import Sortable from "sortablejs";
import { buildElement } from "../../kit/build-element";
import { joinTabStops } from "../../kit/joined-stops";
import "../../kit/settings/settings.css";

export interface ChipListOptions {
  readonly values: readonly string[];
  /** They stay where they are, after all others. */
  readonly fixed?: readonly string[];
  /**
   * Once this many chips are shown, the field for new ones is disabled. Fixed values count too.
   */
  readonly max?: number;
  readonly placeholder?: string;
  readonly ariaLabel?: string;
  readonly labelFor?: (value: string) => string;
  /** Stores the list. The chips follow only when the owner calls `setValues` with what was stored. */
  readonly onChange: (values: readonly string[]) => void;
}

export interface ChipList extends HTMLElement {
  setValues(values: readonly string[]): void;
  /** What makes its chips draggable would keep them, and the page around them, for good. */
  dispose(): void;
}

/** A list of short texts in an order of the person's own. Chips move by their grip, or by Alt with an arrow. */
export function createChipList(options: ChipListOptions): ChipList {
  const { fixed = [], max = Number.POSITIVE_INFINITY, placeholder = "Add…", ariaLabel = "List", onChange } = options;
  const labelFor = options.labelFor ?? ((value: string) => value);
  // Compared without regard to case, so a fixed "Tags" also locks a stored "tags".
  const isFixed = (value: string) => fixed.some((other) => isSame(other, value));
  let values: readonly string[] = [];

  const items = buildElement("div", { class: "settings-chip-list-items" });
  const input = buildElement("input", {
    type: "text",
    class: "settings-input settings-chip-list-input kit-input",
    placeholder,
    "aria-label": `${ariaLabel}: add`,
    onKeydown: (event) => {
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      // Escape in an empty field is left to whatever surrounds the list, such as a dialog that
      // closes on it. With text in the field it is used up here for clearing.
      if (event.key === "Escape" && input.value === "") return;
      event.preventDefault();
      event.stopPropagation();
      if (event.key === "Enter") add(input.value.trim());
      else input.value = "";
    },
  });
  const list = buildElement(
    "div",
    {
      class: "settings-chip-list",
      role: "list",
      "aria-label": ariaLabel,
      // Whoever goes elsewhere means what was typed.
      onFocusout: ({ relatedTarget }) => {
        // Moving the focus within the list adds nothing. When nothing else receives the focus,
        // `relatedTarget` is null, which the list doesn't contain, so the text is added.
        if (!list.contains(relatedTarget as Node | null)) add(input.value.trim());
      },
    },
    items,
    // A list holds nothing but items.
    buildElement("div", { class: "settings-chip-list-new", role: "listitem" }, input),
  );
  const sortable = Sortable.create(items, {
    handle: ".settings-chip-grip",
    draggable: ".settings-chip:not(.settings-chip--fixed)",
    animation: 120,
    // By now the chips already stand in their new order, so the list is read back from the
    // elements. Fixed chips are read as well, otherwise a drag would drop them from the list.
    onEnd: () => onChange([...items.children].map((chip) => (chip as HTMLElement).dataset.value ?? "")),
  });
  setValues(options.values);
  joinTabStops(items, "button");
  return Object.assign(list, { setValues, dispose: () => sortable.destroy() });

  function setValues(next: readonly string[]): void {
    values = next;
    // Every chip is made anew, so a focus that was inside one of them is lost.
    items.replaceChildren(...values.map(createChip));
    input.disabled = values.length >= max;
  }

  function createChip(value: string): HTMLElement {
    const label = labelFor(value);
    const isLocked = isFixed(value);
    return buildElement(
      "span",
      {
        class: `settings-chip${isLocked ? " settings-chip--fixed" : ""}`,
        role: "listitem",
        "data-value": value,
      },
      !isLocked && buildElement("span", { class: "settings-chip-grip kit-glyph", "aria-hidden": "true", text: "⋮⋮" }),
      buildElement("span", { class: "settings-chip-label", text: label }),
      !isLocked &&
        buildElement("button", {
          type: "button",
          class: "settings-chip-remove kit-glyph",
          "aria-label": `Remove ${label}`,
          text: "×",
          onClick: () => onChange(values.filter((other) => other !== value)),
          onKeydown: (event) => moveByKey(event, value),
        }),
    );
  }

  // The field is cleared before the search for duplicates: a text that is already there, in
  // whatever case, just vanishes. Clearing also keeps a later loss of focus from adding the same
  // text twice.
  function add(text: string): void {
    if (text === "") return;
    input.value = "";
    if (values.some((value) => isSame(value, text))) return;
    // With ["a", "b", "z"] and "z" fixed, `end` is 2 and adding "c" gives ["a", "b", "c", "z"].
    // Without a fixed value the text goes to the end.
    const end = values.findIndex(isFixed);
    onChange(end < 0 ? [...values, text] : values.toSpliced(end, 0, text));
  }

  /** Not everybody drags. */
  function moveByKey(event: KeyboardEvent, value: string): void {
    const step = event.key === "ArrowLeft" ? -1 : event.key === "ArrowRight" ? 1 : 0;
    const from = values.indexOf(value);
    // At either end this is undefined, as index -1 is no element of an array, and the key is then
    // left alone.
    const neighbour = values[from + step];
    if (!event.altKey || step === 0 || neighbour === undefined || isFixed(neighbour)) return;
    event.preventDefault();
    // Swaps the two neighbours in a copy. Moving "b" right in ["a", "b", "c"] gives ["a", "c",
    // "c"] first and then ["a", "c", "b"].
    onChange(values.with(from, neighbour).with(from + step, value));
    // Looked up after `onChange`, so that an owner who redraws within it gets the focus on the new
    // chip. Fixed chips have no such button, so the index fits the position as long as they come
    // last.
    items.querySelectorAll<HTMLElement>(".settings-chip-remove")[from + step]?.focus();
  }
}

function isSame(a: string, b: string): boolean {
  return a.toLowerCase() === b.toLowerCase();
}
