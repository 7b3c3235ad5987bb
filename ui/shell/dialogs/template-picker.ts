/*
 * Shows a modal list that narrows as the user types, and resolves with the chosen item or null.
 * The focus stays in the text field: rows are marked as selected through ARIA attributes, and the
 * arrows and Enter arrive through the dialog's key handler. The state is the items shown and the
 * index of the active one. Typing resets both and redraws the list, while moving the mark changes
 * attributes alone.
 */
import { buildElement } from "../kit/build-element";
import { openModalFrame } from "../kit/modal-shell";
import "./template-picker.css";

export interface TemplatePickerItem {
  readonly title: string;
  /** A second, smaller line. */
  readonly detail?: string;
  /** The type of the notes a template is for; shown where there is no detail. */
  readonly targetType?: string;
}

export interface TemplatePickerOptions {
  readonly heading?: string;
  readonly placeholder?: string;
}

/** Lets the user pick one of the items by typing a part of its title. Null when dismissed. */
export function showTemplatePickerDialog<T extends TemplatePickerItem>(
  items: readonly T[],
  { heading = "Insert template", placeholder = "Filter templates…" }: TemplatePickerOptions = {},
): Promise<T | null> {
  return new Promise((resolve) => {
    const shell = openModalFrame({ testIdPrefix: "template-picker", onCancel: () => resolve(null), onKey });
    const list = buildElement("div", {
      class: "template-picker-list",
      id: `${shell.titleId}-list`,
      role: "listbox",
      "aria-labelledby": shell.titleId,
    });
    const input = buildElement("input", {
      type: "text",
      class: "kit-input",
      placeholder,
      role: "combobox",
      "aria-label": placeholder,
      "aria-controls": list.id,
      "aria-expanded": "true",
      autocomplete: "off",
      spellcheck: "false",
      onInput: filter,
    });
    let shown = items;
    let active = 0;
    shell.card.classList.add("template-picker");
    shell.titleEl.textContent = heading;
    shell.body.append(input, list);
    // Choosing a row is the answer, so there is nothing to confirm.
    shell.footer.remove();
    draw();
    input.focus();

    function filter(): void {
      const query = input.value.trim().toLowerCase();
      // " Meet " is trimmed and lowered to "meet" and finds "Weekly meeting". An empty query is
      // part of every title, so clearing the field brings back the full list.
      shown = items.filter(({ title }) => title.toLowerCase().includes(query));
      // The old index could lie beyond the end of the shorter list.
      active = 0;
      draw();
    }

    function draw(): void {
      list.replaceChildren(
        ...shown.map((item, index) => {
          // An empty detail counts as none, and then the target type is shown if there is one.
          const detail = item.detail || (item.targetType && `target-type: ${item.targetType}`);
          return buildElement(
            "button",
            {
              type: "button",
              class: "template-picker-row",
              role: "option",
              id: `${list.id}-${index}`,
              tabindex: "-1",
              // The press already chooses, and the input keeps the focus.
              onMousedown: (event) => {
                event.preventDefault();
                choose(item);
              },
              // Serves clicks that come without a mouse press, such as those from assistive
              // technology.
              onClick: () => choose(item),
              onMousemove: () => activate(index),
            },
            buildElement("span", { text: item.title }),
            detail && buildElement("small", { text: detail }),
          );
        }),
      );
      if (shown.length === 0) list.append(buildElement("p", { role: "status", text: "No matches" }));
      activate(active);
    }

    function activate(index: number): void {
      active = index;
      [...list.children].forEach((row, at) => {
        // The "No matches" paragraph is a child of the list too, but can't be selected.
        if (row.role === "option") row.setAttribute("aria-selected", String(at === index));
      });
      input.setAttribute("aria-activedescendant", shown.length > 0 ? `${list.id}-${index}` : "");
    }

    function choose(item: T | undefined): void {
      // The item is undefined when Enter is pressed with nothing shown. The click that follows a
      // mouse press finds the dialog closed and ends here.
      if (!item || shell.isClosed()) return;
      shell.close();
      resolve(item);
    }

    function onKey(event: KeyboardEvent): boolean {
      if (event.target !== input || !["ArrowDown", "ArrowUp", "Enter"].includes(event.key)) return false;
      event.preventDefault();
      if (event.key === "Enter") choose(shown[active]);
      else if (shown.length > 0) {
        // The mark stops at both ends. With three rows, ArrowDown at 2 gives min(3, 2) = 2, and
        // ArrowUp at 0 gives max(0, -1) = 0.
        activate(Math.max(0, Math.min(active + (event.key === "ArrowDown" ? 1 : -1), shown.length - 1)));
        list.children[active]?.scrollIntoView?.({ block: "nearest" });
      }
      return true;
    }
  });
}
