import { buildElement } from "../../../shell/kit/build-element";
import type { CreateControl } from "./control";

/** A list of texts, each in a field of its own. */
export const createListControl: CreateControl = ({ container, value, onChange, name }) => {
  let items = listOf(value);
  /** The list that was handed over last. */
  let committed = items;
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
        items = [...items, ""];
        render();
        inputs().at(-1)?.focus();
      },
    });
    list.replaceChildren(...items.map(buildItem), add);
  }

  function buildItem(text: string, index: number): HTMLElement {
    const input = buildElement("input", {
      type: "text",
      class: "prop-list-input",
      "aria-label": `${name} item ${index + 1}`,
      onBlur: () => takeTyped(),
      onKeydown: (event) => {
        if (event.key !== "Enter" || event.isComposing) return;
        event.preventDefault();
        input.blur();
      },
    });
    input.value = text;
    const remove = buildElement("button", {
      type: "button",
      class: "prop-list-remove",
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
    return buildElement("div", { class: "prop-list-item" }, input, remove);
  }

  function inputs(): HTMLInputElement[] {
    return [...list.querySelectorAll("input")];
  }

  function typed(): string[] {
    return inputs().map((input) => input.value.trim());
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

function listOf(value: unknown): string[] {
  return Array.isArray(value) ? value.map(String) : [];
}

function isSame(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((item, index) => item === b[index]);
}
