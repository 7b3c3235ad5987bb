import { buildElement } from "../../kit/build-element";

/** Takes a name. Whoever went on to something else, in place of pressing Enter, is not to be called back for it. */
export type NameCommit = (name: string, wentOn: boolean) => void;

export interface NameFieldOptions {
  readonly label: string;
  /** The present name. */
  readonly value?: string;
  /** What somebody typed before it was refused. */
  readonly typed?: string;
  readonly placeholder?: string;
  readonly onCommit: NameCommit;
  /** Escape, an empty name, an unchanged one, and leaving one that was refused. */
  readonly onCancel: () => void;
}

/** A field in a row of the tree, for one name. Enter and leaving it take the name, and only the first of them counts. */
export function createNameField(options: NameFieldOptions): HTMLInputElement {
  const { label, value = "", typed = value, placeholder, onCommit, onCancel } = options;
  let ended = false;
  const end = (name: string, wentOn = false) => {
    if (ended) return;
    ended = true;
    if (name === "" || name === value || (wentOn && name === typed)) onCancel();
    else onCommit(name, wentOn);
  };
  const input = buildElement("input", {
    type: "text",
    class: "fp-rename-input",
    "aria-label": label,
    placeholder,
    autocomplete: "off",
    spellcheck: "false",
    onBlur: () => end(input.closest("[data-gone]") ? "" : input.value.trim(), true),
    onKeydown: (event) => {
      // What an input method composes ends with Enter too.
      if (event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
      event.preventDefault();
      event.stopPropagation();
      end(event.key === "Enter" ? input.value.trim() : "");
    },
  });
  input.value = typed;
  for (const type of ["click", "dblclick", "mousedown", "pointerdown", "dragstart"]) {
    input.addEventListener(type, (event) => event.stopPropagation());
  }
  return input;
}
