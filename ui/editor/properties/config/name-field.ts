import { buildElement, uniqueElementId } from "../../../kit/build-element";
import { noteTitleKey } from "../../../note/title-key";
import { foldText } from "../../../search/fold-text";

/** A property that exists already and may be chosen in place of a new one. */
export interface KnownProperty {
  readonly key: string;
  readonly label: string;
  /** In words. */
  readonly type: string;
}

const LIMIT = 8;

/** The name of a new property. While it is typed, the properties that are like it are offered. */
export function createNameField<T extends KnownProperty>(options: {
  readonly initial: string;
  readonly known: readonly T[];
  /** Hears the property that was chosen, and null once the name means another one. */
  readonly onChoose: (property: T | null) => void;
  readonly onInput: () => void;
}) {
  const { known, onChoose } = options;
  let matches: readonly T[] = [];
  let active = -1;
  let chosen: T | null = null;
  const list = buildElement("div", {
    id: uniqueElementId("property-names"),
    class: "property-config-names",
    role: "listbox",
    tabindex: "-1",
    "aria-label": "Existing properties",
    hidden: true,
  });
  const input = buildElement("input", {
    type: "text",
    class: "kit-input",
    "aria-label": "Name",
    role: "combobox",
    "aria-autocomplete": "list",
    "aria-controls": list.id,
    "aria-expanded": "false",
    autocomplete: "off",
    spellcheck: "false",
    value: options.initial,
    onInput: () => {
      search();
      options.onInput();
    },
    onBlur: hideAfterPress,
  });

  function search(): void {
    const text = foldText(input.value.trim());
    const fits = ({ key, label }: T) => foldText(key).includes(text) || foldText(label).includes(text);
    // What begins with the text is meant more often than what only holds it.
    const begins = ({ key, label }: T) => foldText(key).startsWith(text) || foldText(label).startsWith(text);
    const found = text === "" ? [] : known.filter(fits);
    matches = [...found.filter(begins), ...found.filter((property) => !begins(property))].slice(0, LIMIT);
    const typed = input.value.trim();
    // A vault may have both "author" and "Author".
    const exact =
      known.find(({ key }) => key === typed) ??
      known.find(({ label }) => label === typed) ??
      known.find(({ key }) => key.normalize("NFC") === typed.normalize("NFC")) ??
      known.find(({ label }) => noteTitleKey(label) === noteTitleKey(typed)) ??
      known.find(({ key }) => noteTitleKey(key) === noteTitleKey(typed)) ??
      null;
    if (exact !== chosen) choose(exact);
    active = -1;
    list.replaceChildren(
      ...matches.map((property, index) =>
        buildElement(
          "div",
          {
            id: `${list.id}-${index}`,
            role: "option",
            class: "property-config-name",
            onPointermove: () => active !== index && activate(index),
            onMousedown: (event) => {
              event.preventDefault();
              take(property);
            },
          },
          property.label || property.key,
          buildElement("span", { class: "property-config-name-type", text: property.type }),
        ),
      ),
    );
    show(matches.length > 0);
  }

  function choose(property: T | null): void {
    chosen = property;
    onChoose(property);
  }

  function take(property: T): void {
    input.value = property.label || property.key;
    choose(property);
    hide();
    options.onInput();
  }

  function activate(index: number): void {
    active = index;
    for (const [at, option] of [...list.children].entries()) option.setAttribute("aria-selected", String(at === index));
    const row = list.children[index];
    if (row) input.setAttribute("aria-activedescendant", row.id);
    else input.removeAttribute("aria-activedescendant");
  }

  function show(isOpen: boolean): void {
    list.hidden = !isOpen;
    input.setAttribute("aria-expanded", String(isOpen));
    if (!isOpen) activate(-1);
  }

  function hide(): void {
    show(false);
  }

  /** The list takes room: what is being pressed below it must not move away before the pointer is up again. */
  function hideAfterPress(): void {
    const listening = new AbortController();
    const end = () => {
      listening.abort();
      // The click comes right behind the pointer.
      setTimeout(() => document.activeElement !== input && hide());
    };
    for (const type of ["pointerup", "pointercancel", "keyup"]) {
      window.addEventListener(type, end, { capture: true, signal: listening.signal });
    }
  }

  return {
    input,
    element: buildElement("div", { class: "property-config-name-field" }, input, list),
    /** True when the list took the key. */
    handleKey(event: KeyboardEvent): boolean {
      if (list.hidden || event.target !== input) return false;
      const { key } = event;
      const count = matches.length;
      const match = matches[active];
      if (key === "ArrowDown") activate((active + 1) % count);
      else if (key === "ArrowUp") activate(active <= 0 ? count - 1 : active - 1);
      else if (key === "Enter" && match) take(match);
      else if (key === "Escape") hide();
      else return false;
      event.preventDefault();
      event.stopPropagation();
      return true;
    },
  };
}
