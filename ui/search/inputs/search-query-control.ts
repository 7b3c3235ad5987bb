/*
 * Swaps a plain text input for the query editor and joins the editor to its suggestions, behind
 * the controller interface that prompt dialogs use. Typing reaches the suggestions through the
 * input listeners of the editor's control, while keys reach them only when the host calls
 * handleKeyDown.
 */
import type { PromptInputController } from "../../kit/dialogs";
import { createSearchQueryAutocomplete, type QueryVault } from "./search-query-autocomplete";
import { createSearchQueryEditor, type QueryEditorControl } from "./search-query-editor";

export interface SearchQueryControl extends PromptInputController {
  readonly el: HTMLElement;
  readonly control: QueryEditorControl;
  onValueChange(listener: () => void): () => void;
  setInvalid(invalid: boolean): void;
}

export interface SearchQueryControlOptions {
  readonly vault: QueryVault;
  readonly anchor?: HTMLElement | null;
  readonly value?: string;
  readonly placeholder?: string;
}

/**
 * Puts the query editor with its suggestions in place of a text input. The host hands on the keys that are aimed at
 * it, and deals with those itself that come back unused.
 */
export function createSearchQueryControl(
  input: HTMLInputElement,
  options: SearchQueryControlOptions,
): SearchQueryControl {
  if (!input) throw new TypeError("Search query control needs an input");
  // Read before the input is replaced, since it has no parent afterwards.
  const anchor = options.anchor ?? input.parentElement;
  const { vault, value = input.value, placeholder = input.placeholder } = options;
  const editor = createSearchQueryEditor({ vault, value, placeholder });
  const { el, control } = editor;
  const label = input.getAttribute("aria-labelledby");
  if (label) control.setAttribute("aria-labelledby", label);
  input.replaceWith(el);
  // Created after the replacement, so that the editor already has a parent to fall back on as
  // anchor.
  const autocomplete = createSearchQueryAutocomplete({ input: control, vault, anchor: anchor ?? el.parentElement });
  return {
    el,
    control,
    getValue: () => control.value,
    containsTarget: (target) => control.containsTarget(target),
    focus: () => control.focus(),
    select: () => control.select(),
    handleKeyDown: (event) => autocomplete.handleKeyDown(event),
    onValueChange(listener) {
      // The listener also hears values set by code, which a native input doesn't announce. The
      // returned function ends the subscription.
      control.addEventListener("input", listener);
      return () => control.removeEventListener("input", listener);
    },
    setInvalid(invalid) {
      control.setAttribute("aria-invalid", String(invalid));
      el.toggleAttribute("data-invalid", invalid);
    },
    destroy() {
      // Goes first, because it still changes attributes and listeners on the editor's control.
      autocomplete.destroy();
      editor.destroy();
    },
  };
}
