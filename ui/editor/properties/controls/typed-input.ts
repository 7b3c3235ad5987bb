import type { PropertyControlOptions } from "../contracts";
import { asOneLine, type PropertyControl } from "./control";

export interface TypedInputOptions {
  readonly input: HTMLElement & Pick<HTMLInputElement, "value" | "placeholder">;
  readonly value: unknown;
  readonly options: Pick<PropertyControlOptions, "onCommit" | "onCancel">;
  /** What the input shows of a value. */
  readonly show: (value: unknown) => string;
  /** Hands over what was typed. The answer is the text to show from now on, or null when it was refused. */
  readonly take: (text: string) => string | null;
  /** What was typed is gone, and with it whatever was wrong with it. */
  readonly onReset?: () => void;
}

/**
 * An input that hands over its text on Enter and when it is left, and takes it back on Escape. Where there can be several
 * lines, Shift+Enter begins the next.
 */
export function createTypedInput(request: TypedInputOptions): PropertyControl {
  const { input, options, show, take, onReset } = request;
  const isArea = input.tagName === "TEXTAREA";
  let committed = show(request.value);
  let isTyped = false;
  let isComposing = false;
  const { placeholder } = input;
  /** What the input made of the committed text. It drops line breaks, and one for numbers drops all else. */
  let untouched = "";
  put(committed);
  input.addEventListener("input", () => {
    isTyped = true;
  });
  input.addEventListener("compositionstart", () => {
    isComposing = true;
  });
  input.addEventListener("compositionend", () => {
    isComposing = false;
  });
  input.addEventListener("blur", commit);
  input.addEventListener("keydown", (event) => {
    if (isComposing || event.isComposing || (event.key !== "Enter" && event.key !== "Escape")) return;
    if (event.key === "Enter" && event.shiftKey && isArea) return;
    event.preventDefault();
    if (event.key === "Enter") {
      commit();
      // What was refused stays in the field, to be mended.
      if (isTyped) return;
      input.blur();
      options.onCommit?.();
      return;
    }
    reset(committed);
    input.blur();
    options.onCancel?.();
  });

  function commit(): void {
    if (isComposing || (!isTyped && input.value === untouched)) return;
    const text = take(input.value);
    if (text === null) return;
    reset(text);
  }

  function reset(text: string): void {
    committed = text;
    put(text);
    isTyped = false;
    onReset?.();
  }

  function put(text: string): void {
    input.value = isArea ? text : asOneLine(text);
    untouched = input.value;
    input.placeholder = (untouched === "" && text) || placeholder;
  }

  return {
    commit,
    isComposing: () => isComposing,
    update(value) {
      // A change from elsewhere takes no word from whoever is typing; Escape shows it.
      if (isTyped && document.activeElement === input) committed = show(value);
      else reset(show(value));
    },
    focus: () => input.focus(),
    destroy: () => input.remove(),
  };
}
