/*
 * Fills a popover in which a list of sort levels can be added to, changed, reordered and cleared.
 * The levels are kept behind the get and set ports, not here: an edit builds a new array, passes
 * it to set and redraws from get, so set must have taken effect by the time it returns. A redraw
 * replaces the whole content, and with it the Sortable that makes the rows draggable.
 */
import Sortable from "sortablejs";
import { buildElement } from "../../ui/kit/build-element";
import { createButton, createIconButton, createSelect } from "../../ui/kit/controls";
import { createIcon } from "../../ui/kit/icons";
import { openPopover } from "../../ui/kit/popover";
import type { HabitField, HabitSortLevel } from "./habit-list";

export interface SortMenuPorts {
  readonly fields: readonly HabitField[];
  get(): readonly HabitSortLevel[];
  set(levels: readonly HabitSortLevel[]): void;
}

/** Sorts the habits by one or more fields. Without any, they stand as they were dragged. */
export function openHabitSortMenu(anchor: HTMLElement, { fields, get, set }: SortMenuPorts): void {
  const content = buildElement("div", { class: "habit-sort" });
  // Declared ahead of the first draw, which reads it at once.
  let sortable: Sortable | null = null;
  const change = (levels: readonly HabitSortLevel[]) => {
    set(levels);
    draw();
  };
  draw();
  openPopover({ anchor, label: "Sort habits" }, content);
  // Focus can only land once the popover has put the content in the document. With no levels, the
  // add button comes first.
  content.querySelector<HTMLElement>("select, button")?.focus();

  function draw(): void {
    // The old Sortable is bound to the list that is replaced below.
    sortable?.destroy();
    const levels = get();
    // The first field that no level uses yet. Once all are used it is undefined, and the add
    // button is left out.
    const unused = fields.find(({ key }) => !levels.some((level) => level.key === key));
    const list = buildElement("div", { class: "habit-sort-levels" }, levels.map(levelRow));
    content.replaceChildren(
      list,
      ...(levels.length === 0
        ? [buildElement("p", { class: "kit-field-hint", text: "Drag the cards to set their order." })]
        : []),
      buildElement(
        "div",
        { class: "kit-toolbar" },
        unused &&
          createButton({
            label: "+ Add sort level",
            small: true,
            kind: "quiet",
            onClick: () => change([...levels, { key: unused.key, dir: "asc" }]),
          }),
        levels.length > 0 &&
          createButton({ label: "Use manual order", small: true, kind: "quiet", onClick: () => change([]) }),
      ),
    );
    sortable =
      levels.length < 2
        ? null
        : Sortable.create(list, {
            animation: 150,
            handle: ".habit-handle",
            onEnd: ({ oldIndex = 0, newIndex = 0 }) => {
              // newIndex counts places with the dragged row already taken out. Dragging a from 0
              // to 2 in [a, b, c] leaves [b, c], and a goes in after both: [b, c, a].
              const others = levels.filter((_, index) => index !== oldIndex);
              change([...others.slice(0, newIndex), levels[oldIndex]!, ...others.slice(newIndex)]);
            },
          });
  }

  function levelRow({ key, dir }: HabitSortLevel, index: number): HTMLElement {
    const levels = get();
    // A level may name a field that is no longer offered. It gets a choice of its own, so the
    // select can still show it: "custom:mood" reads "mood".
    const choices = fields.some((field) => field.key === key)
      ? fields
      : [{ key, label: key.replace(/^custom:/, "") }, ...fields];
    const select = createSelect({
      choices: choices.map((field) => [field.key, field.label]),
      value: key,
      label: `Habit sort level ${index + 1}`,
      onChoose: (chosen) => change(levels.with(index, { key: chosen, dir })),
    });
    const direction = dir === "asc" ? "Ascending" : "Descending";
    return buildElement(
      "div",
      { class: "habit-sort-level" },
      buildElement("span", { class: "habit-handle", title: "Drag to reorder sort level" }, createIcon("drag", 14)),
      select,
      createIconButton({
        label: direction,
        icon: dir === "asc" ? "arrow-up" : "arrow-down",
        onClick: () => change(levels.with(index, { key, dir: dir === "asc" ? "desc" : "asc" })),
        attributes: { "aria-label": `${direction}; change direction` },
      }),
      createIconButton({
        label: "Remove sort level",
        icon: "close",
        onClick: () => change(levels.filter((_, at) => at !== index)),
        attributes: { "aria-label": `Remove sort level ${index + 1}` },
      }),
    );
  }
}
