import { buildElement } from "../kit/build-element";

export interface NameFieldOptions {
  readonly label: string;
  readonly value?: string;
  readonly placeholder?: string;
  readonly onCommit: (name: string) => void;
  /** Escape, an empty name and an unchanged one. */
  readonly onCancel: () => void;
}

/** A field in a row of the tree, for one name. Enter and leaving it take the name, and only the first of them counts. */
export function createNameField(options: NameFieldOptions): HTMLInputElement {
  const { label, value = "", placeholder, onCommit, onCancel } = options;
  let ended = false;
  const end = (name: string) => {
    if (ended) return;
    ended = true;
    if (name === "" || name === value) onCancel();
    else onCommit(name);
  };
  const input = buildElement("input", {
    type: "text",
    class: "fp-rename-input",
    "aria-label": label,
    placeholder,
    autocomplete: "off",
    spellcheck: "false",
    onBlur: () => end(input.closest("[data-gone]") ? "" : input.value.trim()),
    onKeydown: (event) => {
      // What an input method composes ends with Enter too.
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      event.preventDefault();
      event.stopPropagation();
      end(event.key === "Enter" ? input.value.trim() : "");
    },
  });
  input.value = value;
  for (const type of ["click", "dblclick", "mousedown", "pointerdown", "dragstart"]) {
    input.addEventListener(type, (event) => event.stopPropagation());
  }
  return input;
}
