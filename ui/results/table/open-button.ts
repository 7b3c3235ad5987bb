import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import { anchorRectOf, requestHoverDismiss, requestHoverFloat } from "../../kit/note-open-button";
import type { ViewRow } from "../contract/columns";
import type { SearchView } from "../contract/view";

/** A pointer that only passes by opens nothing. */
const HOVER_MS = 500;
/** The click that follows a press on a button beside an editor comes within this time. */
const SWALLOWED_CLICK_MS = 1000;

/** The small button that opens a row, in every layout. Resting on it shows a preview. */
export function createRowOpenButton(
  view: SearchView,
  row: ViewRow,
  { openInPlace = false }: { readonly openInPlace?: boolean } = {},
): HTMLButtonElement {
  const { openHoverFloat = requestHoverFloat, scheduleTopHoverDismiss = requestHoverDismiss } = view.options;
  let hover: ReturnType<typeof setTimeout> | undefined;
  let pressedAt = Number.NEGATIVE_INFINITY;
  const current = () => view.rowOf(row.id) ?? row;
  const openBeside = () => {
    clearTimeout(hover);
    view.openRow(current(), { newPane: true });
  };
  const label = openInPlace ? "Open (Cmd/Ctrl-click for new tab)" : "Open in new tab";
  const button = buildElement(
    "button",
    {
      type: "button",
      class: "quimbel-search-open-float",
      "aria-label": label,
      "data-tooltip": label,
      tabindex: "-1",
      onClick(event) {
        event.stopPropagation();
        if (event.timeStamp - pressedAt < SWALLOWED_CLICK_MS) return;
        if (!openInPlace || event.metaKey || event.ctrlKey) return openBeside();
        clearTimeout(hover);
        scheduleTopHoverDismiss();
        view.openRow(current());
      },
      onAuxclick(event) {
        event.stopPropagation();
        if (event.button === 1) openBeside();
      },
      onPointerdown(event) {
        event.stopPropagation();
        const editing = button.closest(".quimbel-search-cell-editing");
        if (!editing || event.button !== 0) return;
        // The title that is being written is saved first, and the button may go with its editor before the click.
        event.preventDefault();
        pressedAt = event.timeStamp;
        const { activeElement } = document;
        if (activeElement instanceof HTMLElement && editing.contains(activeElement)) activeElement.blur();
        openBeside();
      },
      onPointerenter(event) {
        if (event.pointerType !== "mouse" || row._asset) return;
        clearTimeout(hover);
        hover = setTimeout(() => {
          openHoverFloat(current().title, anchorRectOf(button), { noteId: row.id });
        }, HOVER_MS);
      },
      onPointerleave(event) {
        if (event.pointerType !== "mouse") return;
        clearTimeout(hover);
        scheduleTopHoverDismiss();
      },
    },
    createIcon("open-outside", 14),
  );
  return button;
}
