import { buildElement } from "../../../kit/build-element";
import { createMoreButton, VALUES_AT_ONCE } from "../../../kit/more-button";
import { renderInlineMarkdown } from "../../kit/preview/render-markdown";
import { installValueInteractions } from "../value-interactions";
import { asOneLine, type CreateControl, textOf } from "./control";

const WITH_LINK = /\[\[[^[\]]+\]\]|\]\([^()]+\)/;

/** A list of texts, each in a field of its own. */
export const createListControl: CreateControl = ({ container, value, onChange, name, options }) => {
  let items = listOf(value);
  /** The list that was handed over last. */
  let committed = items;
  let shown = VALUES_AT_ONCE;
  const list = buildElement("div", { class: "prop-list", role: "group", "aria-label": name });
  container.append(list);
  render();

  function render(): void {
    const add = buildElement("button", {
      type: "button",
      class: "prop-list-add",
      text: "+ Add item",
      onClick: () => {
        takeTyped();
        // Behind the last one that is seen.
        const place = Math.min(shown, items.length);
        items = items.toSpliced(place, 0, "");
        if (place === shown) shown += 1;
        render();
        inputs().at(-1)?.focus();
      },
    });
    const more = createMoreButton(items.length - shown, () => {
      takeTyped();
      shown += VALUES_AT_ONCE;
      render();
    });
    list.replaceChildren(...items.slice(0, shown).map(buildItem), ...more, add);
  }

  function buildItem(item: unknown, index: number): HTMLElement {
    const input = buildElement("input", {
      type: "text",
      class: "prop-list-input",
      "aria-label": `${name} item ${index + 1}`,
      onBlur: () => takeTyped(),
      onKeydown: (event) => {
        if (event.key !== "Enter" || event.isComposing) return;
        event.preventDefault();
        takeTyped();
      },
    });
    input.value = asOneLine(textOf(item));
    const remove = buildElement("button", {
      type: "button",
      class: "prop-list-remove kit-glyph",
      "aria-label": `Remove ${name} item ${index + 1}`,
      text: "×",
      // Leaving the field next to it would draw the list anew below the pointer.
      onMousedown: (event) => event.preventDefault(),
      onClick: () => {
        items = typed().filter((_, at) => at !== index);
        committed = items;
        render();
        onChange([...items]);
        (inputs()[index] ?? list.querySelector<HTMLElement>(".prop-list-add"))?.focus();
      },
    });
    const row = buildElement("div", { class: "prop-list-item" }, input, remove);
    if (WITH_LINK.test(input.value)) showLinks(row, input);
    return row;
  }

  /** Until somebody writes in it, an item with a link shows as in a text. */
  function showLinks(row: HTMLElement, input: HTMLInputElement): void {
    const display = buildElement("div", {
      class: "prop-list-text",
      onClick: (event) => {
        if (!event.defaultPrevented) input.focus();
      },
    });
    const { vault, sourceNoteId } = options;
    renderInlineMarkdown(display, input.value, { dataModule: vault, ...(sourceNoteId && { sourceNoteId }) });
    installValueInteractions(display, options);
    row.classList.add("prop-list-item--linked");
    row.prepend(display);
  }

  function inputs(): HTMLInputElement[] {
    return [...list.querySelectorAll("input")];
  }

  /** An item that nobody touched stays what it is, also a number or a text of several lines. */
  function typed(): unknown[] {
    const fields = inputs().map(({ value }, at) => (value === asOneLine(textOf(items[at])) ? items[at] : value.trim()));
    return [...fields, ...items.slice(fields.length)];
  }

  /** Hands over the list if any of its texts is another one. */
  function takeTyped(): void {
    const next = typed();
    items = next;
    if (isSame(next, committed)) return;
    committed = next;
    onChange([...next]);
  }

  return {
    commit: takeTyped,
    update(next) {
      const isTyping = list.contains(document.activeElement) && !isSame(typed(), committed);
      if (isTyping || isSame(listOf(next), committed)) return;
      items = listOf(next);
      committed = items;
      render();
    },
    focus: () => list.querySelector<HTMLElement>("input, button")?.focus(),
    destroy: () => list.remove(),
  };
};

/** Other programs write a single item without brackets. The first item that is added must not replace it. */
function listOf(value: unknown): readonly unknown[] {
  if (Array.isArray(value)) return [...value];
  return textOf(value) === "" ? [] : [value];
}

function isSame(a: readonly unknown[], b: readonly unknown[]): boolean {
  return a.length === b.length && a.every((item, index) => textOf(item) === textOf(b[index]));
}
