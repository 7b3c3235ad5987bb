/*
 * Opens a prompt dialog whose text input is swapped for the tag editor of the property panel. The
 * dialog goes on talking to a small controller object, which hands focus, reading and teardown
 * over to that editor.
 */
import { buildElement } from "../../kit/build-element";
import { type PromptInputController, showPromptDialog } from "../../kit/dialogs";
import { createPropertyControlAdapter } from "../properties/property-control-adapter";

/** Asks for a note's whole list of tags. Null when cancelled. */
export function showNoteTagsDialog({
  title = "",
  tags = [],
}: {
  readonly title?: string;
  readonly tags?: readonly string[];
}): Promise<string[] | null> {
  return showPromptDialog<string[]>({
    heading: "Edit tags",
    message: title,
    confirmText: "Save",
    onInputReady: (input) => tagInputInPlaceOf(input, tags),
  });
}

function tagInputInPlaceOf(input: HTMLInputElement, initial: readonly string[]): PromptInputController<string[]> {
  let tags = [...initial];
  const cell = buildElement("div", { class: "note-tags-dialog-input" });
  input.replaceWith(cell);
  const control = createPropertyControlAdapter(
    cell,
    { key: "tags", label: "Tags", type: "tags" },
    initial,
    (_, next) => {
      tags = Array.isArray(next) ? next.map(String) : [];
    },
    { vault: null, ariaLabel: "Tags" },
  );
  return {
    getValue() {
      // The commit has to come before the copy: it may report a last change through the callback,
      // which replaces `tags`.
      control.commit();
      return [...tags];
    },
    // The target may be an event target that isn't a node, such as the window, and `contains`
    // takes only nodes.
    containsTarget: (target) => target instanceof Node && cell.contains(target),
    focus: () => control.focus(),
    select() {},
    // Open suggestions take these keys: Enter picks one, Escape closes them alone.
    handleKeyDown: ({ key }) =>
      (key === "Enter" || key === "Escape") && cell.querySelector(".typeahead-results:not([hidden])") !== null,
    destroy: () => control.destroy(),
  };
}
