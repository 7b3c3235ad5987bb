/*
 * Builds the pressable labels that each stand for one criterion of a filter. The comparison and
 * expression variants only work out the texts and pass them to createFilterChip, which makes the
 * element. Nothing is changed here: what a press does is left to the callbacks.
 */
import { buildElement } from "../../kit/build-element";
import { createIcon } from "../../kit/icons";
import type { FieldComparison } from "../../records/search/search-config";
import type { FilterField } from "../../search/filters/fields";
import { describeComparison } from "./comparison";

export interface ChipOptions {
  readonly text: string;
  readonly title?: string;
  readonly class?: string;
  readonly removeLabel: string;
  readonly isReadOnly?: boolean;
  readonly onEdit: (chip: HTMLElement) => void;
  readonly onRemove: () => void;
}

/** One criterion of a filter: pressed, it is edited; its cross takes it away. */
export function createFilterChip(options: ChipOptions): HTMLElement {
  const { text, isReadOnly = false } = options;
  const chip: HTMLElement = buildElement(
    "span",
    { class: ["quimbel-search-chip", options.class].filter(Boolean).join(" "), title: options.title ?? text },
    buildElement("button", {
      type: "button",
      class: "quimbel-search-chip-label",
      disabled: isReadOnly,
      text,
      // The chip is read only on a press, when the constant has long been assigned.
      onClick: () => options.onEdit(chip),
    }),
    !isReadOnly &&
      buildElement(
        "button",
        {
          type: "button",
          class: "quimbel-search-chip-remove",
          "aria-label": options.removeLabel,
          onClick: (event) => {
            // The cross sits beside the label button, not inside it, so this keeps the click from
            // listeners on the chip or its ancestors.
            event.stopPropagation();
            options.onRemove();
          },
        },
        createIcon("close", 12),
      ),
  );
  return chip;
}

export function createComparisonChip(
  comparison: FieldComparison,
  field: FilterField | undefined,
  options: Pick<ChipOptions, "isReadOnly" | "onEdit" | "onRemove">,
): HTMLElement {
  const text = describeComparison(comparison, field);
  // Without a field, a comparison of "custom:status" with operator "is" and value "Done" reads
  // "status is Done", and its cross "Remove filter: status is Done".
  return createFilterChip({ ...options, text, removeLabel: `Remove filter: ${text}` });
}

export function createExpressionChip(
  expression: string,
  options: Pick<ChipOptions, "isReadOnly" | "onEdit" | "onRemove">,
): HTMLElement {
  return createFilterChip({
    ...options,
    text: `Search: ${expression}`,
    title: `Search expression: ${expression}`,
    class: "quimbel-search-chip--query",
    removeLabel: "Remove search expression",
  });
}
