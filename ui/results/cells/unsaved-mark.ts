/*
 * Appends a warning button to a cell whose value isn't saved. Its label and tooltip give the
 * reason, and a click opens a menu anchored to the button, where the caller's `retry` and
 * `discard` can be chosen.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { openMenu } from "../../kit/menu";

/** Says in the cell that its value isn't saved, why, and what can be done about it. */
export function markUnsaved(
  cell: HTMLElement,
  reason: string,
  actions: { readonly retry: () => void; readonly discard: () => void },
): void {
  const mark = buildElement(
    "button",
    {
      type: "button",
      class: "quimbel-search-unsaved",
      "aria-label": `Not saved: ${reason}`,
      "data-tooltip": `Not saved: ${reason}`,
      onClick: (event) => {
        // Keeps the click from bubbling to the cell and whatever listens around it.
        event.stopPropagation();
        openMenu({
          anchor: mark,
          label: "Unsaved value",
          entries: [
            { heading: `Not saved: ${reason}` },
            { label: "Try again", icon: "refresh", onSelect: actions.retry },
            { label: "Discard what was typed", icon: "undo", onSelect: actions.discard },
          ],
        });
      },
    },
    createIcon("warning", 14),
  );
  cell.append(mark);
}
